/** Straight pixels, or what a canvas showed. */
type Picture = ImageBitmap | { pixels: Uint8ClampedArray; width: number; height: number }

export interface EncodeRequest {
  id: number
  picture: Picture
  options: ImageEncodeOptions
  colorSpace: PredefinedColorSpace
  /** Where something shows through: that comes apart from the file, which is on white, or the file is a PNG. */
  clear?: 'apart' | 'png'
}
export interface Encoded {
  blob: Blob
  /** What shows through, packed with zlib, where that was to come apart */
  alpha: Uint8Array<ArrayBuffer> | null
  /** The memory that straight pixels had, from a worker */
  room?: ArrayBuffer
}
export type EncodeReply = { id: number } & (Encoded | { error: string })

/** Writes a picture as a file. The worker and, where there is none, the page run it. */
export async function encodeBitmap({
  picture,
  options,
  colorSpace,
  clear,
}: Omit<EncodeRequest, 'id'>): Promise<Encoded> {
  const { width, height } = picture
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d', { colorSpace })
  if (!context) throw new Error('no 2D canvas')
  if ('pixels' in picture) {
    const image = new ImageData(picture.pixels as Uint8ClampedArray<ArrayBuffer>, width, height, {
      colorSpace,
    })
    context.putImageData(image, 0, 0)
  } else {
    context.globalCompositeOperation = 'copy'
    context.drawImage(picture, 0, 0)
    picture.close()
  }
  const alpha = clear ? alphaOf(context.getImageData(0, 0, width, height).data) : null
  if (!alpha || clear === 'png') {
    return { blob: await canvas.convertToBlob(alpha ? { type: 'image/png' } : options), alpha: null }
  }
  context.globalCompositeOperation = 'destination-over'
  context.fillStyle = 'white'
  context.fillRect(0, 0, width, height)
  return { blob: await canvas.convertToBlob(options), alpha: await packed(alpha) }
}

async function packed(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array<ArrayBuffer>> {
  const { readable, writable } = new CompressionStream('deflate')
  const writer = writable.getWriter()
  void writer.write(bytes)
  void writer.close()
  return new Uint8Array(await new Response(readable).arrayBuffer())
}

/** Null where nothing shows through. */
function alphaOf(pixels: Uint8ClampedArray): Encoded['alpha'] {
  const alpha = new Uint8Array(pixels.length / 4)
  let isClear = false
  for (let i = 0; i < alpha.length; i++) {
    alpha[i] = pixels[i * 4 + 3]
    if (alpha[i] < 255) isClear = true
  }
  return isClear ? alpha : null
}

/** Pictures that are encoded at the same time, while the page draws the next. */
export const MOST_ENCODED = 4
/** More pixels than this are encoded before the next are drawn: several such pictures would fill the memory. */
export const MOST_PIXELS = 16_000_000
/** A worker keeps its memory for as long as it is there. */
const IDLE_MS = 10_000
/** Bytes that are kept for the next pictures */
const MOST_SPARE = 2 ** 27

/** Memory of pictures that are files by now, for the next to be drawn into: new memory takes a third of the drawing's time. */
export const spareRooms: ArrayBuffer[] = []

export function keepRoom(spare: ArrayBuffer[], room: ArrayBuffer): void {
  spare.push(room)
  while (spare.reduce((sum, { byteLength }) => sum + byteLength, 0) > MOST_SPARE) spare.shift()
}

interface Encoder {
  worker: Worker
  waiting: Map<number, { done: (encoded: Encoded) => void; fail: (error: Error) => void }>
  end?: ReturnType<typeof setTimeout>
}

let encoders: Encoder[] = []
let broken = false
let nextId = 1

/** The one with the least to do; null where pictures are encoded at once. */
function freeEncoder(): Encoder | null {
  // a worker encodes at once itself
  if (broken || typeof Worker === 'undefined' || typeof document === 'undefined') return null
  const [least] = [...encoders].sort((a, b) => a.waiting.size - b.waiting.size)
  return least && (least.waiting.size === 0 || encoders.length === MOST_ENCODED) ? least : newEncoder()
}

function newEncoder(): Encoder | null {
  let worker: Worker
  try {
    // the build knows a worker's code by this form alone
    worker = new Worker(new URL('./encode-worker.ts', import.meta.url), {
      type: 'module',
      name: 'Image encode',
    })
  } catch {
    broken = true
    return null
  }
  const encoder: Encoder = { worker, waiting: new Map() }
  const { waiting } = encoder
  const stop = () => {
    worker.terminate()
    encoders = encoders.filter((other) => other !== encoder)
    if (encoders.length === 0) spareRooms.length = 0
  }
  worker.onmessage = ({ data }: MessageEvent<EncodeReply>) => {
    const asked = waiting.get(data.id)
    waiting.delete(data.id)
    if (waiting.size === 0) encoder.end = setTimeout(stop, IDLE_MS)
    if ('blob' in data) asked?.done(data)
    else asked?.fail(new Error(data.error))
  }
  worker.onerror = () => {
    broken = true
    stop()
    for (const { fail } of waiting.values()) fail(new Error('The picture couldn’t be encoded'))
    waiting.clear()
  }
  encoders.push(encoder)
  return encoder
}

function encode(
  { worker, waiting, end }: Encoder,
  request: Omit<EncodeRequest, 'id'>,
  given: Transferable[],
): Promise<Encoded> {
  clearTimeout(end)
  return new Promise((done, fail) => {
    const id = nextId++
    waiting.set(id, { done, fail })
    worker.postMessage({ ...request, id } satisfies EncodeRequest, given)
  })
}

/**
 * What a canvas shows as a file; the canvas is empty afterwards. A page encodes only when it has nothing else to do, or
 * after a second: a hundred icons would take minutes. A worker starts at once.
 */
export async function encodeCanvas(
  canvas: OffscreenCanvas,
  options: ImageEncodeOptions,
  colorSpace: PredefinedColorSpace = 'srgb',
): Promise<Blob> {
  const encoder = freeEncoder()
  if (!encoder) return canvas.convertToBlob(options)
  const picture = canvas.transferToImageBitmap()
  return (await encode(encoder, { picture, options, colorSpace }, [picture])).blob
}

/** A photo as a file; it is gone afterwards. */
export function encodePhoto(
  picture: ImageBitmap,
  options: ImageEncodeOptions,
  colorSpace: PredefinedColorSpace,
  clear?: EncodeRequest['clear'],
): Promise<Encoded> {
  const encoder = freeEncoder()
  const request = { picture, options, colorSpace, clear }
  return encoder ? encode(encoder, request, [picture]) : encodeBitmap(request)
}

/** Straight pixels as a file; those that are given away are gone afterwards, which spares a copy. */
export async function encodeStraight(
  picture: Exclude<Picture, ImageBitmap>,
  options: ImageEncodeOptions,
  colorSpace: PredefinedColorSpace,
  isGiven: boolean,
): Promise<Blob> {
  const encoder = freeEncoder()
  const request = { picture, options, colorSpace }
  const given = isGiven ? [picture.pixels.buffer] : []
  const { blob, room } = await (encoder ? encode(encoder, request, given) : encodeBitmap(request))
  if (isGiven && room) keepRoom(spareRooms, room)
  return blob
}
