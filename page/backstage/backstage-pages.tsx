// The pages of the File view.
import type { ComponentChildren } from 'preact'
import { app } from '../core/app'
import { can, cmd, run } from '../core/commands'
import { Button } from '../core/controls'
import type { IconName } from '../core/controls/icons'
import type { Doc } from '../core/document/doc'
import { newBlank } from '../core/files/blank'
import { attempt } from '../core/job'
import { fmtBytes, fmtDate, fmtSize, fmtVersion, paperName, sizeOf } from '../core/util'
import { velm } from '../core/velm'
import { closeBackstage, runClosed } from './backstage-state'
import { OptionsPage } from './options/options-page'
import { RecentList } from './recent-list'
import { START_TILES, TaskTiles, Tile } from './tiles'
import './backstage-pages.css'

export function BackstagePage({ page }: { page: string }) {
  const { doc } = app
  switch (page) {
    case 'new':
      return <NewPage />
    case 'open':
      return <OpenPage />
    case 'info':
      return doc && <InfoPage doc={doc} />
    case 'export':
      return doc && <ExportPage />
    case 'options':
      return <OptionsPage />
    case 'about':
      return <AboutPage />
    default:
      return (
        <>
          <h1>Home</h1>
          <TaskTiles tasks={START_TILES.slice(0, 6)} before={closeBackstage} />
          <RecentList />
        </>
      )
  }
}

/** A button that leaves the view for its command. */
function CommandButton({ id, label, icon }: { id: string; label: string; icon?: IconName }) {
  return <Button label={label} icon={icon} disabled={!can(id)} onClick={() => runClosed(id)} />
}

function OpenPage() {
  return (
    <>
      <h1>Open</h1>
      <div class="backstage-buttons">
        <CommandButton id="open" icon="folder-open" label="Browse…" />
        <CommandButton id="open-url" icon="globe" label="From the web…" />
        <CommandButton id="search-folder" icon="folder-search" label="Search a folder…" />
      </div>
      <RecentList />
    </>
  )
}

const PAPERS: [label: string, description: string, paper: string, landscape?: boolean][] = [
  ['Blank PDF (Letter)', 'One empty page, 8.5 × 11 in', 'Letter'],
  ['Blank PDF (A4)', 'One empty page, 210 × 297 mm', 'A4'],
  ['Blank PDF (landscape)', 'Letter, turned sideways', 'Letter', true]
]

function NewPage() {
  return (
    <>
      <h1>New</h1>
      <div class="tiles">
        {PAPERS.map(([label, description, paper, landscape]) => (
          <Tile
            key={label}
            icon="file-plus"
            label={label}
            description={description}
            onClick={() => {
              closeBackstage()
              void attempt(() => newBlank(paper, landscape))
            }}
          />
        ))}
      </div>
      <TaskTiles
        before={closeBackstage}
        tasks={[
          [
            'create-from-files',
            'image-plus',
            'From files',
            'Pictures, Word, Excel, text or web pages'
          ],
          ['combine', 'combine', 'Combine files', 'Several files into one PDF'],
          ['create-scan', 'scan-line', 'From a scanner', 'Scan paper into a PDF'],
          ['create-clipboard', 'clipboard-paste', 'From the clipboard', 'A copied picture or text'],
          ['create-web', 'globe', 'From a web page', 'Save a web page as a PDF']
        ]}
      />
    </>
  )
}

/** The icon and the present label come from the command. */
function CommandTile({
  id,
  label,
  description
}: Record<'id' | 'description', string> & { label?: string }) {
  const row = cmd(id)
  return (
    <Tile
      icon={row?.icon ?? 'file'}
      label={label ?? row?.label ?? id}
      description={description}
      disabled={!can(id)}
      onClick={() => runClosed(id)}
    />
  )
}

const FILE_BUTTONS: [command: string, label: string][] = [
  ['show-folder', 'Show in folder'],
  ['save-copy', 'Save a copy'],
  ['save-all', 'Save all'],
  ['revert', 'Revert to saved'],
  ['rename-file', 'Rename…'],
  ['email', 'Email…'],
  ['repair', 'Save a repaired copy…']
]

