// Conversations with the AI service, one for each open document: asking, consent, and the answer as it
// arrives.
import type { AiAnswer, AiChatRequest, AiMessage } from '../../host/contract'
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'
import { mustHaveFilePages } from '../core/document/file-pages'
import { allows, removeSecurity } from '../core/document/permissions'
import { errorText } from '../core/errors'
import { signal } from '../core/hook'
import { uid } from '../core/util'
import { velm } from '../core/velm'
import { docContext, pageList } from './context'
import { REWRITES, type Rewrite } from './rewrites'
import {
  aiBase,
  type ChosenModel,
  chosenModel,
  isLocal,
  missing,
  presetOf,
  serviceName
} from './services'
import { aiSettings, saveAi } from './settings'
import { DOCUMENT_INSTRUCTIONS, WRITING_INSTRUCTIONS } from './texts'

export interface AiTurn extends AiMessage {
  /** Stands in the pane for a long request. */
  shown?: string
  /** The answer is still arriving. */
  pending?: boolean
  /** The content says what went wrong. */
  error?: boolean
  cut?: AiAnswer['cut']
  /** The pages whose text was sent. */
  pages?: number[]
  /** They are only some of the document's. */
  partial?: boolean
}

interface AiChat {
  turns: AiTurn[]
  /** The running request, from its first preparations on. */
  busy?: { id: string; control: AbortController }
}

const chats = new WeakMap<Doc, AiChat>()

/** Redraws what shows a growing answer: the whole window needn't follow it. */
export const answerGrown = signal<[]>()
let isFrameAsked = false

/** Once a frame, however fast the pieces come. */
function redrawGrowing(): void {
  if (isFrameAsked) return
  isFrameAsked = true
  requestAnimationFrame(() => {
    isFrameAsked = false
    answerGrown()
  })
}

export function chatOf(doc: Doc): AiChat {
  const chat = chats.get(doc) ?? { turns: [] }
  chats.set(doc, chat)
  return chat
}

export const busy = (doc: Doc): boolean => !!chatOf(doc).busy

export function stopAsking(doc: Doc): void {
  const running = chatOf(doc).busy
  if (!running) return
  running.control.abort()
  void stop(running.id)
}

export function clearChat(doc: Doc): void {
  stopAsking(doc)
  // A request that is still ending keeps to the old conversation.
  chats.delete(doc)
  app.notify()
}

/** Who gets the pieces of each running answer. */
const receivers = new Map<string, (piece: string) => void>()
let hears = false

type Question = Omit<AiChatRequest, 'provider' | 'base' | 'model'>

/** Sends one request to a service that `consent` has given. `stop(id)` ends it early. */
export async function send(
  id: string,
  service: ChosenModel,
  question: Question,
  receive: (piece: string) => void = () => {}
): Promise<AiAnswer> {
  if (!hears) velm.onAiChunk(({ id, piece }) => receivers.get(id)?.(piece))
  hears = true
  receivers.set(id, receive)
  try {
    return await velm.aiChat(id, { ...service, ...question })
  } finally {
    receivers.delete(id)
  }
}

export const stop = (id: string): Promise<boolean> => velm.aiCancel(id)

/** Whether the service is ready; else the pane shows what has to be set up. */
export async function isReady(): Promise<boolean> {
  const need = await missing()
  if (!need) return true
  Object.assign(app.ui, { aiPane: true, aiSetup: true })
  app.toast(need)
  return false
}

/** Whether the document's text can and may be taken out of it; says so when not. */
export function mayRead(doc: Doc): boolean {
  mustHaveFilePages(doc, 'form')
  if (allows(doc.info, 'copy')) return true
  app.toast(
    'The author of this PDF does not allow copying its text, so Vellumora will not send it to an AI service.',
    'error',
    { label: 'Remove security', run: () => removeSecurity(doc), docId: doc.id }
  )
  return false
}

export const NO_WORDS =
  'There are no words to read on these pages. If it is a scan, use Convert > Recognize text first.'

/** For each document, the service that the user has agreed to send its text to. */
const agreed = new WeakMap<Doc, string>()

/**
 * Asks before text leaves the computer: "the text of this PDF". Answers the service that may have it, or
 * null: while the question stands, another window may choose a different one.
 */
export async function consent(what: string, doc: Doc): Promise<ChosenModel | null> {
  const chosen = chosenModel()
  const service = `${presetOf()?.id}|${aiBase()}`
  if (isLocal() || aiSettings().ask === false || agreed.get(doc) === service) return chosen
  const answer = await app.dialog<{ ok: boolean; again: boolean }>('ai-consent', {
    what,
    service: serviceName()
  })
  if (!answer?.ok) return null
  if (answer.again) await saveAi({ ask: false })
  agreed.set(doc, service)
  return chosen
}

interface AskOptions {
  /** Send the request alone, without the document. */
  plain?: boolean
  /** The pages to look at. */
  only?: number[]
  shown?: string
  maxTokens?: number
}

