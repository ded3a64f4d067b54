// The AI helper's setup as a dialog.
import { Button, Modal } from '../../core/controls'
import type { DialogProps } from '../../core/dialogs'
import { AiSetup } from './setup'

export function SetupDialog({ close }: DialogProps) {
  return (
    <Modal
      title="AI helper"
      icon="sparkles"
      size="mid"
      onClose={() => close()}
      footer={<Button label="Close" onClick={() => close()} />}
    >
      <AiSetup />
    </Modal>
  )
}
