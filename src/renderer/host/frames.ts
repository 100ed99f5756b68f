import type { FrameState } from '../../shared/page-messages.ts'
import { closePreviewWindow } from './previews.ts'

const frames = new Map<string, { element: HTMLIFrameElement; load: number }>()

/**
 * The permissions of pages in frames. The browser doesn't ask the user for them, because the main process has already
 * granted them.
 */
const FRAME_PERMISSIONS =
  'clipboard-read; clipboard-write; fullscreen; microphone; autoplay; local-fonts; keyboard-map; cross-origin-isolated'

export function createOrUpdateFrame(frame: FrameState) {
  let own = frames.get(frame.id)
  if (own?.load !== frame.load) {
    // create a new frame instead of loading the page again: the old page has ended, and its history isn't needed
    removeFrameAndPreview(frame.id)
    own = { element: addFrame(frame), load: frame.load }
    frames.set(frame.id, own)
  }
  const { zoom } = frame
  document.documentElement.style.setProperty('--zoom', String(zoom))
  Object.assign(own.element.style, {
    zoom: String(zoom),
    left: `${frame.x / zoom}px`,
    top: `${frame.y / zoom}px`,
    // Size frames at the window's right and bottom edges relative to the window. On a busy device, the main process
    // only learns of a new window size much later.
    width: frame.toRight ? `calc(100% - ${frame.x / zoom}px)` : `${frame.width / zoom}px`,
    height: frame.toBottom ? `calc(100% - ${frame.y / zoom}px)` : `${frame.height / zoom}px`,
    // hidden frames keep their size, and their pages keep running
    visibility: frame.shown ? 'visible' : 'hidden',
    zIndex: String(frame.layer),
    background: frame.background,
    // browsers make a frame opaque if its colour scheme differs from that of its page
    colorScheme: frame.dark ? 'dark' : 'light',
    // The line between two pages that are shown side by side. If there is only one page, its line is outside the
    // window.
    boxShadow: frame.background === 'transparent' ? 'none' : '1px 0 0 var(--vuzir-color-border)',
    pointerEvents: frame.background === 'transparent' || frame.deaf ? 'none' : 'auto',
  })
  own.element.inert = !frame.shown
  own.element.title = frame.title
}

/**
 * Maximum number of messages per second that this window accepts from plugins, which are the only pages that send any.
 * More messages would slow down all pages. The page that runs the plugin is then notified.
 */
const MAX_PLUGIN_MESSAGES = 1000
let pluginMessages = 0
let second = 0
addEventListener('message', ({ source, timeStamp }) => {
  if (timeStamp - second > 1000) [second, pluginMessages] = [timeStamp, 0]
  if (++pluginMessages !== MAX_PLUGIN_MESSAGES) return
  let frame = source as Window | null
  let view = frame?.parent
  while (frame && view && view.parent !== window) [frame, view] = [view, view.parent]
  // tell the page the number of the frame from which the messages come, so that it finds the plugin
  for (let flooding = 0; view && flooding < view.length; flooding++)
    if (view[flooding] === frame) view.postMessage({ flooding }, '*')
})

/**
 * An empty frame that is kept ready for the next page. It can only be used once it has loaded, because it would ignore
 * a new URL before.
 */
let emptyFrame: { element: HTMLIFrameElement; url: string; loaded: boolean } | null = null

export function prepareEmptyFrame(url: string | null) {
  emptyFrame?.element.remove()
  emptyFrame = null
  if (url === null) return
  const own = { element: createFrame(url), url, loaded: false }
  own.element.inert = true
  own.element.style.visibility = 'hidden'
  own.element.addEventListener('load', () => (own.loaded = true), { once: true })
  document.body.append(own.element)
  emptyFrame = own
}

function createFrame(url: string): HTMLIFrameElement {
  const element = document.createElement('iframe')
  element.allow = FRAME_PERMISSIONS
  element.src = url
  return element
}

/**
 * Returns the empty frame and loads the URL in it, which saves starting a new process. Returns null if there is no such
 * frame, or if it belongs to another host.
 */
function loadUrlInEmptyFrame(url: string): HTMLIFrameElement | null {
  if (!emptyFrame || new URL(emptyFrame.url).origin !== new URL(url).origin) return null
  const { element, loaded } = emptyFrame
  emptyFrame = null
  if (loaded) element.contentWindow?.location.replace(url)
  else element.remove()
  return loaded ? element : null
}

function addFrame(frame: FrameState): HTMLIFrameElement {
  const taken = loadUrlInEmptyFrame(frame.url)
  const element = taken ?? createFrame(frame.url)
  // leave this frame where it is in the document, because moving it would load its page again
  if (taken) return taken
  // put the tab strip first in the document, even if it was created later, so that screen readers read it first
  if (frame.y === 0) document.body.prepend(element)
  else document.body.append(element)
  return element
}

export function removeFrameAndPreview(id: string) {
  closePreviewWindow(id)
  frames.get(id)?.element.remove()
  frames.delete(id)
}

export function focusFrame(id: string, removeFocusFirst = false) {
  // an open dialog keeps the focus until the user has answered it
  if (document.querySelector('.scrim')) return
  const element = frames.get(id)?.element
  if (removeFocusFirst) element?.blur()
  element?.focus({ preventScroll: true })
}

/**
 * Returns the focus to the active frame if the browser moves it to the window's own page by mistake. Otherwise, no page
 * would receive what the user types. This happens while the process of a new frame starts: it restores the focus to
 * where it was a moment ago, for example to a menu that has been closed since.
 */
export function refocusFrameOnWindowFocus() {
  let isWindowFocused = false
  addEventListener('blur', () => {
    isWindowFocused = false
  })
  addEventListener('focus', () => {
    isWindowFocused = true
    // wait a moment, because menus and dialogs focus one of their elements right after this event
    setTimeout(() => {
      const { activeElement: frame } = document
      if (!isWindowFocused || !(frame instanceof HTMLIFrameElement)) return
      // remove the focus first, because the frame still counts as focused, and focusing it again would have no effect
      frame.blur()
      frame.focus({ preventScroll: true })
    })
  })
}

/**
 * Moves the keyboard focus from a frame to the window's own page. The frame must not stay the active element, because
 * it couldn't be focused again later.
 */
export function focusHostPage() {
  // `window.focus` would bring the window to the front while the user is working in another program
  const isOurs = document.hasFocus()
  if (document.activeElement instanceof HTMLIFrameElement) document.activeElement.blur()
  if (isOurs) window.focus()
}
