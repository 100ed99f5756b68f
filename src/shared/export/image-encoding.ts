/** An image to encode: either RGBA pixels whose colours aren't premultiplied, or a bitmap from a canvas. */
type ImageToEncode = ImageBitmap | { pixels: Uint8ClampedArray; width: number; height: number }

export interface EncodeRequest {
  id: number
  picture: ImageToEncode
  options: ImageEncodeOptions
  colorSpace: PredefinedColorSpace
  /**
   * What to do if the image has transparent pixels. `apart`: encode the file on white and return the alpha channel
   * separately. `png`: encode a PNG.
   */
  clear?: 'apart' | 'png'
}
export interface EncodedImage {
  blob: Blob
  /** The alpha channel, compressed with zlib. Null if it wasn't requested or the image is opaque. */
  alpha: Uint8Array<ArrayBuffer> | null
  /** The memory of the encoded pixels. The worker returns it, so that it can be used for the next image. */
  room?: ArrayBuffer
}
export type EncodeReply = { id: number } & (EncodedImage | { error: string })

/** Encodes an image. Runs in a worker, or on the page if there are no workers. */
export async function encodeBitmap({
  picture,
  options,
  colorSpace,
  clear,
}: Omit<EncodeRequest, 'id'>): Promise<EncodedImage> {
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
  const alpha = clear ? extractAlpha(context.getImageData(0, 0, width, height).data) : null
  if (!alpha || clear === 'png') {
    return { blob: await canvas.convertToBlob(alpha ? { type: 'image/png' } : options), alpha: null }
  }
  context.globalCompositeOperation = 'destination-over'
  context.fillStyle = 'white'
  context.fillRect(0, 0, width, height)
  return { blob: await canvas.convertToBlob(options), alpha: await deflate(alpha) }
}

