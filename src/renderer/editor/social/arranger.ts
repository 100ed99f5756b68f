import { type BoardGrid, type BoxNumbers, type DocumentChange, E_BUSY, OK } from '../../../../engine/index.ts'
import { BOARD, findFormat } from '../../../shared/social/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { debounceToMicrotask } from '../controller/hooks.ts'
import { runCleanups } from '../run-cleanups.ts'
import { arrangePosts, arrangePostsWithoutUndo, arrangesPosts, planBoardArrangement } from './arrange.ts'
import {
  canWritePosts,
  isBoardShown,
  layoutOfBoard,
  type SocialBoard,
  selectedPosts,
  socialOf,
} from './board.ts'
import { openStepRunner } from './post-data.ts'
import { changePostFormat } from './posts.ts'

const LABEL = 'Arrange posts'
/** Minimum number of free cells that a grid offers while posts are dragged over it. */
const MIN_FREE_CELLS = 6
/** Delay before posts are arranged after another person's change, in ms. */
const ARRANGE_DELAY_MS = 1000

/**
 * Returns the cells of all grids, so that the engine can show where dragged posts will be dropped. `draggedCount` is
 * the number of selected posts.
 */
function computeBoardGrids(board: SocialBoard, draggedCount = 0): BoardGrid[] {
  const posts = new Map(board.posts.map((post) => [post.id, post]))
  const { sections, places } = layoutOfBoard(board)
  const { columns, gap } = BOARD
  return sections.flatMap(({ grids }) =>
    grids.map(({ formatId, ids, x, column, next, nextHeight, frame }) => ({
      key: formatId,
      ids,
      cells: ids.map((id): BoxNumbers => {
        const [place, post] = [places.get(id) ?? next, posts.get(id)]
        return [place.x, place.y, post?.width ?? column, post?.height ?? 0]
      }),
      more: Array.from({ length: Math.max(MIN_FREE_CELLS, draggedCount) }, (_, i): BoxNumbers => {
        const k = (ids.length % columns) + i
        const row = Math.floor(k / columns)
        return [
          x + (k % columns) * (column + gap),
          next.y + row * (nextHeight + gap),
          ...([column, nextHeight] as const),
        ]
      }),
      frame: [frame.x, frame.y, frame.width, frame.height],
    })),
  )
}

/**
 * Changes the format of posts that the user has dropped into the grid of another format. This belongs to the open undo
 * step. Returns false if all dropped posts already have the grid's format.
 */
function changeFormatOfDroppedPosts(
  ed: EditorController,
  { grid, ids }: { grid: string; ids: string[] },
): boolean {
  const { posts } = socialOf(ed).get()
  const peer = posts.find((post) => post.data.formatId === grid && !ids.includes(post.id))
  const format = findFormat(grid) ?? peer
  const others = posts.filter((post) => ids.includes(post.id) && post.data.formatId !== grid)
  if (!format || !others.length) return false
  changePostFormat(
    ed,
    openStepRunner,
    others.map(({ id }) => id),
    grid,
    { format, isPlaced: true },
  )
  return true
}

/**
 * Keeps the posts of a board in the cells of their grids and the slides of carousels in order, whenever posts are
 * moved, added or removed.
 */
export function keepPostsArranged(ed: EditorController): () => void {
  const { engine, store, ui } = ed
  const index = socialOf(ed)

  // the engine has already committed a drag, deletion or paste, so add the arrangement to that undo step
  const amend = debounceToMicrotask(() => {
    if (engine.destroyed || !arrangesPosts(ed) || !canWritePosts(ed)) return
    const drop = engine.takeBoardDrop()
    const writes = planBoardArrangement(ed, index.get())
    if (!drop && !writes.length) return
    if (engine.txnBeginAmend(LABEL) !== OK) return
    try {
      if (drop && changeFormatOfDroppedPosts(ed, drop)) arrangePosts(ed)
      else if (writes.length) engine.setEach(writes)
    } finally {
      engine.txnCommit()
    }
  })

  let timer: ReturnType<typeof setTimeout> | undefined
  /**
   * Arranges the posts without an undo step. This user has changed nothing that could be undone: the board was just
   * opened, or another person changed it.
   */
  const tidy = () => {
    timer = undefined
    if (engine.destroyed || !arrangesPosts(ed) || !canWritePosts(ed)) return
    if (arrangePostsWithoutUndo(ed) === E_BUSY) tidyLater()
  }
  const tidyLater = () => {
    clearTimeout(timer)
    timer = setTimeout(tidy, ARRANGE_DELAY_MS)
  }

  let sent = '[]'
  let seen: SocialBoard | null = null
  let carried = 0
  const sync = () => {
    if (engine.destroyed) return
    const board = isBoardShown(ed) ? index.get() : null
    const selected = Math.max(MIN_FREE_CELLS, board ? selectedPosts(ed).length : 0)
    if (board === seen && selected === carried) return
    seen = board
    carried = selected
    const grids = board ? computeBoardGrids(board, carried) : []
    const text = JSON.stringify(grids)
    if (text === sent) return
    sent = text
    engine.setBoard(grids)
  }

  let shown = arrangesPosts(ed)
  const followUi = () => {
    const now = arrangesPosts(ed)
    if (now === shown) return
    shown = now
    sync()
    if (now) tidyLater()
  }
  const followChange = ({ kind, actor, label }: DocumentChange) => {
    if (kind === 'USER' && !actor && label !== LABEL && shown) amend()
  }
  const offs = [
    ed.onBeforeCommit(() => void arrangePosts(ed)),
    engine.on('DOCUMENT_CHANGED', followChange),
    engine.on('PEER_CHANGED', () => shown && tidyLater()),
    store.subscribe('page', () => shown && tidyLater()),
    store.subscribe('selection', sync),
    ui.subscribe(followUi),
    index.subscribe(sync),
    () => clearTimeout(timer),
  ]
  sync()
  if (shown) tidyLater()
  return () => runCleanups(offs)
}
