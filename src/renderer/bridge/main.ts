/**
 * The first script of each page in the desktop application. It creates `window.quorix`, connects the page to the main
 * process and to a storage that all pages share, and turns off the browser's shortcuts, menus and navigation.
 */
import type { BridgeStart } from '../../shared/page-messages.ts'
import { recordEarlyInput } from '../early-input.ts'
import { replaceBrowserDefaults } from './browser-defaults.ts'
import { buildBridge } from './build-bridge.ts'
import { prefetchEngineFiles } from './engine-files.ts'
import { forwardMisdirectedInput } from './forward-input.ts'
import { connectToMain } from './main-connection.ts'
import { createPreviewOpener } from './preview-window.ts'
import { replaceLocalStorage } from './shared-storage.ts'
import { connectPageToStore } from './store-port.ts'
import { overrideVisibility } from './visibility.ts'

declare global {
  interface Window {
    __start?: BridgeStart
  }
}

const start = window.__start
if (start) {
  delete window.__start
  document.currentScript?.remove()
  if (start.engineFiles.length > 0) prefetchEngineFiles(start.engineFiles)
  const line = connectToMain(start)
  if (start.role === 'editor' || start.role === 'home') connectPageToStore(start, line)
  replaceLocalStorage(start, line)
  const previews = start.role === 'editor' ? createPreviewOpener(start, line) : null
  const carried = forwardMisdirectedInput(line)
  replaceBrowserDefaults(start, line, previews, carried.leave)
  overrideVisibility(start, line)
  const early = new URLSearchParams(location.search).has('editor') ? recordEarlyInput(carried.whole) : null
  line.on('hands', ({ events }) => early?.add(events))
  // when this page becomes visible, record its input until the previous page has sent everything that was meant for
  // this one, such as the start of a drag
  document.addEventListener('visibilitychange', () => document.hidden || early?.add([]))
  Object.defineProperty(window, 'quorix', {
    value: buildBridge(start, line, previews, early),
    enumerable: true,
  })
}
