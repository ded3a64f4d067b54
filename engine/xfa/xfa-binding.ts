// Where in an XFA form's data the answer to a field belongs (XFA 3.3, chapter 4: data binding).
import { childNamed, childrenOf, localName, type XmlElement } from '../../common/xml-reader'

/** A name and an index among the siblings of that name, as in "Row[2]". */
interface Step {
  name: string
  index: number
}

/** A named subform, field or exclusion group of the template. */
export interface TemplateNode {
  element: XmlElement
  name: string
  /** "once", "none", "global" or "dataRef". */
  match: string
  ref: string
  /** Which of the data nodes of its name it takes. */
  dataIndex: number
  isHidden: boolean
  /** Such as "de_DE"; "" where the form names none. */
  locale: string
  /** None for what holds a value. */
  children?: TemplateNode[]
}

export interface Binding {
  node: TemplateNode
  /** From the data's root element; null when the answer has no place in the data. */
  steps: Step[] | null
}

const BINDABLE = ['subform', 'field', 'exclGroup']
/** These, like all that has no name, make no level in names and data. */
const TRANSPARENT = ['subformSet', 'area', 'pageSet', 'pageArea']

/** What a container hands down to all that is in it. */
type Inherited = Pick<TemplateNode, 'isHidden' | 'locale'>

/** `taken` counts the nodes of each name that are bound within the same data group. */
function nodesIn(parent: XmlElement, taken: Map<string, number>, above: Inherited): TemplateNode[] {
  return childrenOf(parent).flatMap(element => {
    const [kind, name] = [localName(element), element.attributes.get('name')]
    if (!BINDABLE.includes(kind) && !TRANSPARENT.includes(kind)) return []
    const own: Inherited = {
      isHidden:
        above.isHidden || /^(hidden|inactive)$/.test(element.attributes.get('presence') ?? ''),
      locale: element.attributes.get('locale') || above.locale
    }
    if (!name || TRANSPARENT.includes(kind)) return nodesIn(element, taken, own)
    const bind = childNamed(element, 'bind')?.attributes
    const [match, ref] = [bind?.get('match') ?? 'once', bind?.get('ref') ?? '']
    const dataIndex = taken.get(name) ?? 0
    if (match === 'once') taken.set(name, dataIndex + 1)
    const children =
      kind === 'subform' ? nodesIn(element, match === 'none' ? taken : new Map(), own) : undefined
    return [{ element, name, match, ref, dataIndex, ...own, children }]
  })
}

/** The root subform. */
export function templateRoot(template: XmlElement): TemplateNode {
  const element = childNamed(template, 'subform') ?? template
  const name = element.attributes.get('name') || 'root'
  const own = { isHidden: false, locale: element.attributes.get('locale') ?? '' }
  const children = nodesIn(element, new Map(), own)
  return { element, name, match: 'once', ref: '', dataIndex: 0, ...own, children }
}

/** "[*]" stands for the instance at hand. */
function stepsOf(expression: string, instance = 0): Step[] {
  return expression.split(/(?<!\\)\./).map(part => {
    const [, name, index = '0'] = /^(.*?)(?:\[(\d{1,4}|\*)\])?$/s.exec(part)!
    return { name: name.replaceAll('\\.', '.'), index: index === '*' ? instance : Number(index) }
  })
}

function referredSteps(ref: string, scope: Step[] | null, instance: number): Step[] | null {
  const [head, ...rest] = stepsOf(ref.trim(), instance)
  if (head.name === '$record') return rest
  if (head.name === '$data') return rest.slice(1)
  return scope && [...scope, ...(head.name === '$' ? rest : [head, ...rest])]
}

/**
 * Follows a field's SOM expression through the template; null when it leads to no field. `shownOnly` is
 * for expressions made from built pages, whose indices count nothing that is hidden.
 */
export function bindingOf(root: TemplateNode, path: string, shownOnly: boolean): Binding | null {
  const all = stepsOf(path)
  let node = root
  let steps: Step[] | null = []
  let repeats = 0
  for (const { name, index } of all[0].name === root.name ? all.slice(1) : all) {
    const alike = node.children?.filter(one => one.name === name && !(shownOnly && one.isHidden))
    // Page areas and the like have their names in the expression, but aren't nodes here.
    if (!alike?.length) continue
    // Beyond those of the template come the further instances of one that repeats.
    const nth = Math.min(index, alike.length - 1)
    const instance = repeats + index - nth
    node = alike[nth]
    // A subform without data of its own repeats in that of its children.
    repeats = node.match === 'none' ? instance : 0
    if (node.match === 'dataRef') steps = referredSteps(node.ref, steps, instance)
    else if (node.match === 'global') steps = [{ name, index: 0 }]
    else if (node.match !== 'none') steps &&= [...steps, { name, index: node.dataIndex + instance }]
  }
  if (node.children) return null
  const isBound = node.match !== 'none' && steps?.length && steps.every(isXmlName)
  return { node, steps: isBound ? steps : null }
}

export const isXmlName = ({ name }: { name: string }) =>
  /^[\p{L}_][\p{L}\p{M}\p{N}_.-]*$/u.test(name)
