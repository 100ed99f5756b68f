import { sizeOfHighDpiPng } from '../../../../shared/export/images.ts'
import type { Point } from '../../../../shared/geometry/matrix.ts'
import { SVG_TYPE } from '../../../../shared/svg/detect.ts'
import type { Skipped } from '../../../../shared/svg/importer.ts'

/** Reads the system's clipboard, including formats that paste events don't contain. */

export interface CopiedImage {
  files: File[]
  /** The size of the copied layers in the document, if the image file specifies it. */
  layerSize: Point | null
}

export interface SystemClipboard extends Partial<CopiedImage> {
  /** The clipboard's texts by MIME type. */
  texts: Record<string, string>
}

export interface CopiedDrawing {
  svg: string
  /** Parts of the drawing that were left out when it was converted. */
  skipped?: Skipped
}

/**
 * Makes the browser return HTML without sanitising it. Sanitising would remove the copied layers in it. This is safe,
 * because the HTML is never inserted into the page.
 */
const UNSANITIZED_HTML = { unsanitized: ['text/html'] }

/**
 * Whether the page may read and write all clipboard formats without asking. Otherwise the browser would show a
 * permission prompt, and remember if the user refuses.
 */
export const hasClipboardReadPermission = (): Promise<boolean> =>
  navigator.permissions.query({ name: 'clipboard-read' as PermissionName }).then(
    ({ state }) => state === 'granted',
    () => false,
  )

/** Returns the contents of the clipboard, or an empty list if access is refused or the page isn't focused. */
async function readClipboardItems(): Promise<ClipboardItem[]> {
  try {
    const read = navigator.clipboard.read as (options?: typeof UNSANITIZED_HTML) => Promise<ClipboardItem[]>
    return await read.call(navigator.clipboard, UNSANITIZED_HTML)
  } catch {
    return []
  }
}

/** Returns the clipboard's data in the first of these MIME types that can be read. */
async function readFirstAvailableType(
  items: readonly ClipboardItem[],
  ...types: string[]
): Promise<Blob | null> {
  for (const type of types) {
    const item = items.find((each) => each.types.includes(type))
    const blob = await item?.getType(type).catch(() => null)
    if (blob) return blob
  }
  return null
}

/** Returns the clipboard's texts and image, or null if it is empty or can't be read. */
export async function readSystemClipboard(): Promise<SystemClipboard | null> {
  const all = await readClipboardItems()
  if (!all.some(({ types }) => types.length > 0)) return null
  const texts: Record<string, string> = {}
  for (const type of ['text/html', 'text/plain', SVG_TYPE])
    texts[type] = (await (await readFirstAvailableType(all, type))?.text()) ?? ''
  return { texts, ...(await readPngImage(all, ORIGINAL_PNG_TYPE, 'image/png')) }
}

/**
 * An additional clipboard format for PNG images that preserves the file. The browser encodes images of the type
 * `image/png` again, which loses their resolution.
 */
export const ORIGINAL_PNG_TYPE = 'web image/png'

async function readPngImage(
  items: readonly ClipboardItem[],
  ...pngTypes: string[]
): Promise<CopiedImage | null> {
  const png = await readFirstAvailableType(items, ...pngTypes)
  if (!png) return null
  const head = new Uint8Array(await png.slice(0, 1024).arrayBuffer())
  return { files: [new File([png], 'image.png', { type: 'image/png' })], layerSize: sizeOfHighDpiPng(head) }
}

/**
 * Returns a copied drawing or image that paste events don't contain. Paste events only include text, and images without
 * their resolution.
 */
export async function readDrawingOrImage(): Promise<CopiedDrawing | CopiedImage | null> {
  if (!window.quorix && !(await hasClipboardReadPermission())) return null
  const all = await readClipboardItems()
  const svg = await (await readFirstAvailableType(all, SVG_TYPE))?.text()
  return svg ? { svg } : ((await readPngImage(all, ORIGINAL_PNG_TYPE)) ?? readVectorDrawing())
}

/** Returns a copied vector drawing in formats that only the desktop app's main process can read. */
export async function readVectorDrawing(): Promise<CopiedDrawing | null> {
  const bridge = window.quorix?.role === 'editor' ? window.quorix.clipboard : null
  return bridge?.readVector().catch(() => null) ?? null
}
