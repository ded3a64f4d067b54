// The rows of the operation table: every operation that a page can ask of an engine worker, by name, with
// what the worker and the page must know about it.
import type { OpenDocument } from '../open-document'
import type { OpenDocuments } from '../open-documents'
import type { PdfEngine } from '../pdf-engine'

/**
 * `endsSoon`: on every sound file. Damaged ones can keep the engine busy for ever, so the page ends it when
 * this takes long. `draws`: it draws a page. `keepsFile`: the file that came with it stays in use. `early`: it
 * needs little of the file, and so doesn't wait until a large one has arrived.
 */
export type Fact = 'endsSoon' | 'draws' | 'keepsFile' | 'early'

/** What an operation works on, and whether others get their turn before it is done. */
type Kind = 'atOnce' | 'inSteps' | 'apart' | 'opens'

interface Row<K extends Kind = Kind, Run = unknown> {
  kind: K
  run: Run
  facts: Fact[]
}

type Rows<K extends Kind, Ops> = { [Name in keyof Ops]: Row<K, Ops[Name]> }

const rows = <K extends Kind, Ops extends object>(kind: K, ops: Ops, facts: Fact[]) =>
  Object.fromEntries(
    Object.entries(ops).map(([name, run]) => [name, { kind, run, facts }])
  ) as Rows<K, Ops>

type On<Subject, Result = unknown> = Record<string, (subject: Subject, ...args: never[]) => Result>

/** An operation that answers a promise is none of these. */
type AtOnce<Ops> = {
  [Name in keyof Ops]: Ops[Name] extends (...args: never[]) => infer Result
    ? [Extract<Result, Promise<unknown>>] extends [never]
      ? Ops[Name]
      : never
    : never
}

/** Operations on an open document that are done when they return. */
export const atOnce = <Ops extends On<OpenDocument>>(ops: Ops & AtOnce<Ops>, ...facts: Fact[]) =>
  rows<'atOnce', Ops>('atOnce', ops, facts)

/** Operations on an open document that go on while others get their turn. */
export const inSteps = <Ops extends On<OpenDocument, Promise<unknown>>>(
  ops: Ops,
  ...facts: Fact[]
) => rows('inSteps', ops, facts)

/** Operations that need no open document. */
export const apart = <Ops extends On<PdfEngine>>(ops: Ops, ...facts: Fact[]) =>
  rows('apart', ops, facts)

/** Operations that open and close documents. */
export const opens = <Ops extends On<OpenDocuments>>(ops: Ops, ...facts: Fact[]) =>
  rows('opens', ops, facts)

/** An operation as the worker runs it: on one of the open documents, by its id. */
type Runnable<R> =
  R extends Row<'atOnce' | 'inSteps', (doc: OpenDocument, ...args: infer Args) => infer Result>
    ? (docs: OpenDocuments, id: string, ...args: Args) => Result
    : R extends Row<'apart', (engine: PdfEngine, ...args: infer Args) => infer Result>
      ? (docs: OpenDocuments, ...args: Args) => Result
      : R extends Row<'opens', infer Run>
        ? Run
        : never

type RunnableOps<Table> = { [Name in keyof Table]: Runnable<Table[Name]> }

type AnyRun = (subject: unknown, ...args: unknown[]) => unknown

function runnable({ kind, run }: Row) {
  const work = run as AnyRun
  if (kind === 'opens') return work
  if (kind === 'apart')
    return ({ engine }: OpenDocuments, ...args: unknown[]) => work(engine, ...args)
  return (docs: OpenDocuments, id: string, ...args: unknown[]) => {
    const doc = docs.get(id)
    doc.beginAnew(args[0])
    const result = work(doc, ...args)
    return kind === 'inSteps' ? doc.during(result as Promise<unknown>) : result
  }
}

export const runnableOps = <Table extends Record<string, Row>>(table: Table) =>
  Object.fromEntries(
    Object.entries(table).map(([name, row]) => [name, runnable(row)])
  ) as RunnableOps<Table>

/** The operations as a page calls them: without the documents, answering a promise. */
export type PageCalls<Ops> = {
  [Name in keyof Ops]: Ops[Name] extends (docs: OpenDocuments, ...args: infer Args) => infer Result
    ? (...args: Args) => Promise<Awaited<Result>>
    : never
}
