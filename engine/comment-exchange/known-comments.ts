// The comments that a document has, by which it is told whether one that arrives is new, or has a newer text.
import { wordsOf } from '../annots/rich-text'
import { type DatedText, TEXT_LOG, textDates } from '../annots/text-log'
import type { EditedFile } from '../file/edited-file'
import { parsePdfDate } from '../file/pdf-dates'
import type { PdfDict, PdfValue, Ref } from '../file/pdf-syntax'
import { commentsOn, FINGERPRINT, fingerprint, textAt } from './comment-entries'

/** A comment that is in the document, or has just been put there. */
export interface Present {
  page: number
  annot: PdfValue
}

interface Match {
  /** What the comment is to be called in the document: a free name if it is new there. */
  name: string
  /** The same comment. */
  present?: Present
  /** `present` says or shows what the comment did earlier. */
  isNewer?: boolean
  /** The comment is there with another text, and neither was written after the other. */
  isOther?: boolean
}

/** The name that a comment had in its own file, where it was taken in the document. */
export const FIRST_NAME = 'TCName'

/** As programs name comments that number them in each file: "7", "Annot-12". */
const COUNTED = /^\D*\d{1,5}$/

/** So long people write on a new comment. One that was changed later has been reworded. */
const FIRST_TEXT_MS = 120_000

export class KnownComments {
  private readonly byName = new Map<string, Present[]>()
  private readonly byFingerprint = new Map<string, Present>()
  /** Those without a name of their own, by where they are and who made them when. */
  private readonly byOrigin = new Map<string, Present[]>()
  private readonly taken = new Set<string>()

  constructor(
    private readonly file: EditedFile,
    pages: Ref[]
  ) {
    const add = (map: Map<string, Present[]>, key: string, present: Present) => {
      if (key) map.set(key, [...(map.get(key) ?? []), present])
    }
    pages.forEach((ref, page) => {
      for (const annot of commentsOn(file, ref)) {
        const dict = file.dict(annot)
        const present = { page, annot }
        const [name, firstName] = [textAt(file, dict, 'NM'), textAt(file, dict, FIRST_NAME)]
        add(this.byName, name, present)
        add(this.byName, firstName, present)
        if (!firstName && (!name || name.startsWith(FINGERPRINT)))
          add(this.byOrigin, originOf(file, dict, page), present)
        this.byFingerprint.set(fingerprint(file, dict, page), present)
      }
    })
  }

  named(name: string): Present | undefined {
    return this.byName.get(name)?.[0] ?? this.byFingerprint.get(name)
  }

  take(name: string): void {
    this.taken.add(name)
  }

  /**
   * The same comment in the document, else a name that is free. Some programs name no comment, and others
   * number them from 1 in every copy: those are known by what they say, and named after it.
   */
  match(from: EditedFile, dict: PdfDict, { name, page }: { name: string; page: number }): Match {
    const namesakes = this.byName.get(name) ?? []
    // A comment without a name was exported under its fingerprint.
    const nameless = !namesakes.length && this.byFingerprint.get(name)
    if (nameless) return { name, present: nameless }
    if (name && !namesakes.length && !this.taken.has(name)) return { name }
    const own = namesakes.filter(({ annot }) =>
      isSame(this.file, this.file.dict(annot), from, dict)
    )
    const alike = this.byOrigin.get(originOf(from, dict, page)) ?? []
    // Of several that somebody made in one second, none can be told from the others.
    const versions = [...own, ...(alike.length === 1 ? alike : [])].map(present => {
      const [here, there] = [textOf(this.file, this.file.dict(present.annot)), textOf(from, dict)]
      return { present, relation: relationOf(here, there) }
    })
    const print = fingerprint(from, dict, page)
    for (const wanted of ['same', 'earlier', 'later'] as const) {
      const found = versions.find(({ relation }) => relation === wanted)
      if (found) return { name: name || print, present: found.present, isNewer: wanted === 'later' }
    }
    const present = this.named(print)
    let free = print
    for (let n = 2; this.taken.has(free); n++) free = `${print}-${n}`
    return { name: free, present, isOther: versions.length > 0 }
  }
}

