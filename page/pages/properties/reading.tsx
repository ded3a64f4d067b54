// What a tab reads from the document on its first visit, and what it shows until then.
import { useEffect, useState } from 'preact/hooks'
import { Hint } from '../../core/controls/form'
import { sentenceOf } from '../../core/errors'

/** Neither while it is being read. */
export interface Reading<Value> {
  value?: Value
  failure?: string
}

/** Reads once, as soon as it is wanted. The signal tells that the component has gone. */
export function useReading<Value>(
  wanted: boolean,
  read: (signal: AbortSignal) => Promise<Value>
): Reading<Value> {
  const [reading, setReading] = useState<Reading<Value> | null>(null)
  const [control] = useState(() => new AbortController())
  useEffect(() => () => control.abort(), [])
  useEffect(() => {
    if (!wanted || reading) return
    setReading({})
    read(control.signal).then(
      value => setReading({ value }),
      failure => setReading({ failure: sentenceOf(failure) })
    )
  }, [wanted])
  return reading ?? {}
}

export function NotRead({ what, failure }: { what: string; failure: string }) {
  return <Hint wrong>{`Vellumora could not read ${what}. ${failure}`}</Hint>
}
