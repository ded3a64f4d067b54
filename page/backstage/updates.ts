// Whether a newer version is out. Nothing is downloaded but one small file, and only when asked for.
import { app } from '../core/app'
import { velm } from '../core/velm'

const LONGEST_NOTES = 600

/** Versions are three numbers joined by dots; a part that is missing or no number counts as 0. */
export function isNewer(version: string, than: string): boolean {
  const parts = (text: string) => text.split('.').map(part => Number(part) || 0)
  const [a, b] = [parts(version), parts(than)]
  for (let i = 0; i < 3; i++) {
    const difference = (a[i] ?? 0) - (b[i] ?? 0)
    if (difference) return difference > 0
  }
  return false
}

export async function checkUpdates(): Promise<void> {
  const { version: own, website } = app.info
  let found: { version?: unknown; notes?: unknown; url?: unknown }
  try {
    found = await app.working('Checking for updates', async () => {
      const { data } = await velm.fetchUrl(new URL('/version.json', website).href)
      return JSON.parse(new TextDecoder().decode(data)) ?? {}
    })
  } catch (failure) {
    console.warn('update check:', failure)
    app.toast(
      'Vellumora could not check for updates right now. Check your internet connection and try again later.',
      'error'
    )
    return
  }
  const { version, notes, url } = found
  if (typeof version !== 'string' || !isNewer(version, own)) {
    app.toast(`You have the newest version (${own}).`, 'ok')
    return
  }
  const text = [
    `Vellumora ${version} is available (you have ${own}).`,
    typeof notes === 'string' ? notes.slice(0, LONGEST_NOTES) : '',
    'Open the download page?'
  ]
  const question = text.filter(Boolean).join('\n\n')
  if (!(await app.confirm('A new version is ready', question, 'Open download page', 'Not now')))
    return
  const isSafe = typeof url === 'string' && url.startsWith('https://')
  await velm.openExternal(isSafe ? url : website)
}
