import { runCommand } from '../../engine/commands/run.ts'
import type { CommandName, CommandResult } from '../../engine/engine.ts'
import type { EngineInstance } from '../../engine/instance.ts'
import { solidPaint } from '../../engine/look/fixture.ts'
import { networkOf, outlineOf } from '../../engine/look/outline.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { recordsAsJson } from './compare-records.ts'
import { Fault, type PropertyTest } from './law.ts'
import {
  combineMasks,
  darkPixels,
  describeErodedMask,
  describeMaskDifference,
  differingPixels,
  distancesToMask,
  type Mask,
  renderView,
  type View,
  viewOfWholePage,
} from './pixel-masks.ts'
import {
  BLACK,
  BOOLEAN_COMMANDS,
  COLORS,
  openShapes,
  randomOpenPath,
  randomScale,
  randomShape,
  randomShapes,
  type Shape,
} from './random-shapes.ts'

interface Case {
  work: string
  /** The shapes, from back to front. */
  layers: Shape[]
  /** The variant of the operation, for example "SUBTRACT"; empty if it has only one. */
  way: string
  /** The operation's numeric setting: an offset in px, a threshold for simplifying or a scale factor. */
  by: number
}

interface VectorOperationTest {
  generateCase(d: Dice, scale: number): Omit<Case, 'work'>
  checkCase(each: Case): void
}

/**
 * Runs vector operations on random shapes. The result must equal the shape computed from their pixels, and one undo
 * must restore the document.
 */
export const vectors: PropertyTest<Case> = {
  generateCase(d) {
    const work = d.of(Object.keys(OPERATIONS))
    return { work, ...OPERATIONS[work]!.generateCase(d, randomScale(d)) }
  },
  checkCase: (each) => OPERATIONS[each.work]!.checkCase(each),
}

// ---------------------------------------------------------------- shared helpers

const allLayerIds = ({ doc }: EngineInstance) => doc.pages[0]!.nodes.map(({ key }) => key)
const documentAsJson = (engine: EngineInstance) => JSON.stringify([...recordsAsJson(engine.encode())].sort())

/** Runs a command, lets `checkResult` check the result, and checks that one undo restores the document. */
function runAndUndo(
  engine: EngineInstance,
  commandName: CommandName,
  args: object,
  checkResult: (done: CommandResult) => void,
) {
  const before = documentAsJson(engine)
  const done = runCommand(engine, commandName, { refs: allLayerIds(engine), ...args })
  if (done.status) throw new Fault(`${commandName} is refused: ${done.error?.code}`)
  checkResult(done)
  engine.steps.undo()
  if (documentAsJson(engine) !== before) throw new Fault(`Undo of ${commandName} leaves something`)
}

function expectNoDifference(what: string, at: string | null) {
  if (at) throw new Fault(`${what} {${at}`)
}

/** Throws if the result has far more points than the source. Paths with hundreds of points can't be edited by hand. */
function expectFewPoints(engine: EngineInstance, { created }: CommandResult, sourceShapes: readonly Shape[]) {
  const had = sourceShapes.reduce((sum, each) => sum + estimatePointCount(each), 0)
  const nodes = created.map((ref) => engine.doc.node(ref)).filter((node) => node !== undefined)
  const has = nodes.reduce((sum, node) => sum + (networkOf(node!)?.vertices.length ?? 0), 0)
  if (has > 40 + 12 * had) throw new Fault(`Too many points {${has} of ${had}`)
}

function estimatePointCount({ type, contours, children, count = 5, dashPattern }: Shape): number {
  if (children) return children.reduce((sum, child) => sum + estimatePointCount(child), 0)
  if (type === 'TEXT') return 80
  return (contours ? contours.flat().length * 3 : 4 * count) + (dashPattern ? 40 : 0)
}

