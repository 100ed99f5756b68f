import type { Canvas, Font, Paint as NativePaint, TextBlob } from 'canvaskit-wasm'
import { EMPTY_PATH, joinPaths, PathBuilder, type PathData } from '../../src/shared/look/path-data.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import { contoursOf } from '../geom/contour.ts'
import { unitePaths } from '../geom/path-operations.ts'
import type { Layer, TextElementAnimation } from '../layer.ts'
import { drawWithColorShader } from '../text/even-weight.ts'
import { toPathPoint } from '../text/text-on-path.ts'
import type { GlyphRun, TextDecorationBox, TextLayout } from '../text/text-types.ts'
import { glyphOutlineOf, isTextStarted, textLayoutOf, typefacesOf } from '../text/texts.ts'
import { bendContour } from './brush.ts'
import { type ColorGlyphs, pickGlyphsFromRun } from './color-glyphs.ts'
import { fillPath } from './draw-shapes.ts'
import { kit } from './kit.ts'
import { isOpaqueColor } from './paints.ts'

/** The outlines of a text's characters in one style, with the paints of that style. */
export interface StyledOutlines {
  readonly paints: readonly Paint[]
  readonly path: PathData
  /** Whether this contains underlines or strikethroughs instead of characters. */
  readonly decoration: boolean
}

interface StylePath {
  readonly style: number
  readonly path: PathData
  readonly decoration: boolean
}

const paths = new WeakMap<TextLayout, readonly StylePath[]>()
const wholes = new WeakMap<TextLayout, PathData>()

/**
 * Returns a text's characters and underlines as outlines, in paint order, with one entry per style. `excludedGlyphs`:
 * characters to leave out.
 */
export function textOutlinesByStyle(
  layer: Layer,
  excludedGlyphs: readonly ColorGlyphs[] = [],
): readonly StyledOutlines[] {
  const shown = excludedGlyphs.length
    ? createTextPathsByStyle(textLayoutOf(layer), excludedGlyphs)
    : textPathsByStyle(layer)
  return shown.map(({ style, path, decoration }) => ({
    paints: decoration ? decorationPaints(layer, style) : fillsOfStyle(layer, style),
    path,
    decoration,
  }))
}

/** Whether a text's characters and underlines hide everything behind them. */
export const isTextOpaque = (layer: Layer): boolean =>
  isTextStarted() && textOutlinesByStyle(layer).every(({ paints }) => paints.some(isOpaqueColor))

function decorationPaints(layer: Layer, style: number): readonly Paint[] {
  const own = readStylePaints(layer, style, 'textDecorationFillPaints')
  return own?.length ? own : fillsOfStyle(layer, style)
}

/** Returns how many drawing operations a text needs for each of its paints. */
export function countTextDrawingOperations(layer: Layer): number {
  if (!isTextStarted()) return 1
  const { runs, decorations } = textLayoutOf(layer)
  return runs.length + decorations.length
}

/**
 * Paints a text. Characters are drawn as glyphs, which the drawing module caches in the sizes that are shown.
 * Underlines and strikethroughs are drawn as shapes. `forEachPaint` runs a function with each of a style's paints.
 */
export function drawText(
  canvas: Canvas,
  layer: Layer,
  forEachPaint: (paints: readonly Paint[], draw: (paint: NativePaint, source: Paint) => void) => void,
): void {
  if (!isTextStarted()) return
  drawGlyphRuns(canvas, layer, visibleGlyphRuns(canvas, textLayoutOf(layer)), forEachPaint)
  for (const { style, path, decoration } of textLayoutOf(layer).decorations.length
    ? textPathsByStyle(layer)
    : []) {
    if (decoration) forEachPaint(decorationPaints(layer, style), (paint) => fillPath(canvas, path, paint))
  }
}

const parted = new WeakMap<TextLayout, Map<string, readonly GlyphRun[]>>()

/**
 * Returns the glyphs of one separately animated part of a text, such as a word. Glyphs that aren't in the text itself,
 * such as list markers, belong to the part after them.
 */
function glyphRunsOfElement(
  layout: TextLayout,
  { from, to }: Pick<TextElementAnimation, 'from' | 'to'>,
  allElements: readonly Pick<TextElementAnimation, 'from' | 'to'>[],
): readonly GlyphRun[] {
  let known = parted.get(layout)
  if (!known) parted.set(layout, (known = new Map()))
  const key = `${from} ${to}`
  let runs = known.get(key)
  if (!runs) {
    runs = layout.runs.flatMap((run) => {
      if (run.added) {
        const next = allElements.find((part) => part.to > run.from) ?? allElements.at(-1)
        return next?.from === from ? run : []
      }
      if (run.from >= to || run.to <= from) return []
      const glyphs = [...run.clusters.keys()].filter((i) => run.clusters[i] >= from && run.clusters[i] < to)
      return glyphs.length === run.ids.length ? run : glyphs.length ? pickGlyphsFromRun(run, glyphs) : []
    })
    known.set(key, runs)
  }
  return runs
}

