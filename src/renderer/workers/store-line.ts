/**
 * The line to the store of a page that was made for a file. Each step of an opening would else wait for the page's
 * own thread, which is loading its code. The file's session belongs to this socket, so the worker lives as long.
 */
import { joinStore } from '../bridge/storeSocket.ts'
import { openAhead } from './opening-ahead.ts'

export interface StoreLineStart {
  token: string
  fileKey: string
  tabId: string | null
}

self.onmessage = ({ data: { token, fileKey, tabId }, ports: [port] }: MessageEvent<StoreLineStart>) => {
  joinStore(token, port!, (sides) => openAhead(fileKey, tabId, sides)).onClose(() => self.close())
}
