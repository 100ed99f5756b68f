/**
 * The first script of each page in the desktop application. It creates `window.quorix`, connects the page to the main
 * process and to a storage that all pages share, and turns off the browser's shortcuts, menus and navigation.
 */
import type { BridgeStart } from '../../shared/wire.ts'
import { keepEarlyInput } from '../early-input.ts'
import { carryInput } from './carry.ts'
import { fetchEngineFiles } from './engine-files.ts'
import { guardPage } from './guard.ts'
import { openLine } from './line.ts'
import { buildBridge } from './members.ts'
import { previewsOf } from './preview.ts'
import { shareStorage } from './storage.ts'
import { forwardStorePort } from './store.ts'
import { tellVisibility } from './visibility.ts'

declare global {
  interface Window {
    __start?: BridgeStart
  }
}

const start = window.__start
if (start) {
  delete window.__start
  document.currentScript?.remove()
  if (start.engineFiles.length > 0) fetchEngineFiles(start.engineFiles)
  const line = openLine(start)
  if (start.role === 'editor' || start.role === 'home') forwardStorePort(start, line)
  shareStorage(start, line)
  const previews = start.role === 'editor' ? previewsOf(start, line) : null
  const carried = carryInput(line)
  guardPage(start, line, previews, carried.leave)
  tellVisibility(start, line)
  const early = new URLSearchParams(location.search).has('editor') ? keepEarlyInput(carried.whole) : null
  line.on('hands', ({ events }) => early?.add(events))
  // the page that was visible before may still send input that was meant for this one, such as the start of a drag
  document.addEventListener('visibilitychange', () => document.hidden || early?.add([]))
  Object.defineProperty(window, 'quorix', {
    value: buildBridge(start, line, previews, early),
    enumerable: true,
  })
}
