// Text that is in the file, but of which the page doesn't show everything.
import { charactersNamed } from '../../common/character-names'
import { app } from './app'

/** Names characters that no font has; says nothing when there are none. */
export function noticeMissing(characters: string[]): void {
  if (!characters.length) return
  const named = charactersNamed(characters)
  app.toast(
    `No font on this computer can show ${named} on the page. The text itself is kept.`,
    'error'
  )
}
