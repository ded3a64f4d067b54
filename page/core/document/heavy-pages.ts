// Pages with so much on them that drawing takes long. Their content is drawn by an engine of their own: the
// document's stays free for its user, and what isn't saved doesn't end with it.
import type { EngineRequest, RenderOptions } from '../../../engine/types'
import type { Doc } from './doc'
import { Engine, EngineError, type OpName } from './engine-client'

/** A plan with a million lines is drawn within this on most computers. */
const LIMIT_SECONDS = 120
/** For somebody who wants to see the page all the same. */
const PATIENT_SECONDS = 900

interface Drawer {
  engine: Engine
  /** What its copy of the document is like. */
  versions: number[]
  edits: number
}

export class HeavyPages {
  /** Those that took too long. */
  readonly givenUp = new Set<number>()
  readonly drawing = new Set<number>()
  readonly #patient = new Set<number>()
  #drawer: Promise<Drawer> | undefined
  #last: Promise<unknown> = Promise.resolve()

  constructor(private readonly doc: Doc) {}

  /** Answers a request of the document's engine that draws this page. */
  async draw({ op, args = [] }: EngineRequest): Promise<unknown> {
    const [id, page, given, ...more] = args as [string, number, RenderOptions, ...unknown[]]
    const options = { ...given, inPlace: true }
    // The buffer that `renderInto` came with is gone.
    const rest = op === 'renderInto' ? [] : more
    const { doc } = this
    const drawIn = (engine: Engine) =>
      engine.callT(op as OpName, [], ...([id, page, options, ...rest] as never))
    // A copy of the document has none of its own.
    if (id !== doc.id) return drawIn(doc.engine)
    const goOn = doc.queue.stepAside()
    try {
      // One after the other: each takes a whole processor.
      const drawn = this.#last.then(async () => {
        const hasContent = await this.#drawContent(page, options)
        return hasContent ? null : this.#drawApart(page, drawIn, true)
      })
      this.#last = drawn.catch(() => {})
      // Comments come from the document itself.
      return (await drawn) ?? (await drawIn(doc.engine))
    } finally {
      goOn()
    }
  }

  /** False for a page whose content can't be drawn without the rest. */
  async #drawContent(page: number, { rect, scale }: RenderOptions): Promise<boolean> {
    const { id, engine } = this.doc
    const look = { rect, scale }
    if (await engine.call('hasContent', id, page, look)) return true
    const content = { ...look, annots: false, forms: false, inPlace: true }
    const { data } = await this.#drawApart(page, one => one.call('render', id, page, content))
    return engine.callT('keepContent', [data.buffer as ArrayBuffer], id, page, look, data)
  }

  async #drawApart<Result>(
    page: number,
    draw: (engine: Engine) => Promise<Result>,
    withComments = false
  ): Promise<Result> {
    const { doc } = this
    if (this.givenUp.has(page) || doc.closed) throw tooLong()
    const { engine } = await this.#drawerOf(page, withComments)
    engine.limitSeconds = this.#patient.has(page) ? PATIENT_SECONDS : LIMIT_SECONDS
    this.drawing.add(page)
    doc.touch()
    try {
      return await draw(engine)
    } catch (failure) {
      if (!engine.dead || doc.closed) throw failure
      this.givenUp.add(page)
      throw tooLong()
    } finally {
      this.drawing.delete(page)
      doc.touch()
    }
  }

  /** The engine that draws them, with this page as it is now. */
  async #drawerOf(page: number, withComments: boolean): Promise<Drawer> {
    const { doc } = this
    const known = await this.#drawer?.catch(() => undefined)
    const isCurrent =
      known?.versions.length === doc.pageVer.length &&
      known.versions[page] === doc.pageVer[page] &&
      (!withComments || known.edits === doc.edits)
    if (known && isCurrent && !known.engine.dead) return known
    known?.engine.terminate()
    this.#drawer = this.#start()
    return this.#drawer
  }

  async #start(): Promise<Drawer> {
    const { doc } = this
    const engine = new Engine()
    try {
      const { bytes, ...state } = await doc.inTurn(async () => ({
        versions: [...doc.pageVer],
        edits: doc.edits,
        bytes: await doc.engine.call('save', doc.id, { unchecked: true, incremental: true })
      }))
      await engine.ready
      const { password } = doc.protection
      await engine.callT('open', [bytes.buffer as ArrayBuffer], doc.id, bytes, password)
      if (doc.closed) engine.terminate()
      return { engine, ...state }
    } catch (failure) {
      engine.terminate()
      throw failure
    }
  }

  /** Draws a page that was given up, however long that takes. */
  tryAgain(page: number): void {
    this.#patient.add(page)
    this.givenUp.delete(page)
    this.doc.touch()
  }

  end(): void {
    this.#drawer?.then(
      ({ engine }) => engine.terminate(),
      () => {}
    )
  }
}

const tooLong = () => new EngineError('This page takes long to draw.', 'slow')
