// The tiles that start a task, on the start page and in the File view.
import { can, cmd, run } from '../core/commands'
import { Icon } from '../core/controls'
import type { IconName } from '../core/controls/icons'
import './tiles.css'

/** A task with the command that it runs. */
type TaskRow = [command: string, icon: IconName, label: string, description: string]

export const START_TILES: TaskRow[] = [
  ['open', 'folder-open', 'Open a file', 'PDFs, or pictures and documents to turn into PDFs'],
  ['new', 'file-plus', 'Blank PDF', 'Start from an empty page'],
  ['combine', 'combine', 'Combine files', 'Put several files into one PDF'],
  ['create-from-files', 'image-plus', 'Create a PDF', 'From pictures, Word, text or web pages'],
  ['create-scan', 'scan-line', 'Scan to PDF', 'From a scanner connected to this computer'],
  ['batch', 'files', 'Work on many files', 'Compress, OCR, protect or convert a batch'],
  ['compare', 'git-compare-arrows', 'Compare PDFs', 'See what changed between two versions'],
  ['help', 'circle-question-mark', 'Get help', 'How to do things in Vellumora']
]

interface TileProps {
  icon: IconName
  label: string
  description: string
  disabled?: boolean
  onClick: () => unknown
}

export function Tile({ icon, label, description, disabled, onClick }: TileProps) {
  return (
    <button type="button" class="tile" disabled={disabled} onClick={() => onClick()}>
      <Icon name={icon} size={20} />
      <span>
        <b>{label}</b>
        <span>{description}</span>
      </span>
    </button>
  )
}

/** A tile for each task; `before` runs first, such as what closes the File view. */
export function TaskTiles({ tasks, before }: { tasks: TaskRow[]; before?: () => void }) {
  return (
    <div class="tiles">
      {tasks.map(([id, icon, label, description]) => (
        <Tile
          key={id}
          icon={icon}
          label={label}
          description={description}
          disabled={!!cmd(id) && !can(id)}
          onClick={() => {
            before?.()
            void run(id)
          }}
        />
      ))}
    </div>
  )
}
