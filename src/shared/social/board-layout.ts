import type { Box, Point } from '../geometry/matrix.ts'
import { groupBy } from '../group-by.ts'

/**
 * Computes the positions of posts on a board. Posts of the same format form a grid, and grids of the same platform form
 * a section. All lengths are in page units.
 */

export const BOARD = {
  /** Number of posts in each row of a grid. */
  columns: 3,
  /** Distance between the posts of a grid, both horizontally and vertically. */
  gap: 80,
  /** Distance between the edge of a grid's container and its posts. */
  pad: 64,
  /** Height of a section's heading. */
  sectionHead: 160,
  /** Distance between the grids of a section. */
  gridGap: 160,
  /** Distance between sections. */
  sectionGap: 320,
} as const

/** Horizontal distance between posts in files that aren't boards. */
export const POST_GAP = 80
/** Vertical distance between rows of posts in files that aren't boards. */
export const ROW_GAP = 160

export interface Placed extends Box {
  id: string
}
export interface BoardItem extends Placed {
  formatId: string
  /** Id of the carousel that the post is a slide of. */
  carousel?: string | undefined
}

export interface BoardOrder {
  platformOf: (formatId: string) => string
  /** The platforms whose sections come first, in this order. */
  platforms: readonly string[]
  rank: (formatId: string) => number
}

export interface SectionGrid {
  formatId: string
  /** Ids of the posts in reading order. */
  ids: string[]
  /** Bounds of all rows of posts, without the container's padding. */
  x: number
  y: number
  width: number
  height: number
  /** Width of a column, which is the width of the widest post. */
  column: number
  /** Position of the free cell after the last post. */
  next: Point
  /** Height of the free cell after the last post. */
  nextHeight: number
  /** Bounds of the container around the grid. */
  frame: Box
}
export interface BoardSection extends Box {
  platform: string
  grids: SectionGrid[]
}
export interface BoardLayout {
  sections: BoardSection[]
  places: ReadonlyMap<string, Point>
}

const byText = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)

/**
 * Sorts posts into rows from top to bottom, and each row from left to right. A post belongs to a row if its top edge is
 * above the middle of the row's tallest post. This keeps the order stable when a board with posts of different heights
 * is laid out again.
 */
export function sortInReadingOrder<Post extends Placed>(posts: readonly Post[]): Post[] {
  const down = [...posts].sort((a, b) => a.y - b.y || byText(a.id, b.id))
  const rows: Post[][] = []
  let tallest: Post | undefined
  for (const post of down) {
    if (tallest && post.y < tallest.y + tallest.height / 2) rows.at(-1)?.push(post)
    else {
      rows.push([post])
      tallest = undefined
    }
    if (!tallest || post.height > tallest.height) tallest = post
  }
  const middle = ({ x, width }: Post) => x + width / 2
  return rows.flatMap((row) => row.sort((a, b) => middle(a) - middle(b) || byText(a.id, b.id)))
}

/** Moves the slides of each carousel together, to the position of its first slide. */
const groupSlidesOfCarousels = (posts: readonly BoardItem[]): BoardItem[] =>
  [...groupBy(posts, ({ id, carousel }) => carousel ?? id).values()].flat()

/**
 * Computes the sections and grids of a board and the positions of its posts. The result only depends on the arguments,
 * so every window that shows the board gets the same positions.
 */
export function layOutBoard(
  items: readonly BoardItem[],
  { platformOf, platforms, rank }: BoardOrder,
  origin: Point = { x: 0, y: 0 },
): BoardLayout {
  const places = new Map<string, Point>()
  const groups = groupBy(items, ({ formatId }) => platformOf(formatId))
  const known = platforms.filter((platform) => groups.has(platform))
  const others = [...groups.keys()].filter((platform) => !platforms.includes(platform)).sort(byText)
  const sections: BoardSection[] = []
  let top = origin.y
  for (const platform of [...known, ...others]) {
    const formats = [...groupBy(groups.get(platform) ?? [], ({ formatId }) => formatId)]
    formats.sort(([a], [b]) => rank(a) - rank(b) || byText(a, b))
    let left = origin.x
    let bottom = top + BOARD.sectionHead
    const grids = formats.map(([formatId, posts]) => {
      const corner = { x: left + BOARD.pad, y: top + BOARD.sectionHead + BOARD.pad }
      const grid = layOutGrid(formatId, groupSlidesOfCarousels(sortInReadingOrder(posts)), corner, places)
      bottom = Math.max(bottom, grid.frame.y + grid.frame.height)
      left = grid.frame.x + grid.frame.width + BOARD.gridGap
      return grid
    })
    const width = left - BOARD.gridGap - origin.x
    sections.push({ platform, x: origin.x, y: top, width, height: bottom - top, grids })
    top = bottom + BOARD.sectionGap
  }
  return { sections, places }
}

function layOutGrid(
  formatId: string,
  posts: readonly BoardItem[],
  { x, y }: Point,
  positions: Map<string, Point>,
): SectionGrid {
  const { columns, gap, pad } = BOARD
  const column = Math.max(...posts.map((post) => post.width))
  let rowTop = y
  let rowHeight = column
  let bottom = y
  for (let first = 0; first < posts.length; first += columns) {
    const row = posts.slice(first, first + columns)
    if (first > 0) rowTop = bottom + gap
    rowHeight = Math.max(...row.map((post) => post.height))
    for (const [k, { id }] of row.entries()) positions.set(id, { x: x + k * (column + gap), y: rowTop })
    bottom = rowTop + rowHeight
  }
  const taken = posts.length % columns
  const isFull = taken === 0
  const width = columns * column + (columns - 1) * gap
  const height = Math.max(0, bottom - y)
  return {
    formatId,
    ids: posts.map(({ id }) => id),
    x,
    y,
    width,
    height,
    column,
    next: isFull ? { x, y: bottom + gap } : { x: x + taken * (column + gap), y: rowTop },
    nextHeight: rowHeight,
    // If the last row is full, the container gets space for another row, where the next post goes.
    frame: {
      x: x - pad,
      y: y - pad,
      width: width + 2 * pad,
      height: height + (isFull ? gap + rowHeight : 0) + 2 * pad,
    },
  }
}

/**
 * Returns the position for a new post in a file that isn't a board. The post is placed next to those of its campaign,
 * or in a new row.
 */
export function findNewPostPosition(
  existingPosts: readonly (Box & { campaignId: string | null })[],
  campaignId: string | null,
): Point {
  if (!existingPosts.length) return { x: 0, y: 0 }
  const same = existingPosts.filter((post) => post.campaignId === campaignId)
  const top = (of: readonly Box[]) => Math.min(...of.map(({ y }) => y))
  if (same.length) return { x: Math.max(...same.map(({ x, width }) => x + width)) + POST_GAP, y: top(same) }
  const first = top(existingPosts)
  return {
    x: Math.min(...existingPosts.filter(({ y }) => y === first).map(({ x }) => x)),
    y: Math.max(...existingPosts.map(({ y, height }) => y + height)) + ROW_GAP,
  }
}
