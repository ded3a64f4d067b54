// The question before text leaves the computer.
import { useState } from 'preact/hooks'
import { Button, CheckBox, Modal } from '../../core/controls'
import type { DialogProps } from '../../core/dialogs'
import { listed } from '../../core/listed'
import { presetOf } from '../services'
import './ai.css'

interface ConsentProps extends DialogProps<{ ok: true; again: boolean }> {
  what: string
  service: string
}

export function ConsentDialog({ what, service, close }: ConsentProps) {
  const [again, setAgain] = useState(false)
  return (
    <Modal
      title="Send text to the AI service?"
      icon="sparkles"
      onClose={() => close()}
      footer={
        <>
          <span class="dialog-remember">
            <CheckBox label="Don't ask me again" value={again} onChange={setAgain} />
          </span>
          {/* A key that was meant for the question before must not send anything. */}
          <Button label="Cancel" focus onClick={() => close()} />
          <Button label="Send" kind="main" onClick={() => close({ ok: true, again })} />
        </>
      }
    >
      <div class="ai-consent">
        <p>
          To answer, Vellumora will send {listed([what])} to <b translate={false}>{service}</b>
          {presetOf()?.needsKey !== false && ', using your key'}. It will not ask again for this
          document while it is open.
        </p>
        <p class="ai-hint">
          That service may keep what it receives, under its own terms. Do not send private records,
          such as patient or student information, unless you are allowed to share them with that
          service. To keep everything on this computer, use Ollama or LM Studio (Options &gt; AI
          helper).
        </p>
      </div>
    </Modal>
  )
}
