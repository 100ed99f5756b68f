/** Straight pixels, or what a canvas showed. */
type Picture = ImageBitmap | { pixels: Uint8ClampedArray; width: number; height: number }

export interface EncodeRequest {
  id: number
  picture: Picture
  options: ImageEncodeOptions
  colorSpace: PredefinedColorSpace
}
export type EncodeReply = { id: number } & ({ blob: Blob } | { error: string })

/** Writes a picture as a file. The worker and, where there is none, the page run it. */
export async function encodeBitmap({
  picture,
  options,
  colorSpace,
}: Omit<EncodeRequest, 'id'>): Promise<Blob> {
  const canvas = new OffscreenCanvas(picture.width, picture.height)
  const context = canvas.getContext('2d', { colorSpace })
  if (!context) throw new Error('no 2D canvas')
  if ('pixels' in picture) {
    const { pixels, width, height } = picture
    const image = new ImageData(pixels as Uint8ClampedArray<ArrayBuffer>, width, height, { colorSpace })
    context.putImageData(image, 0, 0)
  } else {
    context.globalCompositeOperation = 'copy'
    context.drawImage(picture, 0, 0)
    picture.close()
  }
  return canvas.convertToBlob(options)
}

/** Pictures that are encoded at the same time, while the page draws the next. */
export const MOST_ENCODED = 4
/** More pixels than this are encoded before the next are drawn: several such pictures would fill the memory. */
export const MOST_PIXELS = 16_000_000
/** A worker keeps its memory for as long as it is there. */
const IDLE_MS = 10_000

interface Encoder {
  worker: Worker
  waiting: Map<number, { done: (blob: Blob) => void; fail: (error: Error) => void }>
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
  }
  worker.onmessage = ({ data }: MessageEvent<EncodeReply>) => {
    const asked = waiting.get(data.id)
    waiting.delete(data.id)
    if (waiting.size === 0) encoder.end = setTimeout(stop, IDLE_MS)
    if ('blob' in data) asked?.done(data.blob)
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
): Promise<Blob> {
  clearTimeout(end)
  return new Promise<Blob>((done, fail) => {
    const id = nextId++
    waiting.set(id, { done, fail })
    worker.postMessage({ ...request, id } satisfies EncodeRequest, given)
  })
}

/**
 * What a canvas shows as a file; the canvas is empty afterwards. A page encodes only when it has nothing else to do, or
 * after a second: a hundred icons would take minutes. A worker starts at once.
 */
export function encodeCanvas(
  canvas: OffscreenCanvas,
  options: ImageEncodeOptions,
  colorSpace: PredefinedColorSpace = 'srgb',
): Promise<Blob> {
  const encoder = freeEncoder()
  if (!encoder) return canvas.convertToBlob(options)
  const picture = canvas.transferToImageBitmap()
  return encode(encoder, { picture, options, colorSpace }, [picture])
}

/** Straight pixels as a file; those that are given away are gone afterwards, which spares a copy. */
export function encodeStraight(
  picture: Exclude<Picture, ImageBitmap>,
  options: ImageEncodeOptions,
  colorSpace: PredefinedColorSpace,
  isGiven: boolean,
): Promise<Blob> {
  const encoder = freeEncoder()
  const request = { picture, options, colorSpace }
  return encoder ? encode(encoder, request, isGiven ? [picture.pixels.buffer] : []) : encodeBitmap(request)
}
