import { findPressedAccelerator } from '../../shared/accelerator.ts'
import { isBrowserShortcut } from '../../shared/browser-keys.ts'
import type { BridgeStart } from '../../shared/page-messages.ts'
import { addLastListener } from './listen-last.ts'
import type { MainConnection } from './main-connection.ts'
import { isPreviewName, type PreviewOpener } from './preview-window.ts'
import { installFocusRestoration } from './restore-focus.ts'

/**
 * Turns off browser features that don't belong in an application: the browser's shortcuts, context menus, zoom and
 * navigation.
 */
export function replaceBrowserDefaults(
  start: BridgeStart,
  connection: MainConnection,
  previews: PreviewOpener | null,
  onPageSwitch: () => void,
) {
  forwardShortcuts(start, connection, onPageSwitch)
  redirectExternalNavigation(connection, previews)
  installFocusRestoration(connection)

  addLastListener('wheel', (event) => {
    if (event.ctrlKey) event.preventDefault()
  })
  // prevent the browser from opening a dropped file in place of the page if no element accepts the file
  for (const type of ['dragover', 'drop'] as const) {
    addLastListener(type, (event) => {
      const { dataTransfer } = event
      const isText = isEditable(event.target) && !dataTransfer?.types.includes('Files')
      if (event.defaultPrevented || isText) return
      event.preventDefault()
      if (dataTransfer) dataTransfer.dropEffect = 'none'
    })
  }
  addLastListener('contextmenu', (event) => {
    const { target, clientX: x, clientY: y } = event
    const isField = isEditable(target)
    // keep the browser's own menu in fields with a spelling check, because it offers corrections
    if (event.defaultPrevented || (isField && (target as HTMLElement).spellcheck)) return
    event.preventDefault()
    const hasWords = String(getSelection()) !== ''
    if (hasWords || isField) connection.notify('page:selectionMenu', { x, y, hasWords, isField })
  })
}

function forwardShortcuts(start: BridgeStart, connection: MainConnection, onPageSwitch: () => void) {
  const mac = start.platform === 'darwin'
  let { keys, leaving } = start
  let lent = false
  connection.on('keys', (message) => {
    keys = message.keys
    leaving = message.leaving
  })
  connection.on('lend', (message) => {
    lent = message.on
  })

  // while a menu is open above the page, the page keeps the focus and passes its keys to the menu
  const lend = (event: KeyboardEvent) => {
    // an editing command is never meant for the menu. It may arrive before this page knows that the menu has been
    // closed
    if (!lent || isEditingCommand(event.key)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (event.type === 'keydown') connection.send({ t: 'menukey', key: event.key })
  }
  for (const type of ['keydown', 'keypress', 'keyup'] as const) addEventListener(type, lend, true)
  // an open menu covers the page, so a press that reaches the page means that the menu has been closed
  addEventListener(
    'pointerdown',
    () => {
      lent = false
    },
    true,
  )

  addLastListener('keydown', (event) => {
    if (event.defaultPrevented) return
    // prevent undo if no text field has the focus: the browser would undo typing in a field that the user left long ago
    if (isUndoCommand(event.key) && !isEditable(event.target)) return event.preventDefault()
    const accelerator = event.isComposing ? null : findPressedAccelerator(keys, event, mac)
    if (accelerator || isBrowserShortcut(event)) event.preventDefault()
    if (!accelerator) return
    connection.send({ t: 'key', accelerator })
    if (leaving.includes(accelerator)) onPageSwitch()
  })
}

function isEditable(target: EventTarget | null): boolean {
  if (!(target instanceof HTMLElement)) return false
  return (
    target.isContentEditable || target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement
  )
}

/**
 * Whether the key event is an editing command from the application's menu. Such commands arrive as key events without a
 * character.
 */
const isEditingCommand = (key: string) => key === 'Unidentified' || isUndoCommand(key)
const isUndoCommand = (key: string) => key === 'Undo' || key === 'Redo'

const EXTERNAL_URL = /^(https?|mailto|tel):/i

interface Navigation {
  addEventListener(type: 'navigate', run: (event: NavigateEvent) => void): void
}
interface NavigateEvent extends Event {
  readonly destination: { url: string }
  readonly hashChange: boolean
  readonly downloadRequest: string | null
}

function redirectExternalNavigation(connection: MainConnection, previews: PreviewOpener | null) {
  const { navigation } = window as unknown as { navigation: Navigation }
  navigation.addEventListener('navigate', (event) => {
    const to = new URL(event.destination.url)
    // the application's page has the path "/"; all other URLs on this host contain data
    const own = to.origin === location.origin && to.pathname === '/'
    if (own || event.downloadRequest !== null || !event.cancelable) return
    event.preventDefault()
    if (/^https?:/i.test(to.href)) connection.send({ t: 'external', url: to.href })
  })

  window.open = (url, name, features) => {
    const address = String(url ?? '')
    if (previews && isPreviewName(name) && address === 'about:blank') return previews.openNow(name!, features)
    if (EXTERNAL_URL.test(address)) connection.send({ t: 'external', url: address })
    return null
  }
}
