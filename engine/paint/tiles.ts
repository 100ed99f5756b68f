import type { Canvas, CanvasKit, Image, Paint, Surface } from 'canvaskit-wasm'
import {
  boxContains,
  boxesOverlap,
  expandBox,
  extendBox,
  intersectBoxes,
} from '../../src/shared/geometry/matrix.ts'
import { cacheLimitFor } from '../cache-limits.ts'
import type { DocNode } from '../doc/node.ts'
import type { Box, Matrix } from '../layer.ts'
import type { Surfaces } from './surfaces.ts'
import {
  isEmpty,
  pageBoxOfPixels,
  pageBoxOfTile,
  pixelsWithCentreIn,
  TILE_SIZE,
  type TileGrid,
  tileGridFor,
  tilePixelsIn,
  tilePositionsIn,
  WHOLE_TILE,
} from './tile-grid.ts'

const MAX_TILES = 128
/**
 * If repainting the changed part of a tile would take longer than this many milliseconds, it is spread over several
 * frames. Changes that must show at once are an exception.
 */
const MAX_REPAINT_MS = 40
/** Like `MAX_REPAINT_MS`, for tiles of which more than half has changed. */
const MAX_LARGE_REPAINT_MS = 5
/**
 * While tiles are missing, tiles of another scale are shown instead. They may be enlarged by at most this factor,
 * because their content would be unrecognisable otherwise.
 */
const MAX_ENLARGEMENT = 4
/** Number of zoom scales whose tiles are kept, because users often switch between a few. */
const MAX_LEVELS = 8
/** Device pixels that a new tile is painted beyond the visible part, because smoothing reads neighbouring pixels. */
const SMOOTHING_MARGIN = 2
/** Partly painted tiles are extended in strips. Painting a strip should take about this many milliseconds. */
const STRIP_MS = 4
/** Minimum width or height of a strip, in pixels. */
const MIN_STRIP_SIZE = 32

/** The visible part of a page and its position on the canvas. */
export interface PageView {
  readonly page: DocNode
  readonly box: Box
  /** Device pixels per page unit. */
  readonly scale: number
  /** Position of the page's origin on the canvas, in whole device pixels. */
  readonly x: number
  readonly y: number
}

export const pageToCanvas = ({ scale, x, y }: PageView): Matrix => ({
  m00: scale,
  m01: 0,
  m02: x,
  m10: 0,
  m11: scale,
  m12: y,
})

interface Tile {
  level: ScaleLevel
  column: number
  row: number
  surface: Surface
  /** Whether the tile has pixels that can be shown, even if some layers are still missing. */
  hasPixels: boolean
  /**
   * The part of the tile that has been painted, in the tile's own device pixels. The visible part is painted first.
   * Pixels outside the painted part are undefined.
   */
  paintedPart: Box
  /** A snapshot of the surface, if the drawing library makes snapshots for free, as on the graphics card. */
  image: Image | null
  /** The part of the page that has changed and must be repainted, or null. */
  dirty: Box | null
  /**
   * The part of `dirty` that was visible and has already been repainted. The rest is repainted when it comes into view.
   */
  repaintedPart: Box | null
  /** Index of the layer to continue with in the next frame, while the tile is painted for the first time. Else 0. */
  nextLayer: number
  /**
   * A new surface for a changed tile that is painted over several frames, while the old pixels stay visible. `nextLayer`
   * is the index of the layer to continue with.
   */
  replacement: { surface: Surface; nextLayer: number } | null
  /** The part of the page that has changed while the tile was being painted over several frames. */
  changedWhilePainting: Box | null
  /** Milliseconds that it took to paint the tile. */
  paintMs: number
  lastUse: number
}

/**
 * Paints the part `region` of the page into a tile. Starts with the layer at index `from` and returns the index where
 * the time ran out, or −1 when everything is painted.
 */
