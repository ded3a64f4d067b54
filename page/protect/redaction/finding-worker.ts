// The worker of Find & redact.
import { serveTasks } from '../../core/task-server'
import { TASKS } from './finding-tasks'

serveTasks(TASKS)
