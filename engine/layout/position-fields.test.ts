/*
 * Runs editor commands on small documents and checks that layers keep their place in the frame and
 * keep reacting to its size. Named tables of fields describe the surroundings; `scene` turns one
 * entry into an engine holding a frame and three layers. Many tests build the same scene twice,
 * run the command in one and leave the other alone, then enlarge both frames and compare the boxes
 * that `places` returns as text. The last group builds its own document, in which a variable
 * drives a width or a gap. The engines need the CanvasKit instance, so they are created inside
 * tests, after it has loaded.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, describe, expect, test } from 'vitest'
import { setTrackCount } from '../../src/shared/geometry/grid-tracks.ts'
import { extendBox, invert, multiply, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import type { CommandName } from '../engine.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'
import { startPaintingInNode } from '../look/fixture.ts'
import { isPositionedByAutoLayout } from './position-fields.ts'

let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

type Fields = Partial<EngineNodeChange>
/**
 * The angle is in radians and turns the layer around its own top left corner, which stays at x, y.
 * Without an angle the matrix is a plain translation.
 */
const box = (x: number, y: number, width: number, height: number, angle = 0): Fields => {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  return {
    size: { x: width, y: height },
    transform: { m00: cos, m01: -sin, m02: x, m10: sin, m11: cos, m12: y },
  }
}
const columns = setTrackCount({}, 'columns', 3, 1).frame as EngineNodeChange
/**
 * The rows are computed from the frame that already has the columns. The result has 3 columns and
 * 2 rows.
 */
const grid: Fields = { stackMode: 'GRID', ...columns, ...setTrackCount(columns, 'rows', 2, 1).frame }
/**
 * Both indexes count from zero, so columns 0 to 2 and rows 0 to 1 exist here. Any other index
 * finds no track and throws. A cell is stored by the ids of its tracks, not by these indexes.
 */
const cell = (column: number, row: number): Fields => ({
  gridColumnAnchor: grid.gridColumns!.entries![column]!.id,
  gridRowAnchor: grid.gridRows!.entries![row]!.id,
})
/**
 * Keeps an auto layout at the size it was given. If it hugged its content instead, enlarging the
 * frame would not be a usable test.
 */
const fixed: Fields = { stackPrimarySizing: 'FIXED', stackCounterSizing: 'FIXED' }
const row: Fields = { stackMode: 'HORIZONTAL', stackSpacing: 10, ...fixed }
const free: Fields = { stackPositioning: 'ABSOLUTE' }
const corner: Fields = { horizontalConstraint: 'MAX', verticalConstraint: 'MAX' }

/** Where the tested layers are: the fields of a frame, of two layers in it, and of a third one next to them. */
const surroundings: Record<string, [frame: Fields, first: Fields, second: Fields, neighbour: Fields]> = {
  'in a row': [row, {}, {}, {}],
  'at the bottom of a row': [row, { stackChildAlignSelf: 'MAX' }, { stackChildAlignSelf: 'MAX' }, {}],
  'in a column': [{ ...row, stackMode: 'VERTICAL' }, {}, {}, {}],
  'in cells of a grid': [{ ...grid, ...fixed }, cell(1, 1), cell(2, 1), cell(0, 0)],
  'free in a row': [row, { ...free, ...corner }, { ...free, ...corner }, {}],
  'free in a grid': [{ ...grid, ...fixed }, free, free, cell(1, 0)],
  'tied to the right and the bottom': [{}, corner, corner, {}],
  'tied to both sides': [{}, {}, corner, {}],
  'in a turned frame': [box(100, 100, 400, 300, 0.5), corner, corner, {}],
  // the frame is skewed like one side of a house in an isometric drawing
  'in a skewed frame': [
    { transform: { m00: 0.866, m01: 0, m02: 100, m10: 0.5, m11: 1, m12: 100 } },
    corner,
    corner,
    {},
  ],
}
/**
 * Fills the space along the direction of the parent: the width in a row, the height in a column.
 */
const grows: Fields = { stackChildPrimaryGrow: 1 }
/**
 * Fills the space across the direction of the parent: the height in a row, the width in a column.
 */
