// What the help window says. Buttons are named as "Tab > Button"; a test looks for each of them.
import type { IconName } from '../../core/controls/icons'

/**
 * A tuple, so meaning goes by position: the test skips the first item and reads the title and the
 * paragraphs after it. Moving or inserting an item shifts what every such destructuring receives.
 * Each string of the last item is a paragraph of its own, and the test searches it by itself, so a
 * button name must not be split over two strings.
 */
export type HelpTopic = [icon: IconName, title: string, paragraphs: string[]]

/**
 * Wherever a ribbon tab title or "File" is followed by " > ", the test in help.test.ts expects a
 * real button label right after it, spelled and capitalized as on the ribbon. "Home > Fit width
 * and Home > Fit page" therefore counts as two names and both are looked up. A button renamed in
 * the ribbon needs its new name here too. Names written without their tab, such as "My details",
 * are not looked up, so nothing reports them when they go stale. Of the File tab, the test knows
 * just "File > Options". Titles also serve as test names.
 */
export const HELP_TOPICS: HelpTopic[] = [
  [
    'book-open',
    'Getting around',
    [
      'Open a file with Ctrl+O, or drop it on the window. Pictures, text, mail and office documents are turned into PDFs as they open.',
      'Zoom with Ctrl and the mouse wheel, or with Home > Fit width and Home > Fit page. The hand tool (Home > Hand) drags the page; holding Space does the same for a moment.',
      'Find words with Ctrl+F. Ctrl+Shift+F lists every place where they occur, and Home > Search a folder looks through all PDFs of a folder.',
      'The buttons at the left edge open panes with page pictures, bookmarks, comments, attachments and more.',
      'Type what you want to do in the box at the top, or press Alt+Q: it finds every command, also those without a button.'
    ]
  ],
  [
    'message-square',
    'Commenting',
    [
      'Choose Comment > Highlight and drag over words, or select words first and use the small toolbar that appears. A double click on a tool keeps it in hand.',
      'Comment > Sticky note, Comment > Text box, the drawing tools and Comment > Stamp add the rest. Click a comment to move, change or answer it; Delete removes it.',
      'Comment > Comment list shows all comments with their replies. Comment > Export comments saves them as a small file, and Comment > Bring in comments merges the copies that reviewers send back.'
    ]
  ],
  [
    'square-pen',
    'Editing pages',
    [
      'Choose Edit > Edit text & pictures (Ctrl+E). Double-click text to type in it; the lines of a paragraph flow anew. Edit > Line by line keeps each line apart.',
      'Click a picture, a shape or a block of text to select it. Drag it to move it, drag a corner to resize it, and press Delete to remove it.',
      'The bar above the page changes the font, size, color and alignment of what is selected.',
      'Edit > Add text and Edit > Add picture put new content on a page. Any script works if a font for it is installed.',
      'Edit > Find & replace changes words everywhere they appear.',
      'Edit > Whiteout paints over an area. What lies under it stays in the file; to remove it for good, use Protect > Mark an area.',
      'Edit > Size and position, Edit > See-through and Edit > Put on many pages work on what is selected.',
      'Edit > Crop picture and Edit > Brightness and contrast change a selected picture; Edit > Edit in another program opens it in your picture editor.',
      'Edit > Links draws a link to a page or a web address. Edit > Link web addresses finds the addresses in the text by itself.',
      'Headers and footers, watermarks and backgrounds are under Page design. Each can be changed or removed later.',
      'Edit > Page numbers and Edit > Bates numbering count the pages. Convert > Many files lets Bates numbers go on from file to file.',
      'Edit > Crop pages hides the margins without deleting anything. Edit > Undo cropping brings them back.',
      'Edit > Document properties holds the title, author and keywords. Edit > Opening view says how the file opens for everyone.'
    ]
  ],
  [
    'files',
    'Pages and files',
    [
      'Pages > Organize pages shows all pages as small pictures. Drag them to move them, or onto the tab of another open document to copy them there; the right mouse button offers the rest.',
      'Pages > Extract pages, Pages > Split document and Pages > Split by content make new files from pages.',
      'Pages > Combine files puts PDFs and other files into one PDF, in the order of your list.'
    ]
  ],
  [
    'text-cursor-input',
    'Forms',
    [
      'Click a field and type. Tab goes to the next field, and sums are worked out as you go.',
      'Forms > Highlight fields shades what can be filled in; Forms > Clear form empties it.',
      'A form without fields can be written on with the Fill & Sign tab. Forms > Find fields turns its lines and boxes into real fields.',
      'Forms > Prepare form lets you draw, move and set up fields. Double-click a field for its settings.',
      'Forms > Export data and Forms > Import data move answers between files; Forms > Collect answers puts many filled-in forms into one table.',
      'Forms > Fill from a spreadsheet fills in one copy of the form for each row.'
    ]
  ],
  [
    'signature',
    'Signing',
    [
      'Fill & Sign > Sign puts your signature on the page: draw it, type it or take it from a picture. It is kept for the next time.',
      'Fill & Sign > Initials and Fill & Sign > Initial every page do the same with your initials.',
      'Fill & Sign > Date, Fill & Sign > Check mark and Fill & Sign > Cross fill in paper forms. My details puts your saved name or address where you click.',
      'Fill & Sign > Certificate signature signs with a digital ID. Everybody can then see who signed, and whether the file was changed afterwards.',
      'Fill & Sign > Digital IDs makes or imports your IDs. Fill & Sign > Check signatures lists the signatures of a file and what they are worth.',
      'Fill & Sign > Make final turns what you filled in into a fixed part of the page.'
    ]
  ],
  [
    'lock',
    'Protecting',
    [
      'Protect > Add password locks a file, or allows reading but not printing or changing. Save the file to apply it.',
      'To black out words, mark them with Protect > Mark for redaction or Protect > Find & redact, then choose Protect > Apply redactions. Once the file is saved, they are gone for good.',
      'Protect > Sanitize and Protect > Examine document find what a file holds out of sight: comments, properties, attached files, hidden text.',
      'Protect > Remove security takes a password off again if you know it.'
    ]
  ],
  [
    'layout-panel-top',
    'Simple mode',
    [
      'Help > Fewer buttons leaves only the everyday buttons on the ribbon, all big and labeled.',
      'Every other command still works from the box at the top (Alt+Q) and with its keys.'
    ]
  ],
  [
    'folder-open',
    'File Explorer',
    [
      'Where the file manager can show page pictures, File > Options has a switch for them under General.',
      'Help > Default PDF app makes Vellumora open PDFs when you double-click them.'
    ]
  ],
  [
    'keyboard',
    'Keys and the ribbon',
    [
      'Press Alt to see a letter for every tab and button, then type the letters.',
      'F6 moves between the ribbon, the side pane, the page and the status bar.',
      'Help > Keyboard shortcuts lists all keys. To change them, choose File > Options and then Change keyboard shortcuts.',
      'Right-click a button to put it in the small toolbar at the very top.',
      'Double-click a tab to fold the ribbon away and to bring it back.'
    ]
  ],
  [
    'eye',
    'Viewing, more',
    [
      'View > Reading view shows the text as one column at any size, without scrolling sideways.',
      'View > Read this page aloud speaks the text. Choose the voice and speed under File > Options.',
      'View > Present (F5) fills the screen with one page at a time. View > Presenting options has transitions, a pointer and a timer.',
      'View > Dark pages, View > Warm pages and View > Page colors make long reading easier. The file stays as it is.',
      'View > Magnifier and View > Pan and zoom window help with large drawings; View > Rulers and View > Grid line things up.',
      'View > Scroll by itself moves the pages while you read. The Up and Down keys change the speed.'
    ]
  ],
  [
    'refresh-cw',
    'Converting',
    [
      'Convert > To Word, Convert > To Excel, Convert > To PowerPoint and the buttons beside them save a copy in another format.',
      'Convert > From files makes PDFs from pictures, text, web pages and office documents. Convert > Reduce size makes a PDF smaller to send.',
      'Convert > Compare files shows what changed between two versions, in the words or in the look.'
    ]
  ],
  [
    'app-window',
    'Windows and views',
    [
      'View > Split shows one document twice; each half scrolls and zooms by itself.',
      'View > Side by side shows two documents, and View > Scroll together moves both at once.',
      'View > New window and View > Move to a new window put documents on a second screen. You can also drag a tab out of the window.',
      'View > Previous view goes back to where you were before you followed a link.',
      'View > Reopen closed tab brings back a document that you have just closed.'
    ]
  ],
  [
    'scan-line',
    'Scanning and scanned pages',
    [
      'Convert > From scanner scans paper into a PDF, straightened, cleaned and searchable if you like.',
      'Convert > Recognize text makes the words of a scan searchable. English is built in; other languages download once, under File > Options.',
      'Pages > Straighten pages, Pages > Clean up scans and Convert > Turn pages upright mend scans that came out badly.',
      'Convert > Make scanned text editable replaces the picture of the text by real text. Convert > Review recognized words shows the doubtful ones.'
    ]
  ],
  [
    'table-properties',
    'Collecting data and print colors',
    [
      'Convert > Collect data from files reads the same places of many like files, such as invoices, into one table.',
      'Convert > Ink preview (separations) shows which inks a page needs; Convert > To print colors (CMYK) converts it.'
    ]
  ],
  [
    'list-checks',
    'For the print shop',
    [
      'Convert > Preflight checks a file for what causes trouble in print, and mends part of it.',
      'Convert > Print-shop copy (PDF/X) and Convert > Archival copy (PDF/A) save copies that follow those standards and tell you what was changed.'
    ]
  ],
  [
    'clapperboard',
    'Video and sound',
    [
      'Edit > Video or sound puts a clip on a page. It is kept inside the PDF.',
      'Click a clip to play it. Some other PDF readers do not play clips.'
    ]
  ],
  [
    'mic',
    'Sound comments',
    ['Comment > Sound comment records your voice and leaves it on the page as a small icon.']
  ],
  [
    'key-round',
    'Encrypting for people',
    [
      'Protect > Encrypt for people locks a file for the holders of certain certificates. They open it with their own digital ID, without a password.',
      'Ask each person for their certificate file first. It holds no secret and can be sent by email.'
    ]
  ],
  [
    'shield-check',
    'Signatures that last',
    [
      'Protect > Add long-term validation stores the proof that the certificates were valid, so that signatures can still be checked in many years.'
    ]
  ],
  [
    'accessibility',
    'Accessible PDFs',
    [
      'Protect > Accessibility check looks for what keeps people with screen readers from reading a file, and mends what it can.',
      'Protect > Add tags automatically marks headings, paragraphs, lists, tables and pictures.',
      'Protect > Reading order shows the order in which a page is read, and lets you change it and describe pictures.',
      'Protect > Reading structure shows the tags of the page.'
    ]
  ],
  [
    'languages',
    'Other languages',
    [
      'The buttons and texts can be translated: under File > Options, save the words to translate, fill in the translations and add the file.'
    ]
  ]
]