const randomStroke = (d: Dice, unit: number): Partial<Shape> => ({
  strokePaints: BLACK,
  strokeWeight: d.of([1, 2, 5, 10, 20, 40, d.next() * 15]) * unit,
  strokeAlign: d.of(['INSIDE', 'CENTER', 'OUTSIDE'] as const),
  strokeJoin: d.of(['MITER', 'MITER', 'ROUND', 'BEVEL'] as const),
  strokeCap: d.of(['NONE', 'ROUND', 'SQUARE'] as const),
  ...(d.is(0.3) && { miterLimit: d.of([1, 2, 4, 10, 28]) }),
})
const randomStrokedShape = (d: Dice, unit: number): Shape => ({
  ...(d.is(0.4) ? randomOpenPath(d, unit) : randomShape(d, unit)),
  ...randomStroke(d, unit),
  fillPaints: [],
})

const withRandomColors = (d: Dice, layers: readonly Shape[]): Shape[] =>
  layers.map((layer, i) => ({ ...layer, fillPaints: [COLORS[(i + d.int(0, 1)) % COLORS.length]!] }))

/** Returns shapes of several colours. Some have a stroke, or a group or frame with more shapes on top. */
function randomColoredShapes(d: Dice, scale: number): Shape[] {
  const layers = withRandomColors(d, randomShapes(d, d.int(1, 3), scale, d.is(0.4)))
  if (d.is(0.4)) {
    const children = withRandomColors(d, randomShapes(d, 2, scale))
    const holder = d.is(0.5)
      ? { resizeToFit: true, frameMaskDisabled: true, fillPaints: [] }
      : { fillPaints: d.is(0.5) ? [] : [solidPaint(0.9, 0.5, 0)], w: 100 * scale, h: 100 * scale }
    return [...layers, { type: 'FRAME', x: 20 * scale, ...holder, children }]
  }
  const weight = d.int(1, 8) * scale
  return d.is(0.5)
    ? layers
    : [{ ...layers[0]!, ...randomStroke(d, scale), strokeWeight: weight }, ...layers.slice(1)]
}

/** Returns the pixels along the edges of the shapes. */
const edgePixels = (layers: readonly Shape[], view: View): Mask =>
  darkPixels(
    openShapes(
      layers.map((layer) => ({
        ...layer,
        fillPaints: [],
        strokePaints: BLACK,
        strokeWeight: 1.5 / view.scale,
        strokeAlign: 'CENTER',
      })),
    ),
    view,
  )
const filledPixels = (layers: readonly Shape[], view: View, lightest?: number): Mask =>
  darkPixels(
    openShapes(layers.map((layer) => ({ ...layer, strokePaints: [], fillPaints: BLACK }))),
    view,
    lightest,
  )

const PIXEL_OPERATIONS: Record<string, (a: number, b: number) => number> = {
  UNION: (a, b) => a | b,
  SUBTRACT: (a, b) => a & ~b & 1,
  INTERSECT: (a, b) => a & b,
  XOR: (a, b) => a ^ b,
}
const BOOLEAN_OPERATIONS = Object.keys(PIXEL_OPERATIONS)

function expectedPixels(layer: Shape, view: View): Mask {
  if (!layer.children) return filledPixels([layer], view)
  return layer.children
    .map((child) => expectedPixels(child, view))
    .reduce((a, b) => combineMasks(a, b, PIXEL_OPERATIONS[layer.booleanOperation!]!))
}

// ---------------------------------------------------------------- operations

const booleanOperations: VectorOperationTest = {
  generateCase(d, scale) {
    const layers = randomShapes(d, d.int(2, 4), scale, d.is(0.3))
    const inner = { type: 'BOOLEAN_OPERATION', booleanOperation: d.of(BOOLEAN_OPERATIONS) } as Shape
    if (d.is(0.25)) layers[0] = { ...inner, fillPaints: BLACK, children: randomShapes(d, 2, scale) }
    return { layers, way: d.of(BOOLEAN_OPERATIONS), by: 0 }
  },
  checkCase({ layers, way }) {
    const engine = openShapes(layers)
    const view = viewOfWholePage(engine)
    if (layers.length < 2 || !view) return
    const masks = layers.map((layer) => expectedPixels(layer, view))
    // Skip shapes without visible area, for example an intersection of shapes that only touch.
    if (masks.some((mask) => !describeErodedMask(mask, view))) return
    const wanted = masks.reduce((a, b) => combineMasks(a, b, PIXEL_OPERATIONS[way]!))
    // Operations with an empty result are refused.
    if (!describeErodedMask(wanted, view)) return
    runAndUndo(engine, BOOLEAN_COMMANDS[way as keyof typeof BOOLEAN_COMMANDS], {}, ({ created: [ref] }) => {
      engine.updateDerivedState()
      expectNoDifference(
        `${way} is another shape`,
        describeMaskDifference(wanted, darkPixels(engine, view), view),
      )
      runAndUndo(engine, 'FLATTEN', { refs: [ref] }, (flat) => {
        expectNoDifference(
          `${way} flattened is another shape`,
          describeMaskDifference(wanted, darkPixels(engine, view), view),
        )
        expectFewPoints(engine, flat, layers)
      })
    })
  },
}

