// The worker that reads files of other kinds.
import { serveTasks } from '../../core/task-server'
import { TASKS } from './readers'

serveTasks(TASKS)
