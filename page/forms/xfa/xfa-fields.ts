// The fields on the built pages of an XFA form, with the names by which the template knows them.
import type { XfaNode } from './renderer'

export interface XfaField {
  /** Its SOM expression. The buttons of a radio group share theirs. */
  path: string
  /** Fields that are bound to the same data share this, and their answer. */
  dataId: string
  /** The answer that the form opened with, as the renderer tells it. */
  initial: string
  /** What a check box or radio button stores. */
  on?: string
  off?: string
}

/** A named container, with the ids of those in it by name. One that runs over pages keeps its id. */
interface Scope {
  path: string
  ids: Map<string, string[]>
}

const CONTAINERS = ['xfaSubform', 'xfaField', 'xfaExclgroup']

function initialValue({ name, attributes = {}, children }: XfaNode): string {
  const { xfaOn, xfaOff, checked, type, textContent, value } = attributes
  if (xfaOn !== undefined) return checked ? xfaOn : type === 'radio' ? '' : offValue(xfaOff)
  if (name !== 'select') return textContent ?? value ?? ''
  return value ?? children?.find(option => option?.attributes?.selected)?.attributes?.value ?? ''
}

/** "off" is the renderer's word for a check box that states none, and stores nothing. */
const offValue = (stated = '') => (stated === 'off' ? '' : stated)

/** By the field id, which a drawn control has as its attribute "fieldid". */
export function fieldsOn(pages: XfaNode[]): Map<string, XfaField> {
  const fields = new Map<string, XfaField>()
  const scopes = new Map<string, Scope>()
  const enter = (parent: Scope, name: string, id: string): Scope => {
    if (!scopes.has(id)) {
      const alike = parent.ids.get(name) ?? []
      parent.ids.set(name, [...alike, id])
      const step = `${name.replaceAll('.', '\\.')}[${alike.length}]`
      scopes.set(id, { path: parent.path ? `${parent.path}.${step}` : step, ids: new Map() })
    }
    return scopes.get(id)!
  }
  const visit = (node: XfaNode, above: Scope, inGroup: boolean) => {
    const {
      id,
      class: classes = [],
      xfaName,
      fieldId,
      dataId,
      xfaOn,
      xfaOff
    } = node.attributes ?? {}
    const isContainer = id && !inGroup && CONTAINERS.some(name => classes.includes(name))
    // A field without a name is bound to nothing, but needs a path all the same.
    const name = isContainer && (xfaName ?? (classes.includes('xfaField') && '#field'))
    const scope = name ? enter(above, name, id) : above
    if (fieldId && dataId) {
      const toggle = xfaOn !== undefined && { on: xfaOn, off: offValue(xfaOff) }
      fields.set(fieldId, {
        path: scope.path,
        dataId,
        initial: initialValue(node),
        ...toggle
      })
    }
    const isGroup = inGroup || (!!name && classes.includes('xfaExclgroup'))
    for (const child of node.children ?? []) if (child) visit(child, scope, isGroup)
  }
  const root = { path: '', ids: new Map() }
  for (const page of pages) visit(page, root, false)
  return fields
}