export interface PaintTile {
  (surface: Surface, region: Box, tile: Box, from: number, until: number): number
  /**
   * Whether painting a region also requires painting its surroundings, for example for background blurs. Tiles with
   * such regions are painted whole, because most of a narrow strip's time would be spent on the surroundings.
   */
  needsSurroundings?(region: Box): boolean
}

/** All tiles of one page at one scale. */
interface ScaleLevel extends TileGrid {
  page: string
  tiles: Map<string, Tile>
  lastUse: number
}

/** Cached pixels of pages, which stay valid while the view scrolls. */
export class TileCache {
  #levels: ScaleLevel[] = []
  #pool: Surface[] = []
  #clock = 0
  count = 0
  /** Paint for drawing tiles. It replaces the pixels below instead of blending, because tiles are opaque. */
  readonly #copy: Paint

  constructor(
    readonly kit: CanvasKit,
    readonly surfaces: Surfaces,
    /** Whether tiles are always painted whole, not only their visible part. */
    readonly wholly = false,
  ) {
    this.#copy = new kit.Paint()
    this.#copy.setBlendMode(kit.BlendMode.Src)
  }

  /**
   * Marks areas of a page as changed. If `boxes` is null, the whole page has changed. If `pageId` is null, all pages
   * have.
   */
  markChanged(pageId: string | null, boxes: readonly Box[] | null) {
    for (const level of this.#levels) {
      if (pageId !== null && level.page !== pageId) continue
      for (const tile of level.tiles.values()) {
        const box = paintedBoxOf(tile)
        let changed = boxes ? null : box
        for (const each of boxes ?? []) {
          // one pixel more on each side, because edges are smoothed
          const wider = expandBox(each, 1.5 / level.scale)
          if (boxesOverlap(box, wider)) changed = extendBox(changed, intersectBoxes(wider, box))
        }
        if (!boxes) restartPainting(tile)
        if (!changed) continue
        tile.dirty = extendBox(tile.dirty, changed)
        tile.repaintedPart = null
        // continue with the tile and repaint the change afterwards: images arrive all the time, and a tile that
        // restarted for each would never be finished
        if (tile.nextLayer || tile.replacement?.nextLayer)
          tile.changedWhilePainting = extendBox(tile.changedWhilePainting, changed)
      }
    }
  }

