import { pressed } from '../../shared/accelerator.ts'
import { isBrowserKey } from '../../shared/browser-keys.ts'
import type { BridgeStart } from '../../shared/wire.ts'
import { afterPage } from './after-page.ts'
import { keepFocus } from './focus.ts'
import type { Line } from './line.ts'
import { isPreviewName, type Previews } from './preview.ts'

/** Keeps what a browser does by itself away from an application: its keys, menus, zoom and navigation. */
export function guardPage(start: BridgeStart, line: Line, previews: Previews | null, leave: () => void) {
  guardKeys(start, line, leave)
  guardNavigation(line, previews)
  keepFocus(line)

  afterPage('wheel', (event) => {
    if (event.ctrlKey) event.preventDefault()
  })
  // what nobody takes would be opened in place of the page
  for (const type of ['dragover', 'drop'] as const) {
    afterPage(type, (event) => {
      const { dataTransfer } = event
      const isText = isEditable(event.target) && !dataTransfer?.types.includes('Files')
      if (event.defaultPrevented || isText) return
      event.preventDefault()
      if (dataTransfer) dataTransfer.dropEffect = 'none'
    })
  }
  afterPage('contextmenu', (event) => {
    const { target, clientX: x, clientY: y } = event
    const isField = isEditable(target)
    // where spelling is checked the browser's menu has what was meant
    if (event.defaultPrevented || (isField && (target as HTMLElement).spellcheck)) return
    event.preventDefault()
    const hasWords = String(getSelection()) !== ''
    if (hasWords || isField) line.notify('page:selectionMenu', { x, y, hasWords, isField })
  })
}

function guardKeys(start: BridgeStart, line: Line, leave: () => void) {
  const mac = start.platform === 'darwin'
  let { keys, leaving } = start
  let lent = false
  line.on('keys', (message) => {
    keys = message.keys
    leaving = message.leaving
  })
  line.on('lend', (message) => {
    lent = message.on
  })

  // while a menu is open above the page, the page keeps the focus and the menu gets the keys
  const lend = (event: KeyboardEvent) => {
    // an editing command may come before the menu's end is known here
    if (!lent || isEditing(event.key)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (event.type === 'keydown') line.send({ t: 'menukey', key: event.key })
  }
  for (const type of ['keydown', 'keypress', 'keyup'] as const) addEventListener(type, lend, true)
  // an open menu covers the page: a press that gets here tells of the menu's end before main does
  addEventListener(
    'pointerdown',
    () => {
      lent = false
    },
    true,
  )

  afterPage('keydown', (event) => {
    if (event.defaultPrevented) return
    // what was typed last may stand in a field that was left long ago
    if (isUndo(event.key) && !isEditable(event.target)) return event.preventDefault()
    const accelerator = event.isComposing ? null : pressed(keys, event, mac)
    if (accelerator || isBrowserKey(event)) event.preventDefault()
    if (!accelerator) return
    line.send({ t: 'key', accelerator })
    if (leaving.includes(accelerator)) leave()
  })
}

function isEditable(target: EventTarget | null): boolean {
  if (!(target instanceof HTMLElement)) return false
  return (
    target.isContentEditable || target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement
  )
}

/** Main's own editing commands come as keys without a letter. */
const isEditing = (key: string) => key === 'Unidentified' || isUndo(key)
const isUndo = (key: string) => key === 'Undo' || key === 'Redo'

const EXTERNAL = /^(https?|mailto|tel):/i

interface Navigation {
  addEventListener(type: 'navigate', run: (event: NavigateEvent) => void): void
}
interface NavigateEvent extends Event {
  readonly destination: { url: string }
  readonly hashChange: boolean
  readonly downloadRequest: string | null
}

function guardNavigation(line: Line, previews: Previews | null) {
  const { navigation } = window as unknown as { navigation: Navigation }
  navigation.addEventListener('navigate', (event) => {
    const to = new URL(event.destination.url)
    // the application is its page document; everything else of this host is data
    const own = to.origin === location.origin && to.pathname === '/'
    if (own || event.downloadRequest !== null || !event.cancelable) return
    event.preventDefault()
    if (/^https?:/i.test(to.href)) line.send({ t: 'external', url: to.href })
  })

  window.open = (url, name, features) => {
    const address = String(url ?? '')
    if (previews && isPreviewName(name) && address === 'about:blank') return previews.openNow(name!, features)
    if (EXTERNAL.test(address)) line.send({ t: 'external', url: address })
    return null
  }
}
