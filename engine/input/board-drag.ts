import { areMatricesEqual, moveCornerTo, translation } from '../../src/shared/geometry/matrix.ts'
import type { ChromePen } from '../core-interfaces.ts'
import { transformInParent } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { BoardGrid, BoxNumbers } from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import type { Vector } from '../layer.ts'
import type { Write } from '../steps/write.ts'

/**
 * Drags posts over the grids of a board of social media posts. The other posts make room for them, as in auto layout.
 */
export class BoardDrag {
  #posts: readonly DocNode[] = []
  /**
   * Indexes of the dragged posts in the list passed to the constructor. They are in the order in which the board shows
   * the posts, which can differ from the paint order.
   */
  readonly #order: readonly number[]
  #moving: ReadonlySet<string> = new Set()
  #target: { grid: BoardGrid; index: number } | null = null

  constructor(
    readonly it: EngineInstance,
    readonly write: Write,
    posts: readonly DocNode[],
  ) {
    const places = new Map(it.board.flatMap((grid) => grid.ids).map((id, at) => [id, at]))
    const placeOf = (index: number) => places.get(posts[index]!.key) ?? places.size
    this.#order = [...posts.keys()].sort((a, b) => placeOf(a) - placeOf(b))
    this.setDraggedPosts(posts)
  }

  /**
   * Sets which layers are dragged. These can be copies of the posts, while the originals stay in their grid like all
   * other posts.
   */
  setDraggedPosts(posts: readonly DocNode[]) {
    this.#posts = this.#order.map((index) => posts[index]!)
    this.#moving = new Set(posts.map((post) => post.key))
  }

  /** Starts the drag if all these layers are posts of the board. Otherwise returns null. */
  static startIfAllPosts(it: EngineInstance, write: Write, nodes: readonly DocNode[]): BoardDrag | null {
    const posts = new Set(it.board.flatMap((grid) => grid.ids))
    return nodes.length && nodes.every((node) => posts.has(node.key)) ? new BoardDrag(it, write, nodes) : null
  }

  move(at: Vector) {
    this.#target = this.#cellAt(at)
    for (const grid of this.it.board) this.#arrangePosts(grid, false)
  }

  dropPosts() {
    const target = this.#target
    if (!target) return
    this.#arrangePosts(target.grid, true)
    this.it.boardDrop = { grid: target.grid.key, ids: this.#posts.map((post) => post.key) }
  }

  /** Outlines the cells that the dragged posts would get, and the next free cell of every other grid. */
  drawFreeCells(pen: ChromePen) {
    if (this.it.focused) return
    for (const grid of this.it.board) {
      const room = grid.ids.filter((id) => !this.#moving.has(id)).length
      const own = this.#target?.grid === grid ? this.#target.index : null
      const first = own ?? room
      for (const [x, y, width, height] of allCellsOf(grid).slice(
        first,
        first + (own === null ? 1 : this.#posts.length),
      ))
        pen.drawBoxOutline(translation(x, y), { x: width, y: height }, 'selection', own === null ? 1 : 2)
    }
  }

  #cellAt({ x, y }: Vector): { grid: BoardGrid; index: number } | null {
    // while a single post is shown alone, it can only keep its cell, as the other grids are hidden
    const alone = this.it.focused?.key
    if (alone) {
      const own = this.it.board.find(({ ids }) => ids.includes(alone))
      return own ? { grid: own, index: own.ids.indexOf(alone) } : null
    }
    const holds = ([left, top, width, height]: BoxNumbers) =>
      x >= left && y >= top && x <= left + width && y <= top + height
    for (const grid of this.it.board) {
      const room = grid.ids.filter((id) => !this.#moving.has(id)).length
      const cell = allCellsOf(grid).findIndex(holds)
      if (cell >= 0) return { grid, index: Math.min(cell, room) }
      if (grid.frame && holds(grid.frame)) return { grid, index: room }
    }
    return null
  }

  /**
   * Moves the posts of a grid to their cells, but leaves free the cells where the dragged posts would be dropped.
   * `includesDragged`: also moves the dragged posts to their cells.
   */
  #arrangePosts(grid: BoardGrid, includesDragged: boolean) {
    const order = grid.ids.filter((id) => !this.#moving.has(id))
    if (this.#target?.grid === grid)
      order.splice(this.#target.index, 0, ...this.#posts.map((post) => post.key))
    const cells = allCellsOf(grid)
    for (const [i, id] of order.entries()) {
      const node = this.it.doc.node(id)
      const cell = cells[i]
      if (!node?.parent || !cell || (!includesDragged && this.#moving.has(id))) continue
      const [x, y] = cell
      const onPage = moveCornerTo(this.it.doc.pageMatrix(node), node.laid.size, { x, y })
      const transform = transformInParent(node.parent, onPage)
      if (!areMatricesEqual(node.transform, transform)) this.write.set(node, { transform })
    }
  }
}

const allCellsOf = (grid: BoardGrid): readonly BoxNumbers[] => [...grid.cells, ...grid.more]
