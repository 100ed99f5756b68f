import { type Insets, NO_INSETS } from './format-catalogue.ts'
import { findPlatformFormat } from './formats.ts'

/**
 * Margin that must stay free on each side of a post whose shorter side is 1080 pixels long. It scales with the post.
 */
const SAFE_MARGIN = 64
const MARGIN_OF = 1080
/** Aspect ratio of the previews in the profile's grid. Wider posts are cropped at the left and right. */
const GRID_ASPECT = 3 / 4

export type Side = keyof Insets
/**
 * Which rule determines the width of a side's margin: the platform's controls, the crop in the profile's grid, or the
 * general margin.
 */
export type SafeReason = 'platform' | 'grid' | 'margin'
export interface SafeInsets {
  insets: Insets
  why: Record<Side, SafeReason>
}

export function safeAreaOf(formatId: string, width: number, height: number): SafeInsets {
  const format = findPlatformFormat(formatId, width, height)
  const { safeArea = NO_INSETS } = format ?? {}
  const [sx, sy] = format ? [width / format.width, height / format.height] : [0, 0]
  const isFeed = format?.platform === 'instagram' && (format.kind === 'image' || format.kind === 'carousel')
  const crop = isFeed && width / height > GRID_ASPECT + 0.001 ? (width - height * GRID_ASPECT) / 2 : 0
  const margin = (SAFE_MARGIN * Math.min(width, height)) / MARGIN_OF
  const side = (platform: number, grid: number): [number, SafeReason] => {
    if (platform >= grid && platform >= margin) return [platform, 'platform']
    return grid >= margin ? [grid, 'grid'] : [margin, 'margin']
  }
  const top = side(safeArea.top * sy, 0)
  const right = side(safeArea.right * sx, crop)
  const bottom = side(safeArea.bottom * sy, 0)
  const left = side(safeArea.left * sx, crop)
  return {
    insets: { top: top[0], right: right[0], bottom: bottom[0], left: left[0] },
    why: { top: top[1], right: right[1], bottom: bottom[1], left: left[1] },
  }
}
