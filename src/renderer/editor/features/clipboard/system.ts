import type { Skipped } from '../../../../shared/svg/importer.ts'
import { SVG_TYPE } from '../../../../shared/svg/sniff.ts'

/** The system's clipboard outside of a paste event, or what such an event doesn't show of it. */

export interface SystemClipboard {
  /** By their types */
  texts: Record<string, string>
  /** A picture, when it has one */
  files: File[]
}

export interface Artwork {
  svg: string
  /** What was left out before it came here */
  skipped?: Skipped
}

/** Cleaned markup would lose what holds the layers; nothing of it ever becomes part of the page. */
const WHOLE = { unsanitized: ['text/html'] }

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
  const png = await flavour(all, 'web image/png', 'image/png')
  return { texts, files: png ? [new File([png], 'image.png', { type: 'image/png' })] : [] }
}

/** What a drawing program offers beside a picture or words: paste events show only those. */
export async function readVector(): Promise<Artwork | null> {
  const svg = await (await flavour(await items(), SVG_TYPE))?.text()
  return svg ? { svg } : readArtwork()
}

/** In the forms that only the main process can read. */
export async function readArtwork(): Promise<Artwork | null> {
  const bridge = window.quorix?.role === 'editor' ? window.quorix.clipboard : null
  return bridge?.readVector().catch(() => null) ?? null
}
