// The context menu of a page: over a comment, for selected text, or for the page itself.
import * as Subtype from '../../common/annot-subtypes'
import type { Annot } from '../../engine/types'
import { app } from '../core/app'
import { can, cmd, run } from '../core/commands'
import type { MenuItem } from '../core/controls'
import type { IconName } from '../core/controls/icons'
import type { Doc } from '../core/document/doc'
import { mustAllow } from '../core/document/permissions'
import { attempt } from '../core/job'
import { velm } from '../core/velm'
import type { ToolEvent } from '../viewer/controller'
import { annotsAt, isLocked, isTextLocked } from '../viewer/tools/comment-picking'
import { linkSelection, redactSelection } from '../viewer/tools/select-tool'
import { miniBar, selectedText } from '../viewer/tools/text-selection'
import { openAttachmentAnnot } from './attachments/attached-files'
import { paste } from './clipboard'
import { playMedia, saveClip } from './media/media'
import { playSound } from './media/sound'
import { assistantItems, repeatRedaction } from './menu-hooks'
import { selectComment } from './records'
import { flatten } from './review/managing'
import { markToRedaction } from './review/markup-review'
import { deleteComment, reply, setMarked, statusMenu, threadsOf } from './review/threads'
import { rememberLook, toolOf } from './tools/format'
import { editFreeText } from './tools/free-text'
import { markSelection } from './tools/markup'
import { openNote } from './tools/notes'

/**
 * Builds the rows of a page's context menu and opens it at the pointer. The target is settled
 * first: a comment, else the selected text, else the page itself, with one builder for each case.
 * Rows made by `item` do their work inside `attempt`; rows made by `command` hand an id to the
 * command registry, which also says whether they are enabled. The rows are built anew for each
 * opening, so locks, permissions and the selection are those of that moment, and the closures keep
 * the page and comment they were built for.
 */
const WEB_SEARCH = 'https://duckduckgo.com/?q='
/**
 * Counted in code points, since the words are spread into an array before the cut. An emoji at the
 * limit is kept or dropped whole; half of one would make `encodeURIComponent` throw.
 */
const LONGEST_SEARCH = 200

const SEPARATOR: MenuItem = { sep: true }

/**
 * `more` is spread last, so it adds `keys` or `disabled` and would also win over the label, icon
 * or `run` given before it.
 */
function item(label: string, icon: IconName, work: () => unknown, more?: MenuItem): MenuItem {
  return { label, icon, run: () => attempt(work), ...more }
}

/**
 * A command may have several shortcuts in one string: of "Ctrl+C, Ctrl+Insert" only "Ctrl+C" would
 * show. `disabled` is worked out once, while the menu is built.
 */
function command(label: string, icon: IconName, id: string, showKeys = false): MenuItem {
  const keys = showKeys ? cmd(id)?.keys?.split(', ')[0] : undefined
  return item(label, icon, () => run(id), { keys, disabled: !can(id) })
}

/**
 * Selecting comes before building because some rows, such as "Mark for redaction", hand on the
 * document alone and not the comment. The menu key is tried first; when it yields no comment, the
 * place of the event decides.
 */
export function contextMenu({ doc, i, x, y, e, ppp }: ToolEvent): void {
  const top = commentOfMenuKey(doc, e) ?? annotsAt(doc, i, x, y, ppp)[0]
  if (top) selectComment(doc, top.pageIndex, top.id)
  miniBar.at = null
  // A comment goes before selected text, so text that is selected under a highlight gets the
  // comment's menu.
  const items = top
    ? commentMenu(doc, top.pageIndex, top)
    : doc.sel?.kind === 'text'
      ? textMenu(doc)
      : pageMenu(doc, i, x, y)
  app.openMenu(e.clientX, e.clientY, items)
}

/** The keyboard's menu key has no place on the page: it means what is selected. */
function commentOfMenuKey(doc: Doc, event: MouseEvent): Annot | undefined {
  const { sel } = doc
  // A mouse button is 0 or more, so a negative one marks the key. Anything else, or a selection
  // that isn't of comments, leaves the choice to the hit test.
  if (event.button >= 0 || sel?.kind !== 'annots') return undefined
  // Only the first of several selected comments counts. The cache is read because the menu opens
  // without waiting; a page that isn't cached gives undefined.
  return doc.cachedAnnots(sel.page)?.find(({ id }) => id === sel.ids[0])
}

async function makeLookDefault(comment: Annot): Promise<void> {
  if (await rememberLook(comment)) app.toast('New comments of this kind will look like this one.')
}

/**
 * The flag is taken out before it is put back, so it can't stand there twice: locking ["locked",
 * "print"] gives ["print", "locked"], unlocking it gives ["print"]. The comment itself stays
 * unchanged, as `updateAnnot` is given both the old and the new one.
 */
function setLocked(doc: Doc, page: number, comment: Annot, on: boolean): Promise<void> {
  const others = (comment.flags ?? []).filter(flag => flag !== 'locked')
  const changed = { ...comment, flags: on ? [...others, 'locked'] : others }
  return doc.updateAnnot(page, comment, changed, on ? 'Lock comment' : 'Unlock comment')
}

