// The tour that a first start shows.
import { useState } from 'preact/hooks'
import { app, type Settings } from '../../core/app'
import { Button, Icon, Modal, Segmented } from '../../core/controls'
import { TextField } from '../../core/controls/form'
import type { IconName } from '../../core/controls/icons'
import type { DialogProps } from '../../core/dialogs'
import { attempt } from '../../core/job'
import { openSample } from './sample-pdf'
import './welcome.css'

/**
 * The order here is the order of the steps, and the length sets the number of dots and which step
 * is last. Each step needs an icon of its own, because the icon's name is also the key of its dot.
 */
const WELCOME_STEPS: [icon: IconName, title: string, text: string][] = [
  [
    'layout-panel-top',
    'The ribbon',
    'Everything Vellumora does is on the tabs along the top: Home, Comment, Edit, Pages, Forms, Protect, Fill & Sign, Convert and View. Right-click any button to put it in the small toolbar at the very top.'
  ],
  [
    'search',
    'Tell me',
    'Not sure where something is? Type what you want to do (such as “combine” or “sign”) in the box at the top, or press Alt+Q.'
  ],
  [
    'panel-left',
    'The side pane',
    'The buttons down the left side show page pictures, bookmarks, comments, attachments, search, form fields, signatures, layers and more.'
  ],
  [
    'keyboard',
    'Keys',
    'Press Alt to see a letter for every tab and button. F1 opens help for the button under the pointer. F6 moves between the ribbon, the side pane and the page.'
  ],
  [
    'shield-check',
    'Private',
    'Vellumora works on this computer without an account. It goes online only when you ask it to, such as downloading a text-recognition language.'
  ]
]

export function WelcomeDialog({ close }: DialogProps<boolean>) {
  const [at, setAt] = useState(0)
  // Kept here while the user types and goes between the steps; it reaches the settings only
  // through finish.
  const [name, setName] = useState(app.settings.author)
  // The index stays in range because Back is missing on the first step and Next on the last.
  const [icon, title, text] = WELCOME_STEPS[at]!
  const isLast = at === WELCOME_STEPS.length - 1

  // Every way out of the tour comes through here, so closing it early also marks it as seen and
  // keeps a name that was typed. The result is true from Start and from the sample, and undefined
  // when the window is just closed.
  const finish = (result?: boolean) => {
    const patch: Partial<Settings> = { welcomed: true }
    const author = name.trim()
    // An empty or unchanged name leaves both author and nameSet out of the patch, so the saved
    // ones stay. "  Reviewer " is stored as "Reviewer", while three spaces count as no name.
    if (author && author !== app.settings.author) Object.assign(patch, { author, nameSet: true })
    // The dialog goes at once and does not wait for the settings to be written. The returned
    // promise lets trySample wait for that.
    close(result)
    return attempt(() => app.saveSettings(patch))
  }
  const trySample = async () => {
    // The tour is closed and its settings are dealt with before the sample opens, so the new
    // document does not come up behind the dialog.
    await finish(true)
    await attempt(openSample)
  }
  // The choice of buttons on the first step is saved as soon as it is made, unlike the name. The
  // patch from finish does not contain it, so leaving the tour does not change it again.
  return (
    <Modal
      title="Welcome to Vellumora"
      icon="sparkles"
      size="mid"
      onClose={() => void finish()}
      footer={
        <>
          <span class="form-extra">
            <Button label="Open a sample PDF" onClick={trySample} />
          </span>
          {at > 0 && <Button label="Back" onClick={() => setAt(at - 1)} />}
          {isLast ? (
            <Button label="Start" kind="main" focus onClick={() => void finish(true)} />
          ) : (
            <Button label="Next" kind="main" focus onClick={() => setAt(at + 1)} />
          )}
        </>
      }
    >
      <div class="welcome">
        <Icon name={icon} size={30} />
        <h3>{title}</h3>
        <p>{text}</p>
        {at === 0 && (
          <>
            <Segmented
              label="How many buttons"
              value={app.settings.simple ? 'simple' : 'all'}
              options={[
                ['all', 'All buttons'],
                ['simple', 'Only the everyday ones']
              ]}
              onChange={it => void attempt(() => app.saveSettings({ simple: it === 'simple' }))}
            />
            <div class="welcome-name">
              <span>Your name on comments and stamps</span>
              <TextField
                label="Your name on comments and stamps"
                placeholder="Your name"
                value={name}
                onChange={setName}
              />
            </div>
          </>
        )}
        <div
          class="welcome-dots"
          role="img"
          aria-label={`Step ${at + 1} of ${WELCOME_STEPS.length}`}
        >
          {WELCOME_STEPS.map(([icon], step) => (
            <i key={icon} class={step === at ? 'on' : ''} />
          ))}
        </div>
      </div>
    </Modal>
  )
}
