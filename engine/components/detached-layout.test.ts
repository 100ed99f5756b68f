/*
 * Compares an instance with the frame that detaching makes of it: the same commands on both must
 * leave the same visible layout. For each seed, the main test builds the same random scene twice
 * and detaches the instance in one of them. It then draws random steps, runs each on both scenes
 * and compares the text that `picture` makes of the two documents. The scene with the instance is
 * also saved and loaded again, which must not change its picture. A second test checks that a text
 * in an instance keeps its measured width when its automatic sizing is turned off.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, test } from 'vitest'
import { type Axis, type Sizing, sizingChanges } from '../../src/shared/geometry/sizing.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import type { CommandName } from '../commands/command-ids.ts'
import { documentOf, layer, random, type TestEngine, testEngine } from '../fixture.ts'
import type { Layer } from '../layer.ts'
import { startPaintingInNode } from '../look/fixture.ts'
import { runCommandOrThrow, solidFill } from './fixture.ts'

// SEEDS=2000 FROM=1 runs 2000 random cases of each kind. A few of these differ for good reasons, for example because a
// layer becomes too narrow in between
const SEEDS = Number(process.env.SEEDS ?? 20)
/**
 * The first seed. With the defaults, seeds 1 to 20 run. A failing comparison prints its seed, so
 * FROM=7 SEEDS=1 repeats just the case of seed 7.
 */
const FROM = Number(process.env.FROM ?? 1)

/**
 * Set before the tests run, so code at the top level of the module must not read it.
 */
let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

type Fields = Partial<EngineNodeChange>
type Pick = <T>(list: readonly T[]) => T

/**
 * `turn` is in radians. The result has no size, so it can be spread together with `box` without
 * one replacing the other.
 */
const at = (x: number, y: number, turn = 0): Fields => {
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)]
  return { transform: { m00: cos, m01: -sin, m02: x, m10: sin, m11: cos, m12: y } }
}
/**
 * `more` is spread last, so it can replace the defaults, such as the fixed primary sizing.
 */
const flow = (stackMode: 'HORIZONTAL' | 'VERTICAL' | 'GRID', more: Fields = {}): Fields => ({
  type: 'FRAME',
  stackMode,
  stackSpacing: 10,
  stackHorizontalPadding: 10,
  stackPaddingRight: 10,
  stackVerticalPadding: 10,
  stackPaddingBottom: 10,
  stackPrimarySizing: 'FIXED',
  ...more,
})
const HUG = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'
const frame: Fields = { type: 'FRAME' }
const stroked: Fields = { strokePaints: solidFill(0, 0, 0), strokeWeight: 2 }

const mains = [
  frame,
  flow('HORIZONTAL'),
  flow('HORIZONTAL', { stackPrimarySizing: HUG, stackCounterSizing: HUG }),
  flow('VERTICAL', { stackPrimarySizing: HUG }),
]
/**
 * The order matters: for places inside a component, `buildScene` picks from the first four entries
 * only, which leaves out the grid, the frame with `resizeToFit` and the section.
 */
const homes = [
  frame,
  flow('HORIZONTAL'),
  flow('VERTICAL'),
  flow('VERTICAL', { stackPrimarySizing: HUG }),
  flow('GRID', { gridReflowEnabled: true }),
  { type: 'FRAME', resizeToFit: true },
  { type: 'SECTION' },
] as const satisfies Fields[]
const ties = ['MIN', 'MAX', 'CENTER', 'STRETCH', 'SCALE'] as const

/** Where the tested instance is: in a frame, or in a component, so that other instances show it. */
const places = ['in a frame', 'in an instance', 'in a slot', 'in a slot as it came'] as const

/**
 * `one` is a function because the layer is looked up again whenever a step needs it. The test
 * replaces `one` and `home` after detaching, where the ids of the layers have changed.
 */
interface Scene {
  engine: TestEngine
  one(): string
  home: string
  /** The outer instance, or the frame to which it was detached. */
  top: string | null
}

/**
 * Returns the first match in the whole document. The name must exist, as callers read `key` from
 * the result without a check.
 */
const named = ({ it }: TestEngine, name: string) => [...it.doc.all()].find((node) => node.rec.name === name)!

/**
 * Every choice comes from one random sequence, so two calls with the same seed and place make
 * equal scenes. An additional `pick` shifts all choices after it, and a seed then stands for a
 * different case.
 */
