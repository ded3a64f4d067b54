// How a lower floor calls a higher one, which it can't import: it declares a hook, and the module above
// answers it while the page loads.

type Call = (...args: never[]) => unknown

type Hook<Signature extends Call> = Signature & { answer(by: Signature): void }

/** The function that answers a hook. */
export type AnswerTo<Asked> = Asked extends Hook<infer Signature> ? Signature : never

/** A call that one module above answers; while none does it fails, unless it has a usual answer. */
export function hook<Signature extends Call>(name: string, usual?: Signature): Hook<Signature> {
  let answerer = usual
  const ask = (...args: Parameters<Signature>) => {
    if (!answerer) throw new Error(`Nothing answers the hook "${name}".`)
    return answerer(...args)
  }
  const answer = (by: Signature) => {
    answerer = by
  }
  return Object.assign(ask as unknown as Signature, { answer })
}

type Signal<Args extends unknown[]> = ((...args: Args) => void) & {
  /** Answers what ends it. */
  listen(listener: (...args: Args) => void): () => void
}

/** A call that any number of modules hear, in the order in which they came. */
export function signal<Args extends unknown[]>(): Signal<Args> {
  const listeners = new Set<(...args: Args) => void>()
  const tell = (...args: Args) => {
    for (const listener of listeners) listener(...args)
  }
  const listen = (listener: (...args: Args) => void) => {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }
  return Object.assign(tell, { listen })
}
