// The annotations of a copy: an archival copy keeps them, printable; a print-shop copy flattens them.
import { appearanceOf, paintAppearances } from '../annots/appearance-painting'
import { removeFields } from '../fields/field-removal'
import { dictionary, type EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { openWithAppearances } from '../pages/missing-appearances'
import { removeTags } from '../pages/page-tags'
import { addForm } from './check-boxes'
import { allDicts, type Copy, nameOf, noteCount } from './copy'

/** Annotation flags (ISO 32000-1, 12.5.3). */
const [INVISIBLE, HIDDEN, PRINT, NO_ZOOM, NO_ROTATE, NO_VIEW, TOGGLE_NO_VIEW] = [
  1, 2, 4, 8, 16, 32, 256
]

const MULTIMEDIA = new Set(['Sound', 'Movie', 'Screen', '3D', 'FileAttachment', 'RichMedia'])
/** These show mere icons, which would promise something that is gone. */
const ICONS = new Set(['Sound', 'FileAttachment'])

/** The other subtypes of ISO 32000-1, which are all that PDF/A-2 allows. */
const ARCHIVAL = new Set([
  ...['Text', 'Link', 'FreeText', 'Line', 'Square', 'Circle', 'Polygon', 'PolyLine', 'Highlight'],
  ...['Underline', 'Squiggly', 'StrikeOut', 'Stamp', 'Caret', 'Ink', 'Popup', 'Widget'],
  ...['PrinterMark', 'TrapNet', 'Watermark', 'Redact']
])

export const PRINT_MARKS = new Set(['TrapNet', 'PrinterMark'])

/** The document's objects, with the appearance streams that a viewer would make up on display. */
export function openCopy(doc: OpenDocument): Copy {
  // A full save finds the objects that aren't where the cross-reference table says.
  doc.compact()
  return { ...openWithAppearances(doc), report: { changes: [], problems: [] } }
}

const subtypeOf = (file: EditedFile, annot: PdfValue) =>
  nameOf(file, file.dict(annot).get('Subtype'))
const flagsOf = (file: EditedFile, annot: PdfValue) =>
  Number(file.resolve(file.dict(annot).get('F'))) || 0
const annotsOf = (file: EditedFile, page: Ref) =>
  file.list(file.dict(page).get('Annots')).filter(annot => file.dict(annot).size)

/** Readers look for what an appearance stream lacks in the form's default resources; checkers don't. */
export function completeAppearances({ file, pages }: Copy): void {
  const defaults = file.dict(file.dict(file.catalog.get('AcroForm')).get('DR'))
  for (const annot of pages.flatMap(page => annotsOf(file, page))) {
    const normal = file.dict(file.dict(annot).get('AP')).get('N')
    for (const form of file.stream(normal) ? [normal] : file.dict(normal).values()) {
      if (!file.stream(form)) continue
      const dict = file.dict(form).set('Type', '/XObject').set('Subtype', '/Form')
      const resources = new Map(dict.has('Resources') ? file.dict(dict.get('Resources')) : defaults)
      const fonts = new Map(dict.has('Resources') ? file.dict(resources.get('Font')) : [])
      for (const [, name] of file.joined(form).matchAll(/\/([^\s/]+)\s+[\d.]+\s+Tf/g))
        if (!file.dict(fonts.get(name)).size)
          fonts.set(name, file.dict(defaults.get('Font')).get(name) ?? substitute(file, name))
      resources.delete('Font')
      dict.set('Resources', fonts.size ? resources.set('Font', fonts) : resources)
    }
  }
}

/** What readers take for a font that is nowhere to be found. */
function substitute(file: EditedFile, name: string): Ref {
  const font = dictionary({ Type: '/Font', Subtype: '/Type1', BaseFont: '/ZapfDingbats' })
  if (name !== 'ZaDb') font.set('BaseFont', '/Helvetica').set('Encoding', '/WinAnsiEncoding')
  return file.add(font)
}

function paint(file: EditedFile, page: Ref, annots: PdfValue[]): void {
  const turns = Number(file.resolve(file.inherited(file.dict(page), 'Rotate')) ?? 0) / 90
  const appearances = annots.flatMap(annot => appearanceOf(file, file.dict(annot), turns) ?? [])
  paintAppearances(file, page, appearances)
}

/** Removes annotations together with their pop-ups, fields and structure elements. */
function remove({ file, pages }: Copy, annots: PdfValue[]): void {
  const gone = new Set(annots.map(annot => file.dict(annot)))
  const all: PdfValue[] = []
  for (const page of pages) {
    const left = annotsOf(file, page).filter(annot => {
      const dict = file.dict(annot)
      const isOrphan = subtypeOf(file, annot) === 'Popup' && gone.has(file.dict(dict.get('Parent')))
      if (gone.has(file.dict(dict.get('IRT')))) dict.delete('IRT')
      if (!gone.has(dict) && !isOrphan) return true
      all.push(annot)
      return false
    })
    if (left.length) file.dict(page).set('Annots', left)
    else file.dict(page).delete('Annots')
  }
  removeTags(file, all)
  removeFields(file, all)
  // Whatever still refers to them would keep them in the file.
  for (const annot of all) if (annot instanceof Ref) file.set(annot.num, 'null')
}

/** Paints what prints into the pages, and leaves only the printer's own marks. */
export function flattenForPrint(copy: Copy): void {
  const { file, pages } = copy
  const gone: PdfValue[] = []
  let unprinted = 0
  for (const page of pages) {
    const annots = annotsOf(file, page).filter(annot => !PRINT_MARKS.has(subtypeOf(file, annot)))
    const drawn = annots.filter(
      annot => !['Link', 'Popup'].includes(subtypeOf(file, annot)) || file.dict(annot).has('AP')
    )
    const printed = drawn.filter(annot => (flagsOf(file, annot) & (PRINT | HIDDEN)) === PRINT)
    paint(file, page, printed)
    unprinted += drawn.length - printed.length
    gone.push(...annots)
  }
  const count = gone.filter(annot => subtypeOf(file, annot) !== 'Popup').length - unprinted
  remove(copy, gone)
  file.catalog.delete('AcroForm')
  noteCount(
    copy,
    count,
    'Took out # link(s) and other comment(s) a print-shop file may not have (what they show is drawn into the pages)'
  )
  noteCount(copy, unprinted, 'Left out # comment(s) or field(s) set not to print')
}

/** ISO 19005-2, 6.3. */
export function keepForArchive(copy: Copy): void {
  const { file, pages } = copy
  const [multimedia, hidden, unknown]: PdfValue[][] = [[], [], []]
  let [madePrintable, givenEmpty, actions, stills] = [0, 0, 0, 0]
  for (const page of pages) {
    const painted: PdfValue[] = []
    for (const annot of annotsOf(file, page)) {
      const [dict, subtype, flags] = [
        file.dict(annot),
        subtypeOf(file, annot),
        flagsOf(file, annot)
      ]
      if (subtype === 'Popup') continue
      // The standard has every annotation show, and what was hidden must not come to light.
      const isHidden = flags & (HIDDEN | NO_VIEW | (ARCHIVAL.has(subtype) ? 0 : INVISIBLE))
      if (MULTIMEDIA.has(subtype)) {
        multimedia.push(annot)
        if (!isHidden && !ICONS.has(subtype) && file.dict(dict.get('AP')).size) {
          painted.push(annot)
          stills++
        }
      } else if (isHidden) hidden.push(annot)
      else if (!ARCHIVAL.has(subtype)) {
        unknown.push(annot)
        painted.push(annot)
      } else {
        const printable = (flags | PRINT) & ~(INVISIBLE | TOGGLE_NO_VIEW)
        if (printable !== flags) madePrintable++
        // Readers treat every note as if it had these flags.
        dict.set('F', String(subtype === 'Text' ? printable | NO_ZOOM | NO_ROTATE : printable))

        if ((subtype !== 'Link' || dict.has('AP')) && keepNormalAppearance(file, dict)) givenEmpty++
      }
    }
    paint(file, page, painted)
  }
  remove(copy, [...multimedia, ...hidden, ...unknown])
  // A form may also have widgets that lie on no page.
  for (const widget of allDicts(file).filter(dict => subtypeOf(file, dict) === 'Widget')) {
    keepNormalAppearance(file, widget)
    // ISO 19005-2, 6.4.1: a widget has no action of any kind.
    if (widget.delete('A')) actions++
  }
  noteCount(copy, actions, 'Took the action off # button(s) or field(s)')
  noteCount(copy, madePrintable, 'Made # comment(s) and field(s) printable and shown')
  noteCount(copy, hidden.length, 'Left out # hidden comment(s) or field(s)')
  noteCount(copy, givenEmpty, 'Gave # comment(s) without a drawing an empty one')
  noteCount(copy, multimedia.length, 'Took out # sound, video, 3D or file comment(s)')
  noteCount(copy, stills, 'Drew # still picture(s) of videos or 3D views into the pages')
  noteCount(copy, unknown.length, 'Drew # comment(s) of an unknown kind into the pages')
}

export function countFileAnnots({ file, pages }: Copy): number {
  const annots = pages.flatMap(page => annotsOf(file, page))
  return annots.filter(annot => subtypeOf(file, annot) === 'FileAttachment').length
}

/**
 * Leaves the normal appearance alone in /AP: one for each state of a button, else a single stream.
 * Answers whether an empty one had to be made for an annotation that has a size.
 */
function keepNormalAppearance(file: EditedFile, annot: PdfDict): boolean {
  const given = file.dict(annot.get('AP')).get('N')
  const state = String(file.resolve(annot.get('AS')) ?? '/Off').slice(1)
  const isButton = nameOf(file, file.inherited(annot, 'FT')) === 'Btn'
  const states = new Map(file.stream(given) ? [[state, given!]] : file.dict(given))
  for (const [name, form] of states) if (!file.stream(form)) states.delete(name)
  const lacksOne = isButton ? !states.size : !states.has(state)
  const { left, bottom, right, top } = file.box(annot.get('Rect') ?? ['0', '0', '1', '1'])
  if (lacksOne) states.set(state, addForm(file, right - left, top - bottom, ''))
  annot.set('AP', dictionary({ N: isButton ? states : states.get(state)! }))
  if (isButton) annot.set('AS', `/${state}`)
  return lacksOne && right > left && top > bottom
}
