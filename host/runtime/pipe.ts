// The private pipe through which the host steers the browser: commands, their answers, and events.
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

/** The whole browser, or one of its pages. */
export interface Session {
  send<Name extends keyof Commands>(
    method: Name,
    params?: Commands[Name]['paramsType'][0]
  ): Promise<Commands[Name]['returnType']>
  on<Name extends keyof Events>(event: Name, listener: (facts: Events[Name][0]) => void): void
}

interface Message {
  id?: number
  method?: string
  params?: unknown
  sessionId?: string
  result?: unknown
  error?: { message: string }
}

export class Pipe {
  #input: Writable
  #last = 0
  #waiting = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>()
  #listeners = new Map<string, ((facts: never) => void)[]>()

  constructor(input: Writable, output: Readable) {
    this.#input = input
    // The browser may end while a command is on its way.
    input.on('error', () => {})
    let begun: Buffer[] = []
    output.on('data', (block: Buffer) => {
      for (let end = block.indexOf(0); end >= 0; end = block.indexOf(0)) {
        const message = Buffer.concat([...begun, block.subarray(0, end)]).toString()
        begun = []
        block = block.subarray(end + 1)
        this.#take(JSON.parse(message))
      }
      if (block.length) begun.push(block)
    })
    output.on('close', () => {
      for (const { reject } of this.#waiting.values()) reject(new Error('The browser has ended.'))
      this.#waiting.clear()
    })
  }

  /** The browser itself, or the page of a session that it opened. */
  session(sessionId?: string): Session {
    return {
      send: (method, params) => this.#send(method, params, sessionId) as never,
      on: (event, listener) => {
        const key = `${sessionId ?? ''} ${String(event)}`
        this.#listeners.set(key, [...(this.#listeners.get(key) ?? []), listener])
      }
    }
  }

  #send(method: string, params: unknown, sessionId?: string): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++this.#last
      this.#waiting.set(id, { resolve, reject })
      this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  #take({ id, method, params, sessionId, result, error }: Message): void {
    if (id === undefined) {
      const listeners = this.#listeners.get(`${sessionId ?? ''} ${method}`) ?? []
      for (const listener of listeners) listener(params as never)
      return
    }
    const waiting = this.#waiting.get(id)
    this.#waiting.delete(id)
    if (error) waiting?.reject(new Error(error.message))
    else waiting?.resolve(result)
  }
}
