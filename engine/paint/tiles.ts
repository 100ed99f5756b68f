import type { Canvas, CanvasKit, Image, Paint, Surface } from 'canvaskit-wasm'
import { overlaps } from '../doc/matrix.ts'
import type { Box } from '../layer.ts'
import type { Surfaces } from './surfaces.ts'

/** A tile's side in device pixels. */
export const TILE = 512
const MOST_TILES = 128

interface Tile {
  level: Level
  column: number
  row: number
  surface: Surface
  image: Image | null
  /** What of the page has to be painted again; null for nothing. */
  dirty: Box | null
  /** Where painting a new tile goes on in the next frame. */
  next: number
  /** Painted over several frames while the old pixels still show; goes on at `next`. */
  renewed: { surface: Surface; next: number } | null
  used: number
}

/** Paints `region` of the page into a tile; goes on at `from` and answers where it had to stop, −1 at the end. */
export type PaintTile = (surface: Surface, region: Box, tile: Box, from: number, until: number) => number

/** All kept pixels of one page at one scale. */
interface Level {
  page: string
  scale: number
  tiles: Map<string, Tile>
}

/** Pixels of the page that stay good while the camera moves. */
export class Tiles {
  #levels: Level[] = []
  #pool: Surface[] = []
  #clock = 0
  count = 0
  /** Tiles are opaque: laying them down is copying. */
  readonly #copy: Paint

  constructor(
    readonly kit: CanvasKit,
    readonly surfaces: Surfaces,
  ) {
    this.#copy = new kit.Paint()
    this.#copy.setBlendMode(kit.BlendMode.Src)
  }

  /** Layers look different inside these boxes of the page; null: all of them, on all pages. */
  harm(page: string | null, boxes: readonly Box[] | null) {
    for (const level of this.#levels) {
      if (page !== null && level.page !== page) continue
      for (const tile of level.tiles.values()) {
        const box = boxOf(tile)
        // places in the paint order may have moved
        if (!boxes || boxes.length) {
          // half a tile is begun anew, frame by frame: mending it would paint all of it at once
          if (tile.next) {
            tile.image?.delete()
            tile.image = null
          }
          tile.next = 0
          if (tile.renewed) tile.renewed.next = 0
        }
        if (!boxes) tile.dirty = box
        else
          for (const each of boxes) {
            // a pixel more on each side: edges are smoothed
            const grown = grow(each, 1.5 / level.scale)
            if (overlaps(box, grown))
              tile.dirty = tile.dirty ? around(tile.dirty, cut(grown, box)) : cut(grown, box)
          }
      }
    }
  }

