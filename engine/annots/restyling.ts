// New colours and another opacity for what other programs drew. Their drawings often show more than the
// entries say: captions, shadows, several fonts. So the drawing stays, and its colours are exchanged.

import { FREE_TEXT, INK, NOTE, TEXT_MARKUP } from '../../common/annot-subtypes'
import { parseHexColor } from '../colour/hex-color'
import { ContentScanner } from '../content/content-scanner'
import { dictionary, type EditedFile } from '../file/edited-file'
import { type PdfValue, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import type { Annot } from '../types'
import { changeAnnotDict } from './annot-dictionary'
import { isFaded, setOpacity } from './annot-opacity'
import { changeAnnot } from './annotations'
import { isVisible, setColor } from './looks/drawing'
import type { OpenAnnot } from './open-annot'

const COLORS = ['strokeColor', 'color', 'fontColor'] as const
const STYLES = new Set<keyof Annot>([...COLORS, 'backgroundColor', 'opacity'])

/** An exchange of one colour for another; `from` is its parts from 0 to 255. */
interface Swap {
  from: number[]
  to: string
}

/** Answers whether that was all: if not, the annotation has to be drawn anew. */
export function restyle(
  doc: OpenDocument,
  page: number,
  { was, now, changed }: { was: Annot; now: Annot; changed: (keyof Annot)[] }
): boolean {
  if (!changed.every(key => STYLES.has(key)) || !changeAnnot(doc, page, now.id, isForeign))
    return false
  const swaps = swapsBetween(was, now)
  if (!swaps) return false
  const fades = changed.includes('opacity')
  if (fades && was.opacity !== 1 && !isFaded(doc, page, now.id)) return false
  if (swaps.some(({ isChanged }) => isChanged) && !recolor(doc, page, now.id, swaps)) return false
  if (fades) setOpacity(doc, page, now.id, now.opacity ?? 1)
  return true
}

/** How the drawings of `setAppearance` begin; PDFium wraps some of them until they are saved. */
const OWN = /^((\/GS gs )?[-\d. ]+ cm\n|\/EPDFWRAP Do)/

function isForeign(annot: OpenAnnot): boolean {
  const { engine, ptr } = annot
  const { m, mem, inUse } = engine
  const isStored = inUse?.isStored(m.EPDFAnnot_GetObjectNumber(ptr))
  if (!isStored || annot.isBare) return false
  const content = mem.readUtf16((buffer, size) => m.FPDFAnnot_GetAP(ptr, 0, buffer, size))
  return !!content && !OWN.test(content)
}

type RoleSwap = Swap & { isChanged: boolean }

/** What each colour becomes; null when one comes or goes, for which there is nothing to exchange. */
function swapsBetween(was: Annot, now: Annot): RoleSwap[] | null {
  const hasOne = was.type === NOTE || was.type === INK || TEXT_MARKUP.has(was.type)
  const keys = hasOne ? COLORS.slice(0, 1) : COLORS
  const swaps: RoleSwap[] = []
  for (const key of was.type === FREE_TEXT ? keys.toReversed() : keys) {
    const [from, to] = [was[key], now[key]]
    if (isVisible(from) !== isVisible(to)) return null
    if (isVisible(from) && isVisible(to))
      swaps.push({ from: parseHexColor(from), to, isChanged: from !== to })
  }
  return swaps
}

/** Answers whether each colour that is to change was there. */
function recolor(doc: OpenDocument, page: number, name: string, swaps: RoleSwap[]): boolean {
  let isDone = false
  changeAnnotDict(doc, page, name, (dict, file) => {
    const found = new Set<Swap>()
    const N = recolored(file, file.dict(dict.get('AP')).get('N'), swaps, found)
    isDone = swaps.every(swap => !swap.isChanged || found.has(swap))
    return N && isDone ? dict.set('AP', dictionary({ N })) : null
  })
  return isDone
}

const DEEPEST = 5

/** A copy of a form XObject and those in it: several annotations may share them. */
function recolored(
  file: EditedFile,
  form: PdfValue | undefined,
  swaps: Swap[],
  found: Set<Swap>,
  depth = 0
): Ref | undefined {
  const dict = file.dict(form)
  if (!(form instanceof Ref) || !file.stream(form) || depth > DEEPEST) return undefined
  const resources = new Map(file.dict(dict.get('Resources')))
  const inner = new Map(file.dict(resources.get('XObject')))
  for (const [name, xobject] of inner)
    if (file.dict(xobject).get('Subtype') === '/Form') {
      const copy = recolored(file, xobject, swaps, found, depth + 1)
      if (copy) inner.set(name, copy)
    }
  const content = exchanged(file.joined(form), swaps, found)
  if (inner.size) resources.set('XObject', inner)
  return file.addCompressed(new Map(dict).set('Resources', resources), content)
}

function exchanged(content: string, swaps: Swap[], found: Set<Swap>): string {
  const scanner = new ContentScanner(content)
  let [result, done] = ['', 0]
  while (scanner.next()) {
    const color = colorOf(scanner)
    const swap = color && swaps.find(({ from }) => isNear(from, color))
    if (!swap) continue
    found.add(swap)
    const operator = scanner.op === scanner.op.toUpperCase() ? 'RG' : 'rg'
    result += content.slice(done, scanner.start) + setColor(swap.to, operator)
    done = scanner.end
  }
  return result + content.slice(done)
}

/** The colour that an operator sets, from 0 to 255; null for other operators and colour spaces. */
function colorOf(scanner: ContentScanner): number[] | null {
  const operator = scanner.op.toLowerCase()
  const full = (parts: number[]) => parts.map(part => part * 255)
  // Programs for the Mac name the same colours in a colour space with a profile.
  const isProfiled = (operator === 'sc' || operator === 'scn') && scanner.count === 3
  if (operator === 'rg' || isProfiled) return full(scanner.numbers(3))
  if (operator === 'g') return full(Array(3).fill(scanner.numbers(1)[0]))
  if (operator !== 'k') return null
  const [cyan, magenta, yellow, black] = scanner.numbers(4)
  return full([cyan, magenta, yellow].map(ink => Math.max(0, 1 - ink - black)))
}

const TOLERANCE = 2

const isNear = (a: number[], b: number[]) =>
  a.every((part, i) => Math.abs(part - b[i]) <= TOLERANCE)
