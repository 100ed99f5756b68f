/** The spacing of an auto-layout frame that the canvas can highlight. Each area is one bit, so they can be combined. */
export const SPACING_HIGHLIGHT = {
  left: 1,
  top: 2,
  right: 4,
  bottom: 8,
  gap: 16,
  lineGap: 32,
} as const
export type SpacingArea = keyof typeof SPACING_HIGHLIGHT

/** The spacing that a number field on the canvas edits. */
export type SpacingField =
  'GAP' | `PADDING_${'LEFT' | 'TOP' | 'RIGHT' | 'BOTTOM' | 'HORIZONTAL' | 'VERTICAL' | 'ALL'}`
