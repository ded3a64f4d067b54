// The dialog that adds a contents page.
import { useEffect, useState } from 'preact/hooks'
import { CheckBox, NumberField, Segmented } from '../../core/controls'
import { FormDialog, Hint, Row, TextField } from '../../core/controls/form'
import { plural } from '../../core/util'
import { endings, type ToolDialogProps } from './dialog-parts'
import { insertToc, tocEntries } from './toc'

/**
 * Gathers the options for `insertToc` and shows beforehand how many bookmarks they would list.
 * Each change of depth runs `tocEntries` again, and its count feeds both the hint and the OK
 * button. `insertToc` reads the bookmarks afresh, so the count is never passed on.
 */
const LEVELS = [
  [1, 'Top level only'],
  [2, 'Two levels'],
  [3, 'Three levels']
] as const

/**
 * Only chooses between "page" and "pages" in the hint. The real number of lines depends on page
 * height and text size, and `layOut` works it out.
 */
const LINES_A_PAGE = 40

/**
 * Null means still counting and 0 means nothing to list, so the two need separate tests. 41
 * bookmarks give the plural.
 */
function hintFor(count: number | null): string {
  if (count === null) return 'Reading the bookmarks…'
  if (!count)
    return 'This PDF has no bookmarks yet. Edit > Bookmarks from headings can make them for you.'
  const pages = count > LINES_A_PAGE ? 'pages' : 'page'
  return `${plural(count, 'bookmark')} will be listed. Page numbers allow for the new ${pages}.`
}

export function TocDialog({ doc, close }: ToolDialogProps) {
  const [title, setTitle] = useState('Contents')
  const [levels, setLevels] = useState(2)
  // An index from 0, while the field shows it from 1. The field goes one past the last page, which
  // puts the contents at the end.
  const [at, setAt] = useState(0)
  const [size, setSize] = useState(11)
  const [dots, setDots] = useState(true)
  const [count, setCount] = useState<number | null>(null)
  useEffect(() => {
    // The engine answers in order, so the last count is that of the last choice.
    setCount(null)
    // A failed read counts as 0, which keeps the OK button disabled.
    tocEntries(doc, levels).then(
      entries => setCount(entries.length),
      () => setCount(0)
    )
  }, [doc, levels])
  return (
    <FormDialog
      title="Contents page"
      icon="list-tree"
      ok="Add contents page"
      disabled={!count}
      {...endings(close, () => insertToc(doc, { title: title.trim(), levels, at, size, dots }))}
    >
      <Hint>
        Lists this PDF's bookmarks with their page numbers on a new page. Each line is a link.
      </Hint>
      <Row label="Heading">
        <TextField value={title} onChange={setTitle} />
      </Row>
      <Row label="Bookmark levels">
        <Segmented value={levels} options={LEVELS} onChange={setLevels} />
      </Row>
      <Row label="Put it before page">
        <NumberField
          min={1}
          max={doc.count + 1}
          value={at + 1}
          onChange={number => setAt(Math.round(number) - 1)}
        />
      </Row>
      <Row label="Text size">
        <NumberField min={8} max={16} suffix="pt" value={size} onChange={setSize} />
      </Row>
      <Row>
        <CheckBox
          label="Dots between the title and the page number"
          value={dots}
          onChange={setDots}
        />
      </Row>
      <Hint>{hintFor(count)}</Hint>
    </FormDialog>
  )
}
