import type { Image } from 'canvaskit-wasm'
import type { PictureCopy } from '../../src/shared/look/copies.ts'
import { IMAGE_STRAIGHT } from '../engine.ts'
import { carryCopies, dropCopiesOf, expectCopies } from './copies.ts'
import { kit } from './kit.ts'

/**
 * The decoded pictures of the page, shared by all its engines. A bitmap once given is kept until a better one
 * comes, or until memory runs short and a smaller one does.
 */
export interface Picture {
  readonly width: number
  readonly height: number
  /** Longer side in pixels; 0 for a blur that stands in until any real pixels come */
  readonly held: number
  /** What surfaces get their copies from */
  readonly source: ImageBitmap | null
  /** Pixels that lie in the drawing module already and serve every surface */
  readonly image: Image | null
  readonly flags: number
}

/** What happened to a picture: the longer side of the pixels that came, 0 for a blur, null when none will come. */
type Listener = (hash: string, came: number | null) => void

/** The longer side of a picture's small copy. */
export const SMALL = 512
/** Bitmaps with more pixels take long to reach a surface: a frame shows one new of them. */
const LARGE = 1_000_000

const held = new Map<string, Picture>()
const arriving = new Map<string, Picture>()
const shrinking = new WeakSet<Picture>()
const failed = new Set<string>()
const decoding = new Set<string>()
const listeners = new Set<Listener>()

export const isFailed = (hash: string): boolean => failed.has(hash)
export const isDecoding = (hash: string): boolean => decoding.has(hash)
export const markDecoding = (hash: string, isOn: boolean): void =>
  void (isOn ? decoding.add(hash) : decoding.delete(hash))
export const pictureOf = (hash: string): Picture | undefined => held.get(hash)

/** Hears of each picture that came, got better or failed. */
export function onPicture(listener: Listener): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Keeps the better of two pictures and lets go of the other. */
function keepBetter(among: Map<string, Picture>, hash: string, picture: Picture): void {
  const before = among.get(hash)
  if (before?.source && before.source === picture.source) return
  if (before && picture.held < before.held) return release(picture)
  if (before) release(before)
  among.set(hash, picture)
}

function put(hash: string, picture: Picture): void {
  keepBetter(held, hash, picture)
  failed.delete(hash)
  for (const listener of listeners) listener(hash, picture.held)
}

function release(picture: Picture): void {
  dropCopiesOf(picture)
  picture.image?.delete()
  picture.source?.close()
}

function ofBitmap(source: ImageBitmap, flags: number): Picture {
  const { width, height } = source
  return { width, height, held: Math.max(width, height), source, image: null, flags }
}

/** A large bitmap waits for its turn: see `admitPictures`. `made`: copies of it that are drawn from soon. */
export function addBitmap(
  hash: string,
  bitmap: ImageBitmap,
  flags: number,
  made: readonly PictureCopy[] = [],
): void {
  const picture = ofBitmap(bitmap, flags)
  expectCopies(picture, made)
  if (bitmap.width * bitmap.height > LARGE) keepBetter(arriving, hash, picture)
  else put(hash, picture)
}

/**
 * Lets so many of the large bitmaps that wait be drawn, as far as their copies can be taken in until a time; answers
 * whether more are left.
 */
export function admitPictures(most = Number.POSITIVE_INFINITY, until = Number.POSITIVE_INFINITY): boolean {
  let count = 0
  for (const [hash, picture] of arriving) {
    if (count++ >= most || !carryCopies(picture, until)) break
    arriving.delete(hash)
    put(hash, picture)
  }
  return picturesArrive()
}

/** Whether large bitmaps wait. */
export const picturesArrive = (): boolean => arriving.size > 0

/** What decoded pictures take, in bytes. */
export function picturesSize(): number {
  let size = 0
  for (const picture of held.values())
    if (picture.source && !shrinking.has(picture)) size += picture.width * picture.height * 4
  return size
}

/** Keeps but a smaller copy of a picture, to show until it is asked for anew. */
export async function shrink(hash: string, side: number): Promise<void> {
  const picture = held.get(hash)
  if (!picture?.source || picture.held <= side || shrinking.has(picture)) return
  const { source, flags } = picture
  const scale = side / picture.held
  shrinking.add(picture)
  const small = await createImageBitmap(source, {
    resizeWidth: Math.max(1, Math.round(picture.width * scale)),
    resizeHeight: Math.max(1, Math.round(picture.height * scale)),
    resizeQuality: 'high',
    premultiplyAlpha: flags & IMAGE_STRAIGHT ? 'none' : 'premultiply',
    colorSpaceConversion: 'none',
  }).finally(() => shrinking.delete(picture))
  if (held.get(hash) !== picture) return small.close()
  release(picture)
  held.set(hash, ofBitmap(small, flags))
  // nothing came: whoever waits for pixels goes on waiting
  for (const listener of listeners) listener(hash, 0)
}

/** A small premultiplied picture, the blur that is shown first. */
export function addPlaceholder(hash: string, width: number, height: number, rgba: Uint8Array): boolean {
  const module = kit()
  const image = module.MakeImage(
    {
      width,
      height,
      alphaType: module.AlphaType.Premul,
      colorType: module.ColorType.RGBA_8888,
      colorSpace: module.ColorSpace.SRGB,
    },
    rgba,
    width * 4,
  )
  if (image) put(hash, { width, height, held: 0, source: null, image, flags: 0 })
  return image !== null
}

/** A picture file where no browser decodes it; false when its format isn't known. */
export function addEncoded(hash: string, bytes: Uint8Array): boolean {
  const image = kit().MakeImageFromEncoded(bytes)
  if (!image) return false
  const [width, height] = [image.width(), image.height()]
  put(hash, { width, height, held: Math.max(width, height), source: null, image, flags: 0 })
  return true
}

/** No more will come. A small copy stays; a blur would promise a picture for ever. */
export function markFailed(hash: string): void {
  const picture = held.get(hash)
  if (!picture?.held) {
    if (picture) release(picture)
    held.delete(hash)
    failed.add(hash)
  }
  for (const listener of listeners) listener(hash, null)
}

export const pictureHash = (hash: Uint8Array | undefined): string => {
  let text = ''
  if (hash) for (const byte of hash) text += byte.toString(16).padStart(2, '0')
  return text
}