const stretches: Fields = { stackChildAlignSelf: 'STRETCH' }
/**
 * Here the first layer takes its width from the frame, so the test compares growth as well as
 * position. The names must differ from those in `surroundings`, because `scene` looks there first.
 */
const filled: typeof surroundings = {
  'fills a row': [row, { ...grows, ...stretches }, {}, {}],
  'fills the width of a column': [{ ...row, stackMode: 'VERTICAL' }, stretches, {}, {}],
  'fills a cell': [{ ...grid, ...fixed }, { ...cell(1, 1), ...grows }, cell(2, 1), cell(0, 0)],
  'reaches from edge to edge': [{}, { horizontalConstraint: 'STRETCH' }, {}, {}],
}
const [FIRST, SECOND, NEIGHBOUR] = ['1:2', '1:3', '1:4']

/**
 * The neighbour comes first in the child order, then the first and second layer. Auto layout
 * overrides the x and y given here: in the plain row, the neighbour takes 0 to 50, so with gaps of
 * 10 the first layer starts at 60 and the second at 60 + 40 + 10 = 110. Fields from the table are
 * spread last and win over these defaults. A name that is in neither table throws.
 */
function scene(around: string): TestEngine {
  const [frame, first, second, neighbour] = surroundings[around] ?? filled[around]!
  // `OUTLINE_STROKE` needs a stroke to work on. As the stroke lies inside the edge, its outline
  // has the same 40 by 40 box as the layer, and the boxes before and after can be compared
  // directly.
  const stroke: Fields = {
    fillPaints: [{ type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 } }],
    strokePaints: [{ type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 } }],
    strokeWeight: 2,
    strokeAlign: 'INSIDE',
  }
  return testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', ...box(100, 100, 400, 300), ...frame }),
      layer(NEIGHBOUR, '1:1', '!', { ...box(0, 0, 50, 50), ...neighbour }),
      layer(FIRST, '1:1', '"', { ...box(200, 100, 40, 40), ...stroke, ...first }),
      layer(SECOND, '1:1', '#', { ...box(300, 100, 40, 60), ...stroke, ...second }),
    ),
    1,
    kit,
  )
}

/** Returns the box around layers in the coordinates of the frame 1:1, as text. */
const places = ({ it: { doc } }: TestEngine, refs: readonly string[]) => {
  // Undoes the frame's own position, rotation and skew, so the same expected numbers hold for
  // straight, turned and skewed frames.
  const space = invert(doc.pageMatrix(doc.node('1:1')!))
  const boxes = refs.map((ref) => {
    const node = doc.node(ref)!
    return transformedBounds(multiply(space, doc.pageMatrix(node)), 0, 0, node.size.x, node.size.y)
  })
  // Without auto layout, the first layer at 200 100 40 40 and the second at 300 100 40 60 give 200
  // 100 140 60. There is no initial value, so an empty list throws; a command that creates nothing
  // therefore can't pass as unchanged.
  const { x, y, width, height } = boxes.reduce(extendBox)
  // Rounding hides the small errors of matrix arithmetic, and joining to text makes 0 and -0
  // equal.
  return [x, y, width, height].map(Math.round).join(' ')
}
/** Whether the second layer is absolutely positioned while auto layout positions the first. */
const isFreed = (engine: TestEngine, ...refs: [string, string]) => {
  // A layer that no longer exists counts as not freed, so the caller goes on with its stricter
  // comparison.
  const [flows, stands] = refs.map((ref) => engine.it.doc.node(ref))
  return !!flows && !!stands && isPositionedByAutoLayout(flows) && !isPositionedByAutoLayout(stands)
}
/**
 * The frame starts at 400 by 300, so it gets 100 wider and 60 higher. The two amounts differ, so
 * that mixing up the axes shows.
 */
const GROWN = { x: 500, y: 360 }

