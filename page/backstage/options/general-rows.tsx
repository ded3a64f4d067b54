// The interface's language, and the file manager's page pictures.
import { useEffect, useState } from 'preact/hooks'
import type { ShellPreviewState } from '../../../host/contract'
import { app } from '../../core/app'
import { Button, CheckBox } from '../../core/controls'
import { Row, Select } from '../../core/controls/form'
import { attempt } from '../../core/job'
import { velm } from '../../core/velm'
import { addTranslation, langFiles, template, type WordTableFile } from '../translation/strings'
import { save } from './rows'

/**
 * Shared by the dialog that opens a translation and the one that saves the template.
 */
const WORD_TABLE = [{ name: 'Word table', extensions: ['json'] }]

export function LanguageOption() {
  const [tables, setTables] = useState<WordTableFile[]>([])
  // Runs when the row first appears, and again after a translation was added.
  const list = async () => setTables(await langFiles())
  // A failure is dropped on purpose here: the list of tables stays empty and English is still
  // offered.
  useEffect(() => void list().catch(() => {}), [])

  // The order matters: the table is added, the list is read again so that it has an option for the
  // new code, and only then is the language switched. If adding fails, the error goes to attempt
  // at the button and the language stays.
  const add = async () => {
    // Only the first chosen file counts. Without one, nothing is added or saved.
    const [path] = await velm.openDialog({ title: 'Choose a translation', filters: WORD_TABLE })
    if (!path) return
    const uiLang = await addTranslation(path)
    await list()
    await app.saveSettings({ uiLang })
  }
  const saveTemplate = async () => {
    const path = await velm.saveDialog({
      title: 'Save the words to translate',
      defaultPath: 'Vellumora words.json',
      filters: WORD_TABLE
    })
    if (!path) return
    const text = JSON.stringify(await template(), null, 1)
    // The host is given bytes, not a string, so the JSON is encoded as UTF-8 first.
    await velm.writeFile(path, new TextEncoder().encode(text))
    app.toast(
      'Saved the English words. Change "language" and "name" at the top, translate each label and tip, then use Add a translation.',
      'ok'
    )
  }
  // English is put at the head of the options by hand, so a table with the code en would show it
  // twice.
  const others = tables.filter(({ code }) => code !== 'en')
  return (
    <Row label="Language">
      <Select
        label="Language of the commands"
        isName={code => code !== 'en'}
        value={app.settings.uiLang ?? 'en'}
        options={[['en', 'English'], ...others.map(({ code, name }) => [code, name] as const)]}
        onChange={uiLang => save({ uiLang })}
      />
      <Button
        label="Add a translation…"
        onClick={() => attempt(add, 'Vellumora could not use that translation.')}
      />
      <Button label="Save the words to translate…" onClick={() => attempt(saveTemplate)} />
    </Row>
  )
}

export function ShellPreviewsOption() {
  // Null until the host has answered, and it stays null if that request fails. In both cases the
  // row is not shown.
  const [state, setState] = useState<ShellPreviewState | null>(null)
  useEffect(() => void velm.shellPreviews().then(setState, () => {}), [])
  // The hooks have to stay above this return, as their number and order must be the same in each
  // render.
  if (!state?.available) return null
  const manager = app.info.platform === 'win32' ? 'File Explorer' : 'the file manager'

  // The box changes at once and is corrected by what the host answers.
  const change = async (on: boolean) => {
    setState({ ...state, on })
    // Without an argument this call only asks for the state; with one it sets it. A rejection
    // becomes null, so the lines below handle it like a refusal.
    const changed = await velm.shellPreviews(on).catch(() => null)
    // Here state is still the one from before the click, so a failed request puts the box back.
    setState(changed ?? state)
    // Compares what was asked for with what the system reports. If on is true and the answer has
    // on false, or there is no answer, the error shows and no success message does.
    if (changed?.on !== on)
      app.toast('The system did not take the change. Try again, or restart Vellumora.', 'error')
    else if (!on) app.toast(`PDF files show plain icons again in ${manager}.`, 'ok')
    else if (app.info.platform === 'win32')
      app.toast(
        'File Explorer now shows the first page of each PDF. For a page beside the file list, choose View > Preview pane in File Explorer.',
        'ok'
      )
    else app.toast('The file manager now shows the first page of each PDF.', 'ok')
  }
  return (
    <Row label={app.info.platform === 'win32' ? 'File Explorer' : 'File manager'}>
      <CheckBox
        label={
          app.info.platform === 'win32'
            ? 'Show the pages of PDF files in File Explorer (page pictures and the preview pane)'
            : 'Show the first page of PDF files in the file manager'
        }
        value={state.on}
        onChange={change}
      />
    </Row>
  )
}
