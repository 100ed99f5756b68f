/*
 * Generates random shapes as plain data and opens them in a test engine. `openShapes` first draws
 * all shapes that aren't made by a command flat on the page, then joins them into groups and
 * boolean operations from the innermost outwards. The random functions share one length generator
 * per shape or path, which fixes both the scale and whether coordinates snap to a grid.
 */
import { runCommand } from '../../engine/commands/run.ts'
import type { EngineInstance } from '../../engine/instance.ts'
import { createTestEngine, type Drawn, solidPaint } from '../../engine/look/fixture.ts'
import { kit } from '../../engine/look/kit.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { networkBox } from '../../engine/vector/network.ts'
import { type Matrix, multiply, rotation, scaling, translation } from '../../src/shared/geometry/matrix.ts'
import { emptyNetwork, encodeNetwork, type VectorNetwork } from '../../src/shared/look/network.ts'

/** A point of a path with its two Bézier handles, which are relative to the point. */
type Point = [x: number, y: number, beforeX: number, beforeY: number, afterX: number, afterY: number]

/**
 * A layer as plain data. Vectors have contours; groups and boolean operations are created from their `children` by
 * commands.
 */
export interface Shape extends Omit<Drawn, 'children'> {
  contours?: Point[][]
  /**
   * Holds for all contours of the shape. An open path gets no closing segment and no region, so
   * `evenOdd` has no effect on it.
   */
  isOpen?: boolean
  evenOdd?: boolean
  children?: Shape[]
}

export const BLACK = [solidPaint(0, 0, 0)]
export const COLORS = [
  solidPaint(1, 0, 0),
  solidPaint(0, 0, 1),
  solidPaint(0, 0.7, 0),
  solidPaint(1, 0.8, 0),
  solidPaint(0.6, 0, 0.8),
] as const

export const BOOLEAN_COMMANDS = {
  UNION: 'BOOLEAN_UNION',
  SUBTRACT: 'BOOLEAN_SUBTRACT',
  INTERSECT: 'BOOLEAN_INTERSECT',
  XOR: 'BOOLEAN_EXCLUDE',
} as const

function createVectorNetwork({ contours = [], isOpen, evenOdd }: Shape): VectorNetwork {
  const net = emptyNetwork()
  // Puts the points of all contours into one vertex list and returns the segment indices of each
  // contour. `first` shifts the indices: after a triangle, the next contour starts at vertex 3. A
  // closed contour of n points gets n segments, the last of which leads back to its first point;
  // an open one gets n - 1.
  const loops = contours.map((points) => {
    const first = net.vertices.length
    net.vertices.push(...points.map(([x, y]) => ({ x, y, style: 0 })))
    return points.slice(isOpen ? 1 : 0).map((_, i) => {
      const next = (i + 1) % points.length
      const [, , , , ax, ay] = points[i]!
      const [, , bx, by] = points[next]!
      return net.segments.push({ a: first + i, b: first + next, ax, ay, bx, by, style: 0 }) - 1
    })
  })
  // All contours form a single region, so the fill rule also decides what happens where they
  // overlap.
  if (!isOpen) net.regions.push({ evenOdd: !!evenOdd, style: 0, loops })
  return net
}

/** Creates an engine and opens a page with these shapes in it. */
export function openShapes(shapes: readonly Shape[]): EngineInstance {
  const blobs: Uint8Array[] = []
  const drawn = ({ contours, isOpen, evenOdd, children, ...layer }: Shape): Drawn => {
    if (!contours) return { ...layer, ...(children && { children: children.map(drawn) }) }
    const net = createVectorNetwork({ contours, isOpen, evenOdd })
    // Moves the vertices so that their box starts at (0, 0), and makes up for it in the transform.
    // With a box at (10, 20), all vertices move by (-10, -20) and translation(10, 20) is applied
    // before the layer's own transform, so the path stays in place even when rotated. Handles are
    // relative and need no change.
    const { x, y, width, height } = networkBox(net)
    for (const vertex of net.vertices) {
      vertex.x -= x
      vertex.y -= y
    }
    const { x: left = 0, y: top = 0, transform = translation(left, top) } = layer
    return {
      ...layer,
      type: 'VECTOR',
      w: width,
      h: height,
      transform: multiply(transform as Matrix, translation(x, y)),
      vectorData: {
        vectorNetworkBlob: blobs.push(encodeNetwork(net)) - 1,
        normalizedSize: { x: width, y: height },
      },
    }
  }
  const isMade = ({ type, resizeToFit, children }: Shape) =>
    !!children && (type === 'BOOLEAN_OPERATION' || !!resizeToFit)
  const leaves = (shape: Shape): Shape[] => (isMade(shape) ? shape.children!.flatMap(leaves) : [shape])
  const engine = createTestEngine(kit(), shapes.flatMap(leaves).map(drawn), blobs)
  // The keys are taken before any command changes the page. `make` visits the shapes in the same
  // depth-first order as `leaves`, so each call of `shift` has to return the layer drawn for that
  // leaf.
  const rest = engine.doc.pages[0]!.nodes.map(({ key }) => key)
  const make = (shape: Shape): string => {
    if (!isMade(shape)) return rest.shift()!
    const refs = shape.children!.map(make)
    const joining = BOOLEAN_COMMANDS[shape.booleanOperation as keyof typeof BOOLEAN_COMMANDS]
    // The command fails if, for example, shapes to intersect don't touch. Continue with only the first shape then.
    return runCommand(engine, joining ?? 'GROUP', { refs }).created[0] ?? refs[0]!
  }
  shapes.forEach(make)
  engine.updateDerivedState()
  return engine
}

