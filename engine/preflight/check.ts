// Preflight: what a print shop, or a PDF/X standard, would have against a document.
import {
  DEFAULT_INK_LIMIT,
  isOpaqueOnly,
  PDFX_NAMES,
  type PdfxStandard,
  type Standard
} from '../../common/print-standards'
import type { ColorOptions } from '../colour/converter'
import { inkPlates } from '../colour/ink-plates'
import { javascript } from '../document/scripts'
import type { EditedFile } from '../file/edited-file'
import type { PdfDict } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { ownSource } from '../pages/copying/page-copies'
import { lacksTrimBox, mediaBoxOf } from './boxes'
import { listed, nameOf, textOf } from './copy'
import { PRINT_MARKS } from './copy-annots'
import { type PageScan, scanPage } from './page-scan'

export type Fix = 'pdfx' | 'cmyk' | 'hairlines' | 'trim' | 'flatten' | 'password'

export interface PreflightIssue {
  sev: 'error' | 'warn' | 'info'
  text: string
  /** Ascending; may be empty. */
  pages: number[]
  fix?: Fix
}

interface CheckOptions {
  /** A finished copy is checked against the standard alone, not for picture sharpness and ink. */
  isCopy?: boolean
  /** Without them the ink isn't measured. */
  colors?: ColorOptions
  /** In percent. */
  inkLimit?: number
}

const MAX_INK_PAGES = 60
const INK_PICTURE_PX = 400
/** The share of a page that may be over the ink limit unmentioned. */
const INK_TOLERATED_AREA = 0.002
const LISTED_PAGES = 8

export function pagesPhrase(pages: number[]): string {
  const numbers = pages.slice(0, LISTED_PAGES).map(page => page + 1)
  const more = pages.length > LISTED_PAGES ? ` and ${pages.length - LISTED_PAGES} more` : ''
  return `${pages.length === 1 ? 'page' : 'pages'} ${numbers.join(', ')}${more}`
}

/** The indices of the items that pass the test. */
export const where = <Item>(items: Item[], test: (item: Item) => unknown): number[] =>
  items.flatMap((item, page) => (test(item) ? page : []))

/** The issue, unless it concerns no page. In the text, "<pages>" stands for their list. */
function onPages(
  pages: number[],
  sev: PreflightIssue['sev'],
  text: string,
  fix?: Fix
): PreflightIssue[] {
  return pages.length
    ? [{ sev, text: text.replace('<pages>', pagesPhrase(pages)), pages, fix }]
    : []
}

const strictness = (std: Standard) => (std === 'basic' ? 'warn' : 'error')

export async function preflight(
  doc: OpenDocument,
  std: Standard,
  { isCopy, colors, inkLimit }: CheckOptions,
  progress?: number
): Promise<PreflightIssue[]> {
  const pace = pacer(doc, progress)
  const limit = inkLimit || DEFAULT_INK_LIMIT
  const { file, pages: refs } = ownSource(doc)
  const pages = refs.map(ref => file.dict(ref))
  const scans: PageScan[] = []
  const wet: number[] = []
  for (const [page, ref] of refs.entries()) {
    await pace(page, refs.length)
    scans.push(scanPage(file, ref))
    const measuresInk = colors && !isCopy && page < MAX_INK_PAGES
    if (measuresInk && (await isTooWet(doc, page, colors, limit))) wet.push(page)
  }
  const issues = [...contentIssues(scans, std), ...annotIssues(file, pages, std)]
  if (std !== 'basic' && !isCopy && javascript(doc).length)
    issues.push(mendedByCopy('The file has scripts; print-shop files may not.'))
  issues.push(...boxIssues(file, pages, std))
  if (std !== 'basic') issues.push(...markingFaults(file, std).map(mendedByCopy))
  if (isCopy) return issues
  return [
    ...issues,
    ...sharpnessIssues(scans),
    ...onPages(
      wet,
      'warn',
      `On <pages> the inks add up to more than ${limit}% in places, which can smear or dry slowly.`
    )
  ]
}

const mendedByCopy = (text: string): PreflightIssue => ({
  sev: 'error',
  text,
  pages: [],
  fix: 'pdfx'
})

