// Writing systems: which one a character belongs to, and which of them can't be set without shaping.

/** Scripts that have fonts of their own, by their Unicode blocks. */
const SCRIPTS = {
  arabic: /[\u0600-\u08ff\ufb50-\ufdff\ufe70-\ufefe]/,
  hebrew: /[\u0590-\u05ff\ufb1d-\ufb4f]/,
  devanagari: /[\u0900-\u097f]/,
  bengali: /[\u0980-\u09ff]/,
  gurmukhi: /[\u0a00-\u0a7f]/,
  gujarati: /[\u0a80-\u0aff]/,
  oriya: /[\u0b00-\u0b7f]/,
  tamil: /[\u0b80-\u0bff]/,
  telugu: /[\u0c00-\u0c7f]/,
  kannada: /[\u0c80-\u0cff]/,
  malayalam: /[\u0d00-\u0d7f]/,
  sinhala: /[\u0d80-\u0dff]/,
  thai: /[\u0e00-\u0e7f]/,
  lao: /[\u0e80-\u0eff]/,
  tibetan: /[\u0f00-\u0fff]/,
  myanmar: /[\u1000-\u109f]/,
  khmer: /[\u1780-\u17ff]/
}

export type Script = keyof typeof SCRIPTS | 'latin'

const CJK =
  /[\u1100-\u11ff\u2e80-\ua4cf\uac00-\ud7af\uf900-\ufaff\ufe30-\ufe4f\uff00-\uff60\u{20000}-\u{3ffff}]/u

/** Whether the text has Chinese, Japanese or Korean characters, which are one em wide. */
export function isCjk(text: string): boolean {
  return CJK.test(text)
}

const SHAPED = /[\u0590-\u109f\u1780-\u18af\ua980-\ua9df\ufb1d-\ufdff\ufe70-\ufefe]/

/** Whether the text has letters that run right to left, join, stack or change places. */
export function needsShaping(text: string | undefined): boolean {
  return !!text && SHAPED.test(text)
}

/** The script of a character; "latin" stands for every script that isn't listed. */
export function scriptOf(char: string): Script {
  if (!needsShaping(char)) return 'latin'
  return (Object.entries(SCRIPTS).find(([, block]) => block.test(char))?.[0] as Script) ?? 'latin'
}

/** Whether these letters look the same whatever stands beside them. Their marks may still move. */
export function hasOneForm(text: string): boolean {
  return Array.from(text).every(
    char => !needsShaping(char) || ['hebrew', 'thai', 'lao'].includes(scriptOf(char))
  )
}
