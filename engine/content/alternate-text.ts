// Removes ActualText, Alt and E from marked content that has lost part of its content, because they
// would still tell what was removed.
import { type EditedFile, named } from '../file/edited-file'
import { type PdfDict, type PdfValue, readValue } from '../file/pdf-syntax'

const ALTERNATE_TEXT_KEYS = ['ActualText', 'Alt', 'E']

interface Mark {
  tag: string
  properties: PdfDict
  touched: boolean
  /** Replaces the sequence's BDC operation. */
  rewrite?: (text: string) => void
}

export class MarkedContentStack {
  private readonly open: Mark[] = []

  constructor(
    private readonly file: EditedFile,
    /** Adds a property list to the resources and returns its name. */
    private readonly nameOf: (properties: PdfDict) => string,
    /** Called with the MCID of each sequence that has lost content. */
    private readonly onTouched: (number: number) => void
  ) {}

  /** `detach` makes the BDC replaceable; it is called only when there is alternate text to remove. */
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
    const hasAlternateText = ALTERNATE_TEXT_KEYS.some(key => properties.has(key))
    this.open.push({
      tag,
      properties,
      touched: false,
      rewrite: hasAlternateText ? detach() : undefined
    })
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
    const rest = new Map([...properties].filter(([key]) => !ALTERNATE_TEXT_KEYS.includes(key)))
    rewrite(`${tag} ${this.nameOf(rest)} BDC`)
  }

  endAll(): void {
    while (this.open.length) this.end()
  }
}
