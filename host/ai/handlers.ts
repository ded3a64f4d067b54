// What a page may ask of the AI connector.
import type { Handlers } from '../handlers'
import { askingWindow } from '../requests'
import { isOpen, send } from '../windows'
import { cancel, chat, listModels } from './connector'
import { keyState, setKey } from './keys'

export const aiHandlers = {
  aiKeySet: setKey,
  aiKeyState: keyState,
  aiModels: listModels,
  aiChat(id, request) {
    const window = askingWindow()
    return chat(id, request, piece => {
      if (window && isOpen(window)) send(window, 'onAiChunk', { id, piece })
      // Nobody is left to read it, and the service charges by the word.
      else cancel(id)
    })
  },
  aiCancel: cancel
} satisfies Partial<Handlers>
