// Blanks that nobody sees: some programs draw one and go back over it, to kern two letters.
import type { PdfEngine } from '../pdf-engine'
import { charBox } from './char-boxes'
import { readCell } from './char-gaps'
import type { RowOrder } from './row-order'

const [SPACE, SMALL_F] = [32, 102]
/** In heights of a character: a blank that takes less room may be none to see, if the letters' ink is as close. */
const [NO_ROOM, CLOSE_INK] = [0.05, 0.12]
/** In points: most blanks take more, which is quickly told. */
const MOST_TAKE = 1.5
const IN_WORD = /^\p{L} \p{Ll}$/u

interface UnseenBlanks {
  /** Null where there are none. */
  unseen: RowOrder['spaces'] | null
  /** Whether a letter stands where the blank before it does: one ActualText has both. */
  hasSharedPlace: boolean
}

/** `all` is the page's text. */
export const unseenBlanks = (engine: PdfEngine, textPage: number, all: string): UnseenBlanks =>
  engine.mem.with(32, ptr => {
    const { m, mem } = engine
    let hasSharedPlace = false
    const isUnseen = (blank: number) => {
      if (m.FPDFText_IsGenerated(textPage, blank) === 1) return false
      // No arrays here: this runs for every blank of a document.
      m.FPDFText_GetCharOrigin(textPage, blank, ptr, ptr + 8)
      m.FPDFText_GetCharOrigin(textPage, blank + 1, ptr + 16, ptr + 24)
      const next = mem.f64(ptr, 2)
      const up = mem.f64(ptr, 3) - mem.f64(ptr, 1)
      let room = Math.abs(next - mem.f64(ptr)) + Math.abs(up)
      if (!room && all.charCodeAt(blank + 1) > SPACE) hasSharedPlace = true
      const isBehindLigature =
        all.charCodeAt(blank - 2) === SMALL_F && 'fijlt'.includes(all[blank - 1])
      if (room > MOST_TAKE && !isBehindLigature) return false
      if (!IN_WORD.test(all.slice(blank - 1, blank + 2))) return false
      const { top, right, bottom } = readCell(engine, textPage, blank - 1, 0, ptr)
      // Some writers put a blank under a ligature.
      if (isBehindLigature && !up) room = next - right
      const [before, after] = [blank - 1, blank + 1].map(i => charBox(engine, textPage, i))
      const ink = before && after ? after.left - before.right : Number.NaN
      return room < NO_ROOM * (top - bottom) && ink < CLOSE_INK * (top - bottom)
    }
    const unseen: RowOrder['spaces'] = new Map()
    for (let i = all.indexOf(' ', 1); i > 0; i = all.indexOf(' ', i + 1))
      if (all.charCodeAt(i - 1) !== SPACE && isUnseen(i)) unseen.set(i, '')
    return { unseen: unseen.size ? unseen : null, hasSharedPlace }
  })