function InfoPage({ doc }: { doc: Doc }) {
  const { info } = doc
  const { title, author, creationDate, modificationDate, creator, producer } = info?.metadata ?? {}
  const date = (value: typeof creationDate) => (value ? fmtDate(value) : '—')
  const protects = info?.encrypted
    ? 'This PDF is protected. Change or remove its password.'
    : 'Require a password to open or change it.'
  return (
    <>
      <h1>Info</h1>
      <div class="tiles">
        <CommandTile id="protect-password" label="Protect document" description={protects} />
        <CommandTile
          id="sanitize"
          label="Inspect and clean up"
          description="Find and remove hidden information, metadata and scripts before sharing."
        />
        <CommandTile
          id="compress"
          label="Reduce file size"
          description="Shrink pictures so the file is smaller to send."
        />
        <CommandTile
          id="properties"
          label="Properties"
          description="Title, author, keywords and more."
        />
      </div>
      <dl class="facts">
        <dt>File</dt>
        <dd class="backstage-buttons">
          {FILE_BUTTONS.map(([id, label]) => (
            <CommandButton key={id} id={id} label={label} />
          ))}
        </dd>
        <Fact label="Title" own={title} />
        <Fact label="Author" own={author} />
        <Fact label="Location" own={doc.path}>
          Not saved yet
        </Fact>
        <Fact label="Size">{fmtBytes(info?.fileSize ?? 0)}</Fact>
        <Fact label="Pages">
          <PageFacts doc={doc} />
        </Fact>
        <Fact label="PDF version">{info?.version ? fmtVersion(info.version) : '—'}</Fact>
        <Fact label="Created">{date(creationDate)}</Fact>
        <Fact label="Modified">{date(modificationDate)}</Fact>
        <Fact label="Made with" own={[creator, producer].filter(Boolean).join(' · ')} />
        <dt>Security</dt>
        <dd>{info?.encrypted ? 'Password protected' : 'None'}</dd>
        <dt>Signatures</dt>
        <dd>{info?.signatureCount || 'None'}</dd>
      </dl>
    </>
  )
}

interface FactProps {
  label: string
  /** What the file says about itself, which no translation touches. */
  own?: string | null
  children?: ComponentChildren
}

function Fact({ label, own, children = '—' }: FactProps) {
  return (
    <>
      <dt>{label}</dt>
      <dd translate={!own}>{own || children}</dd>
    </>
  )
}

/** "1 · 8.50 × 11.00 in Letter" */
function PageFacts({ doc: { count, pages } }: { doc: Doc }) {
  const first = pages[0] && sizeOf(pages[0])
  return (
    <>
      {count}
      {first && ` · ${fmtSize(first, 'in')} `}
      {first && <span>{paperName(first.w, first.h)}</span>}
    </>
  )
}

const EXPORTS: [command: string, description: string][] = [
  ['export-word', 'Word document (.docx) — editable text and pictures'],
  ['export-excel', 'Excel workbook (.xlsx) — tables to spreadsheets'],
  ['export-ppt', 'PowerPoint (.pptx) — a slide per page'],
  ['export-images', 'Pictures (PNG, JPEG, TIFF) — a picture per page'],
  ['export-text', 'Plain text (.txt)'],
  ['export-html', 'Web page (.html)'],
  ['export-markdown', 'Markdown (.md)'],
  ['export-epub', 'E-book (.epub) — text that reflows on phones and e-readers'],
  ['compress', 'Smaller PDF — reduce the file size']
]

function ExportPage() {
  return (
    <>
      <h1>Export</h1>
      <div class="tiles">
        {EXPORTS.map(([id, description]) => (
          <CommandTile key={id} id={id} description={description} />
        ))}
      </div>
    </>
  )
}

function AboutPage() {
  const { version, runtimeVersion, webEngineVersion, website, store } = app.info
  return (
    <section class="about">
      <h1>About Vellumora</h1>
      <img src="/bundle/img/icon.svg" alt="" width={84} height={84} />
      <p>
        <b translate={false}>{`Vellumora ${version}`}</b>, part of the Tindlecraft suite.
      </p>
      <p>
        View, comment on, fill in, sign, edit, protect and convert PDF files. Vellumora works on
        your computer, without an account, and almost everything works without the internet.
      </p>
      <p class="about-parts" translate={false}>
        {[`Node.js ${runtimeVersion}`, `Chromium ${webEngineVersion}`, 'PDFium', 'Tesseract'].join(
          ' · '
        )}
      </p>
      <p>
        <a
          href={website}
          translate={false}
          onClick={event => {
            event.preventDefault()
            void attempt(() => velm.openExternal(website))
          }}
        >
          {website}
        </a>
      </p>
      <div class="backstage-buttons">
        <Button label="Help" onClick={() => run('help')} />
        <Button label="Keyboard shortcuts" onClick={() => run('shortcuts')} />
        {!store && <Button label="Check for updates" onClick={() => run('check-updates')} />}
        <Button label="Problem report" onClick={() => run('problem-log')} />
      </div>
      {store && <p>The Microsoft Store keeps Vellumora up to date.</p>}
    </section>
  )
}
