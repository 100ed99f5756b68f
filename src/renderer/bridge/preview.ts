/** The one window that an editor may open and draw into. */
import { PREVIEW_WINDOW } from '../../shared/bridge.ts'
import { isBrowserKey } from '../../shared/browser-keys.ts'
import type { BridgeStart } from '../../shared/wire.ts'
import { afterPage } from './after-page.ts'
import type { Line } from './line.ts'

const DEFAULT_FEATURES = 'popup=yes,width=400,height=800'
/** A window that hasn't come by then was refused, or closed at once. */
const PATIENCE_MS = 10_000

export const isPreviewName = (name: unknown) => name === PREVIEW_WINDOW || name === `${PREVIEW_WINDOW}-device`

export interface Previews {
  /** Null in browsers that isolate whole windows only. */
  openNow(name: string, features?: string): Window | null
  open(name: string, features?: string): Promise<Window | null>
}

export function previewsOf(start: BridgeStart, line: Line): Previews {
  const open = window.open.bind(window)
  let preview: Window | null = null
  let arrived: (opened: Window | null) => void = () => {}
  /** Loaded anew, it would stand empty. */
  const keep = (opened: Window | null) => {
    if (opened) afterPage('keydown', (event) => isBrowserKey(event) && event.preventDefault(), opened)
    return opened
  }
  const close = () => {
    preview?.close()
    preview = null
    arrived(null)
  }
  // the window would outlive the page that draws it
  addEventListener('pagehide', close)
  Object.defineProperty(window, '__previewOpened', { value: (opened: Window) => arrived(opened) })

  const openNow = (name: string, features = DEFAULT_FEATURES) => {
    if (start.isolation !== 'document') return null
    close()
    preview = keep(open('about:blank', name, features))
    return preview
  }
  return {
    openNow,
    async open(name, features = DEFAULT_FEATURES) {
      if (!isPreviewName(name)) return null
      if (start.isolation === 'document') return openNow(name, features)
      close()
      // the window's own page opens it, with a frame of our host that finds us and hands itself over
      line.send({ t: 'preview', features })
      return new Promise((done) => {
        const late = setTimeout(close, PATIENCE_MS)
        arrived = (opened) => {
          arrived = () => {}
          clearTimeout(late)
          preview = keep(opened)
          done(opened)
        }
      })
    },
  }
}
