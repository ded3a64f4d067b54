// The worker that searches texts, so that a pattern which never ends can be stopped.
import { serveTasks } from '../../core/task-server'
import { type FindSpec, matchesIn } from './matching'

const TASKS = {
  search: (texts: string[], spec: FindSpec, replace: string) =>
    texts.map(text => matchesIn(text, spec, replace))
}

export type Tasks = typeof TASKS

serveTasks(TASKS)
