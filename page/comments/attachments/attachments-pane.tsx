// The Attachments pane: the files in the document's list of embedded files.
import { useEffect, useState } from 'preact/hooks'
import type { AttachmentInfo } from '../../../engine/types'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import { Button, Icon, IconButton } from '../../core/controls'
import { goThroughRows } from '../../core/controls/focus'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { fmtBytes, fmtDate } from '../../core/util'
import { PaneHeader } from '../../viewer/panes/pane-header'
import { diskName, openAttachment, removeAttachment, saveAttachment } from './attached-files'
import './attachments-pane.css'

export function Attachments({ doc }: { doc: Doc }) {
  const [files, setFiles] = useState<AttachmentInfo[] | null>(null)
  const [chosen, choose] = useState<AttachmentInfo | null>(null)
  useEffect(() => {
    let isCurrent = true
    doc.engine
      .call('attachments', doc.id)
      .catch(() => [])
      .then(list => isCurrent && setFiles(list))
    return () => {
      isCurrent = false
    }
  }, [doc, doc.info, doc.undoStack.at(-1)])

  // After a change another file may stand at the chosen one's index.
  const selected = files?.find(({ index, name }) => index === chosen?.index && name === chosen.name)
  const open = (file: AttachmentInfo) => attempt(() => openAttachment(doc, file))
  const save = (file: AttachmentInfo) => attempt(() => saveAttachment(doc, file))
  const remove = (file: AttachmentInfo) => attempt(() => removeAttachment(doc, file))

  const showMenu = (event: MouseEvent, file: AttachmentInfo) => {
    event.preventDefault()
    choose(file)
    app.openMenu(event.clientX, event.clientY, [
      { label: 'Open', icon: 'folder-open', run: () => open(file) },
      { label: 'Save as…', icon: 'file-down', run: () => save(file) },
      { sep: true },
      { label: 'Remove', icon: 'trash', run: () => remove(file) }
    ])
  }

  const onKey = (event: KeyboardEvent, file: AttachmentInfo) => {
    const action = { Enter: open, Delete: remove }[event.key]
    if (goThroughRows(event) || !action) return
    event.preventDefault()
    event.stopPropagation()
    void action(file)
  }

  return (
    <>
      <PaneHeader title="Attachments">
        <IconButton icon="plus" label="Attach files" onClick={() => run('attach-add')} />
        <IconButton
          icon="file-down"
          label="Save the selected file"
          disabled={!selected}
          onClick={() => selected && save(selected)}
        />
        <IconButton
          icon="folder-down"
          label="Save all the files"
          disabled={!files?.length}
          onClick={() => run('attach-save-all')}
        />
        <IconButton
          icon="trash"
          label="Remove the selected file"
          disabled={!selected}
          onClick={() => selected && remove(selected)}
        />
      </PaneHeader>
      {files?.length === 0 && (
        <div class="pane-empty attachments-empty">
          <p>No files are attached to this PDF.</p>
          <Button label="Attach files" onClick={() => run('attach-add')} />
        </div>
      )}
      {!!files?.length && (
        <div class="attachments" role="listbox" aria-label="Attached files">
          {files.map(file => (
            <div
              key={file.index}
              role="option"
              aria-selected={file === selected}
              tabIndex={file === (selected ?? files[0]) ? 0 : -1}
              onFocus={() => choose(file)}
              onDblClick={() => open(file)}
              onContextMenu={event => showMenu(event, file)}
              onKeyDown={event => onKey(event, file)}
            >
              <Icon name="paperclip" />
              <span translate={false}>{diskName(file.name)}</span>
              <small translate={false}>{detailsOf(file)}</small>
            </div>
          ))}
        </div>
      )}
    </>
  )
}

function detailsOf({ name, size, creationDate, description }: AttachmentInfo): string {
  const details = [
    size === undefined ? '' : fmtBytes(size),
    fmtDate(creationDate),
    description === name ? '' : description
  ]
  return details.filter(Boolean).join(' · ')
}
