// The worker that parses a spreadsheet or form data: a large file takes seconds.
import { serveTasks } from '../../core/task-server'
import { TASKS } from './sheet-tasks'

serveTasks(TASKS)