  /**
   * Restarts half-painted tiles after the paint order has changed, because the index of the layer to continue with is
   * no longer valid.
   */
  onPaintOrderChanged(page: string) {
    for (const level of this.#levels) if (level.page === page) level.tiles.forEach(restartPainting)
  }

  /**
   * Paints missing and changed tiles of a view until the given time, and returns whether all are done. Small changes
   * are repainted first. With `showChangesAtOnce`, all changes are repainted at once, however long it takes. With
   * `until` = −∞, nothing else is painted.
   */
  fill(
    page: string,
    scale: number,
    view: Box,
    until: number,
    showChangesAtOnce: boolean,
    paint: PaintTile,
  ): boolean {
    const level = this.#levelFor(page, scale, view)
    const missing: { tile?: Tile; column: number; row: number; far: number }[] = []
    const middleX = view.x + view.width / 2
    const middleY = view.y + view.height / 2
    for (const [column, row] of tilePositionsIn(view, level)) {
      const tile = level.tiles.get(`${column},${row}`)
      if (tile) tile.lastUse = ++this.#clock
      const due = tile && partToRepaint(tile, view)
      if (tile && isRepaintedAtOnce(tile, due!, showChangesAtOnce)) {
        if (due) this.#repaintPart(tile, due, paint)
        if (canShow(tile, view)) continue
      }
      const { x, y, width } = pageBoxOfTile({ level, column, row })
      const far = Math.hypot(x + width / 2 - middleX, y + width / 2 - middleY)
      missing.push({ tile, column, row, far })
    }
    // first paint tiles that have nothing to show: for the others, old pixels are good enough for a moment
    const old = (tile?: Tile) => Number(!!tile && canShow(tile, view))
    missing.sort((a, b) => old(a.tile) - old(b.tile) || a.far - b.far)
    for (const [i, { tile, column, row }] of missing.entries()) {
      if ((i > 0 || until < 0) && performance.now() > until) return false
      const next = tile ?? this.#createTile(level, column, row)
      if (!next) return true
      if (!isFullyPainted(next) || next.replacement || partToRepaint(next, view)) {
        const renew = isFullyPainted(next)
        const start = performance.now()
        if (!next.nextLayer && !next.replacement?.nextLayer) next.paintMs = 0
        const painted = renew
          ? this.#repaintGradually(next, paint, until)
          : this.#paint(next, view, paint, until)
        next.paintMs += performance.now() - start
        if (!painted) {
          // repaint images that arrived in the meantime at once, so that they aren't missing for a frame
          if (!next.dirty || !isRepaintedAtOnce(next, next.dirty, false)) return false
          this.#repaintPart(next, next.dirty, paint)
        }
      }
      if (!this.#extendTile(next, view, paint, until)) return false
    }
    return true
  }

  /** Returns the finished tiles of a view that are only painted in their visible part. */
  #partlyPaintedTiles(page: string, scale: number, view: Box): Tile[] {
    const level = this.#levels.find((level) => level.page === page && level.scale === scale)
    const cells = level ? [...tilePositionsIn(view, level)] : []
    return cells.flatMap(([column, row]) => {
      const tile = level!.tiles.get(`${column},${row}`)
      return tile && isFullyPainted(tile) && !tile.replacement && !boxContains(tile.paintedPart, WHOLE_TILE)
        ? tile
        : []
    })
  }

  hasPartlyPaintedTiles(page: string, scale: number, view: Box): boolean {
    return this.#partlyPaintedTiles(page, scale, view).length > 0
  }

  /**
   * Paints the invisible rest of a view's tiles until the given time, and returns whether all is done. Called while the
   * page rests, so that scrolling finds the pixels ready.
   */
  paintSurroundings(pageId: string, scale: number, view: Box, deadline: number, paint: PaintTile): boolean {
    return this.#partlyPaintedTiles(pageId, scale, view).every((tile) =>
      this.#extendTile(tile, pageBoxOfTile(tile), paint, deadline),
    )
  }

  /**
   * Whether tiles of another scale can be shown instead of a part of a page, without being enlarged beyond recognition.
   */
  hasUsableReplacement(pageId: string, part: Box, scale: number): boolean {
    const others = this.#levels.filter((level) => level.page === pageId && level.scale !== scale)
    const level = bestReplacementLevel(others, part, scale)
    return !!level && level.scale * MAX_ENLARGEMENT >= scale
  }

  /** Returns how many milliseconds it took to paint a part of a page at the last scale. */
  paintTimeOf(pageId: string, part: Box): number {
    let cost = 0
    const level = this.#levels.findLast((level) => level.page === pageId)
    for (const tile of level?.tiles.values() ?? []) {
      const box = paintedBoxOf(tile)
      if (!boxesOverlap(box, part)) continue
      const { width, height } = intersectBoxes(box, part)
      cost += (tile.paintMs * width * height) / (box.width * box.height)
    }
    return cost
  }

  /**
   * Returns the share of a view whose tiles are out of date. Also returns 0 if `fill` wouldn't repaint all of these
   * tiles at once.
   */
  outdatedShare(pageId: string, scale: number, view: Box, showChangesAtOnce: boolean): number {
    const level = this.#levels.find((level) => level.page === pageId && level.scale === scale)
    if (!level) return 0
    let area = 0
    for (const [column, row] of tilePositionsIn(view, level)) {
      const tile = level.tiles.get(`${column},${row}`)
      const due = tile ? partToRepaint(tile, view) : null
      if (!tile || !isRepaintedAtOnce(tile, due, showChangesAtOnce) || !canShow(tile, view)) return 0
      if (due) area += due.width * due.height
    }
    return area / (view.width * view.height)
  }

