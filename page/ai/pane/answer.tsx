// An answer of an AI service as paragraphs and lists. Everything else in it, HTML too, stays text.
import type { ComponentChildren } from 'preact'
import { useMemo } from 'preact/hooks'
import type { Doc } from '../../core/document/doc'
import { goPage } from '../../viewer/navigate'

const LIST_MARK = /^\s*(?:[-*•]|\d+[.)])\s+/

export function AiAnswer({ text, doc }: { text: string; doc: Doc }) {
  return text
    .replaceAll('\r', '')
    .split(/\n{2,}/)
    .filter(block => block.trim())
    .map((block, i) => <Block key={i} text={block} doc={doc} />)
}

/** While an answer grows, only its last block is drawn anew. */
const Block = ({ text, doc }: { text: string; doc: Doc }) =>
  useMemo(() => drawn(text.split('\n'), doc), [text, doc])

function drawn(lines: string[], doc: Doc) {
  const items = lines.filter(line => line.trim())
  if (items.every(line => LIST_MARK.test(line))) {
    const List = /^\s*\d/.test(items[0]!) ? 'ol' : 'ul'
    return (
      <List dir="auto" start={List === 'ol' ? Number.parseInt(items[0]!, 10) : undefined}>
        {items.map((line, i) => (
          <li key={i}>{inline(line.replace(LIST_MARK, ''), doc)}</li>
        ))}
      </List>
    )
  }
  return (
    <p dir="auto">
      {lines.map((line, i) => [i > 0 && <br />, inline(line.replace(/^\s*#+\s*/, ''), doc)])}
    </p>
  )
}

/** The answer for places that show no bold text. */
export const plainAnswer = (text: string): string => text.replace(/\*\*(.+?)\*\*/g, '$1')

/** Bold text, and references such as "(p. 3)" or "(pages 3–5)". */
const MARKS = /\*\*(.+?)\*\*|(\((?:pp?\.|pages?)\s*(\d+)(?:\s*[-–—]\s*\d+)?\))/gi

function inline(line: string, doc: Doc): ComponentChildren {
  const parts: ComponentChildren[] = []
  let end = 0
  for (const match of line.matchAll(MARKS)) {
    const [whole, bold, reference, page] = match
    parts.push(line.slice(end, match.index))
    parts.push(
      reference ? (
        <PageLink page={Number(page)} doc={doc}>
          {reference}
        </PageLink>
      ) : (
        <b>{inline(bold!, doc)}</b>
      )
    )
    end = match.index + whole.length
  }
  return [...parts, line.slice(end)]
}

function PageLink(props: { page: number; doc: Doc; children: string }) {
  const { page, doc, children } = props
  const go = () => page >= 1 && page <= doc.count && goPage(doc, page - 1)
  return (
    <button type="button" class="ai-page" data-tip={`Go to page ${page}`} onClick={go}>
      {children}
    </button>
  )
}
