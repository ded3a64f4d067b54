// The user's saved details, which go on a page as typewriter text.
import { chooseTool } from '../../comments/tools/choose'
import { typewriter } from '../../comments/tools/free-text'
import { app } from '../../core/app'

const NO_DETAILS = { name: '', initials: '', company: '', address: '', email: '', phone: '' }

export type Profile = typeof NO_DETAILS

export function profile(): Profile {
  return app.toolProps('profile', { ...NO_DETAILS, name: app.settings.author })
}

/** `hint` tells where to click. */
export async function placeDetail(key: keyof Profile, hint: string): Promise<void> {
  const text = profile()[key].trim()
  if (!text) {
    await app.dialog('profile', { missing: key })
    return
  }
  typewriter.text = text
  await chooseTool('typewriter')
  app.toast(hint)
}
