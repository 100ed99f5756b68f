import { intersectBoxes } from '../../src/shared/geometry/matrix.ts'
import type { Box } from '../layer.ts'

/** Width and height of a tile in device pixels. */
export const TILE_SIZE = 512

/**
 * A grid of tiles on a page at one scale. `left` and `top` are the corner of the tile in column 0 and row 0, in whole
 * device pixels from the page's origin.
 */
export interface TileGrid {
  scale: number
  left: number
  top: number
}

interface TilePosition {
  level: TileGrid
  column: number
  row: number
}

/**
 * Returns a grid in which as few tiles as possible cover the view. The view is in the middle of these tiles, so that
 * short scrolls in any direction need no further tile.
 */
export function tileGridFor(view: Box, scale: number): TileGrid {
  const begin = (start: number, length: number) => {
    // add a pixel on each side: rounding could otherwise make a view reach into one more tile
    const covered = Math.ceil((length + 2) / TILE_SIZE) * TILE_SIZE
    return Math.round(start - (covered - length) / 2)
  }
  return {
    scale,
    left: begin(view.x * scale, view.width * scale),
    top: begin(view.y * scale, view.height * scale),
  }
}

/** Yields the columns and rows of the tiles that overlap a box of the page. */
export function* tilePositionsIn(
  box: Box,
  { scale, left, top }: TileGrid,
): Generator<[column: number, row: number]> {
  const cell = (at: number, begin: number) => (at * scale - begin) / TILE_SIZE
  const [right, bottom] = [cell(box.x + box.width, left), cell(box.y + box.height, top)]
  for (let row = Math.floor(cell(box.y, top)); row < bottom; row++)
    for (let column = Math.floor(cell(box.x, left)); column < right; column++) yield [column, row]
}

/** Returns the area of the page that a tile covers. */
export function pageBoxOfTile({ level, column, row }: TilePosition): Box {
  const { scale, left, top } = level
  const size = TILE_SIZE / scale
  return {
    x: (left + column * TILE_SIZE) / scale,
    y: (top + row * TILE_SIZE) / scale,
    width: size,
    height: size,
  }
}

/** All pixels of a tile. */
export const WHOLE_TILE: Box = { x: 0, y: 0, width: TILE_SIZE, height: TILE_SIZE }
/** Tolerance for rounding errors, in pixels. */
const HAIR = 1e-4

export const isEmpty = ({ width, height }: Box): boolean => width <= 0 || height <= 0

/** Returns the pixels of a tile that show a part of the page. */
export function tilePixelsIn({ level, column, row }: TilePosition, part: Box): Box {
  const x = part.x * level.scale - level.left - column * TILE_SIZE
  const y = part.y * level.scale - level.top - row * TILE_SIZE
  const [left, top] = [Math.floor(x + HAIR), Math.floor(y + HAIR)]
  const right = Math.ceil(x + part.width * level.scale - HAIR)
  const bottom = Math.ceil(y + part.height * level.scale - HAIR)
  return intersectBoxes(WHOLE_TILE, { x: left, y: top, width: right - left, height: bottom - top })
}

/** Returns the part of the page that a rectangle of pixels in a tile shows. */
export function pageBoxOfPixels(cell: TilePosition, { x, y, width, height }: Box): Box {
  const box = pageBoxOfTile(cell)
  const { scale } = cell.level
  return { x: box.x + x / scale, y: box.y + y / scale, width: width / scale, height: height / scale }
}

/** Returns the pixels whose centres are inside a box on the canvas. */
export function pixelsWithCentreIn({ x, y, width, height }: Box): Box {
  const [left, top] = [Math.ceil(x - 0.5), Math.ceil(y - 0.5)]
  return {
    x: left,
    y: top,
    width: Math.ceil(x + width - 0.5 - HAIR) - left,
    height: Math.ceil(y + height - 0.5 - HAIR) - top,
  }
}