const one = [FIRST]
const both = [FIRST, SECOND]
const commands: [name: CommandName, refs: readonly string[], args?: object][] = [
  ['GROUP', one],
  ['GROUP', both],
  ['FRAME_SELECTION', both],
  ['CREATE_COMPONENT', one],
  ['CREATE_COMPONENT', both],
  ['USE_AS_MASK', both],
  ['BOOLEAN_UNION', both],
  ['PATHFINDER_DIVIDE', both],
  ['FLATTEN', both],
  ['ADD_TRANSFORM_MODIFIER', both, { modifier: { count: 1 } }],
  ['OUTLINE_STROKE', one],
  ['CREATE_TEXT_PATH', one],
  ['CREATE_TEXT_PATH', one, { replace: true }],
]

test.each(Object.keys(surroundings))('replacing layers %s keeps position and constraints', (around) => {
  for (const [name, refs, args] of commands) {
    const label = `${name} ${refs}`
    // `plain` never receives the command. It still has the original layers and shows where they go
    // when the frame grows, which the created layers must match.
    const [plain, engine] = [scene(around), scene(around)]
    // Read before the command and before the frame grows. The neighbour is included because a
    // replacement that takes up more or less room in a row or grid would push it.
    const before = [places(plain, refs), places(plain, [NEIGHBOUR])]
    const { status, created } = engine.runCommand(name, { refs, ...args })
    expect(status, label).toBe(0)
    expect([places(engine, created), places(engine, [NEIGHBOUR])], label).toEqual(before)
    // a layer that was created in front of one in an auto layout is absolutely positioned, so it moves differently
    if (isFreed(engine, refs[0]!, created[0]!)) continue
    // Equal boxes at the old size prove nothing about constraints; only resizing shows whether the
    // new layers are tied to the same edges.
    for (const each of [plain, engine]) each.setProps(['1:1'], { size: GROWN })
    expect(places(engine, created), `${label}, in a larger frame`).toBe(places(plain, refs))
  }
})

test.each(Object.keys(surroundings))('grouping and ungrouping layers %s changes nothing', (around) => {
  for (const name of ['GROUP', 'FRAME_SELECTION'] as const) {
    const [plain, engine] = [scene(around), scene(around)]
    const each = (of: TestEngine) => [FIRST, SECOND, NEIGHBOUR].map((ref) => places(of, [ref]))
    const { created } = engine.runCommand(name, { refs: both })
    expect(each(engine), name).toEqual(each(plain))
    // The frame is enlarged only after ungrouping, so the constraints and auto-layout fields must
    // survive the round trip and not merely the positions.
    engine.runCommand('UNGROUP', { refs: created })
    for (const of of [plain, engine]) of.setProps(['1:1'], { size: GROWN })
    expect(each(engine), name).toEqual(each(plain))
  }
})

test.each(Object.keys(surroundings))(
  'a shape or group that replaces or covers a layer %s follows the frame and moves no sibling',
  (around) => {
    const [copy, child] = ['1:9', '1:10']
    // Covers a plain shape and a group, each once as a replacement and once as a cover. The group
    // has a child of its own size, since a group gets its size and constraints from its children.
    for (const [as, isGroup] of [
      ['inPlaceOf', false],
      ['inPlaceOf', true],
      ['inFrontOf', false],
      ['inFrontOf', true],
    ] as const) {
      const [plain, engine] = [scene(around), scene(around)]
      const { transform, size } = engine.readNode(FIRST)!
      // The copy starts on the page, not in the frame, so its transform has to include that of the
      // frame. It then lies exactly over the first layer before it is moved in.
      const frame = engine.it.doc.pageMatrix(engine.it.doc.node('1:1')!)
      engine.applyChanges(
        {
          type: 'NODE_CHANGES',
          sessionID: 1,
          nodeChanges: [
            layer(copy, '0:1', '"', {
              ...(isGroup && { type: 'FRAME', resizeToFit: true }),
              size,
              transform: multiply(frame, transform!),
            }),
            ...(isGroup ? [layer(child, copy, '!', { size })] : []),
          ],
        },
        'user',
      )
      engine.moveNodes([copy], '1:1', 2, { [as]: FIRST })
      // Until now the replaced layer is still in the frame beside its replacement. The positions
      // are compared only after it is gone.
      if (as === 'inPlaceOf') engine.command('DELETE', { refs: [FIRST] })
      const others = [SECOND, NEIGHBOUR]
      const now = [copy, ...others].map((ref) => places(engine, [ref]))
      expect(now, as).toEqual([FIRST, ...others].map((ref) => places(plain, [ref])))
      // A cover over a layer in auto layout is absolutely positioned and follows its constraints,
      // while the covered layer follows the flow. They may part when the frame grows.
      if (as === 'inFrontOf' && isFreed(engine, FIRST, copy)) continue
      for (const each of [plain, engine]) each.setProps(['1:1'], { size: GROWN })
      expect(places(engine, [copy]), as).toBe(places(plain, [FIRST]))
    }
  },
)

