// Everyday Markdown as HTML. Whatever else the text holds, HTML tags too, shows as it was written.
import { escapeXml as escapeHtml } from '../../../common/xml'

const FENCE = /^```/
const HEADING = /^(#{1,6})\s+(.*)/
const ITEM = /^\s*(?:[-*+]|(\d+)[.)])\s+(.*)/
const QUOTE = /^> ?/
const TABLE_ROW = /^\s*\|.*\|\s*$/
const TABLE_RULE = /^\|?\s*:?-{3}/
const RULE = /^\s*(-{3,}|\*{3,})\s*$/

/**
 * Marks in pairs, each beside what it makes bold. A pattern would look for the partner of every mark anew,
 * up to the end of a text that has none.
 */
function withBold(text: string): string {
  const [first = '', ...parts] = text.split('**')
  const pieces = [first]
  let open = 0
  for (const [i, part] of parts.entries()) {
    const before = parts[i - 1] ?? ''
    if (open && /\S$/.test(before)) {
      pieces[open] = '<b>'
      pieces.push('</b>', part)
      open = 0
    } else {
      if (!open && /^\S/.test(part)) open = pieces.length
      pieces.push('**', part)
    }
  }
  return pieces.join('')
}

function inline(markdown: string): string {
  // Code and addresses step aside while asterisks are read. Escaped text never holds a "<".
  const kept: string[] = []
  const keep = (html: string) => `<${kept.push(html) - 1}>`
  const text = escapeHtml(markdown)
    .replace(/`([^`]+)`/g, (_, code) => keep(`<code>${code}</code>`))
    .replace(
      /\[([^[\]]+)\]\((https?:\/\/[^\s)<]{1,2000})\)/g,
      (_, label, address) => `${keep(`<a href="${address}">`)}${label}</a>`
    )
  return withBold(text)
    .replace(/\*(?=\S)([^*]+)(?<=\S)\*/g, '<i>$1</i>')
    .replace(/<(\d+)>/g, (_, index) => kept[index]!)
}

function tableRow(tag: string, line: string): string {
  const cells = line.trim().slice(1, -1).split('|')
  return `<tr>${cells.map(cell => `<${tag}>${inline(cell.trim())}</${tag}>`).join('')}</tr>`
}

export function markdownToHtml(markdown: string): string {
  const lines = markdown.replaceAll('\r', '').split('\n')
  let at = 0
  const takeWhile = (belongs: (line: string) => boolean) => {
    const start = at
    while (at < lines.length && belongs(lines[at]!)) at++
    return lines.slice(start, at)
  }
  const beginsTable = () => TABLE_ROW.test(lines[at]!) && TABLE_RULE.test(lines[at + 1] ?? '')
  const isProse = (line: string) =>
    !!line.trim() &&
    !beginsTable() &&
    ![FENCE, HEADING, ITEM, QUOTE, RULE].some(rule => rule.test(line))
  const prose = (parts: string[]) => inline(parts.map(part => part.trim()).join(' '))

  const list = (first: string | undefined) => {
    let items = ''
    for (;;) {
      const item = ITEM.exec(lines[at] ?? '')
      if (!item || !item[1] !== !first) break
      at++
      items += `<li>${prose([item[2]!, ...takeWhile(isProse)])}</li>`
    }
    // A list that was interrupted goes on with its own numbers.
    return first ? `<ol start="${Number(first)}">${items}</ol>` : `<ul>${items}</ul>`
  }

  const block = (line: string): string => {
    const item = ITEM.exec(line)
    if (item) return list(item[1])
    if (isProse(line)) return `<p>${prose(takeWhile(isProse))}</p>`
    if (QUOTE.test(line)) {
      const quoted = takeWhile(next => QUOTE.test(next)).map(next => next.replace(QUOTE, ''))
      return `<blockquote>${quoted.map(inline).join('<br>')}</blockquote>`
    }
    if (beginsTable()) {
      at += 2
      const rows = takeWhile(next => TABLE_ROW.test(next)).map(row => tableRow('td', row))
      return `<table>${tableRow('th', line)}${rows.join('')}</table>`
    }
    at++
    if (FENCE.test(line)) {
      const code = takeWhile(next => !FENCE.test(next)).join('\n')
      at++
      return `<pre>${escapeHtml(code)}\n</pre>`
    }
    const [, marks, heading] = HEADING.exec(line) ?? []
    if (marks) return `<h${marks.length}>${inline(heading!)}</h${marks.length}>`
    return RULE.test(line) ? '<hr>' : ''
  }

  let html = ''
  while (at < lines.length) html += block(lines[at]!)
  return html
}