function contentIssues(scans: PageScan[], std: Standard): PreflightIssue[] {
  const fonts = new Set(scans.flatMap(scan => [...scan.fontsMissing]))
  const spots = new Set(scans.flatMap(scan => [...scan.spots]))
  const isX1a = std === 'X-1a'
  const transparent = where(scans, scan => scan.effects)
  return [
    ...onPages(
      where(scans, scan => scan.fontsMissing.size),
      strictness(std),
      `${fonts.size === 1 ? 'A font is' : `${fonts.size} fonts are`} not in the file (${listed(fonts, 5)}): the print shop's computer may use another one.`,
      'pdfx'
    ),
    ...onPages(
      where(scans, scan => scan.rgb),
      strictness(std),
      'Screen colors (RGB) are used on <pages>. Print shops print in CMYK.',
      'cmyk'
    ),
    ...onPages(
      where(scans, scan => scan.iccRgb && (isX1a || std === 'basic')),
      isX1a ? 'error' : 'info',
      'Color-managed screen colors (RGB with a profile) are used on <pages>.',
      'cmyk'
    ),
    ...onPages(
      where(scans, scan => scan.iccCmyk && isX1a),
      'error',
      'Print colors with their own profile are used on <pages>; PDF/X-1a allows plain print colors only.',
      'pdfx'
    ),
    ...onPages(
      where(scans, scan => scan.lab && isX1a),
      'error',
      'Lab or calibrated colors are used on <pages>; PDF/X-1a allows print colors only.',
      'pdfx'
    ),
    ...onPages(
      where(scans, scan => scan.spots.size),
      'info',
      `Spot colors (each printed with its own ink): ${listed(spots, 8)}.`
    ),
    ...(std !== 'basic' && isOpaqueOnly(std)
      ? onPages(
          transparent,
          'error',
          `See-through parts (transparency) are on <pages>. ${PDFX_NAMES[std]} does not allow them: in the print-shop copy those pages become pictures, or choose PDF/X-4, which keeps them.`,
          'pdfx'
        )
      : onPages(
          transparent,
          'info',
          'See-through parts (transparency) are on <pages>. PDF/X-4 keeps them; older print workflows may need them flattened.'
        )),
    ...(std !== 'basic' && isOpaqueOnly(std)
      ? onPages(
          where(scans, scan => scan.layers),
          'error',
          `Layers are on <pages>. ${PDFX_NAMES[std]} does not allow them, and hidden ones may print: in the print-shop copy those pages become pictures, or choose PDF/X-4, which keeps them.`,
          'pdfx'
        )
      : []),
    ...onPages(
      where(scans, scan => scan.hairlines),
      'warn',
      'Very thin lines (under 0.25 pt) are on <pages>. They may not show in print.',
      'hairlines'
    ),
    ...onPages(
      where(scans, scan => scan.ps && std !== 'basic'),
      'error',
      'A PostScript drawing is on <pages>; print-shop files may not use them.'
    )
  ]
}

function annotIssues(file: EditedFile, pages: PdfDict[], std: Standard): PreflightIssue[] {
  const harmless = new Set(['', 'Link', 'Popup', ...PRINT_MARKS])
  const hasComments = (page: PdfDict) =>
    file
      .list(page.get('Annots'))
      .some(annot => !harmless.has(nameOf(file, file.dict(annot).get('Subtype'))))
  return onPages(
    where(pages, hasComments),
    strictness(std),
    'Comments or form fields are on <pages>. A print shop may not print them as you see them; the print-shop copy draws them into the pages.',
    'flatten'
  )
}

function boxIssues(file: EditedFile, pages: PdfDict[], std: Standard): PreflightIssue[] {
  const bare = where(pages, lacksTrimBox)
  const subject = bare.length === pages.length ? 'No page has' : '<pages> have no'
  const issues =
    std === 'basic'
      ? onPages(
          bare,
          'info',
          'The pages have no trim box (where the paper is cut); the print shop takes the page edge.',
          'trim'
        )
      : onPages(bare, 'error', `${subject} trim box (where the paper is cut).`, 'trim')
  const sizes = new Set(
    pages.map(page => {
      const { left, bottom, right, top } = mediaBoxOf(file, page)
      return String([right - left, top - bottom].map(Math.round))
    })
  )
  if (sizes.size > 1)
    issues.push({ sev: 'info', text: `The pages are ${sizes.size} different sizes.`, pages: [] })
  return issues
}

/** What is missing of the entries that mark a file as PDF/X. */
function markingFaults(file: EditedFile, std: PdfxStandard): string[] {
  const faults: string[] = []
  const intents = file.list(file.catalog.get('OutputIntents'))
  if (!intents.some(intent => nameOf(file, file.dict(intent).get('S')) === 'GTS_PDFX'))
    faults.push('There is no output intent (the print color profile the file is meant for).')
  const info = file.dict(file.trailer.get('Info'))
  const said = (key: string) => textOf(file, info.get(key)).trim() || nameOf(file, info.get(key))
  const [version, wanted] = [said('GTS_PDFXVersion'), PDFX_NAMES[std]]
  // The editions of 2001 are "PDF/X-1", and name the part of it that they follow apart.
  const claims = [version, said('GTS_PDFXConformance')]
  if (!version) faults.push(`The file does not say it is ${wanted}.`)
  else if (!claims.some(claim => claim.startsWith(wanted.split(':')[0])))
    faults.push(`The file says it is ${version}, not ${wanted}.`)
  if (['', 'Unknown'].includes(said('Trapped')))
    faults.push('The file does not say whether it was trapped (Trapped must be True or False).')
  if (!said('Title')) faults.push('The file has no title.')
  return faults
}

function sharpnessIssues(scans: PageScan[]): PreflightIssue[] {
  return [
    ...onPages(
      where(scans, ({ resolutions }) => resolutions.some(ppi => ppi < 150)),
      'warn',
      'Pictures on <pages> are under 150 pixels per inch at their printed size, so they may print blurred.'
    ),
    ...onPages(
      where(scans, ({ resolutions }) => (resolutions.find(ppi => ppi < 250) ?? 0) >= 150),
      'info',
      'Pictures on <pages> are under 250 pixels per inch at their printed size (300 is usual for print).'
    )
  ]
}

async function isTooWet(
  doc: OpenDocument,
  page: number,
  colors: ColorOptions,
  limit: number
): Promise<boolean> {
  // Two points of leeway for rounding.
  const most = (255 * (limit + 2)) / 100
  const { w, h } = doc.geometries[page]
  const scale = Math.min(0.5, INK_PICTURE_PX / Math.max(w, h))
  // A page that can't be drawn has no ink to measure; the others still count.
  const plates = await inkPlates(doc, page, scale, colors).catch(() => null)
  if (!plates) return false
  const { c, m, y, k } = plates
  let over = 0
  for (let i = 0; i < k.length; i++) if (c[i] + m[i] + y[i] + k[i] > most) over++
  return over > INK_TOLERATED_AREA * k.length
}