/**
 * Paints one separately animated part of a text, such as a word, at its original position. The caller has already
 * applied the animation to the canvas. Underlines are clipped to the part's box.
 */
export function drawTextElement(
  canvas: Canvas,
  layer: Layer,
  element: TextElementAnimation,
  allElements: readonly TextElementAnimation[],
  forEachPaint: (paints: readonly Paint[], draw: (paint: NativePaint, source: Paint) => void) => void,
): void {
  if (!isTextStarted()) return
  const layout = textLayoutOf(layer)
  drawGlyphRuns(canvas, layer, glyphRunsOfElement(layout, element, allElements), forEachPaint)
  if (!layout.decorations.length) return
  const { x, y, width, height } = element.box
  canvas.save()
  canvas.clipRect([x, y, x + width, y + height], kit().ClipOp.Intersect, true)
  for (const { style, path, decoration } of textPathsByStyle(layer))
    if (decoration) forEachPaint(decorationPaints(layer, style), (paint) => fillPath(canvas, path, paint))
  canvas.restore()
}

/** Returns the outlines of the characters in one separately animated part of a text, at their original position. */
export function outlinesOfTextElement(
  layer: Layer,
  element: Pick<TextElementAnimation, 'from' | 'to'>,
  allElements: readonly Pick<TextElementAnimation, 'from' | 'to'>[],
): readonly StyledOutlines[] {
  const runs = glyphRunsOfElement(textLayoutOf(layer), element, allElements)
  return [...new Set(runs.map(({ style }) => style))].map((style) => {
    const pen = new PathBuilder()
    for (const run of runs) if (run.style === style) addRunOutline(pen, run)
    return { paints: fillsOfStyle(layer, style), path: pen.path(), decoration: false }
  })
}

export function drawGlyphRuns(
  canvas: Canvas,
  layer: Layer,
  runs: readonly GlyphRun[],
  forEachPaint: (paints: readonly Paint[], draw: (paint: NativePaint, source: Paint) => void) => void,
): void {
  const module = kit()
  const faces = typefacesOf(module)
  for (const run of runs) {
    if (run.ids.length === 0) continue
    if (run.instance.outlined) {
      forEachPaint(fillsOfStyle(layer, run.style), (paint) => fillPath(canvas, outlineOfRun(run), paint))
      continue
    }
    const font = faces.fontAtSize(run.instance, run.size)
    const blob = run.rotations && createRotatedTextBlob(run, run.rotations, font)
    forEachPaint(fillsOfStyle(layer, run.style), (paint, source) => {
      const draw = () => {
        if (blob) canvas.drawTextBlob(blob, 0, 0, paint)
        else canvas.drawGlyphs(run.ids, run.positions, 0, 0, font, paint)
      }
      if (source.type === 'SOLID') drawWithColorShader(module, paint, draw)
      else draw()
    })
    blob?.delete()
  }
}

const RUNS_AT_ONCE = 16
/** A distance that is longer than any line of text. */
const FAR = 1e7

/**
 * Returns the glyph runs that may be visible on the canvas. Most lines of a long text are outside the painted area, so
 * they needn't be drawn.
 */
function visibleGlyphRuns(canvas: Canvas, { runs, lines }: TextLayout): readonly GlyphRun[] {
  if (runs.length <= RUNS_AT_ONCE || lines.length < 2) return runs
  const shown: GlyphRun[] = []
  for (let from = 0; from < runs.length; from += RUNS_AT_ONCE) {
    const to = Math.min(runs.length, from + RUNS_AT_ONCE)
    let top = Infinity
    let bottom = -Infinity
    for (let i = from; i < to; i++) {
      // accents and flourishes extend beyond their line, but never this far
      const { line, size } = runs[i]
      top = Math.min(top, lines[line].baseline - 3 * size)
      bottom = Math.max(bottom, lines[line].baseline + 3 * size)
    }
    if (!canvas.quickReject([-FAR, top, FAR, bottom])) shown.push(...runs.slice(from, to))
  }
  return shown
}

/** Creates a text blob in which each glyph is rotated separately, as in text on a path. */
function createRotatedTextBlob(run: GlyphRun, rotations: Float32Array, font: Font): TextBlob {
  const places = new Float32Array(run.ids.length * 4)
  rotations.forEach((turn, i) => {
    places.set([Math.cos(turn), Math.sin(turn), run.positions[i * 2], run.positions[i * 2 + 1]], i * 4)
  })
  return kit().TextBlob.MakeFromRSXformGlyphs(run.ids, places, font)
}

/**
 * Returns all characters of a text as one area without overlaps, for strokes, masks, boolean operations and exports.
 */
export function textOutline(layer: Layer): PathData {
  if (!isTextStarted()) return EMPTY_PATH
  const layout = textLayoutOf(layer)
  let whole = wholes.get(layout)
  if (!whole) {
    const parts = textPathsByStyle(layer).map((l) => l.path)
    wholes.set(layout, (whole = unitePaths(kit(), parts) ?? joinPaths(parts)))
  }
  return whole
}