/** Whether two comments of the same name are one. */
function isSame(file: EditedFile, own: PdfDict, from: EditedFile, dict: PdfDict): boolean {
  const agree = (key: string) => textAt(from, dict, key) === textAt(file, own, key)
  if (dict.get('Subtype') !== own.get('Subtype')) return false
  const [made, other] = [madeAt(file, own), madeAt(from, dict)]
  if (!COUNTED.test(textAt(file, own, FIRST_NAME) || textAt(file, own, 'NM')))
    return agree('T') || (!!made && made === other)
  // Two people may have a comment "1", and call themselves "User".
  if (made && other) return made === other
  return agree('T') && agree('Contents') && cornersOf(file, own) === cornersOf(from, dict)
}

/** In seconds; undefined when it isn't known. */
function madeAt(file: EditedFile, dict: PdfDict): number | undefined {
  const date = parsePdfDate(textAt(file, dict, 'CreationDate'))
  return date && date.getTime() / 1000
}

const cornersOf = (file: EditedFile, dict: PdfDict) =>
  file.numbers(dict.get('Rect')).map(Math.round).join()

function originOf(file: EditedFile, dict: PdfDict, page: number): string {
  const made = madeAt(file, dict)
  // A text box grows to the right and downwards with its text.
  const { left, top } = file.box(dict.get('Rect'))
  const corner = [left, top].map(Math.round).join()
  const facts = [page, dict.get('Subtype'), corner, textAt(file, dict, 'T'), made]
  return made ? facts.join('\n') : ''
}

interface Remark extends DatedText {
  created?: Date
  /** Where it is and how it is drawn, in points and in parts of a colour. */
  shape: number[]
  colors: number[]
}

/** What a comment says, and when that was written. */
export function textOf(file: EditedFile, dict: PdfDict): Remark {
  const text = textAt(file, dict, 'Contents') || wordsOf(textAt(file, dict, 'RC'))
  const [modified, created] = ['M', 'CreationDate'].map(key =>
    parsePdfDate(textAt(file, dict, key))
  )
  const numbersIn = (keys: string[]) =>
    keys.flatMap(key => file.list(dict.get(key)).flatMap(item => numbersOf(file, item)))
  return {
    text,
    modified,
    created,
    log: textAt(file, dict, TEXT_LOG),
    shape: numbersIn(['Rect', 'QuadPoints', 'InkList', 'Vertices', 'L']),
    colors: numbersIn(['C', 'IC'])
  }
}

/** Of an array's item, which in an /InkList is an array too. */
const numbersOf = (file: EditedFile, item: PdfValue) =>
  Array.isArray(file.resolve(item)) ? file.numbers(item) : [Number(file.resolve(item)) || 0]

const wordsIn = ({ text = '' }: Remark) => text.replace(/\s+/g, ' ').trim()

const areClose = (some: number[], others: number[], by: number) =>
  some.length === others.length && some.every((number, i) => Math.abs(number - others[i]) < by)

/** When the comment there was changed, beside the one here. "other" if both texts were changed since they were one. */
function relationOf(here: Remark, there: Remark): 'same' | 'earlier' | 'later' | 'other' {
  if (wordsIn(here) === wordsIn(there)) {
    const isLater = !!here.modified && !!there.modified && there.modified > here.modified
    const looksSame =
      areClose(here.shape, there.shape, 1) && areClose(here.colors, there.colors, 0.02)
    return isLater && !looksSame ? 'later' : 'same'
  }
  if (!wordsIn(there)) return 'same'
  const [dates, theirs] = [textDates(here), textDates(there)]
  const [date = 0, their = 0] = [dates.at(-1), theirs.at(-1)]
  if (!dates.length) return 'later'
  const [isBefore, isAfter] = [dates.includes(their), theirs.includes(date)]
  if (isBefore !== isAfter) return isBefore ? 'earlier' : 'later'
  // Programs that don't tell when a text was written leave it open which one is newer.
  if (date === their || !date || !their) return 'other'
  if (!isBefore && isReworded(here) && (here.log || isReworded(there))) return 'other'
  return their > date ? 'later' : 'earlier'
}

function isReworded(remark: Remark): boolean {
  const { modified, created, log } = remark
  if (log) return textDates(remark).length > 1
  return !!modified && !!created && modified.getTime() - created.getTime() > FIRST_TEXT_MS
}
