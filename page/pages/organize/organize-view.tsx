// Every page in a grid, in the place of the document, to rotate, move, delete, insert and extract.
import { useState } from 'preact/hooks'
import { run } from '../../core/commands'
import { Button, useFocusReturn } from '../../core/controls'
import { Select, Slider } from '../../core/controls/form'
import type { IconName } from '../../core/controls/icons'
import type { Doc } from '../../core/document/doc'
import { type PageSet, selectedPages, selectPages } from '../../core/document/page-selection'
import { plural } from '../../core/util'
import { withOps } from './load-ops'
import { ThumbList } from './thumb-list'
import './organize-view.css'

/** The commands that act on the selection. */
const ACTIONS: [command: string, label: string, icon: IconName][] = [
  ['pages-rotate-ccw', 'Left', 'rotate-ccw'],
  ['pages-rotate-cw', 'Right', 'rotate-cw'],
  ['pages-duplicate', 'Duplicate', 'copy'],
  ['pages-extract', 'Extract', 'file-output'],
  ['pages-delete', 'Delete', 'trash']
]

const PAGE_SETS: [PageSet | '', string][] = [
  ['', 'Select…'],
  ['all', 'All pages'],
  ['odd', 'Odd pages'],
  ['even', 'Even pages'],
  ['landscape', 'Wide pages'],
  ['portrait', 'Tall pages'],
  ['none', 'None']
]

export function OrganizeView({ doc }: { doc: Doc }) {
  const [width, setWidth] = useState(150)
  useFocusReturn()
  const pages = selectedPages(doc)
  const behind = pages.length ? pages.at(-1)! + 1 : doc.count
  const status = pages.length
    ? `${pages.length} of ${doc.count} selected`
    : `${plural(doc.count, 'page')} — click to select, drag to move, drop files to insert`
  return (
    <section class="organize" aria-label="Organize pages">
      <header class="organize-bar">
        <p>
          <b>Organize pages</b>{' '}
          <span role="status" title={status}>
            {status}
          </span>
        </p>
        <div class="organize-actions">
          {ACTIONS.map(([command, label, icon]) => (
            <Button
              key={command}
              label={label}
              icon={icon}
              disabled={!pages.length}
              onClick={() => run(command)}
            />
          ))}
          <hr />
          <Button
            label="Blank page"
            icon="file-plus"
            onClick={() => withOps(ops => ops.insertBlankAt(doc, behind))}
          />
          <Button
            label="Insert file"
            icon="file-symlink"
            onClick={() => withOps(ops => ops.insertFromFileDialog(doc, behind))}
          />
        </div>
        <div class="organize-end">
          <Select
            label="Select pages"
            value=""
            options={PAGE_SETS}
            acts
            onChange={set => set && selectPages(doc, set)}
          />
          <span data-tip="Picture size">
            <Slider label="Picture size" min={90} max={320} value={width} onChange={setWidth} />
          </span>
          <Button label="Done" kind="main" onClick={() => run('pages-organize')} />
        </div>
      </header>
      <ThumbList key={doc.id} doc={doc} grid width={width} />
    </section>
  )
}
