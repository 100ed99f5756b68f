import type { NodeChange } from '../schema/index.ts'
import { directionOfText } from './direction.ts'

/**
 * Returns how much of the free width in a text's box is to the left of its lines: 0 if the text is left-aligned, 1 if
 * right-aligned.
 */
export function spaceShareLeftOfLines(
  align: NodeChange['textAlignHorizontal'],
  text: NodeChange['textData'],
): number {
  if (align === 'JUSTIFIED') return directionOfText(text) === 'RTL' ? 1 : 0
  return align === 'CENTER' ? 0.5 : align === 'RIGHT' ? 1 : 0
}

/**
 * Returns how much of the free height in a text's box is above its lines: 0 if the text is aligned to the top, 1 if to
 * the bottom.
 */
export const spaceShareAboveLines = (align: NodeChange['textAlignVertical']): number =>
  align === 'CENTER' ? 0.5 : align === 'BOTTOM' ? 1 : 0