  #createTile(level: ScaleLevel, column: number, row: number): Tile | null {
    const surface = this.#takeSurface()
    if (!surface) return null
    const tile: Tile = {
      level,
      column,
      row,
      surface,
      hasPixels: false,
      paintedPart: WHOLE_TILE,
      image: null,
      dirty: null,
      repaintedPart: null,
      nextLayer: 0,
      replacement: null,
      changedWhilePainting: null,
      paintMs: 0,
      lastUse: ++this.#clock,
    }
    level.tiles.set(`${column},${row}`, tile)
    this.count++
    return tile
  }

  has(page: string): boolean {
    return this.#levels.some((level) => level.page === page)
  }

  /**
   * Draws the cached tiles on the canvas. Missing tiles are replaced by enlarged or reduced ones of other scales. If
   * there are none, `drawPlaceholder` draws a rough version of that part, starting at the given layer index.
   */
  draw(
    canvas: Canvas,
    view: PageView,
    pageColor: Float32Array,
    drawPlaceholder: (part: Box, from: number) => void,
  ) {
    const { kit } = this
    const { page, box, scale, x, y } = view
    const levels = this.#levels.filter((level) => level.page === page.key)
    const own = levels.find((level) => level.scale === scale)
    const others = levels.filter((level) => level !== own)
    const latest = others.slice(-2)
    // the smallest scale most likely covers the whole view
    const widest = others.reduce((a, b) => (b.scale < a.scale ? b : a), others[0]!)
    const shown = {
      x: box.x * scale + x,
      y: box.y * scale + y,
      width: box.width * scale,
      height: box.height * scale,
    }
    const grid = own ?? { scale, left: 0, top: 0 }
    for (const [column, row] of tilePositionsIn(box, grid)) {
      const tile = own?.tiles.get(`${column},${row}`)
      const [left, top] = [x + grid.left + column * TILE_SIZE, y + grid.top + row * TILE_SIZE]
      const part = intersectBoxes(pageBoxOfTile({ level: grid, column, row }), box)
      const reaches = !!tile?.hasPixels && containsPixelsOf(tile, part)
      if (reaches && !tile.nextLayer) {
        this.#drawTile(canvas, tile, left, top, shown)
        continue
      }
      const whole = bestReplacementLevel(others, part, scale)
      canvas.save()
      canvas.clipRect(kit.XYWHRect(left, top, TILE_SIZE, TILE_SIZE), kit.ClipOp.Intersect, false)
      if (!whole) {
        if (reaches) this.#drawTile(canvas, tile, left, top, shown)
        else canvas.clear(pageColor)
        drawPlaceholder(part, reaches ? tile.nextLayer : 0)
      }
      const below = whole ?? widest
      if (below) this.#drawScaledTiles(canvas, below, view, part, left, top)
      for (const level of latest)
        if (below.scale < Math.min(scale, level.scale))
          this.#drawScaledTiles(canvas, level, view, part, left, top)
      if (tile && isFullyPainted(tile)) {
        const { x, y, width, height } = tile.paintedPart
        canvas.clipRect(kit.XYWHRect(left + x, top + y, width, height), kit.ClipOp.Intersect, false)
        this.#drawTile(
          canvas,
          tile,
          left,
          top,
          intersectBoxes(shown, { x: left + x, y: top + y, width, height }),
        )
      }
      canvas.restore()
    }
  }

  /** Draws a tile. Only the area `shown` of the canvas is visible. */
  #drawTile(canvas: Canvas, { surface, image }: Tile, left: number, top: number, shown: Box) {
    if (image) canvas.drawImage(image, left, top, this.#copy)
    else this.surfaces.copy!(surface, left, top, shown)
  }

  /** Fills the area of a missing tile at (left, top) with tiles of another scale. */
  #drawScaledTiles(
    canvas: Canvas,
    level: ScaleLevel,
    { scale, x, y }: PageView,
    part: Box,
    left: number,
    top: number,
  ) {
    const { kit } = this
    const ratio = scale / level.scale
    const place = { x: left, y: top, width: TILE_SIZE, height: TILE_SIZE }
    for (const tile of level.tiles.values()) {
      const { paintedPart } = tile
      const box = pageBoxOfTile(tile)
      if (!isFullyPainted(tile) || !boxesOverlap(paintedBoxOf(tile), part)) continue
      const to = {
        x: x + box.x * scale,
        y: y + box.y * scale,
        width: TILE_SIZE * ratio,
        height: TILE_SIZE * ratio,
      }
      const shown = {
        x: to.x + paintedPart.x * ratio,
        y: to.y + paintedPart.y * ratio,
        width: paintedPart.width * ratio,
        height: paintedPart.height * ratio,
      }
      if (this.surfaces.stretch)
        this.surfaces.stretch(tile.surface, to, intersectBoxes(place, pixelsWithCentreIn(shown)))
      else
        canvas.drawImageRectOptions(
          tile.image!,
          kit.XYWHRect(paintedPart.x, paintedPart.y, paintedPart.width, paintedPart.height),
          kit.XYWHRect(shown.x, shown.y, shown.width, shown.height),
          kit.FilterMode.Linear,
          kit.MipmapMode.None,
          null,
        )
    }
  }

  /** Releases spare surfaces, and tiles of other scales that haven't been shown since the given time. */
  releaseUnused(since = Number.POSITIVE_INFINITY) {
    const latest = this.#levels.at(-1)
    this.#dropLevels((level) => level !== latest && level.lastUse <= since)
    for (const surface of this.#pool.splice(0)) this.surfaces.release(surface)
  }

  #dropLevels(goes: (level: ScaleLevel) => boolean) {
    for (const level of this.#levels.filter(goes))
      for (const tile of level.tiles.values()) this.#removeTile(tile)
    this.#levels = this.#levels.filter((level) => !goes(level))
  }

  clear(pageToKeep?: string) {
    this.#dropLevels((level) => level.page !== pageToKeep)
  }

  destroy() {
    this.clear()
    this.releaseUnused()
    this.#copy.delete()
  }

  #levelFor(page: string, scale: number, view: Box): ScaleLevel {
    const known = this.#levels.find((level) => level.page === page && level.scale === scale)
    const level = known ?? { page, ...tileGridFor(view, scale), tiles: new Map(), lastUse: 0 }
    level.lastUse = performance.now()
    // the most recently used scale is last
    this.#levels = [...this.#levels.filter((other) => other !== level), level]
    const [oldest] = this.#levels
    if (this.#levels.length > MAX_LEVELS) this.#dropLevels((other) => other === oldest)
    return level
  }

  #paint(tile: Tile, view: Box, paint: PaintTile, until: number): boolean {
    this.#releaseSnapshot(tile)
    // keep the painted part until the tile is finished, even if the view moves on
    if (!tile.nextLayer) {
      const isWhole = this.wholly || paint.needsSurroundings?.(pageBoxOfTile(tile))
      tile.paintedPart = isWhole
        ? WHOLE_TILE
        : tilePixelsIn(tile, expandBox(view, SMOOTHING_MARGIN / tile.level.scale))
    }
    const reached = paint(tile.surface, paintedBoxOf(tile), pageBoxOfTile(tile), tile.nextLayer, until)
    this.#makeSnapshot(tile)
    if (reached >= 0) {
      tile.nextLayer = reached
      return false
    }
    tile.nextLayer = 0
    return finishTile(tile)
  }

  #makeSnapshot(tile: Tile) {
    tile.hasPixels = true
    if (!this.surfaces.copy) tile.image = tile.surface.makeImageSnapshot()
  }

  /**
   * Releases the snapshot before the surface is painted on. Otherwise the library would first copy all pixels for it.
   */
  #releaseSnapshot(tile: Tile) {
    tile.hasPixels = false
    tile.image?.delete()
    tile.image = null
  }

  #repaintPart(tile: Tile, part: Box, paint: PaintTile) {
    this.#releaseSnapshot(tile)
    paint(tile.surface, part, pageBoxOfTile(tile), 0, Number.POSITIVE_INFINITY)
    this.#makeSnapshot(tile)
    if (boxContains(part, tile.dirty!)) tile.dirty = null
    tile.repaintedPart = tile.dirty && part
  }

  /**
   * Extends the painted part of a tile, strip by strip, until it contains a part of the page. Returns false if the time
   * ran out before.
   */
  #extendTile(tile: Tile, part: Box, paint: PaintTile, until: number): boolean {
    const wanted = tilePixelsIn(tile, part)
    while (!isEmpty(wanted) && !boxContains(tile.paintedPart, wanted)) {
      const start = performance.now()
      const strip = nextStripOf(tile, wanted)
      this.#releaseSnapshot(tile)
      paint(tile.surface, pageBoxOfPixels(tile, strip), pageBoxOfTile(tile), 0, Number.POSITIVE_INFINITY)
      this.#makeSnapshot(tile)
      tile.paintedPart = extendBox(tile.paintedPart, strip)
      const end = performance.now()
      tile.paintMs += end - start
      if (end > until) return boxContains(tile.paintedPart, wanted)
    }
    return true
  }

  #repaintGradually(tile: Tile, paint: PaintTile, until: number): boolean {
    const surface =
      tile.replacement?.surface ?? this.#pool.pop() ?? this.surfaces.createSurface(TILE_SIZE, TILE_SIZE)
    if (!surface) return this.#paint(tile, pageBoxOfTile(tile), paint, Number.POSITIVE_INFINITY)
    const nextLayer = paint(
      surface,
      paintedBoxOf(tile),
      pageBoxOfTile(tile),
      tile.replacement?.nextLayer ?? 0,
      until,
    )
    tile.replacement = nextLayer < 0 ? null : { surface, nextLayer }
    if (nextLayer >= 0) return false
    this.#releaseSnapshot(tile)
    this.#store(tile.surface)
    tile.surface = surface
    this.#makeSnapshot(tile)
    return finishTile(tile)
  }

  #takeSurface(): Surface | null {
    if (this.count >= cacheLimitFor(MAX_TILES)) {
      let oldest: Tile | null = null
      for (const level of this.#levels)
        for (const tile of level.tiles.values()) if (!oldest || tile.lastUse < oldest.lastUse) oldest = tile
      if (oldest) {
        oldest.level.tiles.delete(`${oldest.column},${oldest.row}`)
        this.#removeTile(oldest)
      }
    }
    return this.#pool.pop() ?? this.surfaces.createSurface(TILE_SIZE, TILE_SIZE)
  }

  #removeTile(tile: Tile) {
    this.#releaseSnapshot(tile)
    this.count--
    this.#store(tile.surface)
    if (tile.replacement) this.#store(tile.replacement.surface)
    tile.replacement = null
  }

  #store(surface: Surface) {
    if (this.#pool.length < 24) this.#pool.push(surface)
    else this.surfaces.release(surface)
  }
}

