/** Decodes pictures beside the page's own thread. */
import { type DecodeReply, type DecodeRequest, decodeUntouched } from '../editor/images/decode.ts'

const post = self.postMessage.bind(self) as (reply: DecodeReply, transfer?: Transferable[]) => void

self.onmessage = async ({ data: { id, bytes } }: MessageEvent<DecodeRequest>) => {
  try {
    const decoded = await decodeUntouched(bytes)
    post({ id, ...decoded }, [decoded.bitmap])
  } catch (error) {
    post({ id, error: error instanceof Error ? error.message : String(error) })
  }
}
