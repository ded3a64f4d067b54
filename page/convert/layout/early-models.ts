// The layout analysis of a long document's first pages while the next ones are still read.
import type { PageModel } from '../../../common/layout/model'
import { pageModel } from '../../../common/layout/page-model'
import type { PageSource, Phrase, Word } from '../../../common/layout/source-types'
import { richModel } from './running-lines'

/** So many pages show which of their lines are a header's, and the first ones how large the usual text is. */
const AT_ONCE = 12

interface Early {
  phrases: Phrase[]
  compounds: Compounds
  model: PageModel
}

/** Notes which words it hasn't. */
class Compounds extends Set<string> {
  readonly missed: string[] = []

  override has(word: string): boolean {
    const isKnown = super.has(word)
    if (!isKnown) this.missed.push(word)
    return isKnown
  }
}

/**
 * What a page comes to may change with the pages behind it: they tell its header, and which words are written with a
 * hyphen. Then it is analysed again.
 */
export class EarlyModels {
  private waiting: (() => PageSource)[] = []
  private readonly models = new Map<number, Early>()
  private body = 0

  constructor(private readonly takesOwn: boolean) {}

  /** The analysis notes things in a page's words, so it gets copies. Shorter documents need none. */
  add(copy: () => PageSource): void {
    this.waiting.push(copy)
    if (this.waiting.length < AT_ONCE) return
    const modelOf = (source: PageSource, body: number) => this.note(source, body)
    const copies = this.waiting.splice(0).map(copy => ({ ...copy(), modelOf }))
    richModel(copies, this.takesOwn)
  }

  private note(source: PageSource, body: number): PageModel {
    const { i, phrases } = source
    const divided = dividedWords(phrases)
    const compounds = new Compounds(divided[0]?.compounds)
    for (const word of divided) word.compounds = compounds
    this.body ||= body
    const model = pageModel(source, this.body)
    this.models.set(i, { phrases, compounds, model })
    return model
  }

  readonly modelOf = (source: PageSource, body: number): PageModel => {
    const early = this.models.get(source.i)
    const compounds = dividedWords(source.phrases)[0]?.compounds
    const holds =
      early &&
      body === this.body &&
      early.phrases.length === source.phrases.length &&
      early.phrases.every(
        ({ x, y }, i) => x === source.phrases[i].x && y === source.phrases[i].y
      ) &&
      !early.compounds.missed.some(word => compounds!.has(word))
    if (!holds) return pageModel(source, body)
    for (const word of dividedWords(early.phrases)) word.compounds = compounds
    return early.model
  }
}

const dividedWords = (phrases: Phrase[]): Word[] =>
  phrases.flatMap(({ words }) => words.filter(({ compounds }) => compounds))
