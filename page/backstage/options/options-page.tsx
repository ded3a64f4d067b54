// The user's settings. Each is saved as it is changed; whoever owns it carries it out.
import { useLayoutEffect, useRef, useState } from 'preact/hooks'
import { AiSetup } from '../../ai/pane/setup'
import { app } from '../../core/app'
import { CMDS, run } from '../../core/commands'
import { Button, CheckBox, Icon } from '../../core/controls'
import { Hint, Row, Select, Slider, TextField } from '../../core/controls/form'
import { attempt } from '../../core/job'
import { plural } from '../../core/util'
import { runClosed } from '../backstage-state'
import { CjkFonts, RecognitionLanguages, Voices } from './downloads'
import { LanguageOption, ShellPreviewsOption } from './general-rows'
import { Choice, Section, save, Tick } from './rows'
import { exportSettings, importSettings, resetOptions } from './settings-file'
import './options.css'

/**
 * Holds only the search text. Sections that don't match are hidden, not removed, so they keep
 * their own state, such as a name that is being typed in General.
 */
export function OptionsPage() {
  const list = useRef<HTMLDivElement>(null)
  const nothing = useRef<HTMLParagraphElement>(null)
  const [wanted, setWanted] = useState('')
  // What the sections show decides, so that a translated page is searched in its own words.
  useLayoutEffect(() => {
    // This runs after every render, with no list of dependencies, since the text of a section
    // changes with the settings as well as with the search. As a layout effect it is done before
    // the browser paints, so sections that don't match never flash up.
    const words = wanted.toLowerCase().split(/\s+/)
    // Taken from the page each time. A new group of options is searched too, as long as it is
    // drawn through Section inside this list.
    const sections = [...list.current!.querySelectorAll('section')]
    for (const section of sections) {
      // textContent holds the visible words but no attributes, such as placeholders. The extra
      // words come from the words property of Section, which writes them to data-words.
      const text = `${section.textContent} ${section.dataset.words ?? ''}`.toLowerCase()
      // Each word must occur somewhere, in any order and also as part of a longer word: "short
      // key" finds the section with "Change keyboard shortcuts…". An empty search splits into one
      // empty word, which every text includes, so all sections show.
      section.hidden = !words.every(word => text.includes(word))
    }
    // The message stays hidden as long as one section is visible. Like the sections, it is hidden
    // through the DOM; the markup below sets no hidden property that a render could put back.
    nothing.current!.hidden = sections.some(section => !section.hidden)
  })
  return (
    <div class="options">
      <h1>Options</h1>
      <input
        type="search"
        class="text-field options-search"
        placeholder="Search options"
        aria-label="Search options"
        value={wanted}
        onInput={event => setWanted(event.currentTarget.value)}
      />
      <p ref={nothing} role="status">
        No option matches. Try another word.
      </p>
      <div class="options-list" ref={list}>
        <General />
        <Opening />
        <Saving />
        <Hands />
        <Questions />
        <RecognitionLanguages />
        <CjkFonts />
        <ReadAloud />
        <QuickAccess />
        <Signatures />
        <AiHelper />
        <Privacy />
        <Section title="Move your settings" words="export import transfer settings move computer">
          <Hint>
            Save your options, stamps, saved signatures, recipes and toolbar to a file, and load
            them on another computer. Digital IDs and AI keys are not included.
          </Hint>
          <div class="options-buttons">
            <Button label="Export settings…" onClick={exportSettings} />
            <Button label="Import settings…" onClick={importSettings} />
          </div>
        </Section>
        <Section title="Reset">
          <div class="options-buttons">
            <Button label="Reset options" onClick={() => attempt(resetOptions)} />
          </div>
        </Section>
      </div>
    </div>
  )
}

/**
 * Most rows here save themselves through Choice and Tick. Buttons is written out because its
 * setting is a boolean shown as a list of two: "simple" is saved as true, "all" as false. The grid
 * steps are in points, 72 to the inch, so 18 is ¼ inch and 5 mm is 5 / 25.4 × 72 = 14.1732. Zero
 * stands for the automatic step.
 */
