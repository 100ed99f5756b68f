/** A worker that encodes images, so that the page isn't blocked. */
import { type EncodeReply, type EncodeRequest, encodeBitmap } from './image-encoding.ts'

const post = self.postMessage.bind(self) as (reply: EncodeReply, given?: Transferable[]) => void

self.onmessage = async ({ data: { id, ...request } }: MessageEvent<EncodeRequest>) => {
  try {
    const encoded = await encodeBitmap(request)
    const { picture } = request
    const room = 'pixels' in picture ? (picture.pixels.buffer as ArrayBuffer) : undefined
    post(
      { id, ...encoded, room },
      [encoded.alpha?.buffer, room].filter((memory) => memory !== undefined),
    )
  } catch (error) {
    post({ id, error: error instanceof Error ? error.message : String(error) })
  }
}
