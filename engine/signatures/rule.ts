// The rule for signed files: what may differ between the version that was signed and the file as it is now.
// All that the document shows, does or says is compared by the values of its objects, and each difference has a
// name here. What has none is "other", and warns. Without the additions, the pages must also look as they did
// (`drawn-pages.ts`). How an addition looks is judged by nobody: whoever wants to know what was signed opens the
// signed version.

/** "ok" is the green tick, "added" the calm blue sign. */
export type Status = 'ok' | 'added' | 'warn' | 'bad'

interface Row {
  status: Status
  /** The lowest DocMDP level that allows it (ISO 32000-1, 12.8.2.2). Without a certification it is 3. */
  level: 1 | 2 | 3
  /** What the user reads. The additions are listed instead. */
  sentence?: string
}

const ok = (level: Row['level']): Row => ({ status: 'ok', level })
const added = (level: Row['level']): Row => ({ status: 'added', level })
const warn = (sentence: string, level: Row['level'] = 3): Row => ({
  status: 'warn',
  level,
  sentence
})
const bad = (sentence: string): Row => ({ status: 'bad', level: 3, sentence })

/** From the harmless to the grave: the last one that is found decides. */
export const RULE = {
  // No page shows, does or says anything new.
  upkeep: ok(1),
  validationData: ok(1),
  timeStamps: ok(1),
  unseenSignatures: ok(2),

  // The signed version is intact, and people have added to it.
  answers: added(2),
  ticks: added(2),
  calculated: added(2),
  /** Signing locks the fields that the signer's box names; iText and PDFBox lock what they have filled in. */
  lockedFields: added(2),
  /** Answers that were there. Only a certification that allows filling in lets them change. */
  changedAnswers: added(2),
  signatures: added(2),
  emptySignatureFields: added(3),
  tabOrder: added(2),
  /** Some programs have readers show the attachments, if there are any. */
  sidePane: added(2),
  comments: added(3),
  /** The windows of signed notes, which were moved or opened. */
  noteWindows: added(3),

  unreadable: warn('Vellumora cannot tell what the data that was added afterwards changes.', 1),
  other: warn('Other things were changed afterwards, such as links, attachments or scripts.'),
  form: warn('Its form was changed afterwards, by more than filling it in.', 2),
  signedComments: warn('Comments or drawings that were signed have been changed since.'),
  tags: warn(
    'What a screen reader says for a part of it, or what is copied, was changed afterwards.'
  ),
  resources: warn(
    'Its pages use something, such as a font or an image, that was defined only afterwards.'
  ),
  signedAnswers: warn('Form answers that were signed have been changed since.', 2),
  unprovenSignatures: warn('A signature that was added afterwards could not be confirmed.'),
  copiedSignature: warn(
    'The file has a copy of this signature with other details, such as its reason.'
  ),
  forbidden: bad('It was changed afterwards in a way that its certification does not allow.'),
  lockedAnswers: bad('Form fields that were locked have been changed afterwards.'),
  pages: bad('Its pages were changed afterwards, so what you see is not what was signed.')
} satisfies Record<string, Row>

export type Change = keyof typeof RULE

/**
 * Entries of a dictionary that may differ, and what it is when they do. Below an entry come those of its own
 * dictionary, or the names that it may change to. Null: their own rules say what it is.
 */
export interface Entries {
  [key: string]: Change | Entries | null
}

const byVersion = (change: Change) =>
  Object.fromEntries(['1.3', '1.4', '1.5', '1.6', '1.7', '2.0'].map(it => [`/${it}`, change]))

// Each exception below is there for programs that people use on signed files, and no wider than what they write.

/** Any other entry of the trailer that differs is "other": LibreOffice opens the document that one may name. */
export const TRAILER: Entries = {
  Root: null,
  Size: null,
  Prev: null,
  XRefStm: null,
  Encrypt: null,
  // `keepsDescription` compares it.
  Info: null,
  ID: 'upkeep',
  // LibreOffice's own check of its file, which nobody else reads.
  DocChecksum: 'upkeep'
}

/** Any other entry of the catalog that differs is "other". */
export const CATALOG: Entries = {
  Pages: null,
  AcroForm: null,
  StructTreeRoot: null,
  // Programs that write the catalog anew complete it.
  Type: { '/Catalog': 'upkeep' },
  // Signers state what their kind of signature needs: iText the header's version, pyHanko a later one.
  Version: byVersion('upkeep'),
  Extensions: 'upkeep',
  // pyHanko notes its name and the date there. `keepsDescription` looks at what readers show of it.
  Metadata: 'upkeep',
  // Editors keep private data there, which no other program reads.
  PieceInfo: 'upkeep',
  // Whoever adds long-term validation: DSS, pyHanko, iText, and Vellumora itself.
  DSS: 'validationData',
  // Programs store the looks of new stamps there. `keepsLooks` guards those that scripts may have used.
  Names: { AP: 'upkeep' },
  // PDFBox and iText garble the usage rights of encrypted forms, for which they show nothing else.
  Perms: { UR3: { Contents: 'upkeep' } },
  // Editors that attach a file to a comment have readers show the attachments.
  PageMode: { '/UseNone': 'sidePane', '/UseAttachments': 'sidePane' },
  // Layers decide what a page shows.
  OCProperties: 'pages'
}

/** Any other entry of a page that differs is "pages". */
export const PAGE: Entries = {
  Annots: null,
  Resources: null,
  // Editors that add comments date the page, and keep private data beside that. Nobody is shown either.
  LastModified: 'upkeep',
  Metadata: 'upkeep',
  PieceInfo: 'upkeep',
  // Programs that add fields or comments choose in which order the Tab key finds them.
  Tabs: 'tabOrder'
}

/** The same of a node between the catalog and the pages. */
export const NODE: Entries = {
  Kids: null,
  Resources: null,
  // iText 2, and what was made from it, leaves its version there.
  ITXT: 'upkeep'
}

/**
 * Any other entry of a signed comment that differs is "signedComments", and of a link "other". Readers keep how
 * a note's window was left, with the date, which lists of comments show.
 */
export const COMMENT: Entries = { M: 'noteWindows', Open: 'noteWindows' }
/** A popup is the window of a note. */
export const POPUP: Entries = { M: 'noteWindows', Open: 'noteWindows', Rect: 'noteWindows' }

/**
 * These may come to a signed annotation that had none, if they are true (`isTrueOf`): programs that keep a list
 * of comments name each, and complete what its maker left out.
 */
export const NEW_IN_ANNOTATION: Entries = {
  Type: 'upkeep',
  P: 'upkeep',
  NM: 'upkeep',
  Popup: 'noteWindows'
}
