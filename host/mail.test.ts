import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { EmailRequest } from './contract'
import { mailLink, outlookScript } from './mail'

const LINKS: [EmailRequest, string][] = [
  [{}, 'mailto:'],
  [{ to: 'a@x.org,b@y.org', subject: 'Two words' }, 'mailto:a@x.org,b@y.org?subject=Two%20words'],
  [{ to: 'a?bcc=b', body: 'x&attach=y\nz' }, 'mailto:a%3Fbcc%3Db?body=x%26attach%3Dy%0D%0Az']
]

for (const [request, link] of LINKS) test(link, () => assert.equal(mailLink(request), link))

test("no kind of quotation mark in a document's name ends the script's literal", () => {
  assert.match(outlookScript({ subject: "it's’; calc" }), /Subject = 'it''s’’; calc'\n/)
})
