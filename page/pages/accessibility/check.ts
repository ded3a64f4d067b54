// The accessibility check: what keeps people who use screen readers from reading a document.
import { FIELD } from '../../../common/annot-subtypes'
import { PERM } from '../../../common/permissions'
import type { Readability } from '../../../engine/structure/readability'
import type { Doc } from '../../core/document/doc'
import { engineJob } from '../../core/document/engine-job'
import { isQuiet, sentenceOf } from '../../core/errors'
import type { Job } from '../../core/job'
import { plural } from '../../core/util'

/**
 * Also the key by which the dialog finds the repair for a row.
 */
export type CheckId =
  | 'title'
  | 'lang'
  | 'security'
  | 'tagged'
  | 'scanned'
  | 'contrast'
  | 'bookmarks'
  | 'tooltips'
  | 'alt'

export interface AccessibilityRow {
  id: CheckId
  label: string
  /** Null when the check could not be made. */
  ok: boolean | null
  /**
   * One that starts with “ is taken by the dialog for the document's own words and is not
   * translated.
   */
  detail: string
  /** The text of the button that puts it right. */
  fix?: string
}

/** What the checks are made of; an error where the document couldn't be asked. */
interface Findings {
  readability: Readability | Error
  bookmarks: number | Error
  /** Form fields, and how many of them lack a description. */
  fields: { count: number; bare: number } | Error
  figures: { count: number; bare: number } | Error
}

/** Reading all pages takes longest, and a new title changes none of them. */
const known = new WeakMap<Doc, { version: string; readability: Readability }>()

/**
 * Inclusive: 20 pages pass without bookmarks, 21 do not.
 */
const SHORT_FILE = 20
const MOST_PAGES_NAMED = 12

/**
 * Asks the engine one question after another and turns the answers into rows. A question that
 * fails spoils only the rows built on it; a quiet error or a stopped job ends the whole check.
 */
export async function checkAccessibility(doc: Doc, job: Job): Promise<AccessibilityRow[]> {
  const { engine, id } = doc
  const findings: Findings = {
    readability: await orError(readPages(doc, job)),
    bookmarks: await orError(engine.call('bookmarks', id).then(({ length }) => length)),
    fields: await orError(countFields(doc)),
    figures: await orError(countFigures(doc))
  }
  // The smaller questions aren't given the job, so a stop during them is noticed only here.
  job.signal.throwIfAborted()
  return rowsOf(doc, findings)
}

async function readPages(doc: Doc, job: Job): Promise<Readability> {
  // Versions 1, 3 and 2 give "1,3,2". A changed version, or a page more or less, gives another
  // string, and the pages are read again.
  const version = doc.pageVer.join()
  const before = known.get(doc)
  if (before?.version === version) return before.readability
  const readability = await engineJob(doc, job, 'readability', doc.id)
  // Reached only after a successful read, so a failure isn't remembered and the next check tries
  // again.
  known.set(doc, { version, readability })
  return readability
}

/**
 * Turns a failure into a value, so that the other questions still get asked. Whatever was thrown
 * becomes an Error, because `verdict` tells failures from findings by that class.
 */
async function orError<Result>(asked: Promise<Result>): Promise<Result | Error> {
  try {
    return await asked
  } catch (failure) {
    if (isQuiet(failure)) throw failure
    return failure instanceof Error ? failure : new Error(String(failure))
  }
}

async function countFields({ engine, id }: Doc) {
  const fields = await engine.call('fieldAnswers', id)
  const described = fields.filter(({ type }) => type !== FIELD.BUTTON)
  // Buttons are never counted as bare, though `count` includes them: a button and two text fields,
  // one with a blank tooltip, give a count of 3 and 1 bare.
  const bare = described.filter(({ tooltip }) => !tooltip?.trim())
  return { count: fields.length, bare: bare.length }
}

async function countFigures({ engine, id }: Doc) {
  const figures = await engine.call('figures', id)
  // An alt of nothing but spaces counts as missing.
  return { count: figures.length, bare: figures.filter(({ alt }) => !alt.trim()).length }
}

type Verdict = Pick<AccessibilityRow, 'ok' | 'detail'>

/**
 * The order of the `add` calls is the order of the list in the dialog. Needs `doc.info` to be
 * there already.
 */
