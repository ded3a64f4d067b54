// How each kind of AI service is spoken to: its headers, its addresses, and what its answers mean.
import { byName } from '../../common/by-name'
import type { AiAnswer, AiChatRequest, AiModelInfo, AiProvider } from '../contract'

/** One event of a streamed answer. */
interface ChatEvent {
  piece?: string
  /** The answer is complete, or ends here for this reason. */
  end?: 'whole' | AiAnswer['cut']
  /** What went wrong at the service. */
  error?: string
}

/**
 * The connector puts `base` or the user's address before the paths given here, and hands each
 * event of the answer to `readEvent`.
 */
interface Service {
  /** As sentences call it. */
  name: string
  /** Its address unless the user gives another one. */
  base: string
  /**
   * Where this is true, a request without a saved key fails before it is sent.
   */
  needsKey: boolean
  /**
   * The key is "" when none is saved.
   */
  headers(key: string): Record<string, string>
  models: string
  readModels(answer: Json): AiModelInfo[]
  chat(request: AiChatRequest): { path: string; body: object }
  /**
   * Gets an empty object for data that is no JSON object, so it must cope with missing fields. An
   * `error` makes the connector give up the answer, while a piece and an end may come together.
   */
  readEvent(event: Json): ChatEvent
}

/** A service may answer anything, so every step of the way may be missing. */
// biome-ignore lint/suspicious/noExplicitAny: the shape of other people's JSON
export type Json = any

/**
 * In tokens, for requests that name no limit of their own. The connector's constant of the same
 * name counts characters.
 */
const LONGEST_ANSWER = 4096

const text = (value: unknown): string => (typeof value === 'string' ? value : '')
/**
 * Empty entries are dropped too, so callers can take the rest apart without a check for null.
 */
const list = (value: unknown): Json[] => (Array.isArray(value) ? value.filter(Boolean) : [])
/**
 * Stays empty when the event has no error; an error without a readable message becomes "unknown".
 */
const errorIn = (event: Json) => event?.error && (text(event.error.message) || 'unknown')

/** The words by which services say that an answer isn't whole. */
const CUTS = byName<AiAnswer['cut']>({
  length: 'length',
  max_tokens: 'length',
  model_context_window_exceeded: 'length',
  refusal: 'service',
  content_filter: 'service',
  safety: 'service',
  recitation: 'service',
  blocklist: 'service',
  prohibited_content: 'service',
  spii: 'service',
  language: 'service',
  other: 'service'
})
/**
 * Gemini's "MAX_TOKENS" becomes "length", and a word that isn't in the table, such as "stop",
 * means a whole answer. No word at all means that the answer goes on.
 */
const endedBy = (word: unknown): ChatEvent['end'] =>
  word ? (CUTS.get(String(word).toLowerCase()) ?? 'whole') : undefined

/**
 * A model with only an `id` of "m1" is also shown as "m1"; one with neither an id nor a name is
 * left out.
 */
const namedModels = (answer: Json): AiModelInfo[] =>
  list(answer?.data ?? answer?.models)
    .map(({ id, name, display_name }: Json) => ({
      id: text(id) || text(name),
      name: text(display_name) || text(id) || text(name)
    }))
    .filter(({ id }) => id)

export const SERVICES: Record<AiProvider, Service> = {
  anthropic: {
    name: 'Claude',
    base: 'https://api.anthropic.com',
    needsKey: true,
    headers: key => ({ 'x-api-key': key, 'anthropic-version': '2023-06-01' }),
    models: '/v1/models?limit=100',
    readModels: namedModels,
    chat({ model, system, doc, messages, maxTokens = LONGEST_ANSWER }) {
      // The document is a block of its own because the cache mark covers everything up to and
      // including the block that carries it.
      const instructions: object[] = [{ type: 'text', text: system }]
      // Further questions about the same document then cost less.
      if (doc) instructions.push({ type: 'text', text: doc, cache_control: { type: 'ephemeral' } })
      const body = { model, max_tokens: maxTokens, system: instructions, messages, stream: true }
      return { path: '/v1/messages', body }
    },
    readEvent(event) {
      const { type, delta } = event
      if (type === 'error') return { error: errorIn(event) ?? 'unknown' }
      // Deltas of other kinds carry no answer text and add nothing.
      if (type === 'content_block_delta' && delta?.type === 'text_delta')
        return { piece: text(delta.text) }
      // The stop reason comes in an earlier event, and the connector keeps the first end it gets.
      // So "max_tokens" stays "length" although this "whole" follows.
      if (type === 'message_stop') return { end: 'whole' }
      return { end: endedBy(delta?.stop_reason) }
    }
  },

  gemini: {
    name: 'Gemini',
    base: 'https://generativelanguage.googleapis.com/v1beta',
    needsKey: true,
    headers: key => ({ 'x-goog-api-key': key }),
    models: '/models?pageSize=200',
    // Models that can't generate text content are left out. "models/x" becomes "x", since the path
    // in `chat` adds "models/" itself.
    readModels: answer =>
      list(answer?.models)
        .filter(model => list(model?.supportedGenerationMethods).includes('generateContent'))
        .map(({ name, displayName }) => ({
          id: text(name).replace(/^models\//, ''),
          name: text(displayName) || text(name)
        })),
    chat({ model, system, doc, messages, maxTokens = LONGEST_ANSWER }) {
      // Leaves out a missing document instead of sending an empty part.
      const parts = (...texts: (string | undefined)[]) =>
        texts.filter(Boolean).map(part => ({ text: part }))
      // `alt=sse` asks for server-sent events, the only form that the connector's reader
      // understands.
      return {
        path: `/models/${encodeURIComponent(model)}:streamGenerateContent?alt=sse`,
        body: {
          systemInstruction: { parts: parts(system, doc) },
          contents: messages.map(({ role, content }) => ({
            role: role === 'assistant' ? 'model' : 'user',
            parts: parts(content)
          })),
          generationConfig: { maxOutputTokens: maxTokens }
        }
      }
    },
    readEvent(event) {
      // Without candidates this is undefined, and the event then yields an empty piece and no end.
      const [candidate] = list(event.candidates)
      return {
        error: errorIn(event),
        piece: list(candidate?.content?.parts)
          .map(part => text(part?.text))
          .join(''),
        end: endedBy(candidate?.finishReason)
      }
    }
  },

  openai: {
    name: 'the AI service',
    base: 'https://api.openai.com/v1',
    needsKey: false,
    // Without a key the header is left out altogether, as a server on this computer may need none.
    headers: key => (key ? { authorization: `Bearer ${key}` } : ({} as Record<string, string>)),
    models: '/models',
    readModels: namedModels,
    chat({ model, system, doc, messages }) {
      const instructions = { role: 'system', content: doc ? `${system}\n\n${doc}` : system }
      const body = { model, messages: [instructions, ...messages], stream: true }
      return { path: '/chat/completions', body }
    },
    readEvent(event) {
      // An event with an empty `choices` list adds nothing and ends nothing.
      const [choice] = list(event.choices)
      return {
        error: errorIn(event),
        piece: text(choice?.delta?.content),
        end: endedBy(choice?.finish_reason)
      }
    }
  }
}
