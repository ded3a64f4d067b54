// A server on the loopback address that answers like the three kinds of AI service. The services' own
// client libraries accept these streams.
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { setImmediate as turn } from 'node:timers/promises'

const data = (event: object) => `data: ${JSON.stringify(event)}\n\n`

/** How each kind streams these pieces. An answer without an end word has broken off. */
export const STREAMS = {
  anthropic: (pieces: string[], end?: 'end_turn' | 'max_tokens') =>
    [
      { type: 'message_start', message: { role: 'assistant', content: [], usage: {} } },
      { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
      { type: 'ping' },
      ...pieces.map(text => {
        return { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } }
      }),
      ...(end
        ? [
            { type: 'content_block_stop', index: 0 },
            { type: 'message_delta', delta: { stop_reason: end }, usage: { output_tokens: 1 } },
            { type: 'message_stop' }
          ]
        : [])
    ]
      .map(event => `event: ${event.type}\r\n${data(event)}`)
      .join(''),
  openai: (pieces: string[], end?: 'stop' | 'length') =>
    [
      ': a comment\n\n',
      ...pieces.map(content =>
        data({ choices: [{ index: 0, delta: { role: 'assistant', content } }] })
      ),
      ...(end
        ? [data({ choices: [{ index: 0, delta: {}, finish_reason: end }] }), 'data: [DONE]\n\n']
        : [])
    ].join(''),
  gemini: (pieces: string[], end?: 'STOP' | 'MAX_TOKENS' | 'SAFETY') =>
    pieces
      .map((text, i) => {
        const finishReason = i === pieces.length - 1 ? end : undefined
        return data({ candidates: [{ content: { parts: [{ text }] }, finishReason }] })
      })
      .join('')
}

interface ServiceRequest {
  path: string
  headers: IncomingMessage['headers']
  // biome-ignore lint/suspicious/noExplicitAny: each kind of service has its own
  body: any
}

export type ServiceAnswer = (
  request: ServiceRequest,
  response: ServerResponse
) => string | undefined | Promise<string | undefined>

/** Starts the server; `answer` gives a whole body, or writes one itself. `close` ends it. */
export async function startAiService(answer: ServiceAnswer) {
  const requests: ServiceRequest[] = []
  const server = createServer(async (message, response) => {
    const body = message.method === 'POST' ? await json(message) : undefined
    const request = { path: message.url ?? '', headers: message.headers, body }
    requests.push(request)
    const whole = await answer(request, response)
    if (whole !== undefined) response.end(whole)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const close = () => server.close().closeAllConnections()
  return { requests, close, base: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

/** Sends each byte as a chunk of its own. */
export async function drip(response: ServerResponse, text: string): Promise<void> {
  for (const byte of Buffer.from(text)) {
    response.write(Uint8Array.of(byte))
    await turn()
  }
  response.end()
}
