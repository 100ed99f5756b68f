import { copyPixels, copySide, type PictureCopy, sizeAt } from '../../../shared/look/copies.ts'
import { type ColorProfile, prepareImage } from '../../../shared/media/color-profile.ts'
import { sliced } from '../session/idle.ts'

export interface DecodedImage {
  /** With untouched colours, unless the profile is `OTHER`: then converted by the platform. */
  bitmap: ImageBitmap
  profile: ColorProfile
  isMultiFrameGIF: boolean
  /** Only where a worker decoded it. */
  copies?: PictureCopy[]
}

export interface DecodeRequest {
  id: number
  bytes: Uint8Array
  /** What will be drawn from copies in memory: the longer sides in pixels. */
  copySides: readonly number[]
}
export type DecodeReply = { id: number } & (DecodedImage | { error: string })

/** Decodes a picture without touching its colours. The worker and, when that broke, the page run it. */
export async function decodeUntouched(source: Uint8Array): Promise<DecodedImage> {
  const { bytes, profile, isMultiFrameGIF } = await prepareImage(source)
  const blob = new Blob([bytes as Uint8Array<ArrayBuffer>])
  const bitmap = await createImageBitmap(blob, {
    // scaled with straight alpha, what lies beside a clear part would take on the black of it
    premultiplyAlpha: 'premultiply',
    colorSpaceConversion: profile === 'OTHER' ? 'default' : 'none',
  })
  return { bitmap, profile, isMultiFrameGIF }
}

/** Copies of smaller pictures are made where they are drawn: that takes no time. */
const LARGE = 1_000_000

/** Takes as long as decoding: for the worker alone. */
export function copiesFor(bitmap: ImageBitmap, drawn: readonly number[]): PictureCopy[] {
  if (bitmap.width * bitmap.height <= LARGE) return []
  const own = Math.max(bitmap.width, bitmap.height)
  const sides = new Set(drawn.map((side) => copySide(own, side)))
  return [...sides].flatMap((side) => copyPixels(bitmap, sizeAt(bitmap, side)) ?? [])
}

let worker: Worker | null = null
let broken = false
let nextId = 1
const waiting = new Map<number, (result: DecodedImage | null) => void>()

function decodeWorker(): Worker | null {
  if (worker || broken || typeof Worker === 'undefined') return worker
  try {
    // the build knows a worker's code by this form alone
    worker = new Worker(new URL('../../workers/decode.ts', import.meta.url), {
      type: 'module',
      name: 'Image decode',
    })
  } catch {
    broken = true
    return null
  }
  worker.onmessage = ({ data }: MessageEvent<DecodeReply>) => {
    const resolve = waiting.get(data.id)
    waiting.delete(data.id)
    if (!resolve) {
      if ('bitmap' in data) data.bitmap.close()
    } else resolve('bitmap' in data ? data : null)
  }
  worker.onerror = () => {
    broken = true
    worker?.terminate()
    worker = null
    for (const resolve of waiting.values()) resolve(null)
    waiting.clear()
  }
  return worker
}

const COPY_STEP = 2 ** 20

/** A large file's bytes: memory that is new to the page takes long, so it isn't filled in one go. */
async function copyOf(bytes: Uint8Array): Promise<Uint8Array<ArrayBuffer>> {
  const copy = new Uint8Array(bytes.length)
  const turn = sliced()
  for (let at = 0; at < bytes.length; at += COPY_STEP) {
    copy.set(bytes.subarray(at, at + COPY_STEP), at)
    await turn()
  }
  return copy
}

/** SVG and XML are drawings: they aren't decoded here. */
function isSvg(bytes: Uint8Array): boolean {
  const start = new TextDecoder().decode(bytes.subarray(0, 256)).trimStart().slice(0, 5).toLowerCase()
  return start.startsWith('<svg') || start === '<?xml'
}

/** Null for what can't be decoded this way: the caller then leaves it to the platform. */
export async function decodeImage(
  bytes: Uint8Array,
  mime: string | null,
  copySides: readonly number[] = [],
): Promise<DecodedImage | null> {
  if (mime === 'image/svg+xml' || isSvg(bytes) || typeof createImageBitmap === 'undefined') return null
  const copy = decodeWorker() && (await copyOf(bytes))
  // it may have failed meanwhile
  const thread = decodeWorker()
  if (thread && copy) {
    const result = await new Promise<DecodedImage | null>((resolve) => {
      const id = nextId++
      waiting.set(id, resolve)
      thread.postMessage({ id, bytes: copy, copySides } satisfies DecodeRequest, [copy.buffer])
    })
    if (result || !broken) return result
  }
  return decodeUntouched(bytes).catch(() => null)
}