/** Returns the fills of a character style. If the style sets no fills, returns the fills of the layer. */
export const fillsOfStyle = (layer: Layer, style: number): readonly Paint[] =>
  readStylePaints(layer, style, 'fillPaints') ?? layer.get('fillPaints')

function readStylePaints<K extends 'fillPaints' | 'textDecorationFillPaints'>(
  layer: Layer,
  styleId: number,
  field: K,
) {
  const entry = styleId
    ? layer.get('textData')?.styleOverrideTable?.find((s) => s.styleID === styleId)
    : undefined
  return entry?.[field] ?? (field === 'fillPaints' ? undefined : layer.get(field))
}

function textPathsByStyle(layer: Layer): readonly StylePath[] {
  if (!isTextStarted()) return []
  const layout = textLayoutOf(layer)
  let known = paths.get(layout)
  if (!known) paths.set(layout, (known = createTextPathsByStyle(layout)))
  return known
}

function createTextPathsByStyle(
  layout: TextLayout,
  excludedGlyphs: readonly ColorGlyphs[] = [],
): StylePath[] {
  const runs = layout.runs.map((run) => {
    const left = excludedGlyphs.find((letters) => letters.run === run)
    return left
      ? pickGlyphsFromRun(
          run,
          [...run.ids.keys()].filter((i) => !left.glyphs.includes(i)),
        )
      : run
  })
  const collect = <T extends { style: number }>(
    items: readonly T[],
    add: (pen: PathBuilder, item: T) => void,
  ) => {
    const pens = new Map<number, PathBuilder>()
    for (const item of items) {
      let pen = pens.get(item.style)
      if (!pen) pens.set(item.style, (pen = new PathBuilder()))
      add(pen, item)
    }
    return [...pens].filter(([, pen]) => !pen.empty)
  }
  return [
    ...collect(runs, addRunOutline).map(([style, pen]) => ({ style, path: pen.path(), decoration: false })),
    ...collect(layout.decorations, addDecoration).map(([style, pen]) => ({
      style,
      path: layout.bent ? bendAlongTextPath(pen.path(), layout.bent) : pen.path(),
      decoration: true,
    })),
  ]
}

/** Bends underlines along the path that their text follows. */
function bendAlongTextPath(path: PathData, textPath: NonNullable<TextLayout['bent']>): PathData {
  const pen = new PathBuilder()
  let last: [number, number] = [0, 0]
  const bend = (x: number, y: number) => (last = toPathPoint(textPath, x, y) ?? last)
  for (const contour of contoursOf(path)) bendContour(pen, contour, bend, 4)
  return pen.path()
}

/** Returns the outlines of a text run's characters. */
export function outlineOfRun(run: GlyphRun): PathData {
  const pen = new PathBuilder()
  addRunOutline(pen, run)
  return pen.path()
}

function addRunOutline(pen: PathBuilder, run: GlyphRun): void {
  for (let i = 0; i < run.ids.length; i++) {
    const glyph = glyphOutlineOf(run.instance, run.ids[i])
    if (glyph.verbs.length === 0) continue
    const turn = run.rotations?.[i] ?? 0
    const c = Math.cos(turn) * run.size
    const s = Math.sin(turn) * run.size
    pen.addPath(glyph, {
      m00: c,
      m01: -s,
      m02: run.positions[i * 2],
      m10: s,
      m11: c,
      m12: run.positions[i * 2 + 1],
    })
  }
}

function addDecoration(pen: PathBuilder, box: TextDecorationBox): void {
  const { x, y, width, height: h } = box
  const bar = (x0: number, w: number) =>
    pen
      .moveTo(x0, y)
      .lineTo(x0 + w, y)
      .lineTo(x0 + w, y + h)
      .lineTo(x0, y + h)
      .close()
  if (box.kind === 'DASHED' || box.kind === 'DOTTED') {
    const dash = box.kind === 'DASHED' ? h * 3 : h
    const gap = box.kind === 'DASHED' ? h * 2 : h
    for (let at = 0; at < width; at += dash + gap) bar(x + at, Math.min(dash, width - at))
  } else if (box.kind === 'WAVY') {
    const half = h * 2
    const n = Math.max(1, Math.round(width / half))
    const step = width / n
    const side = (top: number, back: boolean) => {
      for (let k = 0; k < n; k++) {
        const i = back ? n - 1 - k : k
        const swing = (i % 2 ? 1 : -1) * h * 2
        const [from, to] = back ? [x + (i + 1) * step, x + i * step] : [x + i * step, x + (i + 1) * step]
        if (k === 0 && !back) pen.moveTo(from, top)
        if (k === 0 && back) pen.lineTo(from, top)
        pen.quadTo((from + to) / 2, top + swing, to, top)
      }
    }
    side(y, false)
    side(y + h, true)
    pen.close()
  } else bar(x, width)
}