function General() {
  const { settings, info } = app
  // A draft, so that typing does not save at each letter. It takes the author from the settings
  // only when the section is first shown.
  const [name, setName] = useState(settings.author)
  const isWindows = info.platform === 'win32'
  // Called through onFocusOut on the div around the field. Unlike blur, focusout bubbles, so the
  // wrapper hears it.
  const keepName = () => {
    const author = name.trim()
    // Passing through the field must not count as giving a name, so nameSet is saved only with a
    // real change. With the author "Ann", typing "Ann " trims to the same name and saves nothing.
    if (author !== settings.author) save({ author, nameSet: true })
  }
  return (
    <Section title="General">
      <Row label="Your name (on comments)">
        {/* Leaving the field is the end of typing. */}
        <div class="options-name" onFocusOut={keepName}>
          <TextField value={name} onChange={setName} />
        </div>
      </Row>
      <Choice
        label="Theme"
        of="theme"
        options={[
          ['light', 'Light'],
          ['dark', 'Dark'],
          ['contrast', 'High contrast'],
          ['system', isWindows ? 'Same as Windows' : 'Same as the system']
        ]}
      />
      <Row label="Buttons">
        <Select
          value={settings.simple ? 'simple' : 'all'}
          options={[
            ['all', 'All buttons'],
            ['simple', 'Only the everyday buttons (Simple mode)']
          ]}
          onChange={it => save({ simple: it === 'simple' })}
        />
      </Row>
      <Choice
        label="Text size"
        of="uiScale"
        options={[
          [1, 'Normal'],
          [1.15, 'Large'],
          [1.3, 'Larger'],
          [1.5, 'Largest']
        ]}
      />
      <LanguageOption />
      <Row label="Motion">
        <Tick of="calm" label="Less motion (no sliding, fading or smooth scrolling)" />
      </Row>
      <Choice
        label="Measurement units"
        of="units"
        options={[
          ['in', 'Inches'],
          ['mm', 'Millimeters'],
          ['cm', 'Centimeters'],
          ['pt', 'Points']
        ]}
      />
      <Choice
        label="Grid spacing"
        of="gridStep"
        options={[
          [0, 'Automatic (¼ inch or 5 mm)'],
          [9, '⅛ inch'],
          [18, '¼ inch'],
          [36, '½ inch'],
          [72, '1 inch'],
          [14.1732, '5 mm'],
          [28.3465, '1 cm'],
          [12, '12 points']
        ]}
      />
      <Tick
        of="spelling"
        label="Check spelling as I type (in comments, form fields and page text)"
      />
      <Tick of="miniBar" label="Show a small toolbar when I select text" />
      <Row label="Default PDF program">
        <Button label="Make Vellumora the default for PDFs…" onClick={() => run('set-default')} />
      </Row>
      <ShellPreviewsOption />
    </Section>
  )
}

/**
 * The button for choosing own colors is a child of the Choice, so it stands behind the list, and
 * only while pageTheme is custom. The zoom levels are strings, "100" and not 100, because the same
 * setting also holds "width" and "page".
 */
function Opening() {
  return (
    <Section title="Opening documents">
      <Choice
        label="Zoom"
        of="defaultZoom"
        options={[
          ['width', 'Fit width'],
          ['page', 'Fit page'],
          ['100', '100%'],
          ['75', '75%'],
          ['125', '125%']
        ]}
      />
      <Choice
        label="Page layout"
        of="defaultMode"
        options={[
          ['continuous', 'Scrolling'],
          ['single', 'Single page'],
          ['two-continuous', 'Two pages scrolling'],
          ['two', 'Two pages']
        ]}
      />
      <Tick of="restoreView" label="Reopen documents at the page and zoom where I left them" />
      <Tick of="highlightFields" label="Shade form fields I can fill in" />
      <Tick of="reopen" label="Reopen the files I had open when I last closed Vellumora" />
      <Tick
        of="messageBar"
        label="Show a message bar that says what kind of file is open (a scan, a form, a signed file…)"
      />
      <Tick
        of="pdfaReadOnly"
        label="Open archival (PDF/A) files read-only until I choose to edit them"
      />
      <Choice
        label="Page colors"
        of="pageTheme"
        options={[
          ['normal', 'As in the document'],
          ['dark', 'Dark (for night reading)'],
          ['sepia', 'Warm'],
          ['custom', 'My own colors…']
        ]}
      >
        {app.settings.pageTheme === 'custom' && (
          <Button label="Choose…" onClick={() => run('page-colors')} />
        )}
      </Choice>
    </Section>
  )
}

