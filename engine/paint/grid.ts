import { cut } from '../../src/shared/geometry/matrix.ts'
import type { Box } from '../layer.ts'

/** A tile's side in device pixels. */
export const TILE = 512

/** How tiles lie on a page: the one in column 0 and row 0 begins at `left` and `top`, in whole device pixels. */
export interface Grid {
  scale: number
  left: number
  top: number
}

/** The place of one tile. */
interface Cell {
  level: Grid
  column: number
  row: number
}

/** As few tiles as can cover a view, which lies in their middle: what they reach beyond it is painted as well. */
export function gridFor(view: Box, scale: number): Grid {
  const begin = (start: number, length: number) => {
    // a pixel more on each side: a view that ends with a tile would need the next one by a hair
    const covered = Math.ceil((length + 2) / TILE) * TILE
    return Math.round(start - (covered - length) / 2)
  }
  return {
    scale,
    left: begin(view.x * scale, view.width * scale),
    top: begin(view.y * scale, view.height * scale),
  }
}

/** Columns and rows of the tiles that meet a box of the page. */
export function* cellsOf(box: Box, { scale, left, top }: Grid): Generator<[column: number, row: number]> {
  const cell = (at: number, begin: number) => (at * scale - begin) / TILE
  const [right, bottom] = [cell(box.x + box.width, left), cell(box.y + box.height, top)]
  for (let row = Math.floor(cell(box.y, top)); row < bottom; row++)
    for (let column = Math.floor(cell(box.x, left)); column < right; column++) yield [column, row]
}

/** Where a tile lies on the page. */
export function boxOf({ level, column, row }: Cell): Box {
  const { scale, left, top } = level
  const size = TILE / scale
  return { x: (left + column * TILE) / scale, y: (top + row * TILE) / scale, width: size, height: size }
}

/** All pixels of a tile. */
export const WHOLE: Box = { x: 0, y: 0, width: TILE, height: TILE }
/** Of a pixel: places that went through divisions are off by less. */
const HAIR = 1e-4

export const isEmpty = ({ width, height }: Box): boolean => width <= 0 || height <= 0

/** The pixels of a tile that lie in a part of the page. */
export function pixelsOf({ level, column, row }: Cell, part: Box): Box {
  const x = part.x * level.scale - level.left - column * TILE
  const y = part.y * level.scale - level.top - row * TILE
  const [left, top] = [Math.floor(x + HAIR), Math.floor(y + HAIR)]
  const right = Math.ceil(x + part.width * level.scale - HAIR)
  const bottom = Math.ceil(y + part.height * level.scale - HAIR)
  return cut(WHOLE, { x: left, y: top, width: right - left, height: bottom - top })
}

/** Where pixels of a tile lie on the page. */
export function partOf(cell: Cell, { x, y, width, height }: Box): Box {
  const box = boxOf(cell)
  const { scale } = cell.level
  return { x: box.x + x / scale, y: box.y + y / scale, width: width / scale, height: height / scale }
}

/** The pixels whose middle lies in a part of the canvas. */
export function middles({ x, y, width, height }: Box): Box {
  const [left, top] = [Math.ceil(x - 0.5), Math.ceil(y - 0.5)]
  return {
    x: left,
    y: top,
    width: Math.ceil(x + width - 0.5 - HAIR) - left,
    height: Math.ceil(y + height - 0.5 - HAIR) - top,
  }
}
