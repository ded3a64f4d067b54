// Many files at once: the files, the steps that they get, and where the results go.
import { useEffect, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, CheckBox, Icon, IconButton, openByKey } from '../../core/controls'
import { FormDialog, Hint, Row, Select, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { PDF_FILTER } from '../../core/files/filters'
import { pdfsIn } from '../../core/files/folders'
import { attempt, runJob } from '../../core/job'
import { useRedraw } from '../../core/redraw'
import { basename, plural } from '../../core/util'
import { velm } from '../../core/velm'
import { nameFrom, today } from './names'
import {
  type Recipe,
  type RecipeJob,
  type RecipeResult,
  replacedFiles,
  reportCsv,
  runRecipe
} from './recipe'
import { kindOf, type RecipeStep, STEP_KINDS } from './step-kinds'
import { StepOptions } from './step-options'
import { startWatching, stopWatching, watchResults, watchState } from './watching'
import './batch-dialog.css'

/**
 * The list is replaced, not changed, whenever a step is added, moved or edited, so this constant
 * can serve as the first state each time the dialog opens.
 */
const FIRST_STEPS: RecipeStep[] = [{ action: 'compress', o: { level: 'medium' } }]

/** Why these steps can't run, or "". */
function problemOf(steps: RecipeStep[], savePdf: boolean): string {
  // The first step with a problem decides the message, and problems in a step's own choices come
  // before those of the list as a whole.
  for (const { action, o } of steps) {
    const kind = kindOf(action)
    // Each kind checks its own type of choices. The cast lets them all be called alike.
    const check = kind?.check as ((choices: object) => string | false) | undefined
    // Defaults go beneath the step's choices, so a saved recipe that lacks an option is checked
    // with that option's default.
    const problem = check?.({ ...kind?.defaults, ...o })
    if (problem) return problem
  }
  if (!steps.length) return 'Add at least one step.'
  if (savePdf) return ''
  // Without the changed PDF, only steps that print or make files give a result, and whatever comes
  // after the last of them is lost. Split and then compress names compress as the lost step;
  // compress and then split is fine.
  const saving = steps.findLastIndex(
    ({ action }) => action === 'print' || kindOf(action)?.makesFiles
  )
  if (saving < 0)
    return 'Nothing would be saved: tick “Save the changed PDF” or add a step that saves files.'
  const lost = steps[saving + 1]
  return lost
    ? `No file would have the step “${kindOf(lost.action)?.label}”: tick “Save the changed PDF” or move the step up.`
    : ''
}

/**
 * Holds the whole state of the dialog, while the rows below get values and report changes. A run
 * and a watched folder take the same steps, pattern and folder, but the file list and the open
 * password belong to the run alone.
 */
export function BatchDialog({ close }: DialogProps) {
  const [files, setFiles] = useState<string[]>([])
  const [name, setName] = useState('')
  const [steps, setSteps] = useState(FIRST_STEPS)
  const [savePdf, setSavePdf] = useState(true)
  // Undefined stands for the folder of each file, so results may go to several folders.
  const [outDir, setOutDir] = useState<string>()
  const [pattern, setPattern] = useState('{name}-done')
  const [password, setPassword] = useState('')
  // Opens with what a watched folder has produced so far. The copy keeps this state apart from the
  // list that the watching goes on with.
  const [results, setResults] = useState(() => [...watchResults()])
  // Not a state: a disabled button would lose the focus, which then goes to the dialog's top.
  const running = useRef(false)
  const run: RecipeJob = { files, steps, savePdf, outDir, pattern, password }
  const replaces = useReplaces(run)
  const problem = problemOf(steps, savePdf)

  // Takes over a saved recipe. The steps are cloned so that editing them here leaves the saved
  // ones alone. A recipe without a pattern keeps the present one, and one that says nothing of
  // `savePdf` counts as saving. Files, folder and password stay.
  const choose = (recipe: Recipe) => {
    setName(recipe.name)
    setSteps(structuredClone(recipe.steps))
    if (recipe.pattern) setPattern(recipe.pattern)
    setSavePdf(recipe.savePdf !== false)
  }
  const addStep = (action: string) => {
    const { defaults, makesFiles } = kindOf(action)!
    // A list that begins with a step such as splitting is mostly wanted for those files, so the
    // changed PDF is unticked. With steps already in the list the tick is left alone.
    if (makesFiles && !steps.length) setSavePdf(false)
    // The defaults are copied, so two steps of one kind don't share their choices.
    setSteps([...steps, { action, o: { ...defaults } }])
  }
  const start = () =>
    attempt(async () => {
      // The Start button stays enabled during a run, so a second press has to be stopped here. A
      // ref changes at once, whereas a state would only change with the next render.
      if (running.current) return
      running.current = true
      try {
        // Asked afresh rather than taken from `replaces`, which is worked out in the background
        // and may lag behind the latest choice.
        const replaced = (await replacedFiles(run)).length > 0
        if (replaced && !(await mayReplace())) return
        // Only after the question, so that whoever cancels keeps the earlier results.
        setResults([])
        setResults(await runWithProgress({ ...run, replaces: replaced }))
      } finally {
        // Also reached when the question is answered with no or the run fails; otherwise Start
        // would do nothing from then on.
        running.current = false
      }
    })

  return (
    <FormDialog
      title="Many files at once"
      icon="files"
      size="wide"
      ok="Start"
      cancel={results.length ? 'Close' : 'Cancel'}
      disabled={!files.length || !!problem}
      onOk={start}
      // Whoever finishes typing a watermark isn't done yet.
      onEnter={() => {}}
      onClose={() => close()}
      extra={
        <>
          <WatchButton
            disabled={!!problem}
            outDir={outDir}
            recipe={{ name: name || 'these steps', steps, pattern, savePdf }}
          />
          {results.length > 0 && (
            <Button label="Save report…" onClick={() => attempt(() => saveReport(results))} />
          )}
        </>
      }
    >
      <FilesRow files={files} onChange={setFiles} />
      <RecipeRow
        name={name}
        recipe={{ steps, pattern, savePdf }}
        onChoose={choose}
        onName={setName}
      />
      <Row label="Steps">
        <StepList steps={steps} onChange={setSteps} />
        <StepPicker onPick={addStep} />
        <CheckBox label="Save the changed PDF" value={savePdf} onChange={setSavePdf} />
      </Row>
      <Row label="Name results">
        <TextField value={pattern} onChange={setPattern} />
        <Hint>
          {'{name} is the original name, {date} today, {n} the file’s number'}
          {steps.some(({ action }) => action === 'split') && ', {part} the part number'}
          {'. '}
          {replaces
            ? 'As set, each result replaces its original.'
            : `report.pdf becomes ${nameFrom(pattern, 'report.pdf', 1)}.pdf`}
        </Hint>
      </Row>
      <Row label="Save to">
        <span class="batch-folder" data-tip={outDir} translate={!outDir}>
          {outDir ?? 'The same folder as each file'}
        </span>
        <Button
          label="Choose…"
          onClick={() =>
            attempt(async () => setOutDir((await askForFolder('Save the results in')) ?? outDir))
          }
        />
        {outDir && <Button label="Same folder" onClick={() => setOutDir(undefined)} />}
      </Row>
      <Row label="Open password">
        <TextField
          secret
          placeholder="Only if the files need one"
          value={password}
          onChange={setPassword}
        />
      </Row>
      {problem && <Hint wrong>{problem}</Hint>}
      {results.length > 0 && <ResultList results={results} />}
    </FormDialog>
  )
}

/** Whether results would go in the place of their originals. */
function useReplaces(run: RecipeJob): boolean {
  const { files, savePdf, outDir, pattern } = run
  const [replaces, setReplaces] = useState(false)
  // The answer may take a while, as the files have to be looked up. It depends on these four parts
  // of the run and not on the steps' choices or the password; `run` itself is a new object at each
  // render and would start the effect every time.
  useEffect(() => {
    let isLatest = true
    // Without files yet, the name alone tells.
    const plain = savePdf && !outDir && pattern?.trim() === '{name}'
    const found = files.length ? replacedFiles(run).then(({ length }) => length > 0) : plain
    // Wrapping makes the plain answer and the pending one alike. If the lookup fails, the hint
    // keeps its last answer; `start` asks again before anything is replaced.
    Promise.resolve(found).then(
      answer => isLatest && setReplaces(!!answer),
      () => {}
    )
    // Runs before the next lookup and when the dialog closes, so a slow answer for older choices
    // can't overwrite a newer one.
    return () => {
      isLatest = false
    }
  }, [files, savePdf, outDir, pattern])
  return replaces
}

const mayReplace = () =>
  app.confirm(
    'Replace the original files?',
    'With this name and folder, each changed PDF replaces the file it came from.',
    'Replace them',
    'Cancel',
    true
  )

function runWithProgress(run: RecipeJob): Promise<RecipeResult[]> {
  return runJob('Working through the files', job => {
    // Taken once the job has begun, so that it is this job's own display whose label changes with
    // each file.
    const { busy } = app
    return runRecipe(run, job, (i, path) => {
      // The index counts from 0, so the first of five files reads “(1 of 5)”.
      if (busy) busy.label = `${basename(path)} (${i + 1} of ${run.files.length})`
      job.step(i, run.files.length)
    })
  })
}

async function askForFolder(title: string): Promise<string | undefined> {
  // A cancelled dialog gives an empty list, and so undefined here, which each caller takes as
  // “leave things as they are”.
  return (await velm.openDialog({ title, folder: true }))[0]
}

async function saveReport(results: RecipeResult[]): Promise<void> {
  const path = await velm.saveDialog({
    title: 'Save the report',
    defaultPath: `Report ${today()}.csv`,
    filters: [{ name: 'CSV (comma separated)', extensions: ['csv'] }]
  })
  // Cancelled: nothing is written and no message appears.
  if (!path) return
  await velm.writeFile(path, new TextEncoder().encode(reportCsv(results)))
  app.toast('Report saved.', 'ok')
}

/** The files and those of the paths that lead to others. Steps that replace a file must not do so twice. */
async function withNewFiles(files: string[], paths: string[]): Promise<string[]> {
  // Asking the system whether two paths are one file is slow for long lists, so only files with
  // equal names are compared. With /a/x.pdf in the list, adding /a/x.pdf again is settled by the
  // path, /b/x.pdf is asked about, and /b/y.pdf is added straight away.
  const names = new Set(files.map(basename))
  const added: string[] = []
  for (const path of paths) {
    const name = basename(path)
    const alike = names.has(name) ? files.filter(other => basename(other) === name) : []
    // A mix of plain answers and promises, which `Promise.all` below accepts alike.
    const same = alike.map(other => other === path || velm.isSameFile(other, path))
    if (!(await Promise.all(same)).includes(true)) added.push(path)
  }
  // New files go to the end, so those already listed keep their numbers for {n}.
  return [...files, ...added]
}

interface FilesRowProps {
  files: string[]
  onChange: (files: string[]) => void
}

function FilesRow({ files, onChange }: FilesRowProps) {
  const add = async (paths: string[]) => onChange(await withNewFiles(files, paths))
  // A cancelled dialog yields no paths, which leaves the list as it was.
  const addFiles = async () =>
    await add(await velm.openDialog({ title: 'Add PDFs', multi: true, filters: PDF_FILTER }))
  const addFolder = async () => {
    const folder = await askForFolder('Add every PDF in a folder')
    if (folder) await add(await pdfsIn(folder))
  }
  return (
    <Row label="Files">
      <Button label="Add PDFs…" focus onClick={() => attempt(addFiles)} />
      <Button label="Add a folder…" onClick={() => attempt(addFolder)} />
      {files.length > 0 && <Button label="Clear" onClick={() => onChange([])} />}
      {files.length > 0 ? (
        <ul class="batch-list" aria-label="Files">
          {files.map(path => (
            <li key={path}>
              <Icon name="file-text" />
              <span data-tip={path} translate={false}>
                {basename(path)}
              </span>
              <IconButton
                icon="x"
                label="Remove"
                onClick={() => onChange(files.filter(other => other !== path))}
              />
            </li>
          ))}
        </ul>
      ) : (
        <Hint>No files yet.</Hint>
      )}
    </Row>
  )
}

interface RecipeRowProps {
  /** Of the chosen recipe, or "". */
  name: string
  /**
   * What would be saved now. It has no name yet, as that is asked for when saving.
   */
  recipe: Omit<Recipe, 'name'>
  onChoose: (recipe: Recipe) => void
  onName: (name: string) => void
}

function RecipeRow({ name, recipe, onChoose, onName }: RecipeRowProps) {
  const saved = (app.settings.recipes ?? []) as Recipe[]
  // Shorter than `saved` only if the chosen name is that of a saved recipe, which is also what
  // makes the Delete button appear.
  const others = saved.filter(other => other.name !== name)
  const save = async () => {
    const typed = await app.prompt('Save recipe', 'Name for these steps:', name || 'My steps')
    const given = typed?.trim()
    // Cancelling and a blank name both save nothing.
    if (!given) return
    // Only the saved copy loses its password; the steps in the dialog keep theirs and can still be
    // run. After picking the recipe later, the password must be typed again.
    const steps = recipe.steps.map(step =>
      // The settings never hold a password.
      step.action === 'password' ? { ...step, o: { ...step.o, password: '' } } : step
    )
    // A recipe saved under a name already in use replaces the older one and moves to the end of
    // the list.
    const rest = saved.filter(other => other.name !== given)
    await app.saveSettings({ recipes: [...rest, { ...recipe, name: given, steps }] })
    onName(given)
    app.toast(`Saved “${given}”. Pick it from Recipe next time.`, 'ok')
  }
  // Deletes only the saved recipe. The steps stay in the dialog, now without a name.
  const remove = async () => {
    await app.saveSettings({ recipes: others })
    onName('')
  }
  return (
    <Row label="Recipe">
      <Select
        value={name}
        options={[
          ['', saved.length ? 'Choose saved steps…' : 'No saved recipes yet'],
          ...saved.map(({ name }) => [name, name] as const)
        ]}
        isName={Boolean}
        onChange={name => {
          // The first option has an empty value and matches no recipe, so picking it clears the
          // name and leaves the steps alone.
          const chosen = saved.find(recipe => recipe.name === name)
          if (chosen) onChoose(chosen)
          else onName('')
        }}
      />
      <Button label="Save these steps…" onClick={() => attempt(save)} />
      {others.length < saved.length && <Button label="Delete" onClick={() => attempt(remove)} />}
    </Row>
  )
}

interface StepListProps {
  steps: RecipeStep[]
  onChange: (steps: RecipeStep[]) => void
}

function StepList({ steps, onChange }: StepListProps) {
  const list = useRef<HTMLOListElement>(null)
  const move = (from: number, by: number) => {
    // Takes the step out and puts it back at its new index. For A, B, C, moving A by 1 leaves B, C
    // and then gives B, A, C. The buttons are disabled at both ends, so the index stays within the
    // list.
    onChange(steps.toSpliced(from, 1).toSpliced(from + by, 0, steps[from]!))
    // The focus goes with the step, which can then be moved on.
    const buttons = list.current?.children[from + by]?.querySelectorAll<HTMLElement>('.icon-button')
    // Items are keyed by position, so the element at the new index stays and shows the moved step
    // after the render; hence the wait for the next frame. The first button moves up and the
    // second down, so the focus lands on the same direction again.
    requestAnimationFrame(() => buttons?.[by < 0 ? 0 : 1]?.focus())
  }
  return (
    <ol class="batch-steps" ref={list}>
      {steps.map((step, i) => (
        <li key={i}>
          <div>
            <b>{kindOf(step.action)?.label ?? step.action}</b>
            <IconButton icon="arrow-up" label="Move up" disabled={!i} onClick={() => move(i, -1)} />
            <IconButton
              icon="arrow-down"
              label="Move down"
              disabled={i === steps.length - 1}
              onClick={() => move(i, 1)}
            />
            <IconButton
              icon="x"
              label="Remove step"
              onClick={() => onChange(steps.toSpliced(i, 1))}
            />
          </div>
          <StepOptions
            step={step}
            onChange={o => onChange(steps.with(i, { ...step, o: { ...step.o, ...o } }))}
          />
        </li>
      ))}
    </ol>
  )
}

/**
 * A set keeps the order of first appearance, so the groups follow the order of `STEP_KINDS`.
 */
const GROUPS = [...new Set(STEP_KINDS.map(({ group }) => group))]

/**
 * A select used as a menu: it never keeps a choice, but hands it on and returns to its first line.
 */
function StepPicker({ onPick }: { onPick: (action: string) => void }) {
  return (
    <select
      aria-label="Add a step"
      value=""
      onKeyDown={openByKey}
      onChange={event => {
        onPick(event.currentTarget.value)
        // Without this, picking the same step twice in a row would be no change and add nothing.
        event.currentTarget.value = ''
      }}
    >
      <option value="">+ Add a step…</option>
      {GROUPS.map(group => (
        <optgroup key={group} label={group}>
          {STEP_KINDS.filter(kind => kind.group === group).map(({ id, label }) => (
            <option key={id} value={id}>
              {label}
            </option>
          ))}
        </optgroup>
      ))}
    </select>
  )
}

/** Each part of "Add a watermark: watermarked; Print: 3 sheets printed" is translated for itself. */
const STEPS_AND_OUTCOMES = /(: |; )/

/**
 * Notes of files that succeeded are split into steps, outcomes and the marks between them, which
 * the pattern's group keeps: “Print: 3 sheets” becomes “Print”, “: ” and “3 sheets”. The note of a
 * failed file stays in one piece.
 */
function ResultList({ results }: { results: RecipeResult[] }) {
  const list = useRef<HTMLUListElement>(null)
  // The list stands at the bottom of a long dialog and could otherwise appear out of view.
  useEffect(() => list.current?.scrollIntoView({ block: 'nearest' }), [results])
  const failed = results.filter(({ ok }) => !ok).length
  // Counted among those done: of six results with one failed and two doubtful, it says 5 files
  // done, 2 of them to look at, 1 failed.
  const doubtful = results.filter(({ ok, doubts }) => ok && doubts.length).length
  return (
    <Row label="Results">
      <span role="status">
        {plural(results.length - failed, 'file')} done
        {doubtful > 0 && `, ${doubtful} of them to look at`}
        {failed > 0 && `, ${failed} failed`}
      </span>
      <ul class="batch-list batch-results" aria-label="Results" ref={list}>
        {results.map(({ file, ok, note, doubts }, i) => (
          <li key={i} class={!ok ? 'batch-failed' : doubts.length ? 'batch-doubtful' : ''}>
            <Icon name={!ok ? 'circle-x' : doubts.length ? 'triangle-alert' : 'circle-check'} />
            <p>
              <b translate={false}>{file}</b>{' '}
              {(ok ? note.split(STEPS_AND_OUTCOMES) : [note]).map((part, i) => (
                <span key={i}>{part}</span>
              ))}
              {ok && doubts.map(doubt => <strong key={doubt}>{doubt}</strong>)}
            </p>
          </li>
        ))}
      </ul>
    </Row>
  )
}

interface WatchButtonProps {
  recipe: Recipe
  outDir?: string
  disabled: boolean
}

/**
 * The watching lives outside this component and goes on when the dialog closes. Since no state
 * here changes with it, both handlers ask for a redraw to switch the button.
 */
function WatchButton({ recipe, outDir, disabled }: WatchButtonProps) {
  const redraw = useRedraw()
  const watched = watchState()
  const watch = async () => {
    const folder = await askForFolder('Folder to watch')
    if (!folder) return
    // Results land in the watched folder if no other is chosen, or if the chosen one is the same
    // folder under another path.
    const isHere = !outDir || (await velm.isSameFile(outDir, folder))
    // In the watched folder, a plain {name} would put each result in the place of the PDF that
    // just arrived. A recipe that doesn't save the changed PDF needs a folder of its own as well.
    if (isHere && (recipe.savePdf === false || recipe.pattern?.trim() === '{name}'))
      return app.toast(
        'Choose a different folder for the results first (Save to), or a name pattern that is not just {name}.',
        'error'
      )
    await startWatching(folder, recipe, outDir ?? folder)
    redraw()
    app.toast(
      `Watching ${basename(folder)}: each new PDF there gets these steps while Vellumora is open.`,
      'ok'
    )
  }
  const stop = () => {
    stopWatching()
    redraw()
  }
  return watched ? (
    <Button label={`Stop watching ${basename(watched.folder)}`} onClick={stop} />
  ) : (
    <Button label="Watch a folder…" disabled={disabled} onClick={() => attempt(watch)} />
  )
}
