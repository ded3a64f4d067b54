// The page never leaves the program: addresses outside of it open in their own programs.
import { velm } from '../core/velm'

const isOutside = (address: string) => new URL(address, location.href).origin !== location.origin

/** Hands an address to the system; the host refuses all but web and mail addresses. */
const openOutside = (address: string) => void velm.openExternal(address).catch(() => {})

window.open = address => {
  if (address) openOutside(String(address))
  return null
}

// A link that asks for a window of its own tells the navigation below nothing.
document.addEventListener('click', event => {
  const link =
    event.target instanceof Element && event.target.closest<HTMLAnchorElement>('a[target]')
  if (!link || event.defaultPrevented) return
  event.preventDefault()
  openOutside(link.href)
})

navigation.addEventListener('navigate', event => {
  if (event.downloadRequest !== null || !isOutside(event.destination.url)) return
  event.preventDefault()
  openOutside(event.destination.url)
})