/** Whether all layers are painted within the tile's painted part. */
const isFullyPainted = (tile: Tile): boolean => tile.hasPixels && !tile.nextLayer

const paintedBoxOf = (tile: Tile): Box => pageBoxOfPixels(tile, tile.paintedPart)

function containsPixelsOf(tile: Tile, part: Box): boolean {
  const pixels = tilePixelsIn(tile, part)
  return isEmpty(pixels) || boxContains(tile.paintedPart, pixels)
}

/** Whether a tile has finished pixels for a whole part of the page. */
const canShow = (tile: Tile, part: Box): boolean => isFullyPainted(tile) && containsPixelsOf(tile, part)

/**
 * Returns the next strip to paint next to the tile's painted part, so that both together form a larger box. Strips have
 * a minimum size: otherwise scrolling would require a new one in each frame.
 */
function nextStripOf({ paintedPart, paintMs }: Tile, wanted: Box): Box {
  const { x, y, width, height } = paintedPart
  const [right, bottom] = [x + width, y + height]
  const pixels = (STRIP_MS * width * height) / paintMs
  const wide = Math.max(MIN_STRIP_SIZE, Math.floor(pixels / height))
  const left = Math.max(0, x - wide)
  if (wanted.x < x) return { x: left, y, width: x - left, height }
  if (wanted.x + wanted.width > right)
    return { x: right, y, width: Math.min(wide, TILE_SIZE - right), height }
  const high = Math.max(MIN_STRIP_SIZE, Math.floor(pixels / width))
  const top = Math.max(0, y - high)
  if (wanted.y < y) return { x, y: top, width, height: y - top }
  return { x, y: bottom, width, height: Math.min(high, TILE_SIZE - bottom) }
}