  /**
   * Paints missing and changed tiles of a view until the time is up, those that only changed first; answers
   * whether all are done. `now`: what changed must show at once, however long it takes.
   */
  fill(page: string, scale: number, view: Box, until: number, now: boolean, paint: PaintTile): boolean {
    const level = this.#level(page, scale)
    const missing: { tile?: Tile; column: number; row: number; far: number }[] = []
    const size = TILE / scale
    const middleX = view.x + view.width / 2
    const middleY = view.y + view.height / 2
    for (let row = Math.floor(view.y / size); row * size < view.y + view.height; row++)
      for (let column = Math.floor(view.x / size); column * size < view.x + view.width; column++) {
        const tile = level.tiles.get(`${column},${row}`)
        if (tile) tile.used = ++this.#clock
        const mended = tile?.image && !tile.next && !tile.renewed && (now || !isMostlyDirty(tile))
        if (mended) {
          if (tile.dirty) this.#paint(tile, paint, Number.POSITIVE_INFINITY)
        } else
          missing.push({
            tile,
            column,
            row,
            far: Math.hypot((column + 0.5) * size - middleX, (row + 0.5) * size - middleY),
          })
      }
    missing.sort((a, b) => a.far - b.far)
    for (const [i, { tile, column, row }] of missing.entries()) {
      if (i > 0 && performance.now() > until) return false
      const next = tile ?? this.#make(level, column, row)
      if (!next) return true
      const renew = next.image && !next.next
      if (!(renew ? this.#renew(next, paint, until) : this.#paint(next, paint, until))) return false
    }
    return true
  }

  #make(level: Level, column: number, row: number): Tile | null {
    const surface = this.#surface()
    if (!surface) return null
    const tile: Tile = {
      level,
      column,
      row,
      surface,
      image: null,
      dirty: null,
      next: 0,
      renewed: null,
      used: ++this.#clock,
    }
    tile.dirty = boxOf(tile)
    level.tiles.set(`${column},${row}`, tile)
    this.count++
    return tile
  }

  /** The parts of a view that no pixels show yet, and the place in the paint order from which they lack layers. */
  lacking(page: string, scale: number, view: Box): { box: Box; from: number }[] {
    const levels = this.#levels.filter((level) => level.page === page)
    // pixels of another scale stand in
    if (levels.length !== 1 || levels[0]!.scale !== scale) return []
    const size = TILE / scale
    const found: { box: Box; from: number }[] = []
    for (let row = Math.floor(view.y / size); row * size < view.y + view.height; row++)
      for (let column = Math.floor(view.x / size); column * size < view.x + view.width; column++) {
        const tile = levels[0]!.tiles.get(`${column},${row}`)
        if (tile?.image && !tile.next) continue
        const box = { x: column * size, y: row * size, width: size, height: size }
        found.push({ box, from: tile?.next ?? 0 })
      }
    return found
  }

  has(page: string): boolean {
    return this.#levels.some((level) => level.page === page)
  }

  /** Whether pixels of this very scale cover the view. */
  covers(page: string, scale: number, view: Box): boolean {
    const level = this.#levels.find((each) => each.page === page && each.scale === scale)
    if (!level) return false
    const size = TILE / scale
    for (let row = Math.floor(view.y / size); row * size < view.y + view.height; row++)
      for (let column = Math.floor(view.x / size); column * size < view.x + view.width; column++) {
        const tile = level.tiles.get(`${column},${row}`)
        if (!tile || tile.dirty) return false
      }
    return true
  }

  /** Lays the kept pixels on a canvas whose origin is the page's at (x, y) in device pixels. */
  draw(canvas: Canvas, page: string, scale: number, x: number, y: number, view: Box) {
    const { kit } = this
    // other pixels first, as stand-ins for tiles that aren't there yet
    const levels = this.covers(page, scale, view)
      ? []
      : this.#levels.filter((level) => level.page === page && level.scale !== scale)
    for (const level of levels) {
      const stretch = scale / level.scale
      for (const tile of level.tiles.values()) {
        if (!tile.image || tile.next || !overlaps(boxOf(tile), view)) continue
        if (this.surfaces.stretch) {
          const side = TILE * stretch
          this.surfaces.stretch(tile.surface, x + tile.column * side, y + tile.row * side, side)
          continue
        }
        canvas.drawImageRectOptions(
          tile.image,
          kit.LTRBRect(0, 0, TILE, TILE),
          kit.XYWHRect(
            x + tile.column * TILE * stretch,
            y + tile.row * TILE * stretch,
            TILE * stretch,
            TILE * stretch,
          ),
          kit.FilterMode.Linear,
          kit.MipmapMode.None,
          null,
        )
      }
    }
    const level = this.#levels.find((each) => each.page === page && each.scale === scale)
    // half a tile is better than none, but not better than a stand-in
    for (const tile of level?.tiles.values() ?? [])
      if (tile.image && (!tile.next || !levels.length) && overlaps(boxOf(tile), view))
        canvas.drawImage(tile.image, x + tile.column * TILE, y + tile.row * TILE, this.#copy)
  }

  clear(keep?: string) {
    for (const level of this.#levels)
      if (level.page !== keep) for (const tile of level.tiles.values()) this.#free(tile)
    this.#levels = this.#levels.filter((level) => level.page === keep)
  }

  destroy() {
    this.clear()
    for (const surface of this.#pool.splice(0)) this.surfaces.release(surface)
    this.#copy.delete()
  }

  #level(page: string, scale: number): Level {
    const known = this.#levels.find((level) => level.page === page && level.scale === scale)
    if (known) {
      // the newest stands last
      this.#levels = [...this.#levels.filter((level) => level !== known), known]
      return known
    }
    const level = { page, scale, tiles: new Map() }
    this.#levels.push(level)
    while (this.#levels.length > 3) {
      const oldest = this.#levels.shift()!
      for (const tile of oldest.tiles.values()) this.#free(tile)
    }
    return level
  }

  #paint(tile: Tile, paint: PaintTile, until: number): boolean {
    // a picture of the surface that still lives would be copied by the first stroke
    tile.image?.delete()
    tile.image = null
    const reached = paint(tile.surface, tile.dirty!, boxOf(tile), tile.next, until)
    tile.image = tile.surface.makeImageSnapshot()
    if (reached >= 0) {
      tile.next = reached
      return false
    }
    tile.next = 0
    tile.dirty = null
    return true
  }

  #renew(tile: Tile, paint: PaintTile, until: number): boolean {
    const surface = tile.renewed?.surface ?? this.#pool.pop() ?? this.surfaces.tile(TILE)
    if (!surface) return this.#paint(tile, paint, Number.POSITIVE_INFINITY)
    const box = boxOf(tile)
    const next = paint(surface, box, box, tile.renewed?.next ?? 0, until)
    tile.renewed = next < 0 ? null : { surface, next }
    if (next >= 0) return false
    tile.image?.delete()
    this.#store(tile.surface)
    tile.surface = surface
    tile.image = surface.makeImageSnapshot()
    tile.dirty = null
    return true
  }

  #surface(): Surface | null {
    if (this.count >= MOST_TILES) {
      let oldest: Tile | null = null
      for (const level of this.#levels)
        for (const tile of level.tiles.values()) if (!oldest || tile.used < oldest.used) oldest = tile
      if (oldest) {
        oldest.level.tiles.delete(`${oldest.column},${oldest.row}`)
        this.#free(oldest)
      }
    }
    return this.#pool.pop() ?? this.surfaces.tile(TILE)
  }

  #free(tile: Tile) {
    tile.image?.delete()
    tile.image = null
    this.count--
    this.#store(tile.surface)
    if (tile.renewed) this.#store(tile.renewed.surface)
    tile.renewed = null
  }

