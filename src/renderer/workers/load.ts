/** Worker that converts an opened file to the form that the engine loads, so that the page stays responsive. */

import { prepareEngineDocument } from '../editor/load/engine-document.ts'
import type { LoadReply, LoadRequest } from '../editor/load/prepare-document.ts'

const post = self.postMessage.bind(self) as (reply: LoadReply, transfer?: Transferable[]) => void

self.onmessage = ({ data: { id, opened, format } }: MessageEvent<LoadRequest>) => {
  try {
    const document = prepareEngineDocument(opened, (facts) => post({ ...facts, id, type: 'facts' }), format)
    post({ id, type: 'done', document }, document.bytes ? [document.bytes.buffer as ArrayBuffer] : [])
  } catch (error) {
    post({ id, type: 'error', error: error instanceof Error ? error.message : String(error) })
  }
}
