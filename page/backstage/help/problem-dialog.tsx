// The problem log, for whoever helps the user.
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks'
import { copyDetails } from '../../core/app'
import { Button, Modal } from '../../core/controls'
import type { DialogProps } from '../../core/dialogs'
import { attempt } from '../../core/job'
import { velm } from '../../core/velm'
import './help.css'

/**
 * Both limits count from the end of the log. Of 300 lines the window shows the last 200, and Copy
 * details takes the last 80, so the copied text can be shorter than what is on view.
 */
const LINES_SHOWN = 200
const LINES_COPIED = 80
const NOTHING = 'No problems noted.'

export function ProblemDialog({ close }: DialogProps) {
  // Null means that the log is still being read and shows "Reading…". An empty array means that
  // there is nothing to show, and the text then falls back to NOTHING.
  const [lines, setLines] = useState<string[] | null>(null)
  useEffect(() => {
    // Blank lines are dropped, the one after a final line break included. An empty log would
    // otherwise split into one empty string, count as a line and leave Clear enabled.
    const read = (log: string) => setLines(log.split(/\r?\n/).filter(line => line.trim()))
    // A log that cannot be read looks the same as an empty one; without the second handler the
    // window would stay at "Reading…".
    velm.logRead().then(read, () => setLines([]))
  }, [])
  const shown = useRef<HTMLPreElement>(null)
  // What has just gone wrong stands at the end.
  useLayoutEffect(() => {
    shown.current!.scrollTop = shown.current!.scrollHeight
  }, [lines])
  const clear = async () => {
    // The list empties only once the log itself has been cleared. If that fails, the lines stay on
    // view.
    await velm.logClear()
    setLines([])
  }
  // While the log is still being read, or when it is empty, the joined text is undefined or '',
  // and NOTHING is copied instead.
  const copy = () => copyDetails(lines?.slice(-LINES_COPIED).join('\n') || NOTHING)
  return (
    <Modal
      title="Problem report"
      icon="bug"
      size="mid"
      onClose={close}
      footer={
        <>
          <span class="form-extra">
            <Button label="Open the folder" onClick={() => attempt(() => velm.logFolder())} />
            <Button label="Clear" disabled={!lines?.length} onClick={() => attempt(clear)} />
          </span>
          <Button label="Close" onClick={close} />
          <Button label="Copy details" kind="main" onClick={() => attempt(copy)} />
        </>
      }
    >
      <p>
        Vellumora notes problems here, on this computer only. Nothing is ever sent. If someone is
        helping you, click Copy details and paste it into an email to them.
      </p>
      <pre class="problem-log" translate={false} ref={shown}>
        {lines ? lines.slice(-LINES_SHOWN).join('\n') || NOTHING : 'Reading…'}
      </pre>
    </Modal>
  )
}