/**
 * Checks strokes with round caps and joins. They must cover exactly the points within the stroke's width from the path.
 */
const roundStrokes: VectorOperationTest = {
  generateCase: (d, unit) => ({
    layers: [
      { ...randomStrokedShape(d, unit), strokeCap: 'ROUND', strokeJoin: 'ROUND', miterLimit: undefined },
    ],
    way: '',
    by: 0,
  }),
  checkCase({ layers }) {
    const engine = openShapes(layers)
    const view = viewOfWholePage(engine)
    const [line] = layers
    if (!view || !line?.strokeWeight || line.strokeCap !== 'ROUND' || line.strokeJoin !== 'ROUND') return
    const width = line.strokeWeight * view.scale
    const side = line.isOpen ? 'CENTER' : (line.strokeAlign ?? 'INSIDE')
    // Skip strokes inside or outside an ellipse. Their other edge is also an ellipse, as with CSS borders, so their
    // width isn't even.
    const isFlat = outlineOf(engine.doc.pages[0]!.nodes[0]!).oval && (line.w ?? 100) !== (line.h ?? 100)
    if (width < 3 || (isFlat && side !== 'CENTER')) return
    const fill = side === 'CENTER' ? null : filledPixels(layers, view)
    const reach = fill ? width : width / 2
    const wanted = Uint8Array.from(distancesToMask(edgePixels(layers, view), view), (far, i) =>
      Number(far <= reach && (!fill || (side === 'INSIDE') === !!fill[i])),
    )
    expectNoDifference(
      `A line (${side}) lies elsewhere`,
      describeMaskDifference(wanted, darkPixels(engine, view), view, 2),
    )
  },
}

const strokeOutlining: VectorOperationTest = {
  generateCase(d, scale) {
    const dashes = d.of([[10, 5], [4], [0, 12], [20, 4, 2, 4]]).map((each) => each * scale)
    return {
      layers: [{ ...randomStrokedShape(d, scale), ...(d.is(0.25) && { dashPattern: dashes }) }],
      way: '',
      by: 0,
    }
  },
  checkCase({ layers }) {
    const engine = openShapes(layers)
    const view = viewOfWholePage(engine)
    const wanted = view && darkPixels(engine, view)
    if (!wanted || !describeErodedMask(wanted, view)) return
    runAndUndo(engine, 'OUTLINE_STROKE', {}, (done) => {
      expectNoDifference(
        'An outlined line is another shape',
        describeMaskDifference(wanted, darkPixels(engine, view), view),
      )
      expectFewPoints(engine, done, layers)
    })
  },
}

const layerFlattening: VectorOperationTest = {
  generateCase: (d, unit) => ({ layers: randomColoredShapes(d, unit), way: '', by: 0 }),
  checkCase({ layers }) {
    const engine = openShapes(layers)
    const view = viewOfWholePage(engine)
    if (!view) return
    const before = renderView(engine, view)
    runAndUndo(engine, 'FLATTEN', {}, (done) => {
      expectNoDifference(
        'Flattened is another picture',
        describeErodedMask(differingPixels(before, renderView(engine, view)), view),
      )
      expectFewPoints(engine, done, layers)
    })
  },
}

/**
 * Checks offsets. A grown shape must include all points up to the distance from the original, and a shrunk shape only
 * the points that are at least this deep inside it.
 */
