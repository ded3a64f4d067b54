// The tasks of the worker that looks for what must go. An expression that a user has written may never come back, and
// only a worker can be ended.
import type { WordOptions } from '../../../common/words-pattern'
import { matchPage } from './page-matches'
import { type RedactList, type RedactSearch, searchOf } from './patterns'

let search: RedactSearch

type PageArgs = Parameters<typeof matchPage> extends [unknown, ...infer Args] ? Args : never

export const TASKS = {
  start(list: RedactList, options: WordOptions): void {
    search = searchOf(list, options)!
  },
  match: (...page: PageArgs) => matchPage(search, ...page)
}

export type Tasks = typeof TASKS
