/**
 * The page that fills a window. It shows each view of the application, such as an editor or Home, in a separate iframe,
 * and draws menus and dialogs above them.
 */
import './host.css'
import { findPressedAccelerator } from '../../shared/accelerator.ts'
import { isBrowserShortcut } from '../../shared/browser-keys.ts'
import type { HostStart, HostState, MessageFromHost, MessageToHost } from '../../shared/page-messages.ts'
import { SocketChannel } from '../../shared/socket-channel.ts'
import { suppressImeKeyEvents } from '../composition-keys.ts'
import { closeDialog, isDialogOpen, showMessageDialog, showOrUpdateFolderChooser } from './dialogs.ts'
import {
  createOrUpdateFrame,
  focusFrame,
  focusHostPage,
  prepareEmptyFrame,
  refocusFrameOnWindowFocus,
  removeFrameAndPreview,
} from './frames.ts'
import { handleMenuKey, showMenu } from './menu.ts'
import { showNotification } from './notification.ts'
import { forwardPageInput } from './page-input.ts'
import { openPreviewWindow } from './previews.ts'

declare global {
  interface Window {
    /**
     * Optional, because TypeScript in strict mode allows `delete` only on optional properties, and
     * the property is gone after startup.
     */
    __host?: HostStart
  }
}

const start = window.__host!
delete window.__host
const mac = /Mac/.test(navigator.platform)
/**
 * Replaced by each `keys` message. The keydown handler reads the variable at every key press, so a
 * new list applies at once.
 */
let { keys } = start

document.title = start.title
applyTheme(start.dark, start.background)
// The frames start loading before the socket exists. A later `frame` message with the same `load`
// number only restyles its iframe, while a different number replaces it.
for (const frame of start.frames) createOrUpdateFrame(frame)

const line = new SocketChannel(new WebSocket(`ws://${location.host}/_host?token=${start.token}`))
const send = (message: MessageFromHost) => line.post(message)
// This runs before the definitions of both functions further down, which works only because they
// are hoisted function declarations. A `const` such as `sendWindowState` would throw here.
send({ t: 'hello', state: readWindowState(), system: readColorPreferences() })

line.listen((value) => {
  const message = value as MessageToHost
  switch (message.t) {
    case 'frame':
      return createOrUpdateFrame(message.frame)
    case 'remove':
      return removeFrameAndPreview(message.id)
    case 'blank':
      return prepareEmptyFrame(message.url)
    case 'focus':
      return focusFrame(message.id, message.anew)
    case 'take':
      return focusHostPage()
    case 'state':
      return sendWindowState()
    case 'reload':
      // Without this, `delayClosing` would cancel the unload that the reload causes.
      removeEventListener('beforeunload', delayClosing)
      return location.reload()
    case 'preview':
      return openPreviewWindow(message.id, message.url, message.features)
    case 'theme':
      return applyTheme(message.dark, message.background)
    case 'keys':
      keys = message.keys
      return
    case 'menu':
      // `pick` is null if the menu was closed without a choice. That includes a second `menu`
      // message, which first closes the open menu and so answers its id with null.
      return showMenu(message, (pick) => send({ t: 'picked', id: message.id, pick }))
    case 'notice':
      return showNotification(message.title, message.body, (pick) =>
        send({ t: 'picked', id: message.id, pick }),
      )
    // Key presses inside an iframe don't fire events in this window, so an open menu must also
    // accept keys by message.
    case 'menukey':
      return handleMenuKey(message.key)
    case 'box':
      // `button` is the index in `message.box.buttons`, not the position on screen, where the
      // order is reversed. Escape sends `cancelId`.
      return showMessageDialog(message.id, message.box, (button) =>
        send({ t: 'answered', id: message.id, button }),
      )
    case 'unbox':
      // Closes the dialog without calling its callback, so no `answered` message follows.
      return closeDialog(message.id)
    case 'folder':
      // One id can send several answers. Clicking "b" in "/a" sends the path "/a/b" with `open:
      // true`, and the dialog stays until it is cancelled, confirmed without a typed name, or
      // closed by `unbox`.
      return showOrUpdateFolderChooser(message.id, message.data, (answer) =>
        send({ t: 'folder', id: message.id, ...answer }),
      )
  }
})

function applyTheme(dark: boolean, background: string) {
  const root = document.documentElement
  root.dataset.theme = dark ? 'dark' : 'light'
  root.style.colorScheme = root.dataset.theme
  root.style.background = background
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', background)
}

function readWindowState(): HostState {
  return {
    width: innerWidth,
    height: innerHeight,
    focused: document.hasFocus(),
    fullScreen: matchMedia('(display-mode: fullscreen)').matches,
  }
}

function readColorPreferences() {
  return {
    dark: matchMedia('(prefers-color-scheme: dark)').matches,
    contrast: matchMedia('(prefers-contrast: more)').matches,
  }
}

const sendWindowState = () => send({ t: 'state', state: readWindowState() })
// The window also gets `blur` when the focus moves into one of its iframes. `document.hasFocus()`
// counts those as focused, so the state is read afresh instead of being derived from the event
// type.
for (const type of ['resize', 'focus', 'blur']) addEventListener(type, sendWindowState)
document.addEventListener('visibilitychange', sendWindowState)
for (const query of ['(prefers-color-scheme: dark)', '(prefers-contrast: more)']) {
  matchMedia(query).addEventListener('change', () => send({ t: 'system', system: readColorPreferences() }))
}

// cancelling this event keeps the window open until the main process has saved everything
const delayClosing = (event: Event) => event.preventDefault()
addEventListener('beforeunload', delayClosing)
addEventListener('contextmenu', (event) => event.preventDefault())
addEventListener('dragover', (event) => event.preventDefault())
// Otherwise the browser could open a dropped file in place of this page.
addEventListener('drop', (event) => event.preventDefault())
addEventListener(
  'wheel',
  (event) => {
    // Ctrl with the wheel, which is also how browsers report a trackpad pinch, would zoom the
    // whole window. Cancelling works only because the listener is registered as not passive.
    if (event.ctrlKey) event.preventDefault()
  },
  { passive: false },
)

refocusFrameOnWindowFocus()
suppressImeKeyEvents()
addEventListener('keydown', (event) => {
  // An open menu takes every key, even those it has no use for, so no shortcut runs until it is
  // closed.
  if (handleMenuKey(event.key)) return event.preventDefault()
  if (event.defaultPrevented) return
  // while a dialog is open, its text field handles the keys, and no shortcut reaches the pages behind it
  const accelerator = isDialogOpen() ? null : findPressedAccelerator(keys, event, mac)
  // Browser shortcuts are cancelled even while a dialog is open, when `accelerator` is null.
  if (accelerator || isBrowserShortcut(event)) event.preventDefault()
  if (accelerator) send({ t: 'key', accelerator })
})
forwardPageInput((events) => send({ t: 'hands', events }))