const pathOffset: VectorOperationTest = {
  generateCase: (d, unit) => ({ layers: [randomShape(d, unit)], way: '', by: d.int(-30, 40) * unit }),
  checkCase({ layers, by }) {
    const engine = openShapes(layers)
    const { x, y } = engine.doc.pages[0]!.nodes[0]!.laid.size
    // A shape can't shrink by more than half its width.
    const far = Math.min(Math.max(x, y), Math.max(-Math.min(x, y) / 2, by))
    const view = viewOfWholePage(engine, 0.1 + Math.max(0, far) / Math.max(x, y))
    if (!view || Math.abs(far) * view.scale < 2) return
    const source = filledPixels(layers, view)
    const within = (edge: Mask, reach: number) =>
      Uint8Array.from(distancesToMask(edge, view), (away) => Number(away <= reach))
    const reach = Math.abs(far) * view.scale
    const edge = edgePixels(layers, view)
    // Pixels don't show whether a very thin tip encloses an area or is only a line that runs back along itself.
    // Therefore compute the smallest and the largest valid result, and accept everything in between.
    const seen = combineMasks(edge, within(source, 2), (a, b) => a & b)
    const [least, most] =
      far > 0
        ? [seen, edge].map((from) => combineMasks(source, within(from, reach), (a, b) => a | b))
        : // The tip of a hole may be too thin to be visible, but still removes its surroundings when the shape shrinks.
          [filledPixels(layers, view, 5), source].map((from) =>
            within(
              from.map((isIn) => 1 - isIn),
              reach,
            ).map((isNear) => 1 - isNear),
          )
    if (!describeErodedMask(least!, view, 2)) return
    runAndUndo(engine, 'VECTOR_OFFSET', { offset: by, join: 'ROUND' }, () => {
      const result = darkPixels(engine, view)
      const wrong = result.map((isIn, i) => Number(isIn ? !most![i] : least![i]))
      expectNoDifference(
        far > 0 ? 'Grown is another shape' : 'Shrunk is another shape',
        describeErodedMask(wrong, view, 2),
      )
    })
  },
}

const pathSimplification: VectorOperationTest = {
  generateCase: (d, unit) => ({
    layers: [randomShape(d, unit)],
    way: '',
    by: d.of([-1, 0, 0, 0.5, 1, 2]),
  }),
  checkCase({ layers, by }) {
    const engine = openShapes(layers)
    const view = viewOfWholePage(engine)
    if (!view) return
    const before = darkPixels(engine, view)
    const { x, y } = engine.doc.pages[0]!.nodes[0]!.laid.size
    const may = Math.max(x, y) * 10 ** (-by - 2) * view.scale
    const edge = distancesToMask(edgePixels(layers, view), view)
    runAndUndo(engine, 'VECTOR_SIMPLIFY', { threshold: by }, () => {
      const moved = combineMasks(before, darkPixels(engine, view), (a, b) => a ^ b)
      expectNoDifference(
        'Simplified is another shape',
        describeErodedMask(
          moved.map((each, i) => Number(each && edge[i]! > may * 2 + 1)),
          view,
        ),
      )
    })
  },
}

const textSizes = ({ type, fontSize = 12, children = [] }: Shape): number[] =>
  type === 'TEXT' ? [fontSize] : children.flatMap(textSizes)

const layerScaling: VectorOperationTest = {
  generateCase: (d, unit) => ({
    layers: randomColoredShapes(d, unit).slice(-1),
    way: '',
    by: d.of([0.1, 0.5, 1.7, 3, 12]),
  }),
  checkCase({ layers, by }) {
    const engine = openShapes(layers)
    const view = viewOfWholePage(engine)
    if (!view) return
    const [layer] = engine.doc.pages[0]!.nodes
    const from = layer!.laid.transform
    // Skip small text. Small letters are wider and have more spacing, so the text doesn't scale evenly.
    const sizes = layers.flatMap(textSizes).flatMap((size) => [size, size * by])
    if (sizes.some((size) => size < 32)) return
    const before = renderView(engine, view)
    runAndUndo(engine, 'SCALE_LAYERS', { factor: by }, () => {
      engine.updateDerivedState()
      const to = layer!.laid.transform
      const place = { x: to.m02 + (view.x - from.m02) * by, y: to.m12 + (view.y - from.m12) * by }
      const now = renderView(engine, { ...view, ...place, w: view.w * by, h: view.h * by })
      expectNoDifference('Scaled is another picture', describeErodedMask(differingPixels(before, now), view))
    })
  },
}

