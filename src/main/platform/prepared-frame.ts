/**
 * Makes the next editor page open faster. An empty frame holds a browser process ready for it, and the engine's files
 * are read into memory.
 */

import type { BrowserWindow } from './browser-window.ts'
import type { PlatformCore } from './platform-core.ts'

/**
 * How long to wait after a page has loaded before creating the empty frame. Creating it earlier would slow down the
 * pages that the user sees.
 */
const PREPARE_DELAY_MS = 1000

export class PreparedFrame {
  /** The host name that is reserved for the next editor page, or '' if no frame is ready */
  name = ''
  #layer: PlatformCore
  #window: BrowserWindow | null = null
  #timer: NodeJS.Timeout | undefined

  constructor(layer: PlatformCore) {
    this.#layer = layer
  }

  /** Returns the reserved host name for a new page in this window, or '' if the window has no frame ready. */
  takeHostName(window: BrowserWindow): string {
    if (this.#window !== window) return ''
    const { name } = this
    this.#forget()
    return name
  }

  #forget() {
    this.name = ''
    this.#window = null
  }

  handleWindowClosed(window: BrowserWindow) {
    if (this.#window !== window) return
    this.#forget()
    this.prepareLater()
  }

  /** Creates the empty frame after a delay. Called whenever a page has loaded. */
  prepareLater() {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.#make(), PREPARE_DELAY_MS)
    this.#timer.unref()
  }

  #make() {
    this.#layer.server.preloadFiles(this.#layer.documents.engineFiles('editor'))
    const window = this.#layer.anyWindow()
    if (!window || window === this.#window || this.#layer.isolation !== 'document') return
    if ([...this.#layer.views.values()].some((view) => !view.loaded && view.state !== 'gone')) return
    this.#window?.sendToHostPage({ t: 'blank', url: null })
    this.#forget()
    this.name = this.#layer.findFreeHostName('e')
    this.#window = window
    window.sendToHostPage({ t: 'blank', url: `${this.#layer.address(this.name)}_blank` })
  }

  end() {
    clearTimeout(this.#timer)
  }
}
