// How a document's fields behave and look, read once for as long as only their values change.
import type { FormLogic } from '../../../common/forms/form-types'
import type { Doc } from '../../core/document/doc'

interface Reading {
  ver: number
  promise: Promise<FormLogic>
  logic?: FormLogic
}

/** By engine, which the two halves of a split view share. */
const readings = new WeakMap<object, Reading>()

const noLogic = (): FormLogic => ({
  fields: new Map(),
  co: [],
  tabs: new Map(),
  widgets: new Map()
})

/** Never fails: a form that can't be read has no logic. Inside a `change` it tells how things were before. */
export function readLogic(doc: Doc): Promise<FormLogic> {
  const known = readings.get(doc.engine)
  if (known?.ver === doc.logicVer) return known.promise
  const reading: Reading = {
    ver: doc.logicVer,
    promise: doc.engine
      .call('formLogic', doc.id)
      .catch(noLogic)
      .then(logic => {
        reading.logic = logic
        return logic
      })
  }
  readings.set(doc.engine, reading)
  return reading.promise
}

export function cachedLogic(doc: Doc): FormLogic | undefined {
  const known = readings.get(doc.engine)
  return known?.ver === doc.logicVer ? known.logic : undefined
}
