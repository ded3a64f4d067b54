// Few Chinese and Arabic fonts have all styles, so text can stay as it was when it should become bold or italic.
import { app } from '../../core/app'
import type { RichRun } from './rich-runs'

type Worn = Partial<Pick<RichRun, 'text' | 'bold' | 'italic'>>

const LOOKS = ['bold', 'italic'] as const

const lettersIn = (texts: Worn[], look: (typeof LOOKS)[number]) =>
  texts
    .map(one => (one[look] ? (one.text ?? '') : ''))
    .join('')
    .normalize('NFKD')
    .match(/\p{L}/gu) ?? []

/** The looks that some letters were to get, and which no text on their page gives them. */
export function missingLooks(wanted: Worn[], had: Worn[], objects: Worn[]): string[] {
  return LOOKS.filter(look => {
    const there = new Set([...lettersIn(objects, look), ...lettersIn(had, look)])
    return lettersIn(wanted, look).some(letter => !there.has(letter))
  })
}

export function noteMissingLooks(...texts: Parameters<typeof missingLooks>): void {
  const looks = missingLooks(...texts)
  if (looks.length)
    app.toast(
      `No font on this computer has ${looks.join(' or ')} letters for all of this text, so some of it looks as before.`,
      'info',
      undefined,
      9000
    )
}
