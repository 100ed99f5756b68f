/** Opens the preview window, in which an editor shows a prototype. An editor can have only one. */
import { PREVIEW_WINDOW } from '../../shared/bridge.ts'
import { isBrowserShortcut } from '../../shared/browser-keys.ts'
import type { BridgeStart } from '../../shared/page-messages.ts'
import { addLastListener } from './listen-last.ts'
import type { MainConnection } from './main-connection.ts'

const DEFAULT_FEATURES = 'popup=yes,width=400,height=800'
/** How long to wait for the window. If it hasn't appeared by then, it was blocked or closed immediately. */
const OPEN_TIMEOUT_MS = 10_000

export const isPreviewName = (name: unknown) => name === PREVIEW_WINDOW || name === `${PREVIEW_WINDOW}-device`

export interface PreviewOpener {
  /** Opens the window immediately. Returns null in browsers where a page can't open it itself; use `open` there. */
  openNow(name: string, features?: string): Window | null
  open(name: string, features?: string): Promise<Window | null>
}

export function createPreviewOpener(start: BridgeStart, connection: MainConnection): PreviewOpener {
  const open = window.open.bind(window)
  let preview: Window | null = null
  let arrived: (opened: Window | null) => void = () => {}
  /** Turns off the browser's shortcuts in the preview window. One of them reloads it, which would leave it empty. */
  const keep = (opened: Window | null) => {
    if (opened)
      addLastListener('keydown', (event) => isBrowserShortcut(event) && event.preventDefault(), opened)
    return opened
  }
  const close = () => {
    preview?.close()
    preview = null
    arrived(null)
  }
  // close the preview window together with this page, which draws its content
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
      // ask the host page to open the preview window. A frame in that window then calls `__previewOpened` of this page
      connection.send({ t: 'preview', features })
      return new Promise((done) => {
        const late = setTimeout(close, OPEN_TIMEOUT_MS)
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