/**
 * Returns the tiles of another scale that can best be shown instead of missing ones. This is the smallest scale that
 * still looks sharp, or else the largest available. Older scales are avoided if the part has changed since, because
 * they would show layers at their old positions.
 */
function bestReplacementLevel(
  levels: readonly ScaleLevel[],
  part: Box,
  scale: number,
): ScaleLevel | undefined {
  const whole = levels.filter((level) => coversPart(level, part))
  const latest = levels.slice(-2)
  const fresh = whole.filter((level) => latest.includes(level) || !hasChangedIn(level, part))
  const byScale = (fresh.length ? fresh : whole).sort((a, b) => a.scale - b.scale)
  return byScale.find((level) => level.scale >= scale) ?? byScale.at(-1)
}

function hasChangedIn(level: ScaleLevel, part: Box): boolean {
  for (const { dirty } of level.tiles.values()) if (dirty && boxesOverlap(dirty, part)) return true
  return false
}

function coversPart(level: ScaleLevel, part: Box): boolean {
  for (const [column, row] of tilePositionsIn(part, level)) {
    const tile = level.tiles.get(`${column},${row}`)
    if (!tile || !canShow(tile, part)) return false
  }
  return true
}

/** Restarts a tile that is being painted over several frames. */
function restartPainting(tile: Tile) {
  if (tile.nextLayer) tile.hasPixels = false
  tile.nextLayer = 0
  tile.changedWhilePainting = null
  if (tile.replacement) tile.replacement.nextLayer = 0
}

