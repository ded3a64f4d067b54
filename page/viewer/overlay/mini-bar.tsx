// The small toolbar beside selected text.
import { app } from '../../core/app'
import { can, run } from '../../core/commands'
import { IconButton } from '../../core/controls'
import type { IconName } from '../../core/controls/icons'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { runSearch } from '../search/search'
import { selectHooks } from '../tools/select-tool'
import { miniBar, selectedText } from '../tools/text-selection'
import { place } from './place'

const LONGEST_SEARCH = 120

async function findSelected(doc: Doc): Promise<void> {
  const words = (await selectedText(doc)).trim().slice(0, LONGEST_SEARCH)
  if (!words) return
  app.ui.leftPane = 'search'
  app.notify()
  await runSearch(doc, words)
}

export function SelectionMiniBar({ doc, page, ppp }: { doc: Doc; page: number; ppp: number }) {
  const { at } = miniBar
  if (at?.doc !== doc.id || at.page !== page || at.sel !== doc.sel) return null
  if (!app.settings.miniBar || (app.ui.tool !== 'select' && app.ui.tool !== 'hand')) return null

  const button = (icon: IconName, label: string, action: (() => unknown) | null) => (
    <IconButton
      icon={icon}
      label={label}
      disabled={!action}
      onClick={() => {
        miniBar.at = null
        if (action) void attempt(action)
        doc.touch()
      }}
    />
  )
  const command = (icon: IconName, label: string, id: string) =>
    button(icon, label, can(id) ? () => run(id) : null)
  return (
    <div
      class="mini-bar"
      translate
      role="toolbar"
      aria-label="Selected text"
      data-own-presses
      style={place(Math.max(4, at.x * ppp - 20), at.y * ppp + 14)}
    >
      {command('highlighter', 'Highlight', 'tool-highlight')}
      {command('underline', 'Underline', 'tool-underline')}
      {command('strikethrough', 'Strikethrough', 'tool-strikeout')}
      <hr />
      {command('copy', 'Copy', 'copy')}
      {button('link-2', 'Add link', () => selectHooks.linkText?.(doc))}
      {button('eraser', 'Mark for redaction', () => selectHooks.redactText?.(doc))}
      {button('search', 'Find in this document', () => findSelected(doc))}
    </div>
  )
}
