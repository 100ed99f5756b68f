import type { Point } from '../../../shared/geometry/matrix.ts'
import { BOARD, findNewPostPosition, ROW_GAP, sortInReadingOrder } from '../../../shared/social/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { type BoardPost, isBoardShown, type SocialBoard } from './board.ts'

/**
 * Returns a position after the last post of a format, or below all posts if there is none. The board then moves the
 * post into its exact cell.
 */
function positionAfterLastOfFormat(posts: readonly BoardPost[], formatId: string): Point {
  const last = sortInReadingOrder(posts.filter(({ data }) => data.formatId === formatId)).at(-1)
  if (last) return { x: last.x + last.width + BOARD.gap, y: last.y }
  return { x: 0, y: Math.max(0, ...posts.map(({ y, height }) => y + height + BOARD.gap)) }
}

interface NewPostSpace {
  campaignId: string | null
  formatId: string
  width: number
  height: number
}

/**
 * Returns the position for a new post of a campaign. In a design file, this is a place where the post doesn't cover
 * other layers.
 */
export function positionForNewPost(
  ed: EditorController,
  { posts, others }: Pick<SocialBoard, 'posts' | 'others'>,
  { campaignId, formatId, width, height }: NewPostSpace,
): Point {
  if (isBoardShown(ed)) return positionAfterLastOfFormat(posts, formatId)
  const spot = findNewPostPosition(posts, campaignId)
  const isFree =
    !others ||
    spot.x >= others.x + others.width ||
    spot.y >= others.y + others.height ||
    spot.x + width <= others.x ||
    spot.y + height <= others.y
  if (isFree) return spot
  const right = Math.max(...[others, ...posts].map((box) => box.x + box.width))
  return { x: right + ROW_GAP, y: spot.y }
}