function buildScene(seed: number, place: (typeof places)[number]): Scene {
  const next = random(seed)
  const pick: Pick = (list) => list[Math.floor(next() * list.length)]!
  const isInside = place !== 'in a frame'
  const home = pick(isInside ? homes.slice(0, 4) : homes)
  // With null, the home lies directly on the page. Otherwise it gets a parent, 1:30, with or
  // without auto layout.
  const around = isInside ? null : pick([null, frame, flow('VERTICAL')])
  const tied: Fields = { horizontalConstraint: 'STRETCH', verticalConstraint: 'SCALE' }
  const box = (x: number, y: number): Fields => ({ size: { x, y } })
  // Layers 1:40 and 1:41 are targets for the steps that move the instance, one without and one
  // with auto layout. Layer 1:21 is the neighbour that the steps in `together` use.
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...pick(mains), ...box(120, 60), ...at(0, -400), ...stroked }),
      layer('1:2', '1:1', '!', { ...box(60, 40), ...at(10, 10), ...tied }),
      layer('1:3', '1:1', '"', { ...box(10, 10), ...at(90, 20), horizontalConstraint: 'MAX' }),
      ...(around ? [layer('1:30', '0:1', '"', { ...box(500, 500), ...at(50, 50), ...around })] : []),
      layer('1:20', around ? '1:30' : '0:1', '!', { ...box(400, 300), ...at(20, 30), ...tied, ...home }),
      layer('1:21', '1:20', '#', { ...box(50, 50), ...at(200, 100) }),
      layer('1:40', '0:1', '%', { ...frame, ...box(300, 300), ...at(800, 0) }),
      layer('1:41', '0:1', '&', { ...flow('VERTICAL'), ...box(300, 300), ...at(1200, 0) }),
      layer('1:42', '1:41', '!', box(50, 50)),
    ),
    1,
    kit,
  )
  // The frame keeps its id when it becomes a component, so 1:1 can be passed as `main` below.
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  const one = runCommandOrThrow(engine, 'INSERT_INSTANCE', {
    main: '1:1',
    parent: '1:20',
    x: 100,
    y: 100,
  })[0]!
  // The name is how the layer is found again later, also after detaching has given it another id.
  engine.setProps([one], { name: 'One' })
  if (!isInside && pick([false, false, false, true])) engine.setProps([one], at(60, 30, 0.4))
  if (pick([false, false, false, true]))
    runCommandOrThrow(engine, 'SCALE_LAYERS', { refs: [one], factor: 1.5 })
  engine.setProps([one], { horizontalConstraint: pick(ties), verticalConstraint: pick(ties) })
  if (pick([false, false, true])) engine.setProps([one], { stackPositioning: 'ABSOLUTE' })
  // Fills no axis, one axis or both. `size` works from the current values of the layer and its
  // parent, so this comes after the constraints and the positioning are set.
  for (const axis of pick<Axis[]>([[], ['x'], ['y'], ['x', 'y']])) size(engine, one, axis, 'FILL')
  if (!isInside) return { engine, one: () => named(engine, 'One').key, home: '1:20', top: null }

  const isSlot = place !== 'in an instance'
  // For a slot, the home is wrapped in a frame that becomes the component, because the home itself
  // is turned into the slot. Otherwise the home becomes the component.
  const card = isSlot ? runCommandOrThrow(engine, 'FRAME_SELECTION', { refs: ['1:20'] })[0]! : '1:20'
  // NONE is listed twice, so about half of the cards with a slot have no auto layout.
  const stackMode = isSlot && pick(['NONE', 'NONE', 'VERTICAL', 'HORIZONTAL'] as const)
  if (stackMode && stackMode !== 'NONE') {
    engine.setProps([card], { stackMode })
    for (const axis of pick<Axis[]>([[], ['x'], ['y'], ['x', 'y']])) size(engine, '1:20', axis, 'FILL')
  }
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: [card] })
  if (isSlot) runCommandOrThrow(engine, 'CONVERT_TO_SLOT', { refs: ['1:20'] })
  const top = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: card, x: 0, y: 1000 })[0]!
  // A layer shown by an instance has an id made of the instance and the layer in the component:
  // with `top` 5:1 and `one` 4:2 it is I5:1;4:2. Without a slot, the home is the component itself,
  // so its counterpart is the outer instance.
  if (place !== 'in a slot')
    return { engine, one: () => `I${top};${one}`, home: isSlot ? `I${top};1:20` : top, top }
  // The copy is a layer that the slot of this instance has in addition to those from the
  // component. Its own name tells it apart from the layers called One.
  const own = runCommandOrThrow(engine, 'DUPLICATE', { refs: [`I${top};${one}`] })
  engine.setProps(own, { name: 'Two' })
  return { engine, one: () => named(engine, 'Two').key, home: `I${top};1:20`, top }
}