/**
 * Clearing the box for suggested answers saves that one flag. The stored answers are emptied by
 * the button beside it, which is there only while there are some.
 */
function Saving() {
  // The settings may hold no answers at all; the default lets the count of keys below work then,
  // too.
  const { answers = {} } = app.settings
  return (
    <Section title="Saving" words="backup save copy">
      <Tick
        of="backupOnSave"
        label="Keep a backup copy when saving over a file (the old version is kept as “name (backup).pdf”)"
      />
      <Tick
        of="embedFonts"
        label="Embed the fonts of text Vellumora adds (headers, page numbers, new text): it looks the same on every computer; files grow by a few kilobytes"
      />
      <div class="options-buttons">
        <Tick
          of="rememberAnswers"
          label="Suggest answers I typed before in form fields with the same name (kept only on this computer)"
        />
        {Object.keys(answers).length > 0 && (
          <Button label="Forget the answers" onClick={() => save({ answers: {} })} />
        )}
      </div>
    </Section>
  )
}

/**
 * The ticks and the touch choice save themselves. Shortcuts are edited in a dialog of their own,
 * and void says that the click does not wait for it to close.
 */
function Hands() {
  return (
    <Section title="Mouse, touch and keyboard">
      <Tick
        of="snap"
        label="Things being moved line up with the page and with each other (hold Alt to move freely)"
      />
      <Choice
        label="Touch"
        of="touch"
        options={[
          ['auto', 'Bigger buttons when the screen is touched'],
          ['on', 'Always bigger buttons'],
          ['off', 'Normal buttons']
        ]}
      />
      <Tick of="penDraws" label="A pen draws on the page without choosing the pencil first" />
      <Row label="Keyboard">
        <Button
          label="Change keyboard shortcuts…"
          onClick={() => void app.dialog('shortcut-editor')}
        />
      </Row>
    </Section>
  )
}

/** A count of things that the program remembers, and the button that forgets them. */
function Remembered(props: {
  label: string
  /**
   * Already worded by the caller, including what to say when there is nothing.
   */
  text: string
  /**
   * Whether there is anything to forget. The button is left out when this is false.
   */
  any: boolean
  forget: string
  /**
   * Expected to save the emptied setting; this row itself keeps no state and does not ask first.
   */
  onForget: () => void
}) {
  return (
    <Row label={props.label}>
      <span class="options-count">{props.text}</span>
      {props.any && <Button label={props.forget} onClick={props.onForget} />}
    </Row>
  )
}

/**
 * Asking again means saving an empty map, which replaces the whole of dontAsk, entries that are
 * false included.
 */
function Questions() {
  // Only entries that are true count, since a key may be there with false: { a: true, b: false }
  // gives 1. With none the row says "None" and has no button.
  const count = Object.values(app.settings.dontAsk).filter(Boolean).length
  return (
    <Section title="Questions" words="questions confirm don't ask again prompts">
      <Remembered
        label="Not asked again"
        text={count ? plural(count, 'question') : 'None'}
        any={count > 0}
        forget="Ask them again"
        onForget={() => save({ dontAsk: {} })}
      />
    </Section>
  )
}

/**
 * Voices brings its own row, so the voice and the speed stand together. The slider offers rates
 * from half to double speed in steps of 0.1 and saves the number itself; the × is only shown.
 */
function ReadAloud() {
  return (
    <Section title="Read Aloud">
      <Voices />
      <Row label="Speed">
        <Slider
          min={0.5}
          max={2}
          step={0.1}
          suffix="×"
          value={app.settings.readRate}
          onChange={readRate => save({ readRate })}
        />
      </Row>
    </Section>
  )
}

/** Offered for the title bar. */
const QUICK = [
  ...['save', 'save-as', 'undo', 'redo', 'print', 'open', 'new', 'close', 'find'],
  ...['tool-highlight', 'tool-note', 'tool-select', 'tool-hand', 'zoom-width', 'zoom-page'],
  ...['pages-rotate-cw', 'combine', 'export-word', 'ocr', 'compress', 'sign-add', 'read-page'],
  'full-screen'
]

