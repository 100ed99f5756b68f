import type { EnginePixels, NodeRecord } from '../../../../../engine/index.ts'
import { hexToRgba, type Rgba } from '../../../../shared/design/color.ts'
import { contrastRatio } from '../../../../shared/design/contrast.ts'
import type { Box } from '../../../../shared/geometry/matrix.ts'
import type { EditorController } from '../../controller/controller.ts'

/**
 * Longer side of the image in which colours are measured, in px. At this size, even small text leaves enough of its
 * background visible.
 */
const SAMPLE_SIZE = 512
/**
 * Longer side of the image from which a new text colour is calculated, in px. It is larger than `SAMPLE_SIZE`, so that
 * the result is exact. Otherwise the colour might just miss the required contrast, and the next check would report it
 * again.
 */
export const FINE_SAMPLE_SIZE = 2048
/**
 * Font size from which text counts as large, in units of the post. It corresponds to 24 px on a phone that shows 1080
 * units as 390 px.
 */
const LARGE_TEXT_SIZE = 66
/**
 * A pixel belongs to the characters if its difference to their colour is smaller than this. The difference is the sum
 * of all three channels, from 0 to 3.
 */
const TEXT_COLOR_TOLERANCE = 0.25

/** Returns the minimum contrast ratio for a text, which depends on its font size. */
export const minimumContrast = ({ fontSize = 0 }: Pick<NodeRecord, 'fontSize'>): number =>
  fontSize >= LARGE_TEXT_SIZE ? 3 : 4.5

/** Returns the colour of a text's first visible solid fill, or null if it has none. */
export function textColour({ fillPaints = [] }: Pick<NodeRecord, 'fillPaints'>): Rgba | null {
  const paint = fillPaints.find(({ type = 'SOLID', visible }) => type === 'SOLID' && visible !== false)
  return paint?.color ? { ...paint.color, a: (paint.color.a ?? 1) * (paint.opacity ?? 1) } : null
}

/** Draws a post as an image for measuring colours. Returns null if it can't be drawn now. */
export function renderPostForSampling(
  { engine }: Pick<EditorController, 'engine'>,
  postId: string,
  maxSize = SAMPLE_SIZE,
): EnginePixels | null {
  try {
    const picture = engine.renderNodeThumbnailPixels({ node: postId, maxSize })
    return picture?.width && picture.height ? picture : null
  } catch {
    return null
  }
}

/**
 * Returns the median of one colour channel. An average would include the soft edges of characters, which are a mix of
 * text and background.
 */
function histogramMedian(counts: Uint32Array, total: number): number {
  let seen = 0
  for (const [value, count] of counts.entries()) {
    seen += count
    if (seen * 2 >= total) return value / 255
  }
  return 1
}

/**
 * Returns the colour behind a text, or null if only the text's own colour is visible. `scale` is the size of the image
 * relative to the post.
 */
export function estimateColorBehindText(
  { pixels, width, height }: EnginePixels,
  scale: number,
  box: Box,
  textColor: Rgba,
): Rgba | null {
  const left = Math.max(0, Math.floor(box.x * scale))
  const top = Math.max(0, Math.floor(box.y * scale))
  const right = Math.min(width, Math.ceil((box.x + box.width) * scale))
  const bottom = Math.min(height, Math.ceil((box.y + box.height) * scale))
  const channels = [new Uint32Array(256), new Uint32Array(256), new Uint32Array(256)] as const
  let total = 0
  for (let y = top; y < bottom; y++) {
    for (let x = left; x < right; x++) {
      const at = (y * width + x) * 4
      const alpha = pixels[at + 3]! / 255
      const onWhite = (channel: number) => (pixels[at + channel]! / 255) * alpha + 1 - alpha
      const [r, g, b] = [onWhite(0), onWhite(1), onWhite(2)]
      if (
        Math.abs(r - textColor.r) + Math.abs(g - textColor.g) + Math.abs(b - textColor.b) <
        TEXT_COLOR_TOLERANCE
      )
        continue
      total++
      for (const [i, value] of [r, g, b].entries()) channels[i]![Math.round(value * 255)]!++
    }
  }
  if (!total) return null
  const [r, g, b] = channels.map((counts) => histogramMedian(counts, total)) as [number, number, number]
  return { r, g, b, a: 1 }
}

const BLACK: Rgba = { r: 0, g: 0, b: 0, a: 1 }
const WHITE: Rgba = { r: 1, g: 1, b: 1, a: 1 }

/** Returns the first of the brand's colours that has enough contrast to the background, or else black or white. */
export function chooseLegibleColor(backdrop: Rgba, minContrast: number, brandHexes: readonly string[]): Rgba {
  for (const hex of brandHexes) {
    const color = hexToRgba(hex.replace(/^#/, '').slice(0, 6))
    if (color && contrastRatio({ ...color, a: 1 }, backdrop) >= minContrast) return { ...color, a: 1 }
  }
  return contrastRatio(WHITE, backdrop) > contrastRatio(BLACK, backdrop) ? WHITE : BLACK
}