function commentMenu(doc: Doc, page: number, comment: Annot): MenuItem[] {
  const { id, type } = comment
  const locked = isLocked(comment)
  // The comment has to head a thread among the page's cached comments; the `!` rests on that, and
  // the status menu below needs the thread.
  const thread = threadsOf(doc.cachedAnnots(page) ?? []).find(it => it.comment.id === id)!
  return [
    item('Open note', 'message-square', () => openNote(doc, comment)),
    item('Reply', 'reply', () => reply(doc, page, comment)),
    { label: 'Set status', icon: 'circle-check', sub: statusMenu(doc, thread) },
    item('Tick', 'square-check', () => setMarked(doc, page, comment, true)),
    ...ownItems(doc, page, comment),
    SEPARATOR,
    item('Properties…', 'sliders-horizontal', () => app.dialog('annot-props', { doc, page, id })),
    item('Make current look the default', 'star', () => makeLookDefault(comment), {
      disabled: !toolOf(comment)
    }),
    locked
      ? item('Unlock', 'lock-keyhole-open', () => setLocked(doc, page, comment, false))
      : item('Lock', 'lock-keyhole', () => setLocked(doc, page, comment, true)),
    item(
      'Flatten this comment',
      'layers-2',
      () => flatten(doc, 'Flatten comment', { page, ids: [id] }),
      { disabled: type === Subtype.REDACTION }
    ),
    SEPARATOR,
    item('Delete', 'trash', () => deleteComment(doc, comment), { keys: 'Delete', disabled: locked })
  ]
}

/** What only comments of this subtype can do. */
function ownItems(doc: Doc, page: number, comment: Annot): MenuItem[] {
  // The first subtype that matches decides. Any other gets an empty list, which adds nothing where
  // `commentMenu` spreads it.
  const { type } = comment
  // The general lock. Editing free text goes by `isTextLocked` instead, and playing, opening or
  // saving isn't held back by either.
  const disabled = isLocked(comment)
  if (Subtype.TEXT_MARKUP.has(type))
    return [item('Mark for redaction', 'ban', () => markToRedaction(doc), { disabled })]
  if (type === Subtype.REDACTION)
    return [item('Repeat on other pages…', 'copy', () => repeatRedaction(doc, page, comment))]
  if (type === Subtype.FREE_TEXT)
    return [
      item('Edit text', 'type', () => editFreeText(doc, page, comment), {
        disabled: isTextLocked(comment)
      })
    ]
  if (type === Subtype.FILE_ATTACHMENT)
    return [item('Open attached file', 'paperclip', () => openAttachmentAnnot(doc, page, comment))]
  if (type === Subtype.SOUND) return [item('Play', 'play', () => playSound(doc, page, comment))]
  if (Subtype.MEDIA_TYPES.has(type))
    return [
      item('Play', 'play', () => playMedia(doc, page, comment)),
      item('Save the clip as a file…', 'file-down', () => saveClip(doc, page, comment))
    ]
  return []
}

/**
 * Null means that nothing was marked and the user has been told why, so callers just stop.
 */
async function mark(doc: Doc, tool: string): Promise<Annot | null> {
  const markup = await markSelection(doc, tool)
  if (!markup) app.toast('Select the words on one page first.')
  return markup
}

async function addNoteToText(doc: Doc): Promise<void> {
  const highlight = await mark(doc, 'highlight')
  if (highlight) openNote(doc, highlight)
}

/**
 * The words leave the document here, so the permission to copy is asked for before the selection
 * is even read.
 */
async function searchTheWeb(doc: Doc): Promise<void> {
  mustAllow(doc, 'copy')
  const words = [...(await selectedText(doc)).trim()].slice(0, LONGEST_SEARCH).join('')
  // Encoding keeps the words inside the query: "R&D" goes out as "R%26D" instead of ending at the
  // "&".
  if (!(await velm.openExternal(WEB_SEARCH + encodeURIComponent(words))))
    app.toast('No web browser is set up on this computer.', 'error')
}

function textMenu(doc: Doc): MenuItem[] {
  // Asked once for each menu. With an empty answer the "AI helper" row is left out, rather than
  // leading to an empty submenu.
  const assistant = assistantItems(doc)
  return [
    command('Copy', 'copy', 'copy', true),
    SEPARATOR,
    command('Highlight', 'highlighter', 'tool-highlight'),
    command('Underline', 'underline', 'tool-underline'),
    command('Strikethrough', 'strikethrough', 'tool-strikeout'),
    command('Replace text…', 'replace', 'replace-text'),
    item('Add note to text', 'message-square-text', () => addNoteToText(doc)),
    item('Mark for redaction', 'ban', () => redactSelection(doc)),
    item('Add link', 'link-2', () => linkSelection(doc)),
    item('Add bookmark here', 'bookmark-plus', async () =>
      (await import('../viewer/panes/new-bookmark')).addBookmarkFromSelection(doc)
    ),
    SEPARATOR,
    ...(assistant.length
      ? [{ label: 'AI helper', icon: 'sparkles', sub: assistant } as const]
      : []),
    item('Search the web', 'globe', () => searchTheWeb(doc))
  ]
}

/**
 * The page and point of the click are kept for "Paste", wherever the pointer is by then. Pages
 * count from 0, so a blank page after the first one goes in at 1.
 */
function pageMenu(doc: Doc, page: number, x: number, y: number): MenuItem[] {
  // The module is loaded when a row first needs it, not when the menu opens; later imports get the
  // same module again.
  const ops = () => import('../pages/organize/page-ops')
  return [
    item('Paste', 'clipboard-paste', () => paste(doc, { page, x, y }), { keys: 'Ctrl+V' }),
    command('Add sticky note here', 'sticky-note', 'tool-note'),
    command('Select all text', 'text-cursor', 'select-all', true),
    SEPARATOR,
    item('Rotate this page clockwise', 'rotate-cw', async () =>
      (await ops()).rotate(doc, [page], 1)
    ),
    item('Insert blank page after', 'file-plus', async () =>
      (await ops()).insertBlankAt(doc, page + 1)
    ),
    item('Delete this page', 'trash', async () => (await ops()).deletePages(doc, [page])),
    SEPARATOR,
    item('Page properties…', 'info', () => app.dialog('properties', { doc, tab: 'page', page }), {
      disabled: !can('properties')
    })
  ]
}
