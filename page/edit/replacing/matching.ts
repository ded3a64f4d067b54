// Finds in a text what is to be replaced, and says what takes its place.
import { asWholeWord, customExpression, typedPattern } from '../../../common/words-pattern'

export interface FindSpec {
  find: string
  matchCase: boolean
  /** Only whole words. */
  whole: boolean
  /** `find` is a regular expression. */
  regex: boolean
  /** Its words may be broken anywhere, as by the lines of a narrow cell. */
  parted?: boolean
}

export interface Found {
  start: number
  end: number
  /** What takes its place. */
  by: string
}

/** Fails with the engine's words when the user's own expression is invalid. */
function findRegex({ find, matchCase, whole, regex, parted }: FindSpec): RegExp {
  const flags = matchCase ? 'g' : 'gi'
  if (regex) {
    // By itself first: what is put around it for whole words would close the bracket of "[a". Where both
    // modes refuse it, the last attempt fails and says why.
    const own = customExpression(find, flags) ?? new RegExp(find, flags)
    return whole ? new RegExp(asWholeWord(own.source), own.flags) : own
  }
  const words = parted ? find.replace(/\s/g, '') : find
  const options = { matchCase, wholeWords: whole && !parted }
  return new RegExp(typedPattern(words, options), `${flags}u`)
}

/** Answers why a search can't be made; empty when it can. */
export function patternError(spec: FindSpec): string {
  try {
    findRegex(spec)
    return ''
  } catch (failure) {
    return (failure as Error).message.replace(/^Invalid regular expression: /, '')
  }
}

const LIGATURES = ['ff', 'fi', 'fl', 'ffi', 'ffl', 'st', 'st']
const SPECIAL = /[\u00ad\u2003\ufb00-\ufb06]/g

/**
 * The text as people type it, without the hyphens of divided words and the wide gaps between cells; and where each
 * character stood.
 */
function asTyped(text: string): { plain: string; from: number[] } | null {
  if (text.search(SPECIAL) < 0) return null
  let plain = ''
  const from: number[] = []
  for (let at = 0; at < text.length; at++) {
    const char = text[at]!
    const typed = char === '\u2003' ? ' ' : char
    const shown = char === '\u00ad' ? '' : (LIGATURES[char.charCodeAt(0) - 0xfb00] ?? typed)
    for (const _ of shown) from.push(at)
    plain += shown
  }
  return { plain, from }
}

/** The text without its blanks and line ends. */
function closedUp(text: string): { plain: string; from: number[] } {
  const from = [...text].flatMap((_, at) => (/[\s\u00ad]/.test(text[at]!) ? [] : [at]))
  return { plain: from.map(at => text[at]).join(''), from }
}

/** `replace` may hold $& and $1 when the search is a regular expression. */
export function matchesIn(text: string, spec: FindSpec, replace = ''): Found[] {
  const typed = spec.parted ? closedUp(text) : asTyped(text)
  const found: Found[] = []
  for (const match of (typed?.plain ?? text).matchAll(findRegex(spec))) {
    if (!match[0]) continue
    const end = match.index + match[0].length
    const place = typed
      ? { start: typed.from[match.index]!, end: typed.from[end - 1]! + 1 }
      : { start: match.index, end }
    found.push({ ...place, by: spec.regex ? filledIn(replace, match) : replace })
  }
  return found
}

/** "$&" and "$0" stand for the whole match, "$1" to "$99" for its groups. */
function filledIn(replace: string, match: RegExpMatchArray): string {
  return replace.replace(
    /\$(&|\d\d?)/g,
    (_, group) => match[group === '&' ? 0 : Number(group)] ?? ''
  )
}
