// A picture of the window, for a guide or a support question.
import { app } from '../../core/app'
import { basename } from '../../core/util'
import { velm } from '../../core/velm'

/**
 * The code below goes by position: 0 keeps the window's size, 1 and 2 set it, 2 also waits longer,
 * and the last one cancels. A new or moved entry needs those checks changed with it.
 */
const CHOICES = ['As it is', '1920 × 1080', '1920 × 1080 in 5 seconds', 'Cancel']
const FULL_HD = { w: 1920, h: 1080 }
/** Until the question has gone from the window. */
const GONE_MS = 300
const DELAY_MS = 5000

/**
 * Asks, waits, takes the picture, and only then asks where to save it, so the save window can't
 * get into the picture. A failed picture throws to the caller; cancelling either question ends
 * quietly.
 */
export async function saveWindowPicture(): Promise<void> {
  const choice = await app.ask(
    'Picture of the window',
    'Save the window as it is now, or make it 1920 × 1080 pixels first? “In 5 seconds” leaves time to open a menu or a window that the picture should show.',
    CHOICES
  )
  if (choice === CHOICES.length - 1) return
  const isDelayed = choice === 2
  if (isDelayed)
    app.toast(
      'The picture is taken in 5 seconds: open what it should show.',
      'info',
      undefined,
      2500
    )
  // Even without the delay there is a short wait, or the question itself could still be in the
  // picture.
  await new Promise(resolve => setTimeout(resolve, isDelayed ? DELAY_MS : GONE_MS))
  // Choice 0 is falsy and passes no size, so the window is taken as it is; 1 and 2 ask for 1920 ×
  // 1080. A rejected call becomes null and ends in the same error as an empty answer.
  const picture = await velm.windowPicture(choice ? { size: FULL_HD } : undefined).catch(() => null)
  if (!picture) throw new Error('Vellumora could not take a picture of the window.')
  // Splitting at "T" and "." leaves the date and a time such as 09:30:15. The first five
  // characters of that, 09:30, become 09.30 in the name, because Windows allows no colon in file
  // names. One replace is enough, as only one colon is left.
  const [date, time] = new Date().toISOString().split(/[T.]/)
  const path = await velm.saveDialog({
    title: 'Save a picture of the window',
    defaultPath: `Vellumora ${date} ${time!.slice(0, 5).replace(':', '.')}.png`,
    filters: [{ name: 'PNG picture', extensions: ['png'] }]
  })
  // No path means that the user cancelled: the picture is dropped and nothing is written.
  if (!path) return
  await velm.writeFile(path, picture)
  app.toast(`Saved ${basename(path)}.`, 'ok')
}
