// What marked content says about itself in words, such as the text that a drawing stands for. Words about
// content that loses something go with it.
import { type EditedFile, named } from '../file/edited-file'
import { type PdfDict, type PdfValue, readValue } from '../file/pdf-syntax'

const WORDS = ['ActualText', 'Alt', 'E']

interface Mark {
  tag: string
  properties: PdfDict
  touched: boolean
  /** Writes the mark's beginning anew. */
  rewrite?: (text: string) => void
}

export class OpenMarks {
  private readonly open: Mark[] = []

  constructor(
    private readonly file: EditedFile,
    /** Gives properties a name in the content's resources. */
    private readonly nameOf: (properties: PdfDict) => string,
    /** Hears of the numbers of marked content that has lost something. */
    private readonly onTouched: (number: number) => void
  ) {}

  /** `detach` lets the operation be written anew later; it is called only when there are words to lose. */
  begin(
    tag: string,
    operand: string,
    resources: PdfValue | undefined,
    detach: () => (text: string) => void
  ): void {
    const { file } = this
    const isName = operand.startsWith('/')
    const value = isName ? named(file.dict(resources), operand) : readValue(operand, 0)?.value
    const properties = file.dict(value)
    const speaks = WORDS.some(key => properties.has(key))
    this.open.push({ tag, properties, touched: false, rewrite: speaks ? detach() : undefined })
  }

  /** Something in the open marks has been taken out. */
  touch(): void {
    for (const mark of this.open) mark.touched = true
  }

  end(): void {
    const mark = this.open.pop()
    if (!mark?.touched) return
    const { tag, properties, rewrite } = mark
    if (properties.has('MCID')) this.onTouched(Number(this.file.resolve(properties.get('MCID'))))
    if (!rewrite) return
    const rest = new Map([...properties].filter(([key]) => !WORDS.includes(key)))
    rewrite(`${tag} ${this.nameOf(rest)} BDC`)
  }

  endAll(): void {
    while (this.open.length) this.end()
  }
}