/** Asks about the document. The answer's turn, or null when nothing was sent. */
export async function ask(
  doc: Doc,
  request: string,
  options: AskOptions = {}
): Promise<AiTurn | null> {
  const chat = chatOf(doc)
  if (chat.busy) return null
  const running = { id: uid(), control: new AbortController() }
  // From now on, so that a second click asks nothing while the pages are read.
  chat.busy = running
  app.notify()
  // Nobody is left to read the answer, which may not even have begun.
  const unsubscribe = app.onUI(() => doc.closed && stopAsking(doc))
  try {
    const question = await prepare(doc, chat, request, options, running.control.signal)
    return question && (await converse(chat, running.id, question, options.shown))
  } finally {
    unsubscribe()
    chat.busy = undefined
    app.notify()
  }
}

type Prepared = Question & Pick<AiTurn, 'pages' | 'partial'> & { service: ChosenModel }

/** What will be sent, after everything that could forbid it. Null, with a notice, when something does. */
async function prepare(
  doc: Doc,
  chat: AiChat,
  request: string,
  { plain, only, maxTokens }: AskOptions,
  signal: AbortSignal
): Promise<Prepared | null> {
  if (!(await isReady())) return null
  const question: AiMessage = { role: 'user', content: request }
  if (plain) {
    const service = await consent('the text you chose', doc)
    if (!service || signal.aborted) return null
    return { service, system: WRITING_INSTRUCTIONS, messages: [question], maxTokens }
  }
  if (!mayRead(doc)) return null
  const context = await docContext(doc, request, only, () => signal.throwIfAborted()).catch(
    failure => {
      if (signal.aborted) return null
      throw failure
    }
  )
  if (!context) return null
  const { text, pages, partial, empty } = context
  if (empty) {
    app.toast(NO_WORDS, 'error')
    return null
  }
  const what = partial
    ? `pages ${pageList(pages)} of this PDF`
    : only?.length === 1
      ? `page ${pageList(only)} of this PDF`
      : 'the text of this PDF'
  const service = await consent(what, doc)
  if (!service || signal.aborted) return null
  const messages = [...history(chat), question]
  return { service, system: DOCUMENT_INSTRUCTIONS, doc: text, messages, maxTokens, pages, partial }
}

const MOST_TURNS = 8
const LONGEST_TURN = 3000

/** The latest turns. A question whose answer failed is left out with it: many models want them to alternate. */
function history({ turns }: AiChat): AiMessage[] {
  return turns
    .filter((turn, i) => {
      const answer = turn.role === 'user' ? turns[i + 1] : turn
      return answer && !answer.error && !answer.pending
    })
    .slice(-MOST_TURNS)
    .map(({ role, content }) => ({ role, content: shorten(content, LONGEST_TURN) }))
}

/** The first so many characters, none of them cut in half. */
export const start = (text: string, length: number): string =>
  text.slice(0, length).replace(/\p{Cs}$/u, '')

const shorten = (text: string, length: number): string =>
  text.length > length ? `${start(text, length)}…` : text

async function converse(
  chat: AiChat,
  id: string,
  { service, pages, partial, ...question }: Prepared,
  shown?: string
): Promise<AiTurn> {
  const turn: AiTurn = { role: 'assistant', content: '', pending: true, pages, partial }
  chat.turns.push({ ...question.messages.at(-1)!, shown }, turn)
  app.ui.aiPane = true
  app.notify()
  try {
    const { text, cut } = await send(id, service, question, piece => {
      turn.content += piece
      redrawGrowing()
    })
    turn.content = text || turn.content
    turn.cut = cut
    if (!turn.content.trim()) {
      turn.content = 'The AI service sent back an empty answer.'
      turn.error = true
    }
  } catch (failure) {
    turn.content = errorText(failure)
    turn.error = true
  }
  turn.pending = false
  return turn
}

/** The words that the user chose, as the pane shows them. */
const quote = (text: string, length: number) => `“${shorten(text, length)}”`

export const explain = (doc: Doc, text: string, page: number): Promise<AiTurn | null> =>
  ask(
    doc,
    `Explain this passage from page ${page + 1} in plain words, as if to someone new to the subject:\n\n"${text}"`,
    { only: [page], shown: `Explain: ${quote(text, 120)}` }
  )

export const translateText = (doc: Doc, text: string, language: string): Promise<AiTurn | null> =>
  ask(doc, `Translate this text into ${language}:\n\n${text}`, {
    plain: true,
    shown: `Translate into ${language}: ${quote(text, 100)}`
  })

export const rewrite = (doc: Doc, text: string, kind: Rewrite): Promise<AiTurn | null> =>
  ask(doc, `Rewrite this text ${REWRITES[kind]}. Keep its meaning:\n\n${text}`, {
    plain: true,
    shown: `Rewrite ${REWRITES[kind]}: ${quote(text, 100)}`
  })
