import type { FrameState } from '../../shared/wire.ts'
import { closePreview } from './previews.ts'

const frames = new Map<string, { element: HTMLIFrameElement; load: number }>()

/** What pages may ask the browser for; it asks nobody, since main has granted these. */
const ALLOW =
  'clipboard-read; clipboard-write; fullscreen; microphone; autoplay; local-fonts; keyboard-map; cross-origin-isolated'

export function placeFrame(frame: FrameState) {
  let own = frames.get(frame.id)
  if (own?.load !== frame.load) {
    // a new frame, not a new address: a dead page has no history to keep
    removeFrame(frame.id)
    own = { element: makeFrame(frame), load: frame.load }
    frames.set(frame.id, own)
  }
  const { zoom } = frame
  document.documentElement.style.setProperty('--zoom', String(zoom))
  Object.assign(own.element.style, {
    zoom: String(zoom),
    left: `${frame.x / zoom}px`,
    top: `${frame.y / zoom}px`,
    // main hears of a new size after the window has it, on a busy computer much later
    width: frame.toRight ? `calc(100% - ${frame.x / zoom}px)` : `${frame.width / zoom}px`,
    height: frame.toBottom ? `calc(100% - ${frame.y / zoom}px)` : `${frame.height / zoom}px`,
    // hidden frames keep their size and go on running
    visibility: frame.shown ? 'visible' : 'hidden',
    zIndex: String(frame.layer),
    background: frame.background,
    // a frame turns opaque when its scheme differs from its page's
    colorScheme: frame.dark ? 'dark' : 'light',
    // the line between the halves of a split; at the window's edge nobody sees it
    boxShadow: frame.background === 'transparent' ? 'none' : '1px 0 0 var(--vuzir-color-border)',
    pointerEvents: frame.background === 'transparent' || frame.deaf ? 'none' : 'auto',
  })
  own.element.inert = !frame.shown
  own.element.title = frame.title
}

/** Nobody writes to the window but pages of plugins. One that floods it would hold up all views. */
const MOST_STRAY = 1000
let strays = 0
let second = 0
addEventListener('message', ({ source, timeStamp }) => {
  if (timeStamp - second > 1000) [second, strays] = [timeStamp, 0]
  if (++strays !== MOST_STRAY) return
  let frame = source as Window | null
  let view = frame?.parent
  while (frame && view && view.parent !== window) [frame, view] = [view, view.parent]
  // the view knows whose frame that is
  for (let flooding = 0; view && flooding < view.length; flooding++)
    if (view[flooding] === frame) view.postMessage({ flooding }, '*')
})

/** Before it has loaded it would lose a call to go elsewhere. */
let blank: { element: HTMLIFrameElement; url: string; loaded: boolean } | null = null

export function keepBlank(url: string | null) {
  blank?.element.remove()
  blank = null
  if (url === null) return
  const own = { element: newFrame(url), url, loaded: false }
  own.element.inert = true
  own.element.style.visibility = 'hidden'
  own.element.addEventListener('load', () => (own.loaded = true), { once: true })
  document.body.append(own.element)
  blank = own
}

function newFrame(url: string): HTMLIFrameElement {
  const element = document.createElement('iframe')
  element.allow = ALLOW
  element.src = url
  return element
}

/** The blank frame with its process, when it comes from the same host. */
function takeBlank(url: string): HTMLIFrameElement | null {
  if (!blank || new URL(blank.url).origin !== new URL(url).origin) return null
  const { element, loaded } = blank
  blank = null
  if (loaded) element.contentWindow?.location.replace(url)
  else element.remove()
  return loaded ? element : null
}

function makeFrame(frame: FrameState): HTMLIFrameElement {
  const taken = takeBlank(frame.url)
  const element = taken ?? newFrame(frame.url)
  // moving a frame within the page would load it again
  if (taken) return taken
  // the strip is read first, whenever it was made
  if (frame.y === 0) document.body.prepend(element)
  else document.body.append(element)
  return element
}

export function removeFrame(id: string) {
  closePreview(id)
  frames.get(id)?.element.remove()
  frames.delete(id)
}

export function focusFrame(id: string, anew = false) {
  // a box above the frames keeps the focus until it is answered
  if (document.querySelector('.scrim')) return
  const element = frames.get(id)?.element
  if (anew) element?.blur()
  element?.focus({ preventScroll: true })
}

/** The keys come to the window's own page. A frame that stayed its active element couldn't be given them again. */
export function takeFocus() {
  // asked for while another program has the keyboard, it would bring the whole window to the front
  const isOurs = document.hasFocus()
  if (document.activeElement instanceof HTMLIFrameElement) document.activeElement.blur()
  if (isOurs) window.focus()
}