/**
 * Marks a tile that was painted over several frames as finished. Returns false if a part of the page has changed in the
 * meantime and must be repainted in the tile.
 */
function finishTile(tile: Tile): boolean {
  tile.dirty = tile.changedWhilePainting
  tile.repaintedPart = null
  tile.changedWhilePainting = null
  return !tile.dirty
}

/**
 * Returns the part of a tile to repaint for a view: at first only the visible changes, and all of them once the view
 * moves on.
 */
function partToRepaint({ dirty, repaintedPart }: Tile, view: Box): Box | null {
  const seen = dirty && intersectBoxes(dirty, view)
  if (!seen || seen.width <= 0 || seen.height <= 0) return null
  if (!repaintedPart) return seen
  return boxContains(repaintedPart, seen) ? null : dirty
}

/**
 * Whether a tile's changes are repainted at once instead of over several frames. With `now`, they are repainted at once
 * however long it takes.
 */
const isRepaintedAtOnce = (tile: Tile, due: Box | null, now: boolean): boolean =>
  tile.hasPixels && !tile.nextLayer && !tile.replacement && (now || isQuicklyRepainted(tile, due))

/**
 * Whether repainting the changed part takes little time. If more than half of the tile has changed, the limit is lower,
 * because painting the whole tile over several frames takes no longer.
 */
function isQuicklyRepainted({ level, paintedPart, paintMs }: Tile, due: Box | null): boolean {
  const share = due
    ? (due.width * due.height * level.scale ** 2) / (paintedPart.width * paintedPart.height)
    : 0
  return share * paintMs <= (share <= 0.5 ? MAX_REPAINT_MS : MAX_LARGE_REPAINT_MS)
}
