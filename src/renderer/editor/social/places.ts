import type { Point } from '../../../shared/geometry/matrix.ts'
import { BOARD, placePost, readingOrder } from '../../../shared/social/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { type BoardPost, onBoard } from './board.ts'

/** Right of the last post of that format; below everything when there is none. The arranger does the rest. */
function boardEnd(posts: readonly BoardPost[], formatId: string): Point {
  const last = readingOrder(posts.filter(({ data }) => data.formatId === formatId)).at(-1)
  if (last) return { x: last.x + last.width + BOARD.gap, y: last.y }
  return { x: 0, y: Math.max(0, ...posts.map(({ y, height }) => y + height + BOARD.gap)) }
}

/** Where a new post of a campaign goes. */
export const spotFor = (
  ed: EditorController,
  posts: readonly BoardPost[],
  { campaignId, formatId }: { campaignId: string | null; formatId: string },
): Point => (onBoard(ed) ? boardEnd(posts, formatId) : placePost(posts, campaignId))
