import type { NodeChange } from '../schema/index.ts'
import { directionOfText } from './direction.ts'

/**
 * Returns the fraction of the free width in a text's box that is to the left of its lines: 0 for left-aligned text, 1
 * for right-aligned text.
 */
export function spaceShareLeftOfLines(
  align: NodeChange['textAlignHorizontal'],
  text: NodeChange['textData'],
): number {
  if (align === 'JUSTIFIED') return directionOfText(text) === 'RTL' ? 1 : 0
  return align === 'CENTER' ? 0.5 : align === 'RIGHT' ? 1 : 0
}

/**
 * Returns the fraction of the free height in a text's box that is above its lines: 0 for text at the top, 1 for text at
 * the bottom.
 */
export const spaceShareAboveLines = (align: NodeChange['textAlignVertical']): number =>
  align === 'CENTER' ? 0.5 : align === 'BOTTOM' ? 1 : 0
