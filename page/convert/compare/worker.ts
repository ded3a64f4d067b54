// The comparison worker: words and pixels are compared here, off the window's thread.
import { serveTasks } from './tasks'

const serve = serveTasks(message => postMessage(message))

addEventListener('message', event => serve(event.data))
