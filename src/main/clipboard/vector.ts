/** Reads vector artwork that another program has copied to the system's clipboard. */
import type { VectorClipboardResult } from '../../shared/bridge.ts'
import { isSvgText } from '../../shared/svg/detect.ts'
import type { SystemClipboard } from '../platform/types.ts'
import type { PdfDrawing } from './pdf/page.ts'

const SVG_TYPES = ['image/svg+xml', 'image/x-inkscape-svg', 'public.svg-image']
const PDF_TYPES = ['application/pdf']
/**
 * PDF types that many programs offer when text or a table is copied. Users don't want a drawing of their text, so these
 * types are only read if a drawing program has copied the artwork.
 */
const SYSTEM_PDF_TYPES = ['com.adobe.pdf', 'Apple PDF pasteboard type']
const ILLUSTRATOR = 'format="com.adobe.illustrator.'

const MAX_BYTES = 64 * 2 ** 20

const formatOf = (type: string) => (SVG_TYPES.includes(type) ? 'SVG' : 'PDF')

/**
 * Returns the SVG on the clipboard, or else the first PDF that contains shapes, converted to SVG. Data that can't be
 * read is skipped.
 */
export async function readVectorClipboard(
  clipboard: SystemClipboard,
  convert: (pdf: Uint8Array) => Promise<PdfDrawing | null>,
): Promise<VectorClipboardResult | null> {
  const { types, read } = await clipboard.listTypes()
  const offered = (wanted: readonly string[]) => wanted.filter((type) => types.includes(type))
  for (const type of offered(SVG_TYPES)) {
    const bytes = await read(type, MAX_BYTES)
    const svg = bytes && new TextDecoder().decode(bytes)
    if (svg && isSvgText(svg)) return { svg, source: formatOf(type), skipped: { text: 0, images: 0 } }
  }
  const fromIllustrator = types.some((type) => type.includes(ILLUSTRATOR))
  for (const type of offered([...PDF_TYPES, ...(fromIllustrator ? SYSTEM_PDF_TYPES : [])])) {
    const bytes = await read(type, MAX_BYTES)
    if (!bytes) continue
    try {
      const drawing = await convert(bytes)
      if (drawing && drawing.paths > 0)
        return { svg: drawing.svg, source: formatOf(type), skipped: drawing.skipped }
    } catch (error) {
      console.warn(`[clipboard] ${formatOf(type)} could not be read:`, error)
    }
  }
  return null
}
