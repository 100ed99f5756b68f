/** Worker that decodes images, so that the page stays responsive. */
import {
  createScaledCopies,
  type DecodeReply,
  type DecodeRequest,
  decodeWithoutColorConversion,
} from '../editor/images/decode.ts'

const post = self.postMessage.bind(self) as (reply: DecodeReply, transfer?: Transferable[]) => void

self.onmessage = async ({ data: { id, bytes, copySides } }: MessageEvent<DecodeRequest>) => {
  try {
    const decoded = await decodeWithoutColorConversion(bytes)
    const copies = createScaledCopies(decoded.bitmap, copySides)
    post({ id, ...decoded, copies }, [decoded.bitmap, ...copies.map(({ pixels }) => pixels.buffer)])
  } catch (error) {
    post({ id, error: error instanceof Error ? error.message : String(error) })
  }
}