function rowsOf(doc: Doc, findings: Findings): AccessibilityRow[] {
  const info = doc.info!
  const { readability, bookmarks, fields, figures } = findings
  const title = info.metadata.title ?? ''
  const rows: AccessibilityRow[] = []
  // Offers a repair only for a row that failed: one that passed or couldn't be checked gets no
  // button.
  const add = (id: CheckId, label: string, verdict: Verdict, fix?: string) =>
    rows.push({ id, label, ...verdict, ...(verdict.ok === false && fix && { fix }) })
  add(
    'title',
    'Document title',
    title.trim()
      ? pass(`“${title}”`)
      : fail('The file has no title, so readers show its file name instead.'),
    'Set a title'
  )
  add(
    'lang',
    'Language',
    info.lang
      ? pass(`Set to ${info.lang}`)
      : fail('Screen readers do not know which language to read the text in.'),
    'Set the language'
  )
  add(
    'security',
    'Screen readers allowed',
    verdict(readability, ({ userPermissions }) =>
      letsReadersIn(doc, userPermissions)
        ? pass('The security settings let assistive programs read the text.')
        : fail('The security settings stop screen readers from getting the text.')
    ),
    'Remove security'
  )
  add(
    'tagged',
    'Reading structure (tags)',
    info.tagged
      ? pass('The file says what is a heading, a paragraph, a list and a picture.')
      : fail(
          'The file has no tags, so screen readers guess the reading order. Make it again from the original program with tags turned on (in Word: Save as PDF, Options, “Document structure tags for accessibility”).'
        ),
    'Add tags automatically'
  )
  add(
    'scanned',
    'Text that can be read',
    verdict(readability, ({ scanned: { length } }) =>
      length
        ? fail(
            length === 1
              ? '1 page is only a picture of text.'
              : `${length} pages are only a picture of text.`
          )
        : pass('Every page with words has real text.')
    ),
    'Recognize text'
  )
  add(
    'contrast',
    'Text color contrast',
    verdict(readability, ({ pale }) =>
      pale.length ? fail(paleText(pale)) : pass('Text is dark enough against the page.')
    )
  )
  // The length is looked at first, so a short file passes even when its bookmarks couldn't be
  // read.
  add(
    'bookmarks',
    'Bookmarks',
    doc.count <= SHORT_FILE
      ? pass('Short files do not need bookmarks.')
      : verdict(bookmarks, count =>
          count
            ? pass(`${plural(count, 'bookmark')} at the top level.`)
            : fail(`A ${doc.count}-page file is easier to find your way in with bookmarks.`)
        ),
    'Make bookmarks from headings'
  )
  add(
    'tooltips',
    'Form field descriptions',
    verdict(fields, ({ count, bare }) =>
      bare
        ? fail(
            `${plural(bare, 'field has', 'fields have')} no description (tooltip) for screen readers to announce.`
          )
        : pass(count ? 'Every field has a description.' : 'No form fields.')
    ),
    'Describe the fields'
  )
  // Without tags there are no tagged pictures to judge, so the row is left out and a failed count
  // of figures goes unmentioned.
  if (info.tagged)
    add(
      'alt',
      'Picture descriptions',
      verdict(figures, ({ count, bare }) =>
        bare
          ? fail(
              `${bare} of ${plural(count, 'picture')} ${bare === 1 ? 'has' : 'have'} no description (alternate text).`
            )
          : pass(count ? 'Every tagged picture has a description.' : 'No tagged pictures.')
      ),
      'Describe the pictures'
    )
  return rows
}

const pass = (detail: string): Verdict => ({ ok: true, detail })
const fail = (detail: string): Verdict => ({ ok: false, detail })

/** What couldn't be checked has neither passed nor failed. */
function verdict<Found>(found: Found | Error, judge: (found: Found) => Verdict): Verdict {
  if (!(found instanceof Error)) return judge(found)
  return { ok: null, detail: `This could not be checked: ${sentenceOf(found)}` }
}

/**
 * Either of two permissions is enough: the one for accessibility or the one for copying. If
 * copying is denied and accessibility granted, the answer is yes, except under revision 2, where
 * copying alone decides. A file without encryption restricts nothing.
 */
function letsReadersIn(doc: Doc, userPermissions: number): boolean {
  const { info, protection } = doc
  if (!info!.encrypted) return true
  const permissions = protection.lock ? info!.permissions : userPermissions
  // Revision 2 of the security handler knows no bit for accessibility.
  const accessible = info!.securityRevision === 2 ? 0 : PERM.accessibility
  return (permissions & (accessible | PERM.copy)) !== 0
}

/**
 * Page indexes start at 0, so [4] reads "page 5". Of 13 pale pages the first 12 are named and "…"
 * stands for the rest.
 */
function paleText(pages: number[]): string {
  const named = pages.slice(0, MOST_PAGES_NAMED).map(page => page + 1)
  const list = named.join(', ') + (pages.length > named.length ? '…' : '')
  return `Pale text on page${pages.length === 1 ? '' : 's'} ${list} may be hard to read (less than 4.5 to 1 against white).`
}
