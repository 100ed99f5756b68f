/**
 * What the next editor page would wait for longest: a process of its own, held by an empty frame, and the engine's
 * files.
 */
import type { Layer } from './layer.ts'
import type { BrowserWindow } from './windows.ts'

/** The pages that people see come first. */
const REST_MS = 1000

export class BlankFrame {
  /** The host name that the frame keeps free, or '' while there is none. */
  name = ''
  #layer: Layer
  #window: BrowserWindow | null = null
  #timer: NodeJS.Timeout | undefined

  constructor(layer: Layer) {
    this.#layer = layer
  }

  /** The name for a new page of this window, when the frame is there. */
  take(window: BrowserWindow): string {
    if (this.#window !== window) return ''
    const { name } = this
    this.#forget()
    return name
  }

  #forget() {
    this.name = ''
    this.#window = null
  }

  closed(window: BrowserWindow) {
    if (this.#window !== window) return
    this.#forget()
    this.makeLater()
  }

  /** Called whenever a page has loaded. */
  makeLater() {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.#make(), REST_MS)
    this.#timer.unref()
  }

  #make() {
    this.#layer.server.keepFiles(this.#layer.documents.engineFiles('editor'))
    const window = this.#layer.anyWindow()
    if (!window || window === this.#window || this.#layer.isolation !== 'document') return
    if ([...this.#layer.views.values()].some((view) => !view.loaded && view.state !== 'gone')) return
    this.#window?.tell({ t: 'blank', url: null })
    this.#forget()
    this.name = this.#layer.freeName('e')
    this.#window = window
    window.tell({ t: 'blank', url: `${this.#layer.address(this.name)}_blank` })
  }

  end() {
    clearTimeout(this.#timer)
  }
}
