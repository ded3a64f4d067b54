// The conversation about a document: ready-made requests, the turns so far, and the box for questions.
import { useEffect, useLayoutEffect, useRef } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, IconButton, openByKey, scrollAcross } from '../../core/controls'
import { Select } from '../../core/controls/form'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { useRedraw } from '../../core/redraw'
import { velm } from '../../core/velm'
import {
  type AiTurn,
  answerGrown,
  ask,
  busy,
  chatOf,
  explain,
  rewrite,
  stopAsking,
  translateText
} from '../chat'
import { pageList } from '../context'
import { addAnswerAsNote } from '../note'
import { REWRITE_CHOICES } from '../rewrites'
import { withSelection } from '../selection'
import { isLocal, serviceName } from '../services'
import { aiSettings, saveAi } from '../settings'
import { AI_LANGUAGES, REQUESTS } from '../texts'
import { AiAnswer, plainAnswer } from './answer'

export function Conversation({ doc }: { doc: Doc }) {
  return (
    <>
      <Requests doc={doc} />
      <Turns doc={doc} />
      <QuestionBox doc={doc} />
      <p class="ai-caution">
        AI answers can be wrong. Check anything important against the document.
      </p>
    </>
  )
}

function Requests({ doc }: { doc: Doc }) {
  const { lang } = aiSettings()
  const page = doc.view.page
  const isBusy = busy(doc)
  const button = (label: string, work: () => unknown) => (
    <button type="button" class="ai-request" disabled={isBusy} onClick={() => attempt(work)}>
      {label}
    </button>
  )
  const about = (request: string, shown: string, only?: number[]) => () =>
    ask(doc, request, { shown, only })
  const languages = AI_LANGUAGES.includes(lang) ? AI_LANGUAGES : [lang, ...AI_LANGUAGES]
  return (
    <div class="ai-requests" onWheel={scrollAcross}>
      {button('Summarize', about(REQUESTS.summary, 'Summarize this document'))}
      {button('This page', about(REQUESTS.page(page + 1), `Summarize page ${page + 1}`, [page]))}
      {button('To-dos', about(REQUESTS.actions, 'Dates, deadlines and things to do'))}
      {button('Key terms', about(REQUESTS.terms, 'Explain the key terms'))}
      {button('Study questions', about(REQUESTS.questions, 'Make study questions'))}
      {button('Explain selection', () =>
        withSelection(doc, ({ text, page }) => explain(doc, text, page))
      )}
      <span class="ai-pair">
        {button('Translate selection', () =>
          withSelection(doc, ({ text }) => translateText(doc, text, lang))
        )}
        <Select
          label="Language"
          value={lang}
          options={languages.map(name => [name, name])}
          disabled={isBusy}
          onChange={lang => attempt(() => saveAi({ lang }))}
        />
      </span>
      <select
        class="ai-request"
        aria-label="Rewrite selection"
        value=""
        disabled={isBusy}
        onKeyDown={openByKey}
        onChange={event => {
          const [kind] = REWRITE_CHOICES[event.currentTarget.selectedIndex - 1]!
          event.currentTarget.selectedIndex = 0
          void attempt(() => withSelection(doc, ({ text }) => rewrite(doc, text, kind)))
        }}
      >
        <option value="">Rewrite selection…</option>
        {REWRITE_CHOICES.map(([kind, label]) => (
          <option key={kind} value={kind}>
            {label}
          </option>
        ))}
      </select>
    </div>
  )
}

/** So near the end, the list follows an answer that grows. */
const NEAR_PX = 40

function Turns({ doc }: { doc: Doc }) {
  const redraw = useRedraw()
  const list = useRef<HTMLDivElement>(null)
  /** The user hasn't scrolled up to read. */
  const follows = useRef(true)
  const { turns, busy } = chatOf(doc)
  const last = turns.at(-1)
  const toEnd = () => list.current?.scrollTo(0, list.current.scrollHeight)
  useEffect(() => answerGrown.listen(redraw), [])
  useLayoutEffect(toEnd, [doc, turns.length])
  useLayoutEffect(() => {
    if (follows.current) toEnd()
  }, [last?.content, last?.pending])
  return (
    <div
      class="ai-turns"
      role="log"
      aria-label="Conversation"
      aria-busy={!!last?.pending}
      ref={list}
      onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
        follows.current = scrollHeight - scrollTop - clientHeight < NEAR_PX
      }}
    >
      {!turns.length && !busy && <Welcome doc={doc} />}
      {turns.map((turn, i) =>
        turn.role === 'user' ? (
          <p key={i} class="ai-question" dir="auto" translate={!isTyped(turn)}>
            {turn.shown ?? turn.content}
          </p>
        ) : (
          <Answer key={i} doc={doc} turn={turn} />
        )
      )}
      {busy && !last?.pending && <Waiting />}
    </div>
  )
}

