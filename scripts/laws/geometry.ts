/*
 * Runs one random canvas edit on a random page and compares the result with geometry worked out
 * separately. Positions are compared as layer corners in page coordinates, recorded before the
 * edit, so rotated, mirrored and nested layers are handled alike. A checked edit predicts the
 * corners of the selected layers and returns early when the engine did something that this
 * geometry doesn't describe. The surrounding check then covers what the edits have in common: the
 * number of undo steps, the unselected layers and the records after an undo. Derived state must be
 * up to date whenever corners are read.
 */
import type { CommandName } from '../../engine/engine.ts'
import { layer, type TestEngine } from '../../engine/fixture.ts'
import { type Place, simulateDrag } from '../../engine/input/fixture.ts'
import { CanvasInput } from '../../engine/input/input.ts'
import { latestCopies } from '../../engine/input/latest-copies.ts'
import type { Layer } from '../../engine/layer.ts'
import { solidPaint } from '../../engine/look/fixture.ts'
import { kit } from '../../engine/look/kit.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { isAutoLayoutMode, isSizedByContent } from '../../src/shared/document/layer-kinds.ts'
import {
  type Box,
  invert,
  type Matrix,
  multiply,
  rotation,
  scaling,
  transformPoint,
  unionBoxes,
} from '../../src/shared/geometry/matrix.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { describeDifferences, recordsAsJson } from './compare-records.ts'
import { Fault, type PropertyTest } from './law.ts'
import { type Design, openDesign, randomDesign } from './random-designs.ts'

interface Case extends Design {
  picked: string[]
  deed: string
  /** Picks a corner, an alignment or another variant of the edit. */
  nth: number
  /**
   * Pointer travel for dragging and resizing, and the step for nudging. Rotating reads x as
   * degrees and ignores y; aligning and distributing use neither.
   */
  x: number
  y: number
  /**
   * Keeps a drag on one axis, a resize in proportion and a rotation in steps of 15 degrees.
   */
  shift: boolean
  alt: boolean
}

/**
 * In page coordinates. cornersOf lists a layer's own top left, top right, bottom right and bottom
 * left, and checkDrag and selectionMatrix rely on that order.
 */
type Corners = Place[]

/** The selected layers, and the corners of all layers before the edit. */
interface StateBefore {
  engine: TestEngine
  refs: readonly string[]
  corners: ReadonlyMap<string, Corners>
}

/** Makes an edit. Throws if the corners of a selected layer aren't where simple geometry moves the earlier corners. */
type CheckedEdit = (before: StateBefore, each: Case) => void

// ---------------------------------------------------------------- the page

const fillPaints = [solidPaint(0, 0, 1)]
const FIXED = { stackPrimarySizing: 'FIXED', stackCounterSizing: 'FIXED' }
/**
 * Multiplied on the right of a transform, it flips a layer in its own coordinates: the origin
 * stays and the layer extends to the other side of it.
 */
const MIRROR = scaling(-1, 1)

/**
 * Returns screens and loose layers next to them: rotated, mirrored, hidden, locked and masking ones, instances and a
 * section.
 */
