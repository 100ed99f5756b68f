/**
 * The line to the store of a page that was made for a file. Each step of an opening would else wait for the page's
 * own thread, which is loading its code. The file's session belongs to this socket, so the worker lives as long.
 * The page's end of the line is its first message.
 */
import { indexDocument } from '../../../engine/ahead.ts'
import { joinStore } from '../bridge/store-socket.ts'
import { openAhead } from './opening-ahead.ts'
import { startFacts } from './start.ts'

export interface StoreLineStart {
  token: string
  fileKey: string
  tabId: string | null
}

const { token, fileKey, tabId } = startFacts() as StoreLineStart
const { port1, port2 } = new MessageChannel()
const line = joinStore(token, port1, (sides) => openAhead(fileKey, tabId, sides))
line.onClose(() => self.close())
postMessage(null, { transfer: [port2] })
// the first index takes some preparation: now is the time, while the store looks for the file
const stop = line.listen(() => {
  stop()
  indexDocument(new Uint8Array(1))
})
