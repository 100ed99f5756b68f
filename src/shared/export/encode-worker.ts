/** Encodes pictures beside the page's own thread. */
import { type EncodeReply, type EncodeRequest, encodeBitmap } from './encode.ts'

const post = self.postMessage.bind(self) as (reply: EncodeReply) => void

self.onmessage = async ({ data: { id, ...request } }: MessageEvent<EncodeRequest>) => {
  try {
    post({ id, blob: await encodeBitmap(request) })
  } catch (error) {
    post({ id, error: error instanceof Error ? error.message : String(error) })
  }
}