type RandomLength = (from: number, to: number) => number

/**
 * Half of the paths have only straight edges. In the others a point is either a corner without
 * handles, smooth with two mirrored handles, or has two independent handles.
 */
const randomPoints = (d: Dice, length: RandomLength, count: number): Point[] => {
  const isStraight = d.is(0.5)
  return Array.from({ length: count }, () => {
    const [x, y, before, after] = [length(0, 100), length(0, 100), length(-40, 40), length(-40, 40)]
    if (isStraight || d.is(0.2)) return [x, y, 0, 0, 0, 0]
    if (d.is(0.7)) return [x, y, -before, -after, before, after]
    return [x, y, length(-40, 40), length(-40, 40), before, after]
  })
}

/**
 * Returns a function for random coordinates. In half of the cases they are on a grid, so that edges and corners of
 * shapes coincide.
 */
function createLengthGenerator(d: Dice, scale: number): RandomLength {
  // Drawn once per generator, so that all coordinates from it agree. Snapping comes before
  // scaling: at scale 0.1, a length of 37 becomes 40 and then 4.
  const isOnGrid = d.is(0.5)
  return (from, to) => {
    const length = from + d.next() * (to - from)
    return (isOnGrid ? Math.round(length / 10) * 10 : length) * scale
  }
}

/** Returns a scale for shapes. Most have normal size, a few are as small as an icon or as large as a poster. */
export const randomScale = (d: Dice) => (d.is(0.8) ? 1 : d.of([0.1, 10, 100]))

export function randomShape(d: Dice, scale: number, includeTexts = false): Shape {
  const length = createLengthGenerator(d, scale)
  const [x, y] = [length(0, 80), length(0, 80)]
  const [w, h] = [Math.max(length(10, 100), scale), Math.max(length(10, 100), scale)]
  // Half of the angles are multiples of 15°, so that right angles occur: 6 * π / 12 is 90°.
  const turn = d.is(0.5) ? (d.int(0, 23) * Math.PI) / 12 : d.next() * 2 * Math.PI
  const turned = multiply(translation(x + 30 * scale, y + 30 * scale), rotation(turn))
  const transform = d.is(0.3) ? multiply(turned, scaling(-1, 1)) : turned
  // A shape has either a position or a transform, not both. `randomShapes` relies on this when it
  // moves a copy.
  const base: Shape = { fillPaints: BLACK, w, h, ...(d.is(0.6) ? { x, y } : { transform }) }
  const rounded = (most: number) => d.is(0.3) && { cornerRadius: length(1, most) }
  const corners = () => ({
    rectangleCornerRadiiIndependent: true,
    rectangleTopLeftCornerRadius: length(0, 40),
    rectangleBottomRightCornerRadius: length(0, 40),
  })
  const arc = () => ({
    startingAngle: d.is(0.4) ? 0 : d.next() * 6,
    endingAngle: d.is(0.4) ? 2 * Math.PI : d.next() * 6.28,
    innerRadius: d.of([0, 0, 0.3, 0.5, 0.9]),
  })
  const text = (): Shape => ({
    type: 'TEXT',
    w: 120 * scale,
    h: 60 * scale,
    fontSize: 40 * scale,
    textData: { characters: d.of(['Ag', 'B8', '%&', 'Qx']) },
  })
  const contours = () => ({
    evenOdd: d.is(0.5),
    contours: Array.from({ length: d.is(0.2) ? 2 : 1 }, () => randomPoints(d, length, d.int(3, 7))),
  })
  // As functions, so that only the picked kind draws from the dice. Without texts, 4 of the 10
  // entries are free contours.
  const kinds: (() => Shape)[] = [
    () => ({ ...rounded(40), ...(d.is(0.3) && { cornerSmoothing: 0.6 }) }),
    corners,
    () => ({ type: 'ELLIPSE' }),
    () => ({ type: 'ELLIPSE', arcData: arc() }),
    () => ({ type: 'STAR', count: d.int(3, 12), starInnerScale: d.of([0.2, 0.38, 0.7]), ...rounded(10) }),
    () => ({ type: 'REGULAR_POLYGON', count: d.int(3, 9), ...rounded(20) }),
    ...Array<() => Shape>(4).fill(contours),
    ...(includeTexts ? [text] : []),
  ]
  return { ...base, ...d.of(kinds)() }
}

export const randomOpenPath = (d: Dice, unit: number): Shape => ({
  isOpen: true,
  contours: [randomPoints(d, createLengthGenerator(d, unit), d.int(2, 5))],
})

/** Returns random shapes. Some are copies of the previous shape, at the same position or with touching edges. */
export function randomShapes(d: Dice, count: number, scale: number, includeTexts = false): Shape[] {
  const shapes: Shape[] = []
  while (shapes.length < count) {
    const last = shapes.at(-1)
    if (!last || d.is(0.85)) {
      shapes.push(randomShape(d, scale, includeTexts))
      continue
    }
    // Offset of the copy to the right. 0 puts it exactly on top of the previous shape, and the
    // width makes the edges of an unrotated rectangle touch.
    const by = d.of([0, 0, 10 * scale, 50 * scale, last.w!])
    const { transform, x = 0 } = last
    shapes.push({
      ...last,
      ...(transform ? { transform: { ...transform, m02: transform.m02! + by } } : { x: x + by }),
    })
  }
  return shapes
}