test.each(Object.keys(filled))('a layer that %s still does so with a new frame around it', (around) => {
  /** Returns by how much layers get wider when the frame 1:1 gets larger. */
  const growth = (engine: TestEngine, refs: readonly string[]) => {
    // Reads the width that layout computed, because a filling layer's stored width need not follow
    // the frame.
    const widths = () => refs.map((ref) => engine.it.doc.node(ref)!.laid.size.x)
    const before = widths()
    engine.setProps(['1:1'], { size: GROWN })
    return widths().map((width, i) => Math.round(width - before[i]!))
  }
  // The reference is the growth without any new frame. In the row it is 100: the frame gets 100
  // wider, while the other two layers and the gaps keep their widths.
  const [grown] = growth(scene(around), one)
  // If the reference were 0, layers that had stopped filling would also pass below.
  expect(grown).toBeGreaterThan(0)
  for (const name of ['FRAME_SELECTION', 'CREATE_COMPONENT', 'ADD_AUTO_LAYOUT'] as const) {
    const engine = scene(around)
    const { created } = engine.runCommand(name, { refs: one })
    if (name !== 'ADD_AUTO_LAYOUT') expect(places(engine, one), name).toBe(places(scene(around), one))
    // Both the new frame and the layer in it must grow by the full amount. If only the frame did,
    // the layer would have lost its fill.
    expect(growth(engine, [created[0]!, FIRST]), name).toEqual([grown, grown])
  }
})

test('copies of layers in grid cells are in the same cells, although ids of tracks look like ids of layers', () => {
  const engine = scene('in cells of a grid')
  const [copy] = engine.runCommand('DUPLICATE', { refs: one }).created
  expect(places(engine, [copy!])).toBe(places(engine, one))
  engine.runCommand('CREATE_COMPONENT', { refs: ['1:1'] })
  const [instance] = engine.runCommand('INSERT_INSTANCE', { main: '1:1', x: 0, y: 900 }).created
  // Reads the child ids anew on each call, so the comparison doesn't depend on the children
  // keeping their ids when the instance is detached.
  const placesIn = (ref: string) =>
    engine.readNode(ref, { childIds: true })!.childIds!.map((id) => engine.readNode(id)!.transform)
  const before = placesIn(instance!)
  engine.runCommand('DETACH_INSTANCE', { refs: [instance] })
  expect(placesIn(instance!)).toEqual(before)
})

test('a group that becomes a frame takes over the constraints of its layers', () => {
  for (const name of ['CREATE_COMPONENT', 'ADD_AUTO_LAYOUT', 'CONVERT_TO_FRAME'] as const) {
    const engine = scene('tied to the right and the bottom')
    const group = engine.runCommand('GROUP', { refs: both }).created[0]!
    engine.runCommand(name, { refs: [group] })
    // Reads by the id of the group, so the command has to turn the group into a frame under the
    // same id. Both layers are tied to the right and the bottom, hence the expected shift of 100
    // and 60.
    const corner = () => engine.readNode(group)!.transform!
    const { m02, m12 } = corner()
    engine.setProps(['1:1'], { size: GROWN })
    expect(corner(), name).toMatchObject({ m02: m02 + 100, m12: m12 + 60 })
  }
})

