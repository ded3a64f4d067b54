// Commands of tags and the accessibility check.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'
import { togglePane } from '../../viewer/navigate'
import { registerPane } from '../../viewer/panes/panes'

// The import runs inside `lazy`, so the pane's code is not loaded along with the commands. The id
// must match the one that `togglePane` and `checked` use below.
registerPane(
  'tags',
  lazy(async () => (await import('./tags-pane')).TagsPane)
)
// Needs a `doc`. Opened by the command below and from the message after tagging.
registerDialog(
  'reading-order',
  lazy(async () => (await import('./reading-order-dialog')).ReadingOrderDialog)
)
registerDialog(
  'a11y',
  lazy(async () => (await import('./check-dialog')).AccessibilityDialog)
)
// The only dialog here that answers with a value: the language code, which the accessibility check
// then writes to the document.
registerDialog(
  'doc-language',
  lazy(async () => (await import('./language-dialog')).LanguageDialog)
)
// Has no command of its own here; the accessibility check opens it for the row on picture
// descriptions.
registerDialog(
  'alt-text',
  lazy(async () => (await import('./alt-text-dialog')).AltTextDialog)
)

// Other modules run some of these by id: both the accessibility check and the reading order dialog
// run "a11y-autotag", so a changed id has to be changed there too.
defs([
  {
    id: 'pane-tags',
    label: 'Reading structure',
    icon: 'list-tree',
    tab: 'View',
    tip: 'Show the tags (headings, paragraphs, pictures) screen readers follow on this page.',
    kw: 'tags structure tree accessibility',
    run: () => togglePane('tags'),
    checked: () => app.ui.leftPane === 'tags'
  },
  {
    id: 'a11y-autotag',
    label: 'Add tags automatically',
    icon: 'tags',
    tab: 'Protect',
    tip: 'Make the reading structure screen readers follow: headings, paragraphs, lists and pictures, in reading order. Page headers, footers and decoration are left out.',
    kw: 'accessibility tag structure screen reader autotag',
    act: 'modify',
    filePages: 'edit',
    // `addTags` itself asks before it replaces a structure, so callers needn't.
    run: async () => (await import('./auto-tag')).addTags(app.doc!)
  },
  {
    id: 'a11y-order',
    label: 'Reading order',
    icon: 'list-ordered',
    tab: 'Protect',
    tip: 'See the order screen readers read each page in, change what each part is (heading, paragraph, picture), describe pictures, and move parts earlier or later.',
    kw: 'accessibility tags order alt text figure heading',
    filePages: 'edit',
    run: () => app.dialog('reading-order', { doc: app.doc })
  },
  {
    id: 'a11y-check',
    label: 'Accessibility check',
    icon: 'accessibility',
    tab: 'Protect',
    tip: 'Check whether people using screen readers can read this PDF, and fix what can be fixed.',
    kw: 'accessible screen reader 508 wcag ada tags alt text',
    filePages: 'edit',
    run: () => app.dialog('a11y', { doc: app.doc })
  }
])
