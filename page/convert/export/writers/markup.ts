// What the web page and the Markdown text have in common.

import {
  type Inset,
  isText,
  type PageBlock,
  type PictureBlock,
  type StyledRun,
  type TextBlock
} from '../../../../common/layout/model'
import { pitchOf, typedText } from '../../layout/listings'

export type Group =
  | { kind: 'list'; items: TextBlock[] }
  | { kind: 'listing'; items: TextBlock[] }
  | { kind: 'single'; block: PageBlock }
  /** A picture beside the text, with its caption. */
  | { kind: 'figure'; block: PictureBlock; side: Inset['side']; caption: TextBlock[] }

/** A formula in a line is a picture without the spaces around it. */
export function withPicturesApart(run: StyledRun): StyledRun | StyledRun[] {
  const { picture, ...look } = run.look
  if (!picture) return run
  return run.text
    .split(/(^\s+|\s+$)/)
    .filter(Boolean)
    .map(text => (text.trim() ? { ...run, text } : { text, look }))
}

/** The blocks of a page, with the items of a list and the lines of a listing gathered. */
export function grouped(blocks: PageBlock[]): Group[] {
  const groups: Group[] = []
  for (const block of blocks) {
    const last = groups.at(-1)
    if (block.inset && block.kind === 'img')
      groups.push({ kind: 'figure', block, side: block.inset.side, caption: [] })
    else if (block.inset && last?.kind === 'figure' && isText(block)) last.caption.push(block)
    else if (!isText(block) || !(block.marker || (block.code && block.kind === 'p')))
      groups.push({ kind: 'single', block })
    else if (last && 'items' in last && last.items[0].kind === block.kind) last.items.push(block)
    else groups.push({ kind: block.marker ? 'list' : 'listing', items: [block] })
  }
  return groups.map(group =>
    group.kind === 'list' && group.items.length === 1 && group.items[0]!.marker === '*'
      ? { kind: 'single', block: asNote(group.items[0]!) }
      : group
  )
}

/** A star that begins a single text is no bullet: it says what the note belongs to. */
const asNote = (block: TextBlock): TextBlock => ({
  ...block,
  kind: 'p',
  marker: undefined,
  runs: [{ ...block.runs[0]!, text: '* ' }, ...block.runs]
})

/** The lines of a listing, with as many blanks as they show. */
export function listingText(blocks: TextBlock[]): string {
  const lines = blocks.flatMap(block => block.lines)
  const pitch = pitchOf(lines)
  const isApart = (i: number) => i > 0 && lines[i]!.base - lines[i - 1]!.base > 1.8 * lines[i]!.size
  return lines.map((line, i) => (isApart(i) ? '\n' : '') + typedText(line, pitch)).join('\n')
}