/** Sets the sizing of a layer along one axis, with the same writes as the properties panel. */
function size(engine: TestEngine, ref: string, axis: Axis, sizing: Sizing) {
  const node = engine.readNode(ref)!
  const parent = engine.readNode(node.parentIndex!.guid as string)
  const changes = sizingChanges(node, parent, axis, sizing)
  // Some sizings need a change of the parent too, which is written before the fields of the layer.
  if (changes.parent) engine.setProps([parent!.guid], changes.parent)
  engine.setProps([ref], changes.node)
}

/**
 * A step gets the scene instead of ids, so that the same step can run on both scenes, each with
 * its own ids.
 */
type Step = (scene: Scene) => void

const write =
  (fields: Fields): Step =>
  ({ engine, one }) =>
    void engine.setProps([one()], fields)
const writeHome =
  (fields: Fields): Step =>
  ({ engine, home }) =>
    void engine.setProps([home], fields)
/**
 * A refused command isn't an error here. The pictures are compared anyway, so a command that works
 * on only one of the two scenes is noticed if it changes something visible.
 */
const command =
  (name: CommandName, args: object = {}, more: string[] = []): Step =>
  ({ engine, one }) =>
    void engine.runCommand(name, { refs: [one(), ...more], ...args })
const atHome =
  (name: CommandName, args: object = {}): Step =>
  ({ engine, home }) =>
    void engine.runCommand(name, { refs: [home], ...args })

/**
 * Makes six steps, one for each sizing on each axis. `of` is called when a step runs, so it gives
 * the id that is valid then.
 */
const sizings = (of: (scene: Scene) => string): Step[] =>
  (['x', 'y'] as const).flatMap((axis) =>
    (['FIXED', 'HUG', 'FILL'] as const).map(
      (sizing): Step =>
        (scene) =>
          size(scene.engine, of(scene), axis, sizing),
    ),
  )
const sized: Step[] = [
  ...sizings(({ one }) => one()),
  write({ stackPositioning: 'ABSOLUTE' }),
  write({ stackPositioning: 'AUTO' }),
  write({ size: { x: 90, y: 70 } }),
  write({ strokeWeight: 5 }),
]
const moved: Step[] = [
  ...ties.flatMap((tie) => [write({ horizontalConstraint: tie }), write({ verticalConstraint: tie })]),
  ...(['NONE', 'VERTICAL', 'HORIZONTAL'] as const).map((stackMode) => writeHome({ stackMode })),
  command('GROUP'),
  command('FRAME_SELECTION'),
  command('DUPLICATE'),
  command('OUTLINE_STROKE'),
  command('SCALE_LAYERS', { factor: 1.5 }),
  command('NUDGE', { dx: 10, dy: 0, resize: true }),
  command('NUDGE', { dx: 0, dy: 10, resize: true }),
  ...['0:1', '1:40', '1:41'].flatMap((to): Step[] => [
    ({ engine, one }) => void engine.moveNodes([one()], to, 0),
    ({ engine, one }) => {
      // DELETE gets no refs and works on the selection, so the layer is selected first. Its data
      // is encoded before it is deleted, as there is nothing left to copy afterwards.
      engine.setSelection([one()])
      const copied = engine.encodeSelectionKiwi({ cut: true })!
      engine.runCommand('DELETE', {})
      engine.pasteKiwi(copied, { into: to })
    },
  ]),
]
/** Commands that are applied to the instance together with a neighbouring layer. */
const together: Step[] = [command('GROUP', {}, ['1:21']), command('ADD_AUTO_LAYOUT', {}, ['1:21'])]
const atHomes: Step[] = [
  writeHome({ size: { x: 600, y: 500 } }),
  writeHome({ size: { x: 250, y: 200 } }),
  atHome('UNGROUP'),
  atHome('REMOVE_AUTO_LAYOUT'),
  atHome('ADD_AUTO_LAYOUT'),
  atHome('CONVERT_TO_SECTION'),
  atHome('CONVERT_TO_FRAME'),
  atHome('CREATE_COMPONENT'),
  atHome('SCALE_LAYERS', { factor: 0.5 }),
  atHome('GROUP'),
]
// removing auto layout isn't tested for a slot with the component's own layers, as these return to the component's
// positions
const slots: Step[] = [
  ...sizings(({ home }) => home),
  writeHome({ stackMode: 'VERTICAL' }),
  writeHome({ stackMode: 'HORIZONTAL' }),
]
/**
 * The steps that can be drawn for each place. In a slot as it came, they all act on the slot, and
 * the instance in it only shows their effect.
 */
