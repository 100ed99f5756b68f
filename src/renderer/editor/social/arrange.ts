import { type EngineCalls, OK, type Status } from '../../../../engine/index.ts'
import { placedAt } from '../../../shared/geometry/matrix.ts'
import { withPost } from '../../../shared/social/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { modeOf } from '../controller/modes.ts'
import { canWritePosts, layoutOfBoard, onBoard, type SocialBoard, socialOf } from './board.ts'
import { misnumbered } from './carousels.ts'
import { pluginDataOf } from './records.ts'

/** Closer posts stand where they belong, in page units. */
const CLOSE = 0.5

type EachWrite = Parameters<EngineCalls['setEach']>[0][number]

/** Also in the Social mode of a design file, where posts stay where they were put, carousels follow their order. */
export const followsPosts = (ed: EditorController): boolean => modeOf(ed) === 'social'

/** What it takes to bring each post of a board into its cell, and carousels into the posts' order. */
export function misplaced(ed: EditorController, now: SocialBoard): EachWrite[] {
  const numbers = misnumbered(now)
  const posts = now.posts.map((post) => {
    const group = numbers.get(post.id)
    return group ? { ...post, data: { ...post.data, group } } : post
  })
  const renumbered = posts.flatMap(({ id, data }): EachWrite[] =>
    numbers.has(id) ? [{ refs: [id], fields: { pluginData: withPost(pluginDataOf(ed, id), data) } }] : [],
  )
  if (!onBoard(ed)) return renumbered
  // each carousel stands whole, also one that was just copied
  const { places } = layoutOfBoard(numbers.size ? { ...now, posts } : now)
  const moves = posts.flatMap(({ id, x, y, transform, size }): EachWrite[] => {
    const place = places.get(id)
    if (!place || (Math.abs(place.x - x) < CLOSE && Math.abs(place.y - y) < CLOSE)) return []
    return [{ refs: [id], fields: { transform: placedAt(transform, size, place) } }]
  })
  return [...moves, ...renumbered]
}

/** Within whatever step is open. True when something moved. */
export function arrangeNow(ed: EditorController): boolean {
  if (!followsPosts(ed) || !canWritePosts(ed)) return false
  const writes = misplaced(ed, socialOf(ed).now())
  return writes.length > 0 && ed.engine.setEach(writes) === OK
}

/** As no step of anybody's: what a board needs that was found untidy. Busy while somebody writes. */
export function tidyNow(ed: EditorController): Status {
  if (!followsPosts(ed) || ed.engine.destroyed) return OK
  const writes = misplaced(ed, socialOf(ed).now())
  if (!writes.length) return OK
  const nodeChanges = writes.map(({ refs, fields }) => ({ guid: refs[0]!, ...fields }))
  return ed.engine.applyChanges(
    { type: 'NODE_CHANGES', sessionID: ed.source.sessionID ?? 1, nodeChanges } as Parameters<
      EngineCalls['applyChanges']
    >[0],
    'system',
  )
}