const layerFlipping: VectorOperationTest = {
  generateCase: (d, unit) => ({
    layers: randomColoredShapes(d, unit).slice(-1),
    way: d.of(['FLIP_HORIZONTAL', 'FLIP_VERTICAL']),
    by: 0,
  }),
  checkCase({ layers, way }) {
    const engine = openShapes(layers)
    const view = viewOfWholePage(engine)
    if (!view) return
    const [layer] = engine.doc.pages[0]!.nodes
    const { m00, m01, m02, m10, m11, m12 } = layer!.laid.transform
    const { x: w, y: h } = layer!.laid.size
    const isAcross = way === 'FLIP_HORIZONTAL'
    const before = renderView(engine, view)
    // Layers are mirrored at the centre of their box.
    const mirrored = isAcross
      ? { x: 2 * m02 + m00 * w + m01 * h - view.x - view.w }
      : { y: 2 * m12 + m10 * w + m11 * h - view.y - view.h }
    runAndUndo(engine, way as CommandName, {}, () => {
      const now = renderView(engine, { ...view, ...mirrored })
      const { width, height } = view
      const back = new Uint8ClampedArray(now.length)
      for (let y = 0; y < height; y++)
        for (let x = 0; x < width; x++) {
          const from = isAcross ? y * width + width - 1 - x : (height - 1 - y) * width + x
          back.set(now.subarray(from * 4, from * 4 + 4), (y * width + x) * 4)
        }
      expectNoDifference(
        'Flipped is no mirror image',
        describeErodedMask(differingPixels(before, back), view),
      )
    })
  },
}

/**
 * Checks commands that cut shapes: each pixel must have the colour of the topmost shape there, or of the page where the
 * command removes it.
 */
const pathfinderCuts: VectorOperationTest = {
  generateCase(d, scale) {
    const shapes = randomShapes(d, d.int(2, 4), scale, d.is(0.2))
    return {
      layers: shapes.map((shape, i) => ({ ...shape, fillPaints: [COLORS[i]!] })),
      way: d.of(['DIVIDE', 'TRIM', 'MERGE', 'CROP', 'MINUS_BACK']),
      by: 0,
    }
  },
  checkCase({ layers, way }) {
    const engine = openShapes(layers)
    const view = viewOfWholePage(engine)
    if (layers.length < 2 || !view) return
    const masks = layers.map((layer) => filledPixels([layer], view))
    // Skip shapes without visible area, because there is nothing to cut.
    if (masks.some((mask) => !describeErodedMask(mask, view))) return
    const front = masks.pop()!
    const owners = Int8Array.from(front, (isFront, i) => {
      const below = masks.findLastIndex((mask) => mask[i])
      if (way === 'CROP') return isFront ? below : -1
      if (way === 'MINUS_BACK') return isFront && below < 0 ? masks.length : -1
      return isFront ? masks.length : below
    })
    if (
      !describeErodedMask(
        Uint8Array.from(owners, (owner) => Number(owner >= 0)),
        view,
      )
    )
      return
    const ground = { r: 245 / 255, g: 245 / 255, b: 245 / 255 }
    const wanted = new Uint8ClampedArray(owners.length * 4)
    owners.forEach((owner, i) => {
      const { r, g, b } = layers[owner]?.fillPaints?.[0]?.color ?? ground
      wanted.set([r * 255, g * 255, b * 255, 255], i * 4)
    })
    runAndUndo(engine, `PATHFINDER_${way}` as CommandName, {}, () =>
      expectNoDifference(
        `${way} gives another picture`,
        describeErodedMask(differingPixels(wanted, renderView(engine, view)), view),
      ),
    )
  },
}

const OPERATIONS: Record<string, VectorOperationTest> = {
  joined: booleanOperations,
  lines: roundStrokes,
  outlined: strokeOutlining,
  flattened: layerFlattening,
  offset: pathOffset,
  simplified: pathSimplification,
  scaled: layerScaling,
  flipped: layerFlipping,
  cut: pathfinderCuts,
}
