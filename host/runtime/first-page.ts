// The page that a window starts with.
import { readFile } from 'node:fs/promises'
import { addressedFile } from '../addresses'
import { readSettings } from '../files/stores'

/** The interface page in the colours of the stored theme, so that a new window never flashes. */
export async function firstPage(): Promise<string> {
  const page = await readFile(addressedFile('bundle', 'index.html') ?? '', 'utf8')
  const { theme } = readSettings()
  if (theme !== 'dark' && theme !== 'contrast' && theme !== 'system') return page
  const themed = page.replace('data-scheme="light"', `data-scheme="${theme}"`)
  return theme === 'system' ? themed : themed.replace('content="#ffffff"', 'content="#2b2b2b"')
}
