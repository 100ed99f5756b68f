import type { Box, Point } from '../geometry/matrix.ts'
import { groupBy } from '../group-by.ts'

/** Where the posts of a board stand: in grids by format, which lie in sections by platform. All in page units. */

export const BOARD = {
  /** Posts in a row of a grid. */
  columns: 3,
  /** Between the cells, both ways. */
  gap: 80,
  /** Between a grid's container and its cells. */
  pad: 64,
  sectionHead: 160,
  gridGap: 160,
  sectionGap: 320,
} as const

/** Between posts in files that aren't boards: beside each other, and between rows. */
export const POST_GAP = 80
export const ROW_GAP = 160

export interface Placed extends Box {
  id: string
}
export interface BoardItem extends Placed {
  formatId: string
  /** Of slides: what those of one carousel share. */
  carousel?: string | undefined
}

export interface BoardOrder {
  platformOf: (formatId: string) => string
  /** Those that come first, in this order. */
  platforms: readonly string[]
  rank: (formatId: string) => number
}

export interface SectionGrid {
  formatId: string
  /** In reading order. */
  ids: string[]
  /** The first cell's corner, and the span of the rows. */
  x: number
  y: number
  width: number
  height: number
  /** A cell's width. */
  column: number
  /** The corner of the cell after the last post. */
  next: Point
  nextHeight: number
  /** The container. */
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
 * Rows from the top, each from the left. A post belongs to a row when it begins above the middle of the tallest post in
 * it: so posts that were put into their cells are read in the same order again, however different their heights are.
 */
export function readingOrder<Post extends Placed>(posts: readonly Post[]): Post[] {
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

/** Slides stand one behind another, where the first of their carousel does. */
const slidesTogether = (posts: readonly BoardItem[]): BoardItem[] =>
  [...groupBy(posts, ({ id, carousel }) => carousel ?? id).values()].flat()

/** It depends on nothing but the posts: every window that shows a board computes the same places. */
export function boardLayout(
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
      const grid = gridOf(formatId, slidesTogether(readingOrder(posts)), corner, places)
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

function gridOf(
  formatId: string,
  posts: readonly BoardItem[],
  { x, y }: Point,
  places: Map<string, Point>,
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
    for (const [k, { id }] of row.entries()) places.set(id, { x: x + k * (column + gap), y: rowTop })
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
    // a full grid shows room for one more
    frame: {
      x: x - pad,
      y: y - pad,
      width: width + 2 * pad,
      height: height + (isFull ? gap + rowHeight : 0) + 2 * pad,
    },
  }
}

/** In a file that is no board: beside the posts of its campaign, or in a new row. */
export function placePost(
  posts: readonly (Box & { campaignId: string | null })[],
  campaignId: string | null,
): Point {
  if (!posts.length) return { x: 0, y: 0 }
  const same = posts.filter((post) => post.campaignId === campaignId)
  const top = (of: readonly Box[]) => Math.min(...of.map(({ y }) => y))
  if (same.length) return { x: Math.max(...same.map(({ x, width }) => x + width)) + POST_GAP, y: top(same) }
  const first = top(posts)
  return {
    x: Math.min(...posts.filter(({ y }) => y === first).map(({ x }) => x)),
    y: Math.max(...posts.map(({ y, height }) => y + height)) + ROW_GAP,
  }
}
