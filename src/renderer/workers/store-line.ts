/**
 * Worker that connects an editor page to the store process. On the page's own thread, each step of opening the file
 * would have to wait until the page has loaded its code. The file's session ends with this connection, so the worker
 * runs as long as the page. Its first message is the port through which the page talks to the store.
 */
import { indexDocument } from '../../../engine/document-index.ts'
import { connectPortToStore } from '../bridge/store-socket.ts'
import { preloadFile } from './opening-ahead.ts'
import { readStartData } from './start-worker.ts'

export interface StoreLineStart {
  token: string
  fileKey: string
  tabId: string | null
}

const { token, fileKey, tabId } = readStartData() as StoreLineStart
const { port1, port2 } = new MessageChannel()
const line = connectPortToStore(token, port1, (sides) => preloadFile(fileKey, tabId, sides))
line.onClose(() => self.close())
postMessage(null, { transfer: [port2] })
// the first call of `indexDocument` takes longer than later ones: make it now, while the store is still reading the
// file
const stop = line.listen(() => {
  stop()
  indexDocument(new Uint8Array(1))
})
