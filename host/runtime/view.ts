// One window of the browser with its page, as the host uses it: its place, its state, its picture.
import type { Protocol } from 'devtools-protocol'
import type { Session } from './pipe'

export interface Place {
  x: number
  y: number
  width: number
  height: number
}

/** What a window tells the host that opened it. */
export interface ViewEvents {
  /** The user asks to close it; whether it may go at once. */
  mayClose(): boolean
  closed(): void
}

interface ScreenDetailed extends Screen {
  readonly left: number
  readonly top: number
  readonly availLeft: number
  readonly availTop: number
}

/** The page may ask this, because the host has given it the right. */
declare function getScreenDetails(): Promise<{
  screens: ScreenDetailed[]
  currentScreen: ScreenDetailed
}>

export class View {
  #browser: Session
  #page: Session
  #target: string
  #place: Place = { x: 0, y: 0, width: 0, height: 0 }
  #zoom = 1
  #devTools?: string
  /** How many device pixels the screen has for one of the page's, while something hides that. */
  #screenScale?: Promise<number>

  constructor(browser: Session, page: Session, target: string, events: ViewEvents) {
    this.#browser = browser
    this.#page = page
    this.#target = target
    page.on('Page.javascriptDialogOpening', ({ type }) => {
      const accept = type !== 'beforeunload' || events.mayClose()
      void page.send('Page.handleJavaScriptDialog', { accept }).catch(() => {})
    })
    // A page that died leaves an empty window. Started again, it offers to recover the work.
    let hasCrashed = false
    page.on('Inspector.targetCrashed', () => {
      hasCrashed = true
      page.send('Page.reload').catch(() => {})
    })
    page.on('Page.loadEventFired', () => {
      // The window has lost the keyboard with its page, and is about to ask whether to recover the work.
      if (hasCrashed) page.send('Page.bringToFront').catch(() => {})
      hasCrashed = false
    })
    browser.on('Target.targetDestroyed', ({ targetId }) => {
      if (targetId === target) events.closed()
    })
  }

