import { type EngineCalls, OK, type Status } from '../../../../engine/index.ts'
import { IDENTITY } from '../../../shared/geometry/matrix.ts'
import { withPost } from '../../../shared/social/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { canWritePosts, layoutOfBoard, onBoard, type SocialBoard, socialOf } from './board.ts'
import { pluginDataOf } from './records.ts'

/** Closer posts stand where they belong, in page units. */
const CLOSE = 0.5

type EachWrite = Parameters<EngineCalls['setEach']>[0][number]

/** What it takes to bring each post into its cell, and carousels into the board's order. */
export function misplaced(ed: EditorController, board: SocialBoard): EachWrite[] {
  const { engine } = ed
  const { places } = layoutOfBoard(board)
  const away = board.posts.filter(({ id, x, y }) => {
    const place = places.get(id)
    return place && (Math.abs(place.x - x) >= CLOSE || Math.abs(place.y - y) >= CLOSE)
  })
  const nodes = away.length
    ? engine.readNodes(
        away.map(({ id }) => id),
        { fields: ['transform'] },
      )
    : []
  const moves = nodes.map(({ guid, transform = IDENTITY }): EachWrite => {
    const { x, y } = places.get(guid)!
    return { refs: [guid], fields: { transform: { ...transform, m02: x, m12: y } } }
  })
  return [...moves, ...misnumbered(ed, board)]
}

/** The slides of a carousel follow the board, whoever moved them. */
function misnumbered(ed: EditorController, board: SocialBoard): EachWrite[] {
  const slides = new Map(board.posts.flatMap(({ id, data }) => (data.group ? [[id, data] as const] : [])))
  if (!slides.size) return []
  return layoutOfBoard(board).sections.flatMap(({ grids }) =>
    grids.flatMap(({ ids }) => {
      const next = new Map<string, number>()
      return ids.flatMap((id): EachWrite[] => {
        const data = slides.get(id)
        if (!data?.group) return []
        const { id: carousel, index: old } = data.group
        const index = next.get(carousel) ?? 0
        next.set(carousel, index + 1)
        if (old === index) return []
        const pluginData = withPost(pluginDataOf(ed, id), { ...data, group: { id: carousel, index } })
        return [{ refs: [id], fields: { pluginData } }]
      })
    }),
  )
}

/** Within whatever step is open. True when something moved. */
export function arrangeNow(ed: EditorController): boolean {
  if (!onBoard(ed) || !canWritePosts(ed)) return false
  const writes = misplaced(ed, socialOf(ed).now())
  return writes.length > 0 && ed.engine.setEach(writes) === OK
}

/** As no step of anybody's: what a board needs that was found untidy. Busy while somebody writes. */
export function tidyNow(ed: EditorController): Status {
  if (!onBoard(ed) || ed.engine.destroyed) return OK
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
