/** The areas of an auto-layout frame that the canvas can highlight, as bits of one mask. */
export const SPACING_HIGHLIGHT = {
  left: 1,
  top: 2,
  right: 4,
  bottom: 8,
  gap: 16,
  lineGap: 32,
} as const
export type SpacingArea = keyof typeof SPACING_HIGHLIGHT

/** What an inline field on the canvas edits. */
export type SpacingField =
  'GAP' | `PADDING_${'LEFT' | 'TOP' | 'RIGHT' | 'BOTTOM' | 'HORIZONTAL' | 'VERTICAL' | 'ALL'}`