test('a layer that fills the width of a row fills the column around it when the row is ungrouped', () => {
  const engine = scene('in a column')
  const [inner] = engine.runCommand('ADD_AUTO_LAYOUT', { refs: both, direction: 'HORIZONTAL' }).created
  // In the row this fills the width. In the column, width lies across the direction, so the same
  // fill has to become `STRETCH` and the growth has to return to 0, or the layer would fill the
  // height instead.
  engine.setProps([FIRST], grows)
  engine.runCommand('UNGROUP', { refs: [inner] })
  expect(engine.readNode(FIRST)).toMatchObject({ stackChildPrimaryGrow: 0, ...stretches })
})

test('absolutely positioned layers in a row can get an auto layout of their own', () => {
  const engine = scene('free in a row')
  const before = places(engine, [FIRST, SECOND])
  const [frame] = engine.runCommand('ADD_AUTO_LAYOUT', { refs: [FIRST, SECOND] }).created
  expect(engine.readNode(frame!)).toMatchObject({ stackMode: 'HORIZONTAL', stackPositioning: 'ABSOLUTE' })
  expect(places(engine, [FIRST, SECOND])).toBe(before)
})

test.each(['in a turned frame', 'in a skewed frame'])(
  'layers %s are aligned to the frame’s own edges',
  (around) => {
    const engine = scene(around)
    const first = () => places(engine, [FIRST])
    engine.command('ALIGN_BOTTOM', { refs: [FIRST] })
    // The frame is 300 high and the layer 40, so its top comes to 260 in the frame's coordinates,
    // however the frame is turned or skewed.
    expect(first()).toBe('200 260 40 40')
    engine.command('ALIGN_LEFT', { refs: [FIRST] })
    expect(first()).toBe('0 260 40 40')
    engine.command('ALIGN_BOTTOM', { refs: both })
    // The first layer already ends at 300, so the second, 60 high, moves to 240.
    expect(places(engine, [SECOND])).toBe('300 240 40 60')
    engine.command('FLIP_HORIZONTAL', { refs: both })
    // Together the layers reach from 0 to 340, and mirroring within that range swaps them: 0 to 40
    // becomes 300 to 340 and the reverse. The heights are unaffected.
    expect([first(), places(engine, [SECOND])]).toEqual(['300 260 40 40', '0 240 40 60'])
  },
)

test.each(['in a row', 'in cells of a grid'])(
  'arranging layers %s horizontally is refused with an error',
  (around) => {
    const engine = scene(around)
    const refs = [FIRST, SECOND, NEIGHBOUR]
    for (const name of ['ALIGN_RIGHT', 'DISTRIBUTE_HORIZONTAL', 'TIDY_UP'] as const)
      expect(engine.runCommand(name, { refs }).error, name).toEqual({ code: 'nothing-to-apply' })
    // The same selection can still be aligned vertically, so the refusal concerns the direction
    // and not the layers.
    expect(engine.runCommand('ALIGN_BOTTOM', { refs }).status).toBe(0)
  },
)

