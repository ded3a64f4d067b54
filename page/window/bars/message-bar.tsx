// The first three messages of a document, one line each, over its pages.
import { app } from '../../core/app'
import { Icon, IconButton } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { type DocMessage, dismiss, messagesOf } from '../../core/document/messages'
import './message-bar.css'

export function MessageBar({ doc }: { doc: Doc }) {
  // Only the first three are drawn; a fourth moves up once one of them is dismissed.
  const messages = messagesOf(doc).slice(0, 3)
  if (!messages.length) return null
  return (
    <div class="message-bar" role="status" aria-live="polite">
      {messages.map(message => (
        <div key={message.id} class={`message message-${message.kind}`}>
          <Icon name={message.icon} />
          <div>
            <span>{message.text}</span>
            {message.actions.map(action => (
              <button key={action.label} type="button" onClick={() => runAction(action)}>
                {action.label}
              </button>
            ))}
          </div>
          <IconButton
            icon="x"
            label="Hide this message"
            tip="Hide"
            onClick={() => dismiss(doc, message.id)}
          />
        </div>
      ))}
    </div>
  )
}

/**
 * The click handler doesn't wait for this promise, so a failure has to be caught here or it would
 * end as an unhandled rejection. The redraw follows in either case, as an action may have changed
 * something before it failed. The run function is called on its own, without its action as "this".
 */
async function runAction({ run }: DocMessage['actions'][number]) {
  try {
    await run()
  } catch (error) {
    app.error(error)
  }
  app.notify()
}