  async #bounds(): Promise<Protocol.Browser.GetWindowForTargetResponse> {
    return this.#browser.send('Browser.getWindowForTarget', { targetId: this.#target })
  }

  async state(): Promise<Protocol.Browser.WindowState> {
    return (await this.#bounds()).bounds.windowState ?? 'normal'
  }

  /** Where the window is, or where it was last seen while it now fills the screen or is minimised. */
  async place(): Promise<Place> {
    const { left = 0, top = 0, width = 0, height = 0, windowState } = (await this.#bounds()).bounds
    if (windowState === 'normal' || !this.#place.width)
      this.#place = { x: left, y: top, width, height }
    return this.#place
  }

  async setState(windowState: Protocol.Browser.WindowState): Promise<void> {
    await this.place()
    const { windowId, bounds } = await this.#bounds()
    if (bounds.windowState === windowState) return
    // The browser goes from one special state to another only through the ordinary one.
    if (bounds.windowState !== 'normal' && windowState !== 'normal') await this.setState('normal')
    await this.#browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
    // Many systems carry it out some time later, and may refuse it.
    for (let waited = 0; waited < 500 && (await this.state()) !== windowState; waited += 20)
      await new Promise(done => setTimeout(done, 20))
  }

  async setPlace({ x, y, width, height }: Partial<Place>): Promise<void> {
    const { windowId } = await this.#bounds()
    await this.#browser.send('Browser.setWindowBounds', {
      windowId,
      bounds: { left: x, top: y, width, height }
    })
  }

  /** The part for windows of the screen on which this one is. */
  screen(): Promise<Place> {
    return this.run(() => {
      const { availLeft, availTop, availWidth, availHeight } = screen as ScreenDetailed
      return { x: availLeft, y: availTop, width: availWidth, height: availHeight }
    })
  }

  /** The same of the screen that shows a point. */
  screenAt({ x, y }: Pick<Place, 'x' | 'y'>): Promise<Place> {
    return this.run(
      async (x, y) => {
        const { screens, currentScreen } = await getScreenDetails()
        const shown = screens.find(
          ({ left, top, width, height }) =>
            x >= left && y >= top && x < left + width && y < top + height
        )
        const { availLeft, availTop, availWidth, availHeight } = shown ?? currentScreen
        return { x: availLeft, y: availTop, width: availWidth, height: availHeight }
      },
      x,
      y
    )
  }

  /** Runs a function in the page. It sees nothing but the page and its arguments. */
  async run<Args extends unknown[], Result>(
    work: (...args: Args) => Result,
    ...args: Args
  ): Promise<Awaited<Result>> {
    const { result, exceptionDetails } = await this.#page.send('Runtime.evaluate', {
      expression: `(${work})(${args.map(arg => JSON.stringify(arg) ?? 'undefined').join()})`,
      awaitPromise: true,
      returnByValue: true
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description)
    return result.value
  }

  /** The path of a file that the page holds in this expression's value. */
  async filePath(expression: string): Promise<string> {
    const { result } = await this.#page.send('Runtime.evaluate', { expression })
    const { path } = await this.#page.send('DOM.getFileInfo', { objectId: result.objectId ?? '' })
    await this.#page.send('Runtime.releaseObject', { objectId: result.objectId ?? '' })
    return path
  }

  /** Enlarges everything in the window. */
  async setZoom(zoom: number): Promise<void> {
    if (zoom === this.#zoom) return
    this.#zoom = zoom
    await this.#draw()
  }

  /** How many device pixels one of the page's takes. */
  async #scale(): Promise<number> {
    this.#screenScale ??= this.run(() => devicePixelRatio)
    return (await this.#screenScale) * this.#zoom
  }

  /** Draws the page in its window again, after whatever else. */
  async #draw(): Promise<void> {
    const scale = await this.#scale()
    await this.#page.send('Emulation.clearDeviceMetricsOverride')
    if (this.#zoom === 1) this.#screenScale = undefined
    else
      await this.#page.send('Emulation.setDeviceMetricsOverride', {
        // The window's own size, also after it changes.
        width: 0,
        height: 0,
        deviceScaleFactor: scale,
        scale: this.#zoom,
        mobile: false
      })
  }

  /** The page as a PNG, drawn `size` device pixels large when that is given. */
  async picture(size?: { w: number; h: number }): Promise<Uint8Array> {
    if (!size) return this.#capture()
    const scale = await this.#scale()
    const width = size.w / scale
    const height = size.h / scale
    try {
      await this.#page.send('Emulation.setDeviceMetricsOverride', {
        width: Math.ceil(width),
        height: Math.ceil(height),
        deviceScaleFactor: scale,
        mobile: false
      })
      // The page lays itself out anew and draws what it lacked.
      await new Promise(done => setTimeout(done, 900))
      return await this.#capture({ x: 0, y: 0, width, height, scale: 1 })
    } finally {
      await this.#draw()
    }
  }

  async #capture(clip?: Protocol.Page.Viewport): Promise<Uint8Array> {
    const { data } = await this.#page.send('Page.captureScreenshot', { format: 'png', clip })
    return Buffer.from(data, 'base64')
  }

  async toPdf(paper: Protocol.Page.PrintToPDFRequest): Promise<Uint8Array> {
    return Buffer.from((await this.#page.send('Page.printToPDF', paper)).data, 'base64')
  }

  async toFront(): Promise<void> {
    if ((await this.state()) === 'minimized') await this.setState('normal')
    await this.#page.send('Page.bringToFront')
  }

  /** Opens the page's developer tools, or closes them. */
  async toggleDevTools(): Promise<void> {
    const open = this.#devTools
    this.#devTools = undefined
    // They may have been closed by hand.
    const isClosed =
      open && (await this.#browser.send('Target.closeTarget', { targetId: open }).catch(() => null))
    if (isClosed) return
    const opened = await this.#browser.send('Target.openDevTools', { targetId: this.#target })
    this.#devTools = opened.targetId
  }

  /** Closes the window without another question. */
  async close(): Promise<void> {
    await this.#browser.send('Target.closeTarget', { targetId: this.#target })
  }
}
