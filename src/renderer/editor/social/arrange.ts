import { type EngineCalls, OK, type Status } from '../../../../engine/index.ts'
import { moveCornerTo } from '../../../shared/geometry/matrix.ts'
import { withPostData } from '../../../shared/social/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { modeOf } from '../controller/modes.ts'
import { canWritePosts, isBoardShown, layoutOfBoard, type SocialBoard, socialOf } from './board.ts'
import { slideCorrections } from './carousels.ts'
import { pluginDataOf } from './post-data.ts'

/** Posts within this distance of their cell count as in place. In page units. */
const POSITION_TOLERANCE = 0.5

type EachWrite = Parameters<EngineCalls['setEach']>[0][number]

/**
 * Whether posts are arranged automatically. In the Social mode of a design file, this only numbers the slides of
 * carousels: the posts stay where the user put them.
 */
export const arrangesPosts = (ed: EditorController): boolean => modeOf(ed) === 'social'

/**
 * Returns the changes that put each post of a board into its cell, and number the slides of carousels in the order of
 * the board.
 */
export function planBoardArrangement(ed: EditorController, board: SocialBoard): EachWrite[] {
  const numbers = slideCorrections(board)
  const posts = board.posts.map((post) => {
    const group = numbers.get(post.id)
    return group ? { ...post, data: { ...post.data, group } } : post
  })
  const renumbered = posts.flatMap(({ id, data }): EachWrite[] =>
    numbers.has(id) ? [{ refs: [id], fields: { pluginData: withPostData(pluginDataOf(ed, id), data) } }] : [],
  )
  if (!isBoardShown(ed)) return renumbered
  // use the new numbers, so that the slides of each carousel stay together, even if it was just copied
  const { places } = layoutOfBoard(numbers.size ? { ...board, posts } : board)
  const moves = posts.flatMap(({ id, x, y, transform, size }): EachWrite[] => {
    const place = places.get(id)
    if (!place || (Math.abs(place.x - x) < POSITION_TOLERANCE && Math.abs(place.y - y) < POSITION_TOLERANCE))
      return []
    return [{ refs: [id], fields: { transform: moveCornerTo(transform, size, place) } }]
  })
  return [...moves, ...renumbered]
}

/** Moves all posts into their cells, as part of the open undo step. Returns true if anything has changed. */
export function arrangePosts(ed: EditorController): boolean {
  if (!arrangesPosts(ed) || !canWritePosts(ed)) return false
  const writes = planBoardArrangement(ed, socialOf(ed).now())
  return writes.length > 0 && ed.engine.setEach(writes) === OK
}

/**
 * Arranges the posts without an undo step. Returns `E_BUSY` if the document can't be changed now, because a change is
 * in progress.
 */
export function arrangePostsWithoutUndo(ed: EditorController): Status {
  if (!arrangesPosts(ed) || ed.engine.destroyed) return OK
  const writes = planBoardArrangement(ed, socialOf(ed).now())
  if (!writes.length) return OK
  const nodeChanges = writes.map(({ refs, fields }) => ({ guid: refs[0]!, ...fields }))
  return ed.engine.applyChanges(
    { type: 'NODE_CHANGES', sessionID: ed.source.sessionID ?? 1, nodeChanges } as Parameters<
      EngineCalls['applyChanges']
    >[0],
    'system',
  )
}
