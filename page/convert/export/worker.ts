// The export worker: layout analysis and the writers run here, off the window's thread.
import { serveTasks } from './tasks'

const serve = serveTasks(message => {
  const isBytes = 'result' in message && message.result instanceof Uint8Array
  postMessage(message, { transfer: isBytes ? [(message.result as Uint8Array).buffer] : [] })
})

addEventListener('message', event => serve(event.data))
