// What the browser must know of the program to show it as one, and the page that a window starts with.
import { readFile } from 'node:fs/promises'
import { addressedFile } from '../addresses'
import { readSettings } from '../files/stores'
import { MANIFEST_ID } from './origin'

export const MANIFEST = JSON.stringify({
  id: MANIFEST_ID,
  name: 'Vellumora',
  start_url: '/bundle/index.html',
  scope: '/',
  display: 'standalone',
  display_override: ['window-controls-overlay'],
  theme_color: '#ffffff',
  background_color: '#f3f3f3',
  icons: [
    { src: '/bundle/img/icon.svg', sizes: 'any', type: 'image/svg+xml' },
    { src: '/bundle/img/icon.png', sizes: '512x512', type: 'image/png' }
  ]
})

/** The browser installs the program from here: its own page would start up. */
export const INSTALL_PAGE =
  '<!doctype html><title>Vellumora</title><link rel="manifest" href="/app.webmanifest">'

/** The interface page in the colours of the stored theme, so that a new window never flashes. */
export async function firstPage(): Promise<string> {
  const page = await readFile(addressedFile('bundle', 'index.html') ?? '', 'utf8')
  const { theme } = readSettings()
  if (theme !== 'dark' && theme !== 'contrast' && theme !== 'system') return page
  const themed = page.replace('data-scheme="light"', `data-scheme="${theme}"`)
  return theme === 'system' ? themed : themed.replace('content="#ffffff"', 'content="#2b2b2b"')
}