  #store(surface: Surface) {
    if (this.#pool.length < 24) this.#pool.push(surface)
    else this.surfaces.release(surface)
  }
}

function boxOf({ level, column, row }: Tile): Box {
  const size = TILE / level.scale
  return { x: column * size, y: row * size, width: size, height: size }
}

/** Mending so much of a tile takes as long as painting it. */
function isMostlyDirty(tile: Tile): boolean {
  const side = TILE / tile.level.scale
  return !!tile.dirty && tile.dirty.width * tile.dirty.height > side * side * 0.5
}

function grow(box: Box, by: number): Box {
  return { x: box.x - by, y: box.y - by, width: box.width + 2 * by, height: box.height + 2 * by }
}

function around(a: Box, b: Box): Box {
  const x = Math.min(a.x, b.x)
  const y = Math.min(a.y, b.y)
  return {
    x,
    y,
    width: Math.max(a.x + a.width, b.x + b.width) - x,
    height: Math.max(a.y + a.height, b.y + b.height) - y,
  }
}

function cut(a: Box, b: Box): Box {
  const x = Math.max(a.x, b.x)
  const y = Math.max(a.y, b.y)
  return {
    x,
    y,
    width: Math.min(a.x + a.width, b.x + b.width) - x,
    height: Math.min(a.y + a.height, b.y + b.height) - y,
  }
}