function Welcome({ doc }: { doc: Doc }) {
  const { model } = aiSettings()
  return (
    <div class="ai-welcome">
      <p>
        Ask anything about <b translate={false}>{doc.name}</b>, or pick a request above.
      </p>
      <p class="ai-hint">
        Using {serviceName()}
        {model && ` · ${model}`}.{' '}
        {isLocal()
          ? 'Nothing leaves this computer.'
          : 'What you ask and the document text go to that service.'}
      </p>
    </div>
  )
}

/** The user's own words, and none of the ready-made requests. */
const isTyped = ({ shown, content }: AiTurn) => !shown || content.startsWith(`${shown}\n`)

const Waiting = () => <div class="ai-waiting" role="status" aria-label="Waiting for the answer" />

const CUTS: Record<NonNullable<AiTurn['cut']>, string> = {
  length: 'This answer is not complete: it reached the longest length. Ask the AI helper to go on.',
  service: 'This answer is not complete: the AI service ended it early.',
  connection: 'This answer is not complete: the connection broke.'
}

function Answer({ doc, turn }: { doc: Doc; turn: AiTurn }) {
  const { content, pending, error, cut, partial, pages } = turn
  if (!content) return <Waiting />
  if (error)
    return (
      <p class="ai-error" role="alert">
        {content}
      </p>
    )
  const copy = async () => {
    await velm.writeClipboard({ text: plainAnswer(content) })
    app.toast('Copied.', 'ok', undefined, 1500)
  }
  return (
    <div class="ai-answer">
      <div class="ai-text" translate={false}>
        <AiAnswer text={content} doc={doc} />
      </div>
      {cut && <p class="ai-cut">{CUTS[cut]}</p>}
      {!pending && partial && (
        <p class="ai-hint">Read only pages {pageList(pages ?? [])} of this long document.</p>
      )}
      {!pending && (
        <div class="ai-answer-tools">
          <IconButton icon="copy" label="Copy" onClick={() => attempt(copy)} />
          <IconButton
            icon="sticky-note"
            label="Put on this page as a note"
            onClick={() => attempt(() => addAnswerAsNote(doc, plainAnswer(content)))}
          />
        </div>
      )}
    </div>
  )
}

/** What is typed for each document and not sent yet. */
const drafts = new WeakMap<Doc, string>()

function QuestionBox({ doc }: { doc: Doc }) {
  const redraw = useRedraw()
  const box = useRef<HTMLTextAreaElement>(null)
  const text = drafts.get(doc) ?? ''
  const isBusy = busy(doc)
  useEffect(() => {
    // It also comes back after a presentation, or with the next document.
    if (app.ui.aiFocus) box.current?.focus()
    app.ui.aiFocus = false
  }, [])

  const type = (value: string) => {
    drafts.set(doc, value)
    redraw()
  }
  const send = async () => {
    if (!text.trim() || isBusy) return
    type('')
    let isSent = false
    await attempt(async () => {
      isSent = !!(await ask(doc, text))
    })
    // A question that wasn't sent can be mended and sent again.
    if (!isSent && !drafts.get(doc)) type(text)
  }
  return (
    <div class="ai-box">
      <textarea
        ref={box}
        rows={2}
        dir="auto"
        aria-label="Your question"
        placeholder="Ask about this PDF… (Enter sends, Shift+Enter for a new line)"
        value={text}
        onInput={event => type(event.currentTarget.value)}
        onKeyDown={event => {
          if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return
          event.preventDefault()
          void send()
        }}
      />
      {isBusy ? (
        <Button
          label="Stop"
          onClick={() => {
            stopAsking(doc)
            // This button goes, and the keyboard shall stay here.
            box.current?.focus()
          }}
        />
      ) : (
        <IconButton icon="send" label="Send" disabled={!text.trim()} onClick={send} />
      )}
    </div>
  )
}
