// Files dropped on the window: pictures land on the page under them, everything else opens.
import { useEffect, useState } from 'preact/hooks'
import { app } from '../core/app'
import { isTextField } from '../core/commands'
import { basename } from '../core/util'
import { velm } from '../core/velm'
import { ctl } from '../viewer/controller'
import { afterDialogs } from './arriving-files'
import './file-drop.css'

const PICTURE = /\.(png|jpe?g|gif|bmp|webp)$/i
/** Points between pictures that are dropped together. */
const STEP = 18

export function DropCover() {
  const [over, setOver] = useState(false)
  useEffect(() => {
    const hasFiles = (event: DragEvent) => event.dataTransfer?.types.includes('Files') ?? false
    const moved = (event: DragEvent) => {
      if (hasFiles(event)) {
        // Lists that take files themselves show where they would go.
        setOver(!event.defaultPrevented)
        event.preventDefault()
      } else if (!event.defaultPrevented && !isTextField(event.target) && event.dataTransfer) {
        // The browser would leave the program for a link that is dropped on it.
        event.preventDefault()
        event.dataTransfer.dropEffect = 'none'
      }
    }
    const left = (event: DragEvent) => {
      if (!event.relatedTarget) setOver(false)
    }
    const dropped = (event: DragEvent) => {
      setOver(false)
      const files = [...(event.dataTransfer?.files ?? [])]
      if (!files.length || event.defaultPrevented) return
      event.preventDefault()
      void takeFiles(files, event.clientX, event.clientY)
    }
    window.addEventListener('dragenter', moved)
    window.addEventListener('dragover', moved)
    window.addEventListener('dragleave', left)
    window.addEventListener('drop', dropped)
    return () => {
      window.removeEventListener('dragenter', moved)
      window.removeEventListener('dragover', moved)
      window.removeEventListener('dragleave', left)
      window.removeEventListener('drop', dropped)
    }
  }, [])
  return over ? (
    <div class="drop-cover">
      <div>Drop files to open them</div>
    </div>
  ) : null
}

async function takeFiles(files: File[], clientX: number, clientY: number) {
  const { doc } = app
  // The page may scroll while the paths are asked for.
  const hit = doc && !app.ui.organize && ctl(doc)?.hit(clientX, clientY)
  const paths = (await Promise.all(files.map(file => velm.pathForFile(file)))).filter(Boolean)
  const place = doc && hit && paths.every(path => PICTURE.test(path))
  await afterDialogs(paths)
  for (const [at, path] of paths.entries()) {
    try {
      if (place) {
        const { dropImageAt } = await import('../edit/add/add-picture')
        await dropImageAt(doc, hit.i, { x: hit.x + at * STEP, y: hit.y + at * STEP }, path)
      } else await app.openPath(path)
    } catch (error) {
      app.error(error, `Vellumora could not open ${basename(path)}.`)
    }
  }
}