describe('sizes and gaps that follow a variable', () => {
  const ids = ['1:1', '1:2', '1:3']
  // Builds a frame of 200 by 100 with one layer stretched between its sides and one tied to its
  // right edge, optionally inside another frame, and binds a new variable to `target`. `seen`
  // measures relative to the frame 1:1 itself, so its first entry shows the size of that frame but
  // never a move of it.
  const start = (frame: Fields, target: string, around?: Fields) => {
    const engine = testEngine(
      documentOf(
        ...(around ? [layer('1:9', '0:1', '!', { type: 'FRAME', ...around })] : []),
        layer('1:1', around ? '1:9' : '0:1', '!', { type: 'FRAME', ...box(0, 0, 200, 100), ...frame }),
        layer('1:2', '1:1', '!', { ...box(10, 0, 180, 20), horizontalConstraint: 'STRETCH' }),
        layer('1:3', '1:1', '"', { ...box(150, 50, 40, 20), horizontalConstraint: 'MAX' }),
      ),
      1,
      kit,
    )
    const make = (name: CommandName, args: Record<string, unknown>) =>
      engine.runCommand(name, args).created[0]!
    const collection = make('CREATE_VARIABLE_COLLECTION', { name: 'Sizes' })
    // The variable starts with the value that the field already has, the given spacing or the
    // width of 200, so binding alone changes no layout.
    const value = frame.stackSpacing ?? 200
    const variable = make('CREATE_VARIABLE', { collection, type: 'FLOAT', name: 'Size', value })
    engine.command('BIND_VARIABLE', { refs: ['1:1'], target, variable })
    const mode = engine.variableCollections()[0]!.modes[0]!.modeId
    const set = (value: number) => engine.command('SET_VARIABLE_VALUE', { variable, mode, value })
    return { engine, set, seen: () => ids.map((id) => places(engine, [id])) }
  }

  test('move layers that are constrained to the edges, and undo moves them back', () => {
    const { engine, set, seen } = start({}, 'WIDTH')
    const before = seen()
    set(300)
    // The margins stay: 10 on both sides leaves 300 - 20 = 280 for the stretched layer, and the
    // tied one moves from 150 to 250.
    const after = ['0 0 300 100', '10 0 280 20', '250 50 40 20']
    expect(seen()).toEqual(after)
    // An edit that has nothing to do with layout must not bring back the stored positions from
    // before the variable changed.
    engine.setProps(['1:3'], { opacity: 0.5 })
    const reopened = testEngine()
    reopened.loadKiwi(engine.encodeDocumentKiwi()!)
    expect([seen(), ids.map((id) => places(reopened, [id]))]).toEqual([after, after])
    // The first undo takes back the opacity, the second the value of the variable. One redo then
    // restores the value and with it the layout.
    engine.undo()
    engine.undo()
    expect(seen()).toEqual(before)
    engine.redo()
    expect(seen()).toEqual(after)
  })

  test.each<[how: string, overruled: Fields, free: Fields]>([
    ['a row that it fills', { stackChildPrimaryGrow: 1 }, { stackChildPrimaryGrow: 0 }],
    [
      'a row that it fills in proportion',
      { stackChildPrimaryGrow: 1, proportionsConstrained: true },
      { stackChildPrimaryGrow: 0 },
    ],
    ['a least width', { minSize: { value: { x: 400, y: 0 } } }, { minSize: { value: { x: 0, y: 0 } } }],
  ])('don’t change the width of layers where %s has priority', (_, overruled, free) => {
    const { engine, seen } = start({}, 'WIDTH', { size: { x: 400, y: 300 }, ...row })
    const before = seen()
    engine.setProps(['1:1'], overruled)
    const wide = seen()
    // The frame is 400 wide instead of the 200 of its variable, which leaves 380 between the
    // margins of 10.
    expect(wide[1]).toBe('10 0 380 20')
    for (const opacity of [0.5, 0.6]) engine.setProps(['1:2'], { opacity })
    const [copy] = engine.runCommand('DUPLICATE', { refs: ['1:9'] }).created
    const reopened = testEngine()
    reopened.loadKiwi(engine.encodeDocumentKiwi()!)
    // Lists the sizes of all descendants, depth first and without ids, because the layers of a
    // duplicate have other ids.
    const inside = (each: TestEngine, ref: string): unknown[] =>
      each.it.doc.node(ref)!.nodes.flatMap(({ key, size }) => [size, ...inside(each, key)])
    const sizes = inside(engine, '1:9')
    expect([inside(engine, copy!), inside(reopened, '1:9'), inside(reopened, copy!)]).toEqual([
      sizes,
      sizes,
      sizes,
    ])
    expect(seen()).toEqual(wide)
    engine.setProps(['1:1'], free)
    // Once nothing overrules it, the variable applies again and the layer returns from 380 to 180.
    expect(seen()[1]).toBe(before[1])
  })

  test('don’t move layers when their list becomes a section', () => {
    const { engine, set, seen } = start({ ...row, stackSpacing: 10 }, 'STACK_SPACING')
    // The gap now differs from the 10 stored at the start. The section has no row to compute
    // positions, so the ones that resulted from 60 must be kept.
    set(60)
    const before = seen()
    engine.command('CONVERT_TO_SECTION', { refs: ['1:1'] })
    expect(seen()).toEqual(before)
  })
})
