// The pane in which people talk with an AI service about the open document.
import { useEffect, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { IconButton, useFocusReturn } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { PaneResizer } from '../../viewer/panes/pane-resizer'
import { chatOf, clearChat } from '../chat'
import { aiBase, missing } from '../services'
import { aiSettings } from '../settings'
import { Conversation } from './conversation'
import { AiSetup } from './setup'
import './ai.css'

const MIN_WIDTH = 280
const MAX_WIDTH = 720

const setUi = (patch: Partial<typeof app.ui>) => {
  Object.assign(app.ui, patch)
  app.notify()
}

export function AiPane({ doc }: { doc: Doc }) {
  const { aiWidth, aiSetup } = app.ui
  const { preset, model } = aiSettings()
  const [need, setNeed] = useState<string>()
  const [changes, setChanges] = useState(0)
  useFocusReturn()
  useEffect(() => {
    let isCurrent = true
    void attempt(async () => {
      const found = await missing()
      if (isCurrent) setNeed(found)
    })
    return () => {
      isCurrent = false
    }
  }, [preset, model, aiBase(), aiSetup, changes])

  return (
    <aside class="ai-pane" style={{ width: `${aiWidth}px` }} aria-label="AI helper">
      <PaneResizer
        width={aiWidth}
        min={MIN_WIDTH}
        max={MAX_WIDTH}
        edge="left"
        onResize={width => setUi({ aiWidth: width })}
      />
      <header class="pane-header">
        <h2>AI helper</h2>
        <IconButton
          icon="square-pen"
          label="Start a new conversation"
          disabled={!chatOf(doc).turns.length}
          onClick={() => clearChat(doc)}
        />
        <IconButton
          icon="settings-2"
          label="Set up the AI helper"
          on={!!aiSetup}
          onClick={() => setUi({ aiSetup: !aiSetup })}
        />
        <IconButton icon="x" label="Close" onClick={() => setUi({ aiPane: false })} />
      </header>
      {need === undefined ? null : need || aiSetup ? (
        <div class="ai-setup-view">
          <p class="ai-hint">
            The AI helper answers questions about your PDF, summarizes it, and explains, translates
            or rewrites text. It uses an AI service you choose, with your own key, or a free AI
            program on this computer.
          </p>
          <AiSetup
            changed={() => {
              setUi({ aiSetup: true })
              setChanges(changes => changes + 1)
            }}
            done={need ? undefined : () => setUi({ aiSetup: false })}
          />
          {need && preset && <p class="ai-hint">{need}</p>}
        </div>
      ) : (
        <Conversation doc={doc} />
      )}
    </aside>
  )
}
