import { joinBytes } from '../../../shared/bytes.ts'
import { crc32 } from '../../../shared/container/crc32.ts'

const SIGNATURE = [137, 80, 78, 71, 13, 10, 26, 10]

async function deflate(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array> {
  const packed = new Blob([bytes]).stream().pipeThrough(new CompressionStream('deflate'))
  return new Uint8Array(await new Response(packed).arrayBuffer())
}

function encodeChunk(type: string, data: Uint8Array): Uint8Array {
  const out = new Uint8Array(12 + data.length)
  const view = new DataView(out.buffer)
  view.setUint32(0, data.length)
  for (let i = 0; i < 4; i++) out[4 + i] = type.charCodeAt(i)
  out.set(data, 8)
  view.setUint32(8 + data.length, crc32(out.subarray(4, 8 + data.length)))
  return out
}

/** Encodes RGBA pixels as a PNG file. Colours must not be premultiplied with alpha. The first row is the top one. */
export async function encodePng(
  width: number,
  height: number,
  rgba: Uint8Array | Uint8ClampedArray,
): Promise<Uint8Array<ArrayBuffer>> {
  const row = width * 4
  const rows = new Uint8Array(height * (row + 1))
  // Each row starts with the number of its filter; 0 means none.
  for (let y = 0; y < height; y++) rows.set(rgba.subarray(y * row, (y + 1) * row), y * (row + 1) + 1)
  const head = new Uint8Array([0, 0, 0, 0, 0, 0, 0, 0, 8, 6, 0, 0, 0])
  const view = new DataView(head.buffer)
  view.setUint32(0, width)
  view.setUint32(4, height)
  return joinBytes([
    new Uint8Array(SIGNATURE),
    encodeChunk('IHDR', head),
    encodeChunk('IDAT', await deflate(rows)),
    encodeChunk('IEND', new Uint8Array()),
  ])
}