async function deflate(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array<ArrayBuffer>> {
  const { readable, writable } = new CompressionStream('deflate')
  const writer = writable.getWriter()
  void writer.write(bytes)
  void writer.close()
  return new Uint8Array(await new Response(readable).arrayBuffer())
}

/** Returns the alpha channel, or null if the image is opaque. */
function extractAlpha(pixels: Uint8ClampedArray): EncodedImage['alpha'] {
  const alpha = new Uint8Array(pixels.length / 4)
  let isClear = false
  for (let i = 0; i < alpha.length; i++) {
    alpha[i] = pixels[i * 4 + 3]
    if (alpha[i] < 255) isClear = true
  }
  return isClear ? alpha : null
}

/** How many images are encoded at the same time, while the page draws the next ones. */
export const MAX_PARALLEL_IMAGES = 4
/**
 * If the images that are being encoded have more pixels than this in total, the next ones must wait. Otherwise they
 * could fill the memory.
 */
export const MAX_PIXELS_IN_PROGRESS = 16_000_000
/** How long an idle worker is kept, in milliseconds. It occupies memory as long as it exists. */
const IDLE_MS = 10_000
/** How much memory is kept for the next images, in bytes. */
const MAX_SPARE_BYTES = 2 ** 27

/**
 * Pixel buffers of images that were already encoded. The next images are drawn in them, because allocating new memory
 * would take a third of the drawing time.
 */
export const spareBuffers: ArrayBuffer[] = []

/** Keeps memory for the next images. If there is too much, the oldest is dropped. */
export function keepSpareBuffer(spare: ArrayBuffer[], buffer: ArrayBuffer): void {
  spare.push(buffer)
  while (spare.reduce((sum, { byteLength }) => sum + byteLength, 0) > MAX_SPARE_BYTES) spare.shift()
}

interface Encoder {
  worker: Worker
  waiting: Map<number, { done: (encoded: EncodedImage) => void; fail: (error: Error) => void }>
  end?: ReturnType<typeof setTimeout>
}

let encoders: Encoder[] = []
let areWorkersBroken = false
let nextId = 1

/** Returns the worker with the fewest images, or null if they must be encoded in the current thread. */
function acquireEncoder(): Encoder | null {
  // inside a worker, images are encoded directly
  if (areWorkersBroken || typeof Worker === 'undefined' || typeof document === 'undefined') return null
  const [least] = [...encoders].sort((a, b) => a.waiting.size - b.waiting.size)
  return least && (least.waiting.size === 0 || encoders.length === MAX_PARALLEL_IMAGES)
    ? least
    : startEncoderWorker()
}

function startEncoderWorker(): Encoder | null {
  let worker: Worker
  try {
    // the build bundles a worker's code only if the worker is created in exactly this form
    worker = new Worker(new URL('./encode-worker.ts', import.meta.url), {
      type: 'module',
      name: 'Image encode',
    })
  } catch {
    areWorkersBroken = true
    return null
  }
  const encoder: Encoder = { worker, waiting: new Map() }
  const { waiting } = encoder
  const stop = () => {
    worker.terminate()
    encoders = encoders.filter((other) => other !== encoder)
    if (encoders.length === 0) spareBuffers.length = 0
  }
  worker.onmessage = ({ data }: MessageEvent<EncodeReply>) => {
    const asked = waiting.get(data.id)
    waiting.delete(data.id)
    if (waiting.size === 0) encoder.end = setTimeout(stop, IDLE_MS)
    if ('blob' in data) asked?.done(data)
    else asked?.fail(new Error(data.error))
  }
  worker.onerror = () => {
    areWorkersBroken = true
    stop()
    for (const { fail } of waiting.values()) fail(new Error('The picture couldn’t be encoded'))
    waiting.clear()
  }
  encoders.push(encoder)
  return encoder
}

function encodeInWorker(
  { worker, waiting, end }: Encoder,
  request: Omit<EncodeRequest, 'id'>,
  transferables: Transferable[],
): Promise<EncodedImage> {
  clearTimeout(end)
  return new Promise((done, fail) => {
    const id = nextId++
    waiting.set(id, { done, fail })
    worker.postMessage({ ...request, id } satisfies EncodeRequest, transferables)
  })
}

/**
 * Encodes the image on a canvas and clears the canvas. A page's own `convertToBlob` waits until the page is idle, or
 * for a second, so a hundred icons would take minutes. A worker starts at once.
 */
export async function encodeAndClearCanvas(
  canvas: OffscreenCanvas,
  options: ImageEncodeOptions,
  colorSpace: PredefinedColorSpace = 'srgb',
): Promise<Blob> {
  const encoder = acquireEncoder()
  if (!encoder) return canvas.convertToBlob(options)
  const picture = canvas.transferToImageBitmap()
  return (await encodeInWorker(encoder, { picture, options, colorSpace }, [picture])).blob
}

/** Encodes a photo. The bitmap can't be used afterwards. */
export function encodeImageBitmap(
  picture: ImageBitmap,
  options: ImageEncodeOptions,
  colorSpace: PredefinedColorSpace,
  transparencyMode?: EncodeRequest['clear'],
): Promise<EncodedImage> {
  const encoder = acquireEncoder()
  const request = { picture, options, colorSpace, clear: transparencyMode }
  return encoder ? encodeInWorker(encoder, request, [picture]) : encodeBitmap(request)
}

/**
 * Encodes RGBA pixels whose colours aren't premultiplied. With `canTransfer` they are transferred to the worker instead
 * of copied, so the caller can't use them afterwards.
 */
export async function encodePixelBuffer(
  picture: Exclude<ImageToEncode, ImageBitmap>,
  options: ImageEncodeOptions,
  colorSpace: PredefinedColorSpace,
  canTransfer: boolean,
): Promise<Blob> {
  const encoder = acquireEncoder()
  const request = { picture, options, colorSpace }
  const given = canTransfer ? [picture.pixels.buffer] : []
  const { blob, room } = await (encoder ? encodeInWorker(encoder, request, given) : encodeBitmap(request))
  if (canTransfer && room) keepSpareBuffer(spareBuffers, room)
  return blob
}