function randomPage(d: Dice): Design {
  const { layers } = randomDesign(d)
  // The minimum size is dropped because a layer held at it wouldn't follow the scale factors that
  // the resize check computes.
  const dressed = layers.map(({ minSize: _, ...each }) => ({
    ...each,
    // An auto-layout frame that fills its parent can't hug its content, so the panel sets its sizing to fixed.
    ...(each.stackMode && (each.stackChildPrimaryGrow || each.stackChildAlignSelf === 'STRETCH') && FIXED),
    ...(each.type !== 'BOOLEAN_OPERATION' && !each.resizeToFit && { fillPaints }),
    ...(d.is(0.04) && { locked: true }),
    ...(d.is(0.04) && { visible: false }),
    ...(d.is(0.04) && each.type !== 'TEXT' && { mask: true }),
    ...(d.is(0.08) && { transform: multiply(each.transform as Matrix, MIRROR) }),
  }))
  const loose: EngineNodeChange[] = []
  // Ids count up from 2:1. The given fields are spread last, so they can override the random size
  // and transform.
  const add = (parent: string, fields: object, x = d.int(0, 900), y = d.int(640, 1100)) => {
    const guid = `2:${loose.length + 1}`
    const turn = rotation(d.is(0.7) ? 0 : (d.of([30, 70, 90, 120, 180, 200, 270, 340]) * Math.PI) / 180, x, y)
    const transform = multiply(turn, { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
    const size = { x: d.int(20, 120), y: d.int(20, 90) }
    loose.push(
      layer(guid, parent, `a${String.fromCharCode(48 + loose.length)}`, {
        size,
        transform,
        fillPaints,
        ...fields,
      }),
    )
    return guid
  }
  // Must be the first loose layer, because the instances below take their size from loose[0].
  const component = add('0:1', { type: 'SYMBOL', name: 'component' })
  add(component, { name: 'in component' }, 5, 5)
  for (let i = 0; i < 2; i++)
    add('0:1', {
      type: 'INSTANCE',
      name: 'instance',
      symbolData: { symbolID: component },
      size: loose[0]!.size,
    })
  const section = add('0:1', {
    type: 'SECTION',
    name: 'section',
    size: { x: 300, y: 200 },
    transform: { m00: 1, m01: 0, m02: 1000, m10: 0, m11: 1, m12: 700 },
  })
  for (let i = 0; i < 2; i++) add(section, { name: 'in section' }, d.int(10, 200), d.int(10, 150))
  for (let i = d.int(2, 5); i > 0; i--)
    add('0:1', { type: d.of(['ELLIPSE', 'ROUNDED_RECTANGLE', 'FRAME']), name: 'loose' })
  return { layers: [...dressed, ...loose] as EngineNodeChange[], bound: [], width: 0 }
}

const cornersOf = (layer: Layer): Corners => {
  const { x, y } = layer.laid.size
  const m = layer.node.doc.pageMatrix(layer)
  return [
    transformPoint(m, 0, 0),
    transformPoint(m, x, 0),
    transformPoint(m, x, y),
    transformPoint(m, 0, y),
  ].map((at) => [at.x, at.y])
}

/** Returns the corners of a layer as the user sees it: for a boolean operation, those of its visible shapes. */
const visibleCorners = (layer: Layer): Corners =>
  layer.node.type === 'BOOLEAN_OPERATION' && layer.children.some((each) => each.get('visible'))
    ? layer.children.filter((each) => each.get('visible')).flatMap(visibleCorners)
    : cornersOf(layer)

function cornersIn({ it }: TestEngine, refs: readonly string[]): Map<string, Corners> {
  it.updateDerivedState()
  return new Map(it.layers(refs).map((each) => [each.id, cornersOf(each)]))
}

/**
 * Unlike cornersIn, measures a boolean operation by its visible shapes, nested ones included, or
 * by itself if none is visible. Aligning and distributing are judged by these corners.
 */
function visibleCornersIn({ it }: TestEngine, refs: readonly string[]): Map<string, Corners> {
  it.updateDerivedState()
  return new Map(it.layers(refs).map((each) => [each.id, visibleCorners(each)]))
}

const boxOf = (corners: Corners): Box => {
  const [xs, ys] = [corners.map(([x]) => x), corners.map(([, y]) => y)]
  const [x, y] = [Math.min(...xs), Math.min(...ys)]
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y }
}
const boundsOfAll = (all: Iterable<Corners>) => unionBoxes([...all].map(boxOf))!

/**
 * Lists the layer itself first, then its parents outwards. Null gives an empty list, so a parent
 * can be passed in without a check.
 */
const withAncestors = (layer: Layer | null): Layer[] => (layer ? [layer, ...withAncestors(layer.parent)] : [])

// ---------------------------------------------------------------- checks

const formatCorners = (corners: Corners) =>
  corners.map((at) => at.map((n) => Math.round(n * 100) / 100).join(' ')).join(', ')

/**
 * Throws if a layer's corners aren't at the expected points. Their order doesn't matter, because mirroring changes it.
 */
function expectCornersAt(
  faultPrefix: string,
  { engine }: StateBefore,
  ref: string,
  expected: Corners,
  tolerance = 0.05,
) {
  const node = engine.it.doc.layer(ref)
  if (!node) throw new Fault(`${faultPrefix}: a layer is gone\n${ref}`)
  engine.it.updateDerivedState()
  const now = cornersOf(node)
  const isNear = ([x, y]: Place) => now.some(([a, b]) => Math.hypot(a - x, b - y) <= tolerance)
  if (!expected.every(isNear))
    throw new Fault(
      `${faultPrefix}\n${node.get('name')} ${ref}: ${formatCorners(expected)} wanted, ${formatCorners(now)} seen`,
    )
}

const lastLabel = ({ engine }: StateBefore) => engine.it.steps.history().at(-1)?.label

/** Whether an ancestor has auto layout, which then determines the layer's position. */
const isInAutoLayout = ({ engine }: StateBefore, ref: string) => {
  // Starts at the parent, so a layer's own auto layout doesn't count, and goes all the way up,
  // since a frame placed by auto layout takes its content along.
  const node = engine.it.doc.layer(ref)
  return !!node && withAncestors(node.parent).some(hasAutoLayout)
}

const hasAutoLayout = (parent: Layer) => isAutoLayoutMode(parent.get('stackMode'))

// ---------------------------------------------------------------- edits

const checkDrag: CheckedEdit = (before, { x, y, shift, alt, nth }) => {
  const { engine, refs, corners } = before
  const held = refs[nth % refs.length]!
  const [[ax, ay], , [bx, by]] = corners.get(held) as [Place, Place, Place]
  // The midpoint of two opposite corners is the layer's centre even if it is rotated or mirrored.
  const from: Place = [(ax + bx) / 2, (ay + by) / 2]
  // Read before the drag, which can give a layer another parent.
  const flowed = new Set(refs.filter((ref) => isInAutoLayout(before, ref)))
  const still = new Set(refs.filter((ref) => engine.it.doc.layer(ref)!.get('locked')))
  simulateDrag(engine, [from, [from[0] + x / 2, from[1] + y / 2], [from[0] + x, from[1] + y]], {
    shift,
    alt,
    ctrl: true,
  })
  // Another label means that the gesture had a different effect, which this check doesn't predict.
  if (lastLabel(before) !== (alt ? 'Duplicate' : 'Move')) return
  const moving = refs.filter((ref) => !still.has(ref))
  // The pointer may have hit another layer on top of the selected ones and dragged that instead. Skip such cases.
  const taken = alt ? latestCopies.get(engine.it)!.sources : engine.it.selection
  const wanted = alt ? moving : refs
  if (taken.length !== wanted.length || wanted.some((ref) => !taken.includes(ref))) return
  // Shift keeps the longer direction: 40 and -7 give 40 and 0. Equal lengths go vertical.
  const way = shift ? (Math.abs(x) > Math.abs(y) ? [x, 0] : [0, y]) : [x, y]
  const carried = alt ? engine.it.selection : moving
  if (carried.length !== moving.length) throw new Fault(`${carried.length} copies of ${moving.length} layers`)
  for (const ref of moving) {
    const was = corners.get(ref)!
    // When copying, only the number of copies and the places of the originals are checked. When
    // moving, auto layout is looked up again after the drag: a layer dropped into such a frame is
    // skipped, and one taken out of it must have followed the pointer.
    if (alt) {
      if (!flowed.has(ref)) expectCornersAt('What is copied moves', before, ref, was)
    } else if (!isInAutoLayout(before, ref)) {
      const there = was.map(([a, b]): Place => [a + way[0]!, b + way[1]!])
      expectCornersAt('Dragged layers lie elsewhere', before, ref, there)
    }
  }
}

/**
 * Whether a layer takes on exactly the scaled box. Text and auto-layout frames are ruled out. A
 * layer sized by its content qualifies only if each child does and none lies at an angle.
 */
const resizesExactly = (layer: Layer): boolean =>
  layer.get('type') !== 'TEXT' &&
  !isAutoLayoutMode(layer.get('stackMode')) &&
  (!isSizedByContent(layer.node) ||
    layer.children.every((each) => resizesExactly(each) && isUpright(cornersOf(each))))
/**
 * Tests the edge between the first two corners. It must run along a page axis, so quarter turns
 * count as upright.
 */
const isUpright = ([[ax, ay], [bx, by]]: Corners) => Math.abs(ax! - bx!) < 1e-3 || Math.abs(ay! - by!) < 1e-3

/**
 * Signs per axis. Adding 1 and halving gives the corner in the unit square, so 1, -1 becomes 1, 0,
 * the top right.
 */
const CORNERS = [
  [-1, -1],
  [1, -1],
  [1, 1],
  [-1, 1],
] as const

/**
 * Returns the matrix from the unit square to the selection's bounding box on the page. The box of a single layer is
 * rotated with it.
 */
function selectionMatrix({ refs, corners }: StateBefore): Matrix {
  const [only, ...others] = refs.map((ref) => corners.get(ref)!)
  if (!others.length) {
    // The matrix columns are the layer's top and left edges as vectors. An upright layer of 100 by
    // 50 at 10, 20 gives m00 100, m11 50 and the offset 10, 20, so 1, 1 maps to 110, 70.
    const [[x, y], [ax, ay], , [bx, by]] = only as [Place, Place, Place, Place]
    return { m00: ax - x, m01: bx - x, m02: x, m10: ay - y, m11: by - y, m12: y }
  }
  const { x, y, width, height } = boundsOfAll([only!, ...others])
  return { m00: width, m01: 0, m02: x, m10: 0, m11: height, m12: y }
}

const resized: CheckedEdit = (before, { nth, x, y, shift, alt }) => {
  const { engine, refs, corners } = before
  const frame = selectionMatrix(before)
  const [hx, hy] = CORNERS[nth % 4]!
  const pulled = { x: (hx + 1) / 2, y: (hy + 1) / 2 }
  const at = transformPoint(frame, pulled.x, pulled.y)
  const to: Place = [at.x + x, at.y + y]
  // The pointer in the frame's own units, where the box runs from 0 to 1 along both edges,
  // whatever its rotation.
  const own = transformPoint(invert(frame), ...to)
  const fixed = alt ? { x: 0.5, y: 0.5 } : { x: 1 - pulled.x, y: 1 - pulled.y }
  // The pointer's distance from the fixed point over the corner's distance from it. Pulling the
  // right side of a box 100 wide outwards by 50 gives (1.5 - 0) / 1 = 1.5, or (1.5 - 0.5) / 0.5 =
  // 2 around the middle. A negative factor flips the layer.
  let kx = (own.x - fixed.x) / (pulled.x - fixed.x)
  let ky = (own.y - fixed.y) / (pulled.y - fixed.y)
  const layers = engine.it.layers(refs)
  const isEven = shift || (layers.length === 1 && layers[0]!.get('proportionsConstrained') === true)
  if (isEven) {
    // The larger factor wins and each axis keeps its sign: 1.2 and -0.5 become 1.2 and -1.2.
    const k = Math.max(Math.abs(kx), Math.abs(ky))
    kx = k * Math.sign(kx)
    ky = k * Math.sign(ky)
  }
  // Below a tenth of the size, rounding to the minimum size distorts layers.
  if (Math.min(Math.abs(kx), Math.abs(ky)) < 0.1) return
  const inFlow = new Set(refs.filter((ref) => isInAutoLayout(before, ref)))
  const plain = new Set(layers.filter(resizesExactly).map(({ id }) => id))
  // Rounding to whole pixels could shift corners by more than the tolerance of 0.1.
  engine.setViewOptions({ snapToPixelGrid: false })
  simulateDrag(engine, [[at.x, at.y], to], { shift, alt, ctrl: true })
  if (lastLabel(before) !== 'Resize') return
  // Works from the inside out: page to unit square, scaling around the fixed point, back to the
  // page. The offset fixed * (1 - k) keeps that point in place: with 0.5 and a factor of 2, 0.5 *
  // 2 - 0.5 is 0.5 again.
  const map = multiply(
    frame,
    multiply(
      { m00: kx, m01: 0, m02: fixed.x * (1 - kx), m10: 0, m11: ky, m12: fixed.y * (1 - ky) },
      invert(frame),
    ),
  )
  const isSimilar = isEven && kx === ky
  for (const ref of refs) {
    if (inFlow.has(ref) || isInAutoLayout(before, ref) || !plain.has(ref)) continue
    // Uneven scaling would shear a layer that lies at an angle to the common box, and a sheared
    // shape is no longer a rectangle. A single layer is scaled along its own edges, so this
    // doesn't concern it.
    if (refs.length > 1 && !isSimilar && !isUpright(corners.get(ref)!)) continue
    const wanted = corners.get(ref)!.map(([a, b]): Place => {
      const { x, y } = transformPoint(map, a, b)
      return [x, y]
    })
    expectCornersAt(
      refs.length > 1 ? 'Layers resized together lie elsewhere' : 'A resized layer lies elsewhere',
      before,
      ref,
      wanted,
      0.1,
    )
  }
}

const rotated: CheckedEdit = (before, { nth, x, shift }) => {
  const { engine, refs, corners } = before
  const frame = selectionMatrix(before)
  const [hx, hy] = CORNERS[nth % 4]!
  const at = transformPoint(frame, (hx + 1) / 2, (hy + 1) / 2)
  const middle = transformPoint(frame, 0.5, 0.5)
  const away = Math.hypot(at.x - middle.x, at.y - middle.y)
  // Starts 11 units beyond the corner, on the line from the middle, because a drag from the corner
  // itself resizes.
  const from = { x: at.x + ((at.x - middle.x) / away) * 11, y: at.y + ((at.y - middle.y) / away) * 11 }
  const step = shift ? 15 : 1
  const turned = refs.length > 1 ? 0 : (Math.atan2(frame.m10, frame.m00) * 180) / Math.PI
  // The final angle is rounded, not the turn. With shift, a layer at 7 degrees turned by 20 aims
  // at 27, which rounds to 30, so it turns by 23.
  const degrees = Math.round((turned + x) / step) * step - turned
  // The pointer travels by the unrounded angle, which leaves the rounding to the engine.
  const to = transformPoint(rotation((x * Math.PI) / 180, middle.x, middle.y), from.x, from.y)
  const inFlow = new Set(refs.filter((ref) => isInAutoLayout(before, ref)))
  simulateDrag(
    engine,
    [
      [from.x, from.y],
      [to.x, to.y],
    ],
    { shift },
  )
  if (lastLabel(before) !== 'Rotate') return
  const turn = rotation((degrees * Math.PI) / 180, middle.x, middle.y)
  for (const ref of refs)
    if (!inFlow.has(ref))
      expectCornersAt(
        'Turned layers lie elsewhere',
        before,
        ref,
        corners.get(ref)!.map(([a, b]): Place => {
          const { x, y } = transformPoint(turn, a, b)
          return [x, y]
        }),
      )
}

const nudged: CheckedEdit = (before, { x, y }) => {
  const { engine, refs, corners } = before
  engine.command('NUDGE', { dx: x, dy: y })
  // Page corners must shift by exactly x and y, even inside a rotated frame. Locked and
  // auto-layout layers are left unchecked.
  for (const ref of refs)
    if (!isInAutoLayout(before, ref) && !engine.it.doc.layer(ref)!.get('locked'))
      expectCornersAt(
        'Nudged layers lie elsewhere',
        before,
        ref,
        corners.get(ref)!.map(([a, b]) => [a + x, b + y]),
      )
}

/**
 * Returns the rotation that makes the layers' common parent upright. Layers in a rotated frame are aligned along the
 * frame's axes.
 */
function rotationToUprightParent({ engine, refs }: StateBefore): Matrix {
  const layers = engine.it.layers(refs)
  const parent = layers[0]!.parent!
  if (parent.node.type === 'CANVAS' || layers.some((each) => each.parent !== parent)) return rotation(0)
  const { m00, m10 } = engine.it.doc.pageMatrix(parent)
  const turn = Math.atan2(m10, m00)
  // Goes to the nearest quarter turn, not to 0: a parent at 100 degrees gets -10 and ends at 90.
  return rotation(Math.round(turn / (Math.PI / 2)) * (Math.PI / 2) - turn)
}
const boundsIn = (m: Matrix, corners: Corners): Box =>
  boxOf(
    corners.map(([a, b]): Place => {
      const { x, y } = transformPoint(m, a, b)
      return [x, y]
    }),
  )

const SIDES = { x: 'width', y: 'height' } as const
/**
 * The number places the line within a box: 0 is the left or top edge, 0.5 the middle, 1 the right
 * or bottom edge.
 */
const ALIGNS = [
  ['ALIGN_LEFT', 'x', 0],
  ['ALIGN_HORIZONTAL_CENTER', 'x', 0.5],
  ['ALIGN_RIGHT', 'x', 1],
  ['ALIGN_TOP', 'y', 0],
  ['ALIGN_VERTICAL_CENTER', 'y', 0.5],
  ['ALIGN_BOTTOM', 'y', 1],
] as const

const aligned: CheckedEdit = (before, { nth }) => {
  const { engine, refs } = before
  const corners = visibleCornersIn(engine, refs)
  const [name, axis, at] = ALIGNS[nth % 6]!
  const other = axis === 'x' ? 'y' : 'x'
  const straight = rotationToUprightParent(before)
  const { parent } = engine.it.doc.layer(refs[0]!)!
  if (refs.length < 2 && parent!.node.type === 'CANVAS') return
  // One layer aligns to its parent, several to the box around them all, as it was before the
  // command.
  const target =
    refs.length < 2
      ? boundsIn(straight, visibleCorners(parent!))
      : unionBoxes(refs.map((ref) => boundsIn(straight, corners.get(ref)!)))!
  const inFlow = new Set(refs.filter((ref) => isInAutoLayout(before, ref)))
  if (engine.runCommand(name, {}).status) return
  const now = visibleCornersIn(engine, refs)
  for (const ref of refs) {
    if (inFlow.has(ref)) continue
    const [was, is] = [boundsIn(straight, corners.get(ref)!), boundsIn(straight, now.get(ref)!)]
    // Distance between the line in the target and the same line in the layer. A target from 0 to
    // 200 and a layer from 60 to 140 give 100 - 100 = 0 at 0.5.
    const off = target[axis] + target[SIDES[axis]] * at - is[axis] - is[SIDES[axis]] * at
    if (Math.abs(off) > 0.05) throw new Fault(`${name} leaves a layer beside its line\n${ref} by ${off}`)
    if (Math.abs(was[other] - is[other]) > 0.05)
      throw new Fault(`${name} moves a layer along its line\n${ref}`)
  }
}

/**
 * The third value picks what has to be even: a number means the distances between that line of
 * neighbouring boxes, null the gaps between boxes, and pack wants gaps of 0.
 */
const DISTRIBUTES = [
  ['DISTRIBUTE_HORIZONTAL', 'x', null],
  ['DISTRIBUTE_VERTICAL', 'y', null],
  ['DISTRIBUTE_LEFT', 'x', 0],
  ['DISTRIBUTE_HORIZONTAL_CENTERS', 'x', 0.5],
  ['DISTRIBUTE_RIGHT', 'x', 1],
  ['DISTRIBUTE_TOP', 'y', 0],
  ['DISTRIBUTE_VERTICAL_CENTERS', 'y', 0.5],
  ['DISTRIBUTE_BOTTOM', 'y', 1],
  ['PACK_HORIZONTAL', 'x', 'pack'],
  ['PACK_VERTICAL', 'y', 'pack'],
] as const

const distributed: CheckedEdit = (before, { nth }) => {
  const { engine, refs } = before
  const corners = visibleCornersIn(engine, refs)
  const [name, axis, at] = DISTRIBUTES[nth % DISTRIBUTES.length]!
  const side = SIDES[axis]
  const straight = rotationToUprightParent(before)
  const boxes = (all: ReadonlyMap<string, Corners>) =>
    refs.map((ref) => ({ ref, ...boundsIn(straight, all.get(ref)!) }))
  const was = boxes(corners).sort((a, b) => a[axis] - b[axis])
  const isPacked = at === 'pack'
  // Skip layers that overlap and have no gap to distribute. Layers in a grid also move as whole rows and columns.
  const areApart = was.every((each, i) => !i || each[axis] > was[i - 1]![axis] + was[i - 1]![side])
  if (!areApart || refs.some((ref) => isInAutoLayout(before, ref))) return
  if (engine.runCommand(name as CommandName, {}).status) return
  const now = new Map(boxes(visibleCornersIn(engine, refs)).map((each) => [each.ref, each]))
  // Keeps the order from before the command, so a layer that changed places with its neighbour
  // shows up as a wrong gap.
  const is = was.map(({ ref }) => now.get(ref)!)
  // Here is[i] is the box before the current one, as slice(1) shifts the index. Boxes 20 wide at
  // 0, 40 and 100 have gaps of 20 and 40; with the middle one at 50, both are 30.
  const steps = is.slice(1).map((each, i) => {
    const last = is[i]!
    return typeof at === 'number'
      ? each[axis] + each[side] * at - last[axis] - last[side] * at
      : each[axis] - last[axis] - last[side]
  })
  if (steps.some((step) => Math.abs(step - (isPacked ? 0 : steps[0]!)) > 0.05))
    throw new Fault(`${name} leaves other gaps\n${steps}`)
  // Packing must keep only the first layer in place, since closing the gaps moves the last one.
  const ends = isPacked ? [0] : [0, is.length - 1]
  if (ends.some((i) => Math.abs(is[i]![axis] - was[i]![axis]) > 0.05))
    throw new Fault(`${name} moves the outermost layers`)
  const other = axis === 'x' ? 'y' : 'x'
  if (is.some((each, i) => Math.abs(each[other] - was[i]![other]) > 0.05))
    throw new Fault(`${name} moves across`)
}

/**
 * The keys are the values of Case.deed and appear in fault messages. generateCase draws from them,
 * so an entry added here is tested without further changes.
 */
const DEEDS: Record<string, CheckedEdit> = {
  dragged: checkDrag,
  resized,
  rotated,
  nudged,
  aligned,
  distributed,
}

// ---------------------------------------------------------------- the property

/**
 * Returns the layers that an edit of the selected layers must not move. These layers may move and are left out:
 * - auto-layout frames and groups that contain or contained selected layers
 * - siblings of selected layers in auto layout
 * - instances, if a component was edited
 */
function layersExpectedUnmoved(
  { it }: TestEngine,
  refs: readonly string[],
  ancestors: ReadonlySet<Layer>,
): Layer[] {
  // Editing a component, or something in one, also changes its instances, so instances are then
  // left out with all their content.
  const isLent = [...ancestors, ...it.layers(refs)].some(({ node }) => node.type === 'SYMBOL')
  // Decides about the layer itself. A group around a selected layer may change its box, but its
  // other children must stay, so they are still visited.
  const isFree = (each: Layer): boolean => {
    if (refs.includes(each.id) || (isLent && each.node.type === 'INSTANCE')) return false
    return !(ancestors.has(each) && (isSizedByContent(each.node) || hasAutoLayout(each)))
  }
  // Decides whether to visit a layer at all. What it rejects is skipped together with everything
  // inside.
  const isBeside = (up: Layer) =>
    !refs.includes(up.id) &&
    !(isLent && up.node.type === 'INSTANCE') &&
    !(ancestors.has(up) && hasAutoLayout(up))
  return it.doc.pages[0]!.nodes.flatMap(function below(each): Layer[] {
    if (!isBeside(each)) return []
    return [...(isFree(each) ? [each] : []), ...each.nodes.flatMap(below)]
  })
}

const ancestorsOf = ({ it }: TestEngine, refs: readonly string[]) =>
  it.layers(refs).flatMap(({ parent }) => withAncestors(parent))

/**
 * Drags, resizes, rotates, nudges, aligns or distributes random selections. Selected layers must end up where plain
 * geometry puts their corners, other layers must not move, and one undo must restore every number.
 */
export const geometry: PropertyTest<Case> = {
  generateCase(d) {
    const board = randomPage(d)
    const refs = board.layers.map(({ guid }) => guid as unknown as string)
    // In half of the cases select only siblings, as users often do.
    const parent = d.of(board.layers).parentIndex!.guid
    const beside = refs.filter((_, i) => board.layers[i]!.parentIndex!.guid === parent)
    const among = d.is(0.5) ? refs : beside
    const reach = d.of([8, 60, 300])
    return {
      ...board,
      picked: Array.from({ length: d.of([1, 2, 3, 4, 5]) }, () => d.of(among)),
      deed: d.of(Object.keys(DEEDS)),
      nth: d.int(0, 119),
      x: d.int(-reach, reach),
      y: d.int(-reach, reach),
      shift: d.is(0.3),
      alt: d.is(0.2),
    }
  },
  checkCase(each) {
    const { engine, refs: all } = openDesign(each, kit())
    const { it } = engine
    it.input = new CanvasInput(it)
    engine.setSelection(each.picked.filter((ref) => all.includes(ref)))
    const refs = [...it.selection]
    if (!refs.length) return
    const before: StateBefore = { engine, refs, corners: cornersIn(engine, all) }
    // Remember the ancestors of all layers, not only of the selected ones: a drag can pick up another layer that covers
    // them.
    const homes = new Map(it.layers(all).map(({ id, parent }) => [id, withAncestors(parent)]))
    const records = recordsAsJson(it.encode())
    const from = it.steps.history().length
    DEEDS[each.deed]!(before, each)
    it.updateDerivedState()
    const steps = it.steps.history().length - from
    if (steps > 1) throw new Fault(`${each.deed}: ${steps} steps to undo`)
    if (!it.selection.length || refs.some((ref) => !it.doc.layer(ref))) return
    // After the edit the selection may consist of copies, or of another layer that the drag picked
    // up. These may have moved too.
    const moved = [...refs, ...it.selection]
    // Old and new ancestors both count, because a drag can take a layer from one frame to another
    // and both may adjust.
    const holders = new Set([...moved.flatMap((ref) => homes.get(ref) ?? []), ...ancestorsOf(engine, moved)])
    for (const { id } of layersExpectedUnmoved(engine, moved, holders))
      expectCornersAt(`${each.deed}: what isn't selected moves`, before, id, before.corners.get(id)!)
    // Without a new step, there is nothing of this edit to undo.
    if (!steps) return
    engine.undo()
    const after = recordsAsJson(it.encode())
    // Goes through the keys of both states, so that records missing after the undo are noticed as
    // well as records left over.
    for (const key of new Set([...records.keys(), ...after.keys()])) {
      const [was, is] = [records.get(key), after.get(key)]
      const unlike = was !== is && describeDifferences(was, is)
      if (unlike) throw new Fault(`${each.deed}: undo leaves something\n${key}: ${unlike}`)
    }
  },
}
