// A picture of the whole screen, without the window that asks for it.

import { readFile, rm } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import zlib from 'node:zlib'
import { writePng } from '../../common/png'
import type { Handlers } from '../handlers'
import { askingWindow } from '../requests'
import { tempFolder } from '../run-folders'
import { viewOf } from '../windows'
import { ps, psq, runTool } from './tools'

/** For the window to leave the screen. */
const LEAVING_MS = 600
const CAPTURE_LIMIT_MS = 20_000

/** Without SetProcessDPIAware, a scaled screen would be cut off. */
const windowsScript = (file: string) => `$ErrorActionPreference = 'Stop'
Add-Type -Namespace Native -Name User -MemberDefinition '[DllImport("user32.dll")] public static extern bool SetProcessDPIAware();'
[void][Native.User]::SetProcessDPIAware()
Add-Type -AssemblyName System.Windows.Forms
Add-Type -AssemblyName System.Drawing
$bounds = [Windows.Forms.Screen]::PrimaryScreen.Bounds
$picture = [Drawing.Bitmap]::new($bounds.Width, $bounds.Height)
[Drawing.Graphics]::FromImage($picture).CopyFromScreen($bounds.Location, [Drawing.Point]::Empty, $bounds.Size)
$picture.Save(${psq(file)}, [Drawing.Imaging.ImageFormat]::Png)`

/** Each takes the file's path last. Under Wayland, X11 sees only its own windows. */
const TOOLS = {
  darwin: [['screencapture', '-x', '-m', '-t', 'png']],
  wayland: [['grim'], ['spectacle', '-b', '-n', '-f', '-o'], ['gnome-screenshot', '-f']]
}

async function capture(): Promise<Uint8Array> {
  const { platform, env } = process
  if (platform === 'linux' && !env.WAYLAND_DISPLAY) return captureX11()
  const file = join(tempFolder(), `screen-${Date.now()}.png`)
  if (platform === 'win32') await ps(windowsScript(file), CAPTURE_LIMIT_MS)
  else
    for (const [command, ...args] of platform === 'darwin' ? TOOLS.darwin : TOOLS.wayland)
      if (
        await runTool(command, [...args, file], { timeoutMs: CAPTURE_LIMIT_MS }).catch(() => null)
      )
        break
  return readFile(file).finally(() => rm(file, { force: true }))
}

type Callback<Result> = (failure: Error | null, result: Result) => void

/** What is used of the package "x11", which has no types. */
interface Display {
  screen: { root: number; pixel_width: number; pixel_height: number }[]
  client: {
    GetImage(...args: [...number[], Callback<{ data: Buffer }>]): void
    terminate(): void
  }
}

const [Z_PIXMAP, ALL_PLANES] = [2, 0xffffffff]

function captureX11(): Promise<Uint8Array> {
  const x11: { createClient(connected: Callback<Display>): NodeJS.EventEmitter } = createRequire(
    import.meta.url
  )('x11')
  return new Promise((resolve, reject) => {
    setTimeout(reject, CAPTURE_LIMIT_MS, new Error('The screen did not answer.')).unref()
    const connection = x11.createClient((failure, display) => {
      if (failure) return reject(failure)
      const [{ root, pixel_width: w, pixel_height: h }] = display.screen
      display.client.GetImage(Z_PIXMAP, root, 0, 0, w, h, ALL_PLANES, (failure, picture) => {
        display.client.terminate()
        if (failure || picture.data.length < w * h * 4) reject(failure)
        else resolve(pngOf(picture.data, w, h))
      })
    })
    connection.on('error', reject)
  })
}

/** The pixels have four bytes each: blue, green, red and an unused one. */
async function pngOf(pixels: Buffer, w: number, h: number): Promise<Uint8Array> {
  const rows = Buffer.alloc(h * (1 + w * 3))
  for (let y = 0, at = 0, to = 1; y < h; y++, to++)
    for (let x = 0; x < w; x++, at += 4) {
      rows[to++] = pixels[at + 2]
      rows[to++] = pixels[at + 1]
      rows[to++] = pixels[at]
    }
  return writePng({ w, h, components: 3, data: [await promisify(zlib.deflate)(rows)] })
}

async function screenCapture(): Promise<Uint8Array | null> {
  const window = askingWindow()
  const view = window && (await viewOf(window))
  const before = (await view?.state()) ?? 'normal'
  try {
    await view?.setState('minimized')
    await wait(LEAVING_MS)
    return await capture().catch(() => null)
  } finally {
    await view?.setState(before)
    await view?.toFront()
  }
}

export const screenHandlers = { screenCapture } satisfies Partial<Handlers>