const steps: Record<(typeof places)[number], Step[]> = {
  'in a frame': [...sized, ...moved, ...together, ...atHomes],
  'in an instance': sized,
  'in a slot': [...sized, ...moved, ...slots, writeHome({ stackSpacing: 30 })],
  'in a slot as it came': slots,
}

/**
 * Describes names, positions and sizes of all layers, without their types, to compare an instance with a detached one.
 */
function picture({ it }: TestEngine): string[] {
  const lines: string[] = []
  // Rounds to steps of 0.05, so that tiny differences in calculation don't count: 10.02 becomes
  // 10, and 10.03 becomes 10.05.
  const round = (value: number) => Math.round(value * 20) / 20 + 0
  const visit = (shown: Layer, depth: number) => {
    const { m00, m01, m10, m11, m02, m12 } = it.doc.pageMatrix(shown)
    const { x, y } = shown.laid.size
    // Gives 0 without stroke paints, so a weight that isn't visible makes no difference.
    const stroke = shown.get('strokePaints').length && shown.get('strokeWeight')
    const box = [m00, m01, m10, m11, m02, m12, x, y, stroke].map(round)
    // The indentation records the nesting, so layers with equal boxes but another parent give a
    // different picture.
    lines.push(`${' '.repeat(depth)}${shown.get('name')} ${box.join(' ')}`)
    for (const child of shown.children) visit(child, depth + 1)
  }
  // Each page is laid out before its sizes are read. Components that lie directly on the page are
  // left out.
  for (const page of it.doc.pages) {
    it.layOutPage(page)
    for (const node of page.nodes) if (node.type !== 'SYMBOL') visit(node, 0)
  }
  return lines
}

test.each(places)(
  'commands on an instance %s have the same visible result as on the detached frame',
  (place) => {
    for (let seed = FROM; seed < FROM + SEEDS; seed++) {
      const [asInstance, asFrame] = [buildScene(seed, place), buildScene(seed, place)]
      const { engine, top } = asFrame
      // Inside a component the outer instance is detached, otherwise the tested instance itself.
      runCommandOrThrow(engine, 'DETACH_INSTANCE', { refs: [top ?? asFrame.one()] })
      if (place === 'in an instance' || place === 'in a slot as it came') {
        // The component contains a layer called One as well, so the search is limited to the
        // detached frame, which has kept the id of the instance.
        const inner = engine.readNodes([top!], { subtree: true }).find(({ name }) => name === 'One')!.guid
        asFrame.one = () => inner
      }
      // The detached slot has a new id too. It is found as the parent of the tested layer, so
      // `one` must already be the replaced one.
      if (place.startsWith('in a slot'))
        asFrame.home = engine.readNode(asFrame.one())!.parentIndex!.guid as string
      // The steps have a random sequence of their own, so they don't depend on how many choices
      // `buildScene` has made.
      const next = random(seed + 1e6)
      // The second step starts from the result of the first. As soft expectations let the test go
      // on, a second failure with the same seed may only follow from the first.
      for (let i = 0; i < 2; i++) {
        const step = steps[place][Math.floor(next() * steps[place].length)]!
        for (const scene of [asInstance, asFrame]) step(scene)
        expect.soft(picture(asInstance.engine), `${seed}`).toEqual(picture(engine))
      }
      const reopened = testEngine()
      reopened.loadKiwi(asInstance.engine.encodeDocumentKiwi()!)
      expect.soft(picture(reopened), `${seed} opened again`).toEqual(picture(asInstance.engine))
    }
  },
  600_000,
)

test('a longer text in an instance keeps its width when its automatic width is turned off', () => {
  const text: Fields = { type: 'TEXT', textAutoResize: 'WIDTH_AND_HEIGHT', textData: { characters: 'Hi' } }
  const engine = testEngine(
    documentOf(layer('1:1', '0:1', '!', frame), layer('1:2', '1:1', '!', text)),
    1,
    kit,
  )
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  const word = `I${runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', x: 0, y: 1000 })[0]};1:2`
  engine.setProps([word], { textData: { characters: 'So many words that they need room' } })
  const { size } = engine.readNode(word)!
  // Makes sure that the text has really grown, as otherwise the comparisons below would also pass
  // with the width of the short text.
  expect(size!.x).toBeGreaterThan(100)
  for (const textAutoResize of ['HEIGHT', 'NONE'] as const) {
    engine.setProps([word], { textAutoResize })
    expect(engine.readNode(word)!.size).toEqual(size)
  }
})
