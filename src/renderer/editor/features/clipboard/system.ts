import { pngLayerSize } from '../../../../shared/export/images.ts'
import type { Point } from '../../../../shared/geometry/matrix.ts'
import type { Skipped } from '../../../../shared/svg/importer.ts'
import { SVG_TYPE } from '../../../../shared/svg/sniff.ts'

/** The system's clipboard outside of a paste event, or what such an event doesn't show of it. */

export interface CopiedPicture {
  files: File[]
  /** Of the layers that it shows, where it tells that */
  layerSize: Point | null
}

export interface SystemClipboard extends Partial<CopiedPicture> {
  /** By their types */
  texts: Record<string, string>
}

export interface Artwork {
  svg: string
  /** What was left out before it came here */
  skipped?: Skipped
}

/** Cleaned markup would lose what holds the layers; nothing of it ever becomes part of the page. */
const WHOLE = { unsanitized: ['text/html'] }

/**
 * Whether the page may see all of the clipboard, and give it forms of its own. A browser would ask for that first, and
 * remember a No.
 */
export const maySeeAll = (): Promise<boolean> =>
  navigator.permissions.query({ name: 'clipboard-read' as PermissionName }).then(
    ({ state }) => state === 'granted',
    () => false,
  )

/** None when it is refused or the page is out of focus. */
async function items(): Promise<ClipboardItem[]> {
  try {
    const read = navigator.clipboard.read as (options?: typeof WHOLE) => Promise<ClipboardItem[]>
    return await read.call(navigator.clipboard, WHOLE)
  } catch {
    return []
  }
}

/** The first of some types that can be read. */
async function flavour(from: readonly ClipboardItem[], ...types: string[]): Promise<Blob | null> {
  for (const type of types) {
    const item = from.find((each) => each.types.includes(type))
    const blob = await item?.getType(type).catch(() => null)
    if (blob) return blob
  }
  return null
}

/** Null when it is empty or can't be read. */
export async function readSystemClipboard(): Promise<SystemClipboard | null> {
  const all = await items()
  if (!all.some(({ types }) => types.length > 0)) return null
  const texts: Record<string, string> = {}
  for (const type of ['text/html', 'text/plain', SVG_TYPE])
    texts[type] = (await (await flavour(all, type))?.text()) ?? ''
  return { texts, ...(await pictureIn(all, PICTURE_AS_COPIED, 'image/png')) }
}

/** The system's own form of a picture is encoded anew and forgets its density; this one stays as it is. */
export const PICTURE_AS_COPIED = 'web image/png'

async function pictureIn(from: readonly ClipboardItem[], ...types: string[]): Promise<CopiedPicture | null> {
  const png = await flavour(from, ...types)
  if (!png) return null
  const head = new Uint8Array(await png.slice(0, 1024).arrayBuffer())
  return { files: [new File([png], 'image.png', { type: 'image/png' })], layerSize: pngLayerSize(head) }
}

/** Paste events show only words and pictures, and those without their density. */
export async function readUnseen(): Promise<Artwork | CopiedPicture | null> {
  if (!window.quorix && !(await maySeeAll())) return null
  const all = await items()
  const svg = await (await flavour(all, SVG_TYPE))?.text()
  return svg ? { svg } : ((await pictureIn(all, PICTURE_AS_COPIED)) ?? readArtwork())
}

/** In the forms that only the main process can read. */
export async function readArtwork(): Promise<Artwork | null> {
  const bridge = window.quorix?.role === 'editor' ? window.quorix.clipboard : null
  return bridge?.readVector().catch(() => null) ?? null
}
