import {
  createScaledImage,
  fitSizeToLongerSide,
  type ScaledImage,
  scaledImageSideFor,
} from '../../../shared/look/scaled-images.ts'
import { type ColorProfile, prepareImageForDecoding } from '../../../shared/media/color-profile.ts'
import { createYielder } from '../session/scheduling.ts'

export interface DecodedImage {
  /**
   * The decoded image. Its colour values are the original ones, unless `profile` is `OTHER`: the browser has then
   * converted them.
   */
  bitmap: ImageBitmap
  profile: ColorProfile
  isMultiFrameGIF: boolean
  /** Reduced versions of the image, if it was decoded in a worker. */
  copies?: ScaledImage[]
}

export interface DecodeRequest {
  id: number
  bytes: Uint8Array
  /**
   * The sizes at which the canvas will draw the image, as the length of the longer side in px. A reduced version is
   * created for each.
   */
  copySides: readonly number[]
}
export type DecodeReply = { id: number } & (DecodedImage | { error: string })

/** Decodes an image without converting its colours. Runs in a worker, or in the page if the worker has failed. */
export async function decodeWithoutColorConversion(source: Uint8Array): Promise<DecodedImage> {
  const { bytes, profile, isMultiFrameGIF } = await prepareImageForDecoding(source)
  const blob = new Blob([bytes as Uint8Array<ArrayBuffer>])
  const bitmap = await createImageBitmap(blob, {
    // Otherwise, scaling the image would mix the black of transparent pixels into their neighbours.
    premultiplyAlpha: 'premultiply',
    colorSpaceConversion: profile === 'OTHER' ? 'default' : 'none',
  })
  return { bitmap, profile, isMultiFrameGIF }
}

/**
 * Only images with more pixels than this get reduced versions in advance. Smaller images can be scaled quickly while
 * drawing.
 */
const LARGE_IMAGE_PIXELS = 1_000_000

/**
 * Creates reduced versions of a large image, for the sizes at which it will be drawn. This takes as long as decoding
 * the image, so only the worker should do it.
 */
export function createScaledCopies(bitmap: ImageBitmap, displaySizesPx: readonly number[]): ScaledImage[] {
  if (bitmap.width * bitmap.height <= LARGE_IMAGE_PIXELS) return []
  const own = Math.max(bitmap.width, bitmap.height)
  const sides = new Set(displaySizesPx.map((side) => scaledImageSideFor(own, side)))
  return [...sides].flatMap((side) => createScaledImage(bitmap, fitSizeToLongerSide(bitmap, side)) ?? [])
}

let worker: Worker | null = null
let hasWorkerFailed = false
let nextId = 1
const pendingRequests = new Map<number, (result: DecodedImage | null) => void>()

function ensureDecodeWorker(): Worker | null {
  if (worker || hasWorkerFailed || typeof Worker === 'undefined') return worker
  try {
    // The build tool only recognises a worker that is created in exactly this form.
    worker = new Worker(new URL('../../workers/decode.ts', import.meta.url), {
      type: 'module',
      name: 'Image decode',
    })
  } catch {
    hasWorkerFailed = true
    return null
  }
  worker.onmessage = ({ data }: MessageEvent<DecodeReply>) => {
    const resolve = pendingRequests.get(data.id)
    pendingRequests.delete(data.id)
    if (!resolve) {
      if ('bitmap' in data) data.bitmap.close()
    } else resolve('bitmap' in data ? data : null)
  }
  worker.onerror = () => {
    hasWorkerFailed = true
    worker?.terminate()
    worker = null
    for (const resolve of pendingRequests.values()) resolve(null)
    pendingRequests.clear()
  }
  return worker
}

const BYTES_PER_STEP = 2 ** 20

/** Copies the bytes of a large file in steps. Copying them all at once would block the page. */
async function copyInSteps(bytes: Uint8Array): Promise<Uint8Array<ArrayBuffer>> {
  const copy = new Uint8Array(bytes.length)
  const turn = createYielder()
  for (let at = 0; at < bytes.length; at += BYTES_PER_STEP) {
    copy.set(bytes.subarray(at, at + BYTES_PER_STEP), at)
    await turn()
  }
  return copy
}

/** Whether a file is an SVG or other XML. These can't be decoded here. */
function isSvg(bytes: Uint8Array): boolean {
  const start = new TextDecoder().decode(bytes.subarray(0, 256)).trimStart().slice(0, 5).toLowerCase()
  return start.startsWith('<svg') || start === '<?xml'
}

/**
 * Decodes an image file, if possible in a worker. Returns null if that fails, and for SVGs. The caller can then let the
 * browser load the file.
 */
export async function decodeImage(
  bytes: Uint8Array,
  mime: string | null,
  displaySizesPx: readonly number[] = [],
): Promise<DecodedImage | null> {
  if (mime === 'image/svg+xml' || isSvg(bytes) || typeof createImageBitmap === 'undefined') return null
  const copy = ensureDecodeWorker() && (await copyInSteps(bytes))
  // The worker may have failed while the bytes were copied.
  const thread = ensureDecodeWorker()
  if (thread && copy) {
    const result = await new Promise<DecodedImage | null>((resolve) => {
      const id = nextId++
      pendingRequests.set(id, resolve)
      thread.postMessage({ id, bytes: copy, copySides: displaySizesPx } satisfies DecodeRequest, [
        copy.buffer,
      ])
    })
    if (result || !hasWorkerFailed) return result
  }
  return decodeWithoutColorConversion(bytes).catch(() => null)
}
