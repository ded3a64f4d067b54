// Commands that comment, mark, draw, measure and attach.
import { later } from '../core/commands'

later([
  {
    id: 'tool-highlight',
    label: 'Highlight',
    icon: 'highlighter',
    tab: 'Comment',
    tip: 'Highlight text. Select text first, or pick this and drag across it.',
    keys: 'Ctrl+Shift+H'
  },
  {
    id: 'tool-underline',
    label: 'Underline',
    icon: 'underline',
    tab: 'Comment',
    tip: 'Underline text.',
    keys: 'Ctrl+Shift+U'
  },
  {
    id: 'tool-strikeout',
    label: 'Strikethrough',
    icon: 'strikethrough',
    tab: 'Comment',
    tip: 'Cross out text.',
    keys: 'Ctrl+Shift+X'
  },
  {
    id: 'tool-squiggly',
    label: 'Squiggly',
    icon: 'spline',
    tab: 'Comment',
    tip: 'Underline text with a wavy line.'
  },
  {
    id: 'tool-note',
    label: 'Sticky note',
    icon: 'sticky-note',
    tab: 'Comment',
    tip: 'Add a note icon that opens to show your comment.',
    keys: 'Ctrl+Shift+N'
  },
  {
    id: 'tool-textbox',
    label: 'Text box',
    icon: 'type',
    tab: 'Comment',
    tip: 'Add a box of text on the page.',
    keys: 'Ctrl+Shift+T'
  },
  {
    id: 'tool-typewriter',
    label: 'Typewriter',
    icon: 'text-cursor-input',
    tab: 'Comment',
    tip: 'Type straight onto the page, for filling in forms that have no fields.'
  },
  {
    id: 'tool-callout',
    label: 'Callout',
    icon: 'message-square-text',
    tab: 'Comment',
    tip: 'Add a text box with an arrow pointing at something.'
  },
  {
    id: 'tool-caret',
    label: 'Insert text',
    icon: 'chevron-up',
    tab: 'Comment',
    tip: 'Mark where words should be added, with a note saying what.'
  },
  {
    id: 'tool-pencil',
    label: 'Draw',
    icon: 'pencil',
    tab: 'Comment',
    tip: 'Draw freehand.'
  },
  {
    id: 'tool-highlighter',
    label: 'Highlighter pen',
    icon: 'brush',
    tab: 'Comment',
    tip: 'Highlight freehand, over pictures or scanned pages.'
  },
  {
    id: 'tool-eraser',
    label: 'Eraser',
    icon: 'eraser',
    tab: 'Comment',
    tip: 'Erase parts of drawings.'
  },
  {
    id: 'tool-rect',
    label: 'Rectangle',
    icon: 'square',
    tab: 'Comment',
    tip: 'Draw a rectangle.'
  },
  {
    id: 'tool-ellipse',
    label: 'Oval',
    icon: 'circle',
    tab: 'Comment',
    tip: 'Draw an oval or circle.'
  },
  {
    id: 'tool-cloud',
    label: 'Cloud',
    icon: 'cloud',
    tab: 'Comment',
    tip: 'Draw a cloud shape, the usual way to mark a change on drawings.'
  },
  {
    id: 'tool-line',
    label: 'Line',
    icon: 'minus',
    tab: 'Comment',
    tip: 'Draw a line.'
  },
  {
    id: 'tool-arrow',
    label: 'Arrow',
    icon: 'move-up-right',
    tab: 'Comment',
    tip: 'Draw an arrow.'
  },
  {
    id: 'tool-polygon',
    label: 'Polygon',
    icon: 'pentagon',
    tab: 'Comment',
    tip: 'Draw a shape with straight sides.'
  },
  {
    id: 'tool-polyline',
    label: 'Connected lines',
    icon: 'spline',
    tab: 'Comment',
    tip: 'Draw connected straight lines.'
  },
  {
    id: 'tool-distance',
    label: 'Distance',
    icon: 'ruler',
    tab: 'Comment',
    tip: 'Measure the distance between two points.'
  },
  {
    id: 'tool-perimeter',
    label: 'Perimeter',
    icon: 'ruler-dimension-line',
    tab: 'Comment',
    tip: 'Measure the length around connected lines.'
  },
  {
    id: 'tool-area',
    label: 'Area',
    icon: 'square-dashed',
    tab: 'Comment',
    tip: 'Measure the area of a shape.'
  },
  {
    id: 'tool-attach',
    label: 'Attach file',
    icon: 'paperclip',
    tab: 'Comment',
    tip: 'Put a file inside the PDF, shown as a paperclip on the page.'
  },
  {
    id: 'tool-calibrate',
    label: 'Set scale from a length',
    icon: 'ruler',
    tab: 'Comment',
    tip: 'Click both ends of something whose real length you know; measurements use that scale.',
    kw: 'calibrate measure scale'
  },
  {
    id: 'tool-angle',
    label: 'Angle',
    icon: 'triangle-right',
    tab: 'Comment',
    tip: 'Measure an angle with three clicks.',
    kw: 'measure degrees protractor'
  },
  {
    id: 'tool-circle-measure',
    label: 'Circle',
    icon: 'circle-dot-dashed',
    tab: 'Comment',
    tip: 'Measure a circle’s radius and area by dragging from its center.',
    kw: 'measure radius diameter area'
  },
  {
    id: 'tool-count',
    label: 'Count',
    icon: 'hash',
    tab: 'Comment',
    tip: 'Click things to count them, with a running total.',
    kw: 'tally takeoff measure'
  },
  {
    id: 'stamps',
    label: 'Stamp',
    icon: 'stamp',
    tab: 'Comment',
    tip: 'Stamp the page: Approved, Draft, Confidential, your own pictures and more.',
    kw: 'approved draft confidential'
  },
  {
    id: 'measure-scale',
    label: 'Measuring scale',
    icon: 'pencil-ruler',
    tab: 'Comment',
    tip: 'Set the drawing scale measurements use, such as 1 in = 10 ft.',
    needsDoc: false
  },
  {
    id: 'comments-delete-all',
    label: 'Delete all comments',
    icon: 'trash',
    tab: 'Comment'
  },
  {
    id: 'comments-flatten',
    label: 'Flatten comments',
    icon: 'layers-2',
    tab: 'Comment',
    tip: 'Make comments part of the pages, so they can no longer be moved or deleted.'
  },
  {
    id: 'comments-export',
    label: 'Export comments',
    icon: 'file-output',
    tab: 'Comment',
    tip: 'Save the comments as an XFDF file, to send without the PDF.'
  },
  {
    id: 'comments-import',
    label: 'Import comments',
    icon: 'file-symlink',
    tab: 'Comment',
    tip: 'Add comments from an XFDF or FDF file.'
  },
  {
    id: 'comments-summary',
    label: 'Summarize comments',
    icon: 'list-checks',
    tab: 'Comment',
    tip: 'Make a PDF listing every comment, by page.'
  },
  {
    id: 'comment-props',
    label: 'Comment properties',
    icon: 'sliders-horizontal',
    tab: 'Comment'
  },
  {
    id: 'replace-text',
    label: 'Replace text',
    icon: 'replace',
    tab: 'Comment',
    tip: 'Cross out the selected words and attach the words to use instead.',
    kw: 'suggest edit insert replacement'
  },
  {
    id: 'comments-export-table',
    label: 'Comments as a table',
    icon: 'sheet',
    tab: 'Comment',
    tip: 'Save every comment as a CSV, Excel or text file.',
    kw: 'export csv excel spreadsheet list'
  },
  {
    id: 'highlights-collect',
    label: 'Collect highlights',
    icon: 'highlighter',
    tab: 'Comment',
    tip: 'Put every highlighted passage, in page order, into a new PDF.',
    kw: 'extract highlighted text summary'
  },
  {
    id: 'comments-merge',
    label: 'Bring in comments',
    icon: 'git-merge',
    tab: 'Comment',
    tip: 'Add the comments from other copies of this PDF, such as ones reviewers sent back.',
    kw: 'merge combine reviewers import pdf'
  },
  {
    id: 'send-review',
    label: 'Send for review',
    icon: 'send',
    tab: 'Comment',
    tip: 'Email this PDF and ask for comments. Bring in comments merges the copies people send back.',
    kw: 'share email review feedback'
  },
  {
    id: 'measure-export',
    label: 'Measurements list',
    icon: 'table',
    tab: 'Comment',
    tip: 'Save every measurement in the document as a CSV or Excel file.',
    kw: 'export measurements csv takeoff'
  },
  {
    id: 'comments-flatten-sel',
    label: 'Flatten selected comments',
    icon: 'layers-2',
    tab: 'Comment',
    tip: 'Make only the selected comments part of the page.'
  },
  {
    id: 'mark-to-redact',
    label: 'Mark for redaction',
    icon: 'ban',
    tab: 'Comment',
    tip: 'Turn the selected highlight into a redaction mark over the same words.'
  },
  {
    id: 'popups-toggle',
    label: 'Open or close all notes',
    icon: 'messages-square',
    tab: 'Comment',
    tip: 'Show or hide the pop-up note of every comment on the pages.',
    kw: 'popups notes show hide'
  },
  {
    id: 'comment-sound',
    label: 'Sound comment',
    icon: 'mic',
    tab: 'Comment',
    tip: 'Record a spoken comment (or use a sound file) and put it on the page. Double-click it to play it.',
    kw: 'audio voice record microphone'
  },
  {
    id: 'attach-add',
    label: 'Attach files',
    icon: 'paperclip',
    tab: 'Edit',
    tip: 'Keep other files inside this PDF (they travel with it).'
  },
  {
    id: 'attach-save-all',
    label: 'Save all attached files',
    icon: 'folder-down',
    tab: 'Edit',
    tip: 'Save every file kept inside this PDF into a folder.',
    kw: 'extract attachments portfolio export'
  },
  {
    id: 'portfolio-make',
    label: 'Bundle files into a PDF',
    icon: 'package',
    tab: 'Convert',
    tip: 'Keep files of any kind (spreadsheets, pictures, other PDFs) inside one PDF with a cover page: a portfolio.',
    kw: 'portfolio package bundle binder',
    needsDoc: false
  },
  {
    id: 'media-add',
    label: 'Video or sound',
    icon: 'clapperboard',
    tab: 'Edit',
    tip: 'Put a video (MP4, WebM) or a sound (MP3, WAV, M4A) on the page. It shows a frame of the video and plays on the page when clicked, in Vellumora and in Adobe Acrobat and Reader.',
    kw: 'video movie audio sound music clip multimedia rich media mp4 mp3 embed'
  }
])
