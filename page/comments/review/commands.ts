// Commands that review, manage and exchange comments.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { lazy } from '../../core/lazy'
import { registerPane } from '../../viewer/panes/panes'

const managing = () => import('./managing')
const markup = () => import('./markup-review')
const summaries = () => import('../exchange/summaries')
const tables = () => import('../exchange/comment-tables')
const transfer = () => import('../exchange/transfer')

registerPane(
  'comments',
  lazy(async () => (await import('../pane/comments-pane')).CommentsPane)
)

defs([
  {
    id: 'comments-delete-all',
    label: 'Delete all comments',
    icon: 'trash',
    tab: 'Comment',
    act: 'annotate',
    filePages: 'edit',
    run: async () => (await managing()).deleteAll(app.doc!)
  },
  {
    id: 'comments-flatten',
    label: 'Flatten comments',
    icon: 'layers-2',
    tab: 'Comment',
    tip: 'Make comments part of the pages, so they can no longer be moved or deleted.',
    act: 'modify',
    filePages: 'edit',
    run: async () => (await managing()).flattenAll(app.doc!)
  },
  {
    id: 'comments-export',
    label: 'Export comments',
    icon: 'file-output',
    tab: 'Comment',
    tip: 'Save the comments as an XFDF file, to send without the PDF.',
    act: 'copy',
    filePages: 'edit',
    run: async () => (await transfer()).exportComments(app.doc!)
  },
  {
    id: 'comments-import',
    label: 'Import comments',
    icon: 'file-symlink',
    tab: 'Comment',
    tip: 'Add comments from an XFDF or FDF file.',
    act: 'annotate',
    filePages: 'edit',
    run: async () => (await transfer()).importComments(app.doc!)
  },
  {
    id: 'comments-summary',
    label: 'Summarize comments',
    icon: 'list-checks',
    tab: 'Comment',
    tip: 'Make a PDF listing every comment, by page.',
    act: 'copy',
    filePages: 'edit',
    run: async () => (await summaries()).summarizeComments(app.doc!)
  },
  {
    id: 'replace-text',
    label: 'Replace text',
    icon: 'replace',
    tab: 'Comment',
    tip: 'Cross out the selected words and attach the words to use instead.',
    kw: 'suggest edit insert replacement',
    act: 'annotate',
    filePages: 'edit',
    run: async () => (await markup()).replaceText(app.doc!),
    enabled: () => app.doc?.sel?.kind === 'text'
  },
  {
    id: 'comments-export-table',
    label: 'Comments as a table',
    icon: 'sheet',
    tab: 'Comment',
    tip: 'Save every comment as a CSV, Excel or text file.',
    kw: 'export csv excel spreadsheet list',
    act: 'copy',
    filePages: 'edit',
    run: async () => (await tables()).askForTable(app.doc!)
  },
  {
    id: 'highlights-collect',
    label: 'Collect highlights',
    icon: 'highlighter',
    tab: 'Comment',
    tip: 'Put every highlighted passage, in page order, into a new PDF.',
    kw: 'extract highlighted text summary',
    act: 'copy',
    filePages: 'edit',
    run: async () => (await summaries()).highlightsToDoc(app.doc!)
  },
  {
    id: 'comments-merge',
    label: 'Bring in comments',
    icon: 'git-merge',
    tab: 'Comment',
    tip: 'Add the comments from other copies of this PDF, such as ones reviewers sent back.',
    kw: 'merge combine reviewers import pdf',
    act: 'annotate',
    filePages: 'edit',
    run: async () => (await transfer()).bringInComments(app.doc!)
  },
  {
    id: 'send-review',
    label: 'Send for review',
    icon: 'send',
    tab: 'Comment',
    tip: 'Email this PDF and ask for comments. Bring in comments merges the copies people send back.',
    kw: 'share email review feedback',
    run: async () => (await transfer()).sendForReview(app.doc!)
  },
  {
    id: 'measure-export',
    label: 'Measurements list',
    icon: 'table',
    tab: 'Comment',
    tip: 'Save every measurement in the document as a CSV or Excel file.',
    kw: 'export measurements csv takeoff',
    act: 'copy',
    filePages: 'edit',
    run: async () => (await tables()).exportMeasurements(app.doc!)
  },
  {
    id: 'comments-flatten-sel',
    label: 'Flatten selected comments',
    icon: 'layers-2',
    tab: 'Comment',
    tip: 'Make only the selected comments part of the page.',
    act: 'modify',
    filePages: 'edit',
    run: async () => (await managing()).flattenSelected(app.doc!),
    enabled: () => app.doc?.sel?.kind === 'annots'
  },
  {
    id: 'mark-to-redact',
    label: 'Mark for redaction',
    icon: 'ban',
    tab: 'Comment',
    tip: 'Turn the selected highlight into a redaction mark over the same words.',
    act: 'annotate',
    filePages: 'edit',
    run: async () => (await markup()).markToRedaction(app.doc!),
    enabled: () => app.doc?.sel?.kind === 'annots'
  },
  {
    id: 'popups-toggle',
    label: 'Open or close all notes',
    icon: 'messages-square',
    tab: 'Comment',
    tip: 'Show or hide the pop-up note of every comment on the pages.',
    kw: 'popups notes show hide',
    run: async () => (await managing()).togglePopups(app.doc!)
  }
])
