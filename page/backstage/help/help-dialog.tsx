// Help: topics, the commands of each tab, and a search over all of them.
import { useEffect, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { CMDS, type CommandDef, cmd, run, searchCommands } from '../../core/commands'
import { Button, Icon, Modal } from '../../core/controls'
import { TabList } from '../../core/controls/tab-list'
import type { DialogProps } from '../../core/dialogs'
import { attempt } from '../../core/job'
import { velm } from '../../core/velm'
import { HELP_TOPICS, type HelpTopic } from './help-topics'
import './help.css'

const OVERVIEW = 'Overview'
/** The ribbon's tabs, each with the topic that its page begins with. */
const HELP_TABS: [tab: string, topic?: string][] = [
  ['Home', 'Getting around'],
  ['Comment', 'Commenting'],
  ['Edit', 'Editing pages'],
  ['Pages', 'Pages and files'],
  ['Forms', 'Forms'],
  ['Protect', 'Protecting'],
  ['Fill & Sign', 'Signing'],
  ['Convert', 'Converting'],
  ['View'],
  ['Help'],
  ['File']
]
const TAB_NAMES = Object.fromEntries(
  [OVERVIEW, ...HELP_TABS.map(([name]) => name)].map(it => [it, it])
)
const MOST_FOUND = 14

interface HelpDialogProps extends DialogProps {
  /** The command to show. */
  cmd?: string
  /** A tab's title. */
  tab?: string
}

export function HelpDialog({ cmd: asked, tab, close }: HelpDialogProps) {
  const wanted = (asked && cmd(asked)?.tab) || tab
  const [shown, setShown] = useState(HELP_TABS.find(([name]) => name === wanted)?.[0] ?? OVERVIEW)
  const [text, setText] = useState('')
  const search = text.trim()
  const go = (id: string) => {
    close()
    void run(id)
  }
  return (
    <Modal
      title="Vellumora Help"
      icon="circle-question-mark"
      size="wide"
      onClose={close}
      footer={
        <>
          <Button label="Keyboard shortcuts" onClick={() => go('shortcuts')} />
          <Button
            label="Website"
            onClick={() => attempt(() => velm.openExternal(app.info.website))}
          />
          <Button label="Close" kind="main" onClick={close} />
        </>
      }
    >
      <div class="help">
        <input
          type="search"
          class="text-field"
          placeholder="What do you want to do?"
          aria-label="What do you want to do?"
          data-focus
          value={text}
          onInput={event => setText(event.currentTarget.value)}
        />
        {search ? (
          <div class="help-page">
            <Found text={search} onChoose={go} />
          </div>
        ) : (
          <>
            <TabList tabs={TAB_NAMES} tab={shown} onChoose={setShown} />
            <div class="help-page">
              {shown === OVERVIEW ? (
                HELP_TOPICS.map(topic => <Topic key={topic[1]} topic={topic} />)
              ) : (
                <TabPage tab={shown} marked={asked} onChoose={go} />
              )}
            </div>
          </>
        )}
      </div>
    </Modal>
  )
}

function Topic({ topic: [icon, title, paragraphs] }: { topic: HelpTopic }) {
  // Only Windows calls its file manager so.
  const isElsewhere = title === 'File Explorer' && app.info.platform !== 'win32'
  return (
    <section class="help-topic">
      <h3>
        <Icon name={icon} />
        {isElsewhere ? 'File manager' : title}
      </h3>
      <Paragraphs texts={paragraphs} />
    </section>
  )
}

function Paragraphs({ texts }: { texts: string[] }) {
  return (
    <ul class="help-texts">
      {texts.map(text => (
        <li key={text}>{text}</li>
      ))}
    </ul>
  )
}

interface CommandsProps {
  onChoose: (id: string) => void
  marked?: string
}

function TabPage({ tab, ...props }: CommandsProps & { tab: string }) {
  const title = HELP_TABS.find(([name]) => name === tab)?.[1]
  const topic = HELP_TOPICS.find(([, name]) => name === title)
  return (
    <>
      {topic && <Paragraphs texts={topic[2]} />}
      <div class="help-commands">
        {commandsOf(tab).map(row => (
          <CommandRow key={row.id} row={row} {...props} />
        ))}
      </div>
      <p class="form-hint">
        Click a command to use it. Hold the pointer over any button for a short description, or
        press F1 on it to open this page there.
      </p>
    </>
  )
}

/** Tools stand for what their tab's topic explains, and all panes are listed under View. */
function commandsOf(tab: string): CommandDef[] {
  const hidden = tab === 'View' ? /^(detail|tool-)/ : /^(detail|tool-|pane-)/
  return [...CMDS.values()]
    .filter(row => row.tab === tab && row.label && !hidden.test(row.id))
    .sort((a, b) => a.label.localeCompare(b.label))
}

function Found({ text, onChoose }: { text: string; onChoose: (id: string) => void }) {
  const found = searchCommands(text, MOST_FOUND)
  if (!found.length) return <p>Nothing matches. Try another word.</p>
  return (
    <div class="help-commands">
      {found.map(row => (
        <CommandRow key={row.id} row={row} onChoose={onChoose} namesTab />
      ))}
    </div>
  )
}

function CommandRow(props: CommandsProps & { row: CommandDef; namesTab?: boolean }) {
  const { row, marked, onChoose, namesTab } = props
  const button = useRef<HTMLButtonElement>(null)
  const isMarked = row.id === marked
  useEffect(() => {
    if (isMarked) button.current?.scrollIntoView({ block: 'center' })
  }, [isMarked])
  return (
    <button
      type="button"
      ref={button}
      class={isMarked ? 'help-command on' : 'help-command'}
      onClick={() => onChoose(row.id)}
    >
      <Icon name={row.icon ?? 'file'} />
      <span>
        <b>{row.label}</b> <span>{row.tip}</span>
        {row.keys && <kbd>{row.keys}</kbd>}
        {namesTab && row.tab && <span class="help-tab">{`${row.tab} tab`}</span>}
      </span>
    </button>
  )
}
