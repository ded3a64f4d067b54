// What the accessibility check puts right: title, language, and the descriptions of fields and pictures.
import { FIELD } from '../../../common/annot-subtypes'
import type { StructChange } from '../../../engine/structure/structure-types'
import type { Doc } from '../../core/document/doc'
import { writeTooltips } from '../../forms/fields/field-settings'
import { changeInfo } from '../properties/extras'

export const DOC_LANGUAGES: readonly (readonly [code: string, name: string])[] = [
  ['en-US', 'English (United States)'],
  ['en-GB', 'English (United Kingdom)'],
  ['es-US', 'Spanish (United States)'],
  ['es-ES', 'Spanish (Spain)'],
  ['fr-FR', 'French'],
  ['de-DE', 'German']
]

/** What is left out stays as it is. A title that is set also shows in the windows of other programs. */
export function setTitleAndLanguage(
  doc: Doc,
  { title, lang }: { title?: string; lang?: string }
): Promise<void> {
  const { engine, id } = doc
  return changeInfo(doc, 'Set title and language', async () => {
    if (title !== undefined) {
      await engine.call('setMetadata', id, { title })
      const view = await engine.call('openingView', id)
      await engine.call('setOpeningView', id, { ...view, title: true })
    }
    if (lang !== undefined) await engine.call('setExtras', id, { lang })
  })
}

/** "first_name" and "firstName" both read "First name". */
export function descriptionFrom(name: string): string {
  const words = name
    .replace(/[_.]+/g, ' ')
    .replace(/(\p{Ll})(\p{Lu})/gu, '$1 $2')
    .replace(/[\s\d]+$/, '')
    .trim()
    .toLowerCase()
  return words.charAt(0).toUpperCase() + words.slice(1)
}

/** Describes the fields that have no description, and answers on how many pages. */
export async function describeFields(doc: Doc): Promise<number> {
  const tooltips = new Map<string, string>()
  const pages = new Set<number>()
  for (const { field, pageIndex } of await doc.engine.call('fields', doc.id)) {
    const { name, type, alternateName } = field
    if (type === FIELD.BUTTON || alternateName?.trim() || tooltips.has(name)) continue
    const description = descriptionFrom(name)
    if (!description) continue
    tooltips.set(name, description)
    pages.add(pageIndex)
  }
  await writeTooltips(doc, tooltips)
  return pages.size
}

/** Sets the alternate texts of pictures; an empty one is taken away. */
export async function describeFigures(doc: Doc, changes: StructChange[]): Promise<void> {
  if (!changes.length) return
  const write = () => doc.engine.call('changeStructure', doc.id, changes, [])
  await doc.change('Describe pictures', write, [])
}