function QuickAccess() {
  // The boxes are the QUICK ones in their fixed order, then those that are only in the user's
  // setting. The Set keeps the first of two equal ids, so "save" shows once though it is in both
  // lists. An id that CMDS doesn't know gives an empty list, which flatMap drops: it gets no box
  // but stays in the setting.
  const { quickAccess } = app.settings
  // A right click puts any other button there, too.
  const offered = [...new Set([...QUICK, ...quickAccess])].flatMap(id => CMDS.get(id) ?? [])
  // A ticked button goes to the end of the setting, and clearing one keeps the order of the
  // others. Both make a new array and leave the current one alone. A button that is not in QUICK
  // loses its box once cleared, because only the setting had brought it here.
  const toggle = (id: string, on: boolean) =>
    save({ quickAccess: on ? [...quickAccess, id] : quickAccess.filter(other => other !== id) })
  return (
    <Section title="Quick Access Toolbar">
      <Hint>Buttons shown in the title bar.</Hint>
      <div class="options-columns">
        {offered.map(({ id, icon = 'file', label }) => (
          <span key={id} class="options-command">
            <CheckBox
              label={label}
              value={quickAccess.includes(id)}
              onChange={on => toggle(id, on)}
            />
            <Icon name={icon} />
          </span>
        ))}
      </div>
    </Section>
  )
}

/**
 * Drawn signatures and trust in signers are forgotten separately; digital IDs are managed by a
 * command and are not touched here.
 */
function Signatures() {
  // The number shown is that of trusted, but forgetting also empties trustedCertificates. The two
  // have to go together, or trust given to certificates would outlast the button.
  const { signatures, trusted } = app.settings
  return (
    <Section title="Signatures and certificates">
      <Remembered
        label="Saved signatures"
        text={`${signatures.length} saved`}
        any={signatures.length > 0}
        forget="Delete saved signatures"
        onForget={() => save({ signatures: [] })}
      />
      <Row label="Digital IDs">
        <Button label="Manage digital IDs…" onClick={() => runClosed('ids-manage')} />
      </Row>
      <Remembered
        label="Trusted signers"
        text={`${trusted.length} trusted`}
        any={trusted.length > 0}
        forget="Forget trusted signers"
        onForget={() => save({ trusted: [], trustedCertificates: [] })}
      />
    </Section>
  )
}

/**
 * Adds only the heading and the hint around AiSetup. Standing inside a Section also lets the
 * search find the setup by its words.
 */
function AiHelper() {
  return (
    <Section title="AI helper">
      <Hint>
        Optional. Answers questions about your PDFs with an AI service you choose and your own key,
        or a free AI program on this computer.
      </Hint>
      <AiSetup />
    </Section>
  )
}

/**
 * Each title is set in bold and is also the key of its list item, so no two may be equal. The text
 * follows it directly and must begin with its own colon or space. The hint in Privacy calls these
 * the only things that go online, so a new feature that uses the network needs an entry here.
 */
const ONLINE: [title: string, text: string][] = [
  [
    'Text recognition languages and CJK fonts',
    ': downloaded once, when you tick a language or click Download above.'
  ],
  ['Open from a web address', ' (File > Open): fetches the address you type.'],
  ['Web page to PDF', ': loads the page you name.'],
  ['Links in PDFs', ': Vellumora asks before opening each web link in your browser.'],
  [
    'AI helper',
    ': off until you set it up with your own key. It asks before sending any text, and sends only to the service you chose.'
  ],
  [
    'Signing with a certificate',
    ': asks the time-stamp server you chose, and the issuers of the certificates when a signature is made to last. Neither gets the document.'
  ],
  [
    'Email',
    ': opens your own mail program with the file attached; Vellumora sends nothing itself.'
  ],
  [
    'Check for updates',
    ' (About): reads one small file from the Vellumora website, only when you click the button.'
  ]
]

/**
 * The extra words let the search find this section by terms that its text doesn't use, such as
 * "telemetry". In the list, JSX drops the line break between the title and the text, which is why
 * the texts bring their own spacing.
 */
function Privacy() {
  return (
    <Section
      title="Privacy and the internet"
      words="privacy internet online network offline telemetry"
    >
      <Hint>
        Vellumora works without the internet and sends nothing about you or your files on its own:
        there is no usage tracking. These are the only things that go online, and only when you use
        them:
      </Hint>
      <ul class="options-online">
        {ONLINE.map(([title, text]) => (
          <li key={title}>
            <b>{title}</b>
            {text}
          </li>
        ))}
      </ul>
    </Section>
  )
}
