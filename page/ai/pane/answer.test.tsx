import assert from 'node:assert/strict'
import { test } from 'node:test'
import { renderToString } from 'preact-render-to-string'
import type { Doc } from '../../core/document/doc'
import { AiAnswer } from './answer'

const link = (page: number, text: string) =>
  `<button type="button" class="ai-page" data-tip="Go to page ${page}">${text}</button>`

const ANSWERS: [string, string][] = [
  ['<img src=x onerror=y>', '<p>&lt;img src=x onerror=y></p>'],
  [
    '- a\n* **b** c\r\n\n\n1) d\n2) e',
    '<ul><li>a</li><li><b>b</b> c</li></ul><ol start="1"><li>d</li><li>e</li></ol>'
  ],
  ['- a\nb', '<p>- a<br/>b</p>'],
  ['## Head\ntext', '<p>Head<br/>text</p>'],
  ['x (pp. 3–5) **(Page 9)**', `<p>x ${link(3, '(pp. 3–5)')} <b>${link(9, '(Page 9)')}</b></p>`]
]
for (const [text, html] of ANSWERS)
  test(`answer ${JSON.stringify(text)}`, () =>
    assert.equal(
      renderToString(<AiAnswer text={text} doc={{} as Doc} />).replaceAll(' dir="auto"', ''),
      html
    ))
