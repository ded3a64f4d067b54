// Handing a message to the user's mail program. Nothing is sent from here.
import type { EmailRequest } from '../contract'
import type { Handlers } from '../handlers'
import { systemHandlers } from './system'
import { ps, psq } from './tools'

const OUTLOOK_LIMIT_MS = 60_000

/** RFC 6068: line breaks in a field are CR LF. */
export function mailLink({ to = '', subject = '', body = '' }: EmailRequest): string {
  const recipients = encodeURIComponent(to).replaceAll('%40', '@').replaceAll('%2C', ',')
  const fields = Object.entries({ subject, body: body.replace(/\r?\n/g, '\r\n') })
    .filter(([, text]) => text)
    .map(([name, text]) => `${name}=${encodeURIComponent(text)}`)
  return `mailto:${recipients}${fields.length ? '?' : ''}${fields.join('&')}`
}

export function outlookScript({ to = '', subject = '', body = '', file = '' }: EmailRequest) {
  return [
    "$ErrorActionPreference = 'Stop'",
    '$mail = (New-Object -ComObject Outlook.Application).CreateItem(0)',
    `$mail.To = ${psq(to.replaceAll(',', ';'))}`,
    `$mail.Subject = ${psq(subject)}`,
    `$mail.Body = ${psq(body)}`,
    `[void]$mail.Attachments.Add(${psq(file)})`,
    '$mail.Display()'
  ].join('\n')
}

async function email(request: EmailRequest): Promise<{ via: 'outlook' | 'mailto' }> {
  const { file } = request
  if (file && process.platform === 'win32') {
    try {
      await ps(outlookScript(request), OUTLOOK_LIMIT_MS)
      return { via: 'outlook' }
    } catch {
      // Without Outlook, the link finds the default mail program.
    }
  }
  if (!(await systemHandlers.openExternal(mailLink(request))))
    throw new Error('No mail program is set up on this computer.')
  // A link can't carry the file: the user drags it into the message.
  if (file) await systemHandlers.showInFolder(file)
  return { via: 'mailto' }
}

export const mailHandlers = { email } satisfies Partial<Handlers>
