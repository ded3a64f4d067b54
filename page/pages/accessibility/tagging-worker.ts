// The worker that plans a document's tags: layout analysis takes long, and the window must not wait.
import type { PackedSource, PageSource } from '../../../common/layout/source-types'
import { unpack } from '../../convert/layout/unpack'
import { serveTasks } from '../../core/task-server'
import { tagPlan } from './tag-plan'

const pages: PageSource[] = []

const TASKS = {
  addPage(source: PackedSource): void {
    pages.push(unpack(source))
  },
  plan: () => tagPlan(pages)
}

export type Tasks = typeof TASKS

serveTasks(TASKS)
