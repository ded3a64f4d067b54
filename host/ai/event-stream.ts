// Server-sent events: the data of each event, from bytes that may be cut anywhere.

/** Services put an event's data on one line, so every "data:" line is one event. */
export function eventReader(take: (data: string) => void) {
  const decoder = new TextDecoder()
  let rest = ''
  const takeLine = (line: string) => {
    if (line.startsWith('data:')) take(line.slice('data:'.length).trim())
  }
  return {
    push(bytes: Uint8Array): void {
      const text = decoder.decode(bytes, { stream: true })
      rest += text
      // Looking through a line without an end from its start each time would take ever longer.
      if (!text.includes('\n')) return
      const lines = rest.split('\n')
      rest = lines.pop()!
      for (const line of lines) takeLine(line)
    },
    /** The last event may lack its line end. */
    end(): void {
      takeLine(rest + decoder.decode())
    }
  }
}
