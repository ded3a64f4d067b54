// Handing a message to the user's mail program. Nothing is sent from here.
import type { EmailRequest } from '../contract'
import type { Handlers } from '../handlers'
import { systemHandlers } from './system'
import { ps, psq, runTool } from './tools'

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

/** Without a mail program, the link would open an empty page in a browser. */
async function hasMailProgram(): Promise<boolean> {
  if (process.platform !== 'linux') return true
  const query = ['query', 'default', 'x-scheme-handler/mailto']
  const found = runTool('xdg-mime', query, { timeoutMs: 3000 })
  return found.then(name => String(name).trim() !== '').catch(() => true)
}

async function email(
  request: EmailRequest
): Promise<{ via: 'outlook' | 'mailto'; isShown?: boolean }> {
  const { file } = request
  if (file && process.platform === 'win32') {
    try {
      await ps(outlookScript(request), OUTLOOK_LIMIT_MS)
      return { via: 'outlook' }
    } catch {
      // Without Outlook, the link finds the default mail program.
    }
  }
  if (!(await hasMailProgram()) || !(await systemHandlers.openExternal(mailLink(request))))
    throw new Error('No mail program is set up on this computer.')
  if (!file) return { via: 'mailto' }
  // A link can't carry the file: the user drags it into the message.
  const shown = systemHandlers.showInFolder(file)
  const isShown = await shown.then(
    () => true,
    () => false
  )
  return { via: 'mailto', isShown }
}

export const mailHandlers = { email } satisfies Partial<Handlers>
