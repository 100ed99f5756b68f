/*
 * Drives the engine with pointer events over small documents and checks the stored interactions,
 * the selection and the emitted events. Before each test, `begin` loads a default document into
 * the shared `engine`, and many tests then replace it with their own. A new engine needs `look`
 * before any pointer event, since that attaches the input and turns on prototype links. The
 * pointer positions in the tests are worked out from the frames' positions, so moving a frame
 * means changing the drags that aim at it.
 */
import { beforeEach, expect, test } from 'vitest'
import type { EnginePrototypeAction, EnginePrototypeInteraction } from '../../src/shared/schema/index.ts'
import { PointerType } from '../engine.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'
import { CanvasInput } from '../input/input.ts'

const [START, CROSSED, END, OTHER] = ['1:1', '1:2', '1:3', '1:4'] as const
const at = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
const frame = (guid: string, position: string, x: number, y: number, more = {}) =>
  layer(guid, '0:1', position, {
    type: 'FRAME',
    transform: at(x, y),
    ...more,
  })
const to = (transitionNodeID: string): EnginePrototypeAction => ({
  connectionType: 'INTERNAL_NODE',
  navigationType: 'NAVIGATE',
  transitionNodeID,
})
/**
 * This action has no destination, so it draws no arrow. Placed before the links, it makes a link's
 * index among the actions differ from its index among the arrows.
 */
const count: EnginePrototypeAction = { connectionType: 'SET_VARIABLE' }
const on = (id: string, ...actions: EnginePrototypeAction[]): EnginePrototypeInteraction => ({
  id,
  event: { interactionType: 'ON_CLICK' },
  actions,
})

let engine: TestEngine

/**
 * With the camera at 0, 0 and zoom 1, a layer's position on the page is also its position under
 * the pointer.
 */
function look() {
  engine.it.input = new CanvasInput(engine.it)
  engine.setViewport(1000, 800, 1, 1000, 800)
  engine.setCamera({ x: 0, y: 0, zoom: 1 })
  engine.setViewOptions({ prototypeLinks: true })
}

/**
 * Loads a document in which START links to END at 600, 150. The arrows run to the right, across another frame; OTHER is
 * below.
 */
function begin(...prototypeInteractions: EnginePrototypeInteraction[]) {
  engine = testEngine(
    documentOf(
      frame(START, '!', 100, 100, { prototypeInteractions }),
      frame(CROSSED, '"', 300, 100),
      frame(END, '#', 600, 100),
      frame(OTHER, '$', 600, 400),
    ),
  )
  look()
}

/**
 * Presses at the first point, moves through the others and releases at the last. With a single
 * point there is no move, so it's a plain click.
 */
function drag(...way: [x: number, y: number][]) {
  const point = (type: PointerType, [x, y]: [number, number]) =>
    engine.pointer(type, x, y, 0, type === PointerType.UP ? 0 : 1, 0, 0.5, 1, 0, 0)
  point(PointerType.DOWN, way[0]!)
  for (const each of way.slice(1)) point(PointerType.MOVE, each)
  point(PointerType.UP, way.at(-1)!)
}
/**
 * A missing list counts as empty, so tests can compare with [] whether or not the field was ever
 * written.
 */
const interactions = () => engine.readNode(START)!.prototypeInteractions ?? []
const place = (ref: string) => engine.readNode(ref)!.transform!.m02

beforeEach(() => begin(on('5:1', count, to(OTHER), to(END))))

test('dragging an arrow’s end changes its destination, and dragging its middle moves the layer below', () => {
  const before = interactions()
  // The press is on the arrow but 250 pixels from its end at 600, beyond the 12 pixels that can be
  // dragged. It therefore goes to CROSSED, which moves by 380 - 350 = 30, from 300 to 330.
  drag([350, 150], [360, 150], [380, 150])
  expect(place(CROSSED)).toBe(330)
  // At 500 the arrow has no frame below it, so this drag has nothing to move and must not change
  // the link either.
  drag([500, 150], [500, 200], [500, 300])
  expect(interactions()).toEqual(before)
})

test('changing or deleting an arrow affects only its own action', () => {
  // 592 is 8 pixels before the arrow's end, so this drags the destination. The drop at 350, 150 is
  // inside CROSSED.
  drag([592, 150], [500, 150], [350, 150])
  expect(interactions()).toMatchObject([{ actions: [count, to(OTHER), to(CROSSED)] }])

  // Here the links are nested in the branches of a condition, so a change has to reach the right
  // action in the right branch and leave its siblings alone.
  const either: EnginePrototypeAction = {
    connectionType: 'CONDITIONAL',
    conditionalActions: [{ actions: [count, to(END)] }, { actions: [to(OTHER)] }],
  }
  begin(on('5:1', count, either))
  drag([592, 150], [500, 150], [350, 150])
  const branches = () => interactions()[0]!.actions![1]!.conditionalActions
  expect(branches()).toMatchObject([{ actions: [count, to(CROSSED)] }, { actions: [to(OTHER)] }])
  // Brings back the link to END, so that the arrow ends at 600, 150 again for the next drag.
  engine.undo()
  // Dropping the end on empty canvas removes the link. Only that action goes: `count` stays in its
  // branch, and the outer list keeps its two entries.
  drag([592, 150], [500, 200], [500, 300])
  expect(branches()).toMatchObject([{ actions: [count] }, { actions: [to(OTHER)] }])
  expect(interactions()[0]!.actions).toHaveLength(2)
})

test('Delete removes the selected arrow, even if its index has changed, and never its layer', () => {
  const [first, second, third] = [on('5:1', count), on('5:2', to(END)), on('5:3', to(OTHER))]
  const choose = () => drag([592, 150])
  const left = () => interactions().map(({ id }) => id)
  begin(first, second, third)
  choose()
  // Without `first`, the selected interaction 5:2 moves from index 1 to 0. Deleting by the old
  // index would remove 5:3 instead.
  engine.setProps([START], { prototypeInteractions: [second, third] })
  engine.runCommand('DELETE', {})
  expect(left()).toEqual(['5:3'])

  begin(first, second)
  choose()
  // Now the selected interaction itself is gone. Clicking the arrow also selected START, so Delete
  // must neither remove that layer nor fall back to 5:1.
  engine.setProps([START], { prototypeInteractions: [first] })
  engine.runCommand('DELETE', {})
  expect(left()).toEqual(['5:1'])
})

test('an interaction without a destination has an icon at its layer, and a click opens it', () => {
  // BACK names no destination layer, so there is no arrow to click. The expected index 1 is its
  // place among all interactions of the layer, including the one that has an arrow.
  const back: EnginePrototypeAction = { connectionType: 'BACK' }
  begin(on('5:1', to(OTHER)), on('5:2', back))
  engine.events()
  // click the icon in the upper right corner of the first frame
  drag([200, 100], [200, 100])
  expect(engine.events()).toContainEqual(
    expect.objectContaining({ type: 'PROTOTYPE_CONNECTION_SELECTED', node: START, index: 1 }),
  )
})

test('a selected layer that is tiny on the screen has a single handle next to it', () => {
  begin()
  engine.setCamera({ x: 0, y: 0, zoom: 0.1 })
  // At zoom 0.1, START covers 10 to 20 on the screen, less than the 16 pixels needed for handles
  // on its sides. The single handle is 16 pixels right of its edge: 20 + 16 = 36, at the middle
  // height 15. END covers 60 to 70, so the drop at 65 hits it.
  const pull = () => drag([36, 15], [50, 15], [65, 15])
  pull()
  expect(interactions()).toEqual([])
  engine.setSelection([START])
  pull()
  expect(interactions()).toMatchObject([{ actions: [to(END)] }])
})

test('clicking a handle selects its layer, and so does dropping a new arrow on nothing', () => {
  begin()
  engine.setSelection([OTHER])
  // Handles appear on the hovered layer, and 198 is just inside START, whose right edge is at 200.
  // The press at 201 is outside the frame but within 8 pixels of its handle. OTHER is selected
  // beforehand so that the change of selection shows.
  const hover = () => engine.pointer(PointerType.MOVE, 198, 150, 0, 0, 0, 0, 0, 0, 0)
  hover()
  drag([201, 150], [201, 150])
  expect(engine.getSelection().refs).toEqual([START])
  engine.setSelection([OTHER])
  hover()
  // The drop at 240 is in the gap between START, which ends at 200, and CROSSED, which begins at
  // 300.
  drag([201, 150], [220, 150], [240, 150])
  expect([engine.getSelection().refs, interactions()]).toEqual([[START], []])
})

test('clicking a link handle on the padding of a selected frame doesn’t edit the padding', () => {
  const padding = {
    stackHorizontalPadding: 20,
    stackPaddingRight: 20,
    stackVerticalPadding: 20,
    stackPaddingBottom: 20,
  }
  engine = testEngine(
    documentOf(
      frame(START, '!', 100, 100, { stackMode: 'HORIZONTAL', size: { x: 100, y: 100 }, ...padding }),
    ),
  )
  look()
  engine.setSelection([START])
  // The press at 110 is inside the left padding, which runs from 100 to 120. The second call, with
  // links hidden, proves that the same click does open the padding's editor.
  const asked = () => {
    drag([110, 150], [110, 150])
    return engine.events().filter(({ type }) => type === 'REQUEST_INLINE_EDIT').length
  }
  expect(asked()).toBe(0)
  engine.setViewOptions({ prototypeLinks: false })
  expect(asked()).toBe(1)
})

test('while prototype links are shown, dragging near a corner moves the frame instead of rounding its corners', () => {
  engine.setSelection([OTHER])
  const { m02: x, m12: y } = engine.readNode(OTHER)!.transform!
  const corner = () => {
    const { transform, cornerRadius = 0 } = engine.readNode(OTHER)!
    return [transform!.m02 - x, cornerRadius]
  }
  drag([x + 12, y + 12], [x + 20, y + 20], [x + 32, y + 32])
  expect(corner()).toEqual([20, 0])
  engine.setViewOptions({ prototypeLinks: false })
  // The frame is now at 620, 420, so this press is again 12 pixels inside its corner. It ends 22
  // pixels inside, which becomes the radius, while the position stays as it was.
  drag([x + 32, y + 32], [x + 40, y + 40], [x + 42, y + 42])
  expect(corner()).toEqual([20, expect.closeTo(22, 0)])
})

test('a layer inside an instance can have its own link', () => {
  engine = testEngine(
    documentOf(
      layer('2:1', '0:1', '!', { type: 'SYMBOL', transform: at(100, 500), size: { x: 100, y: 100 } }),
      layer('2:2', '2:1', '!', { type: 'ROUNDED_RECTANGLE', size: { x: 100, y: 100 } }),
      layer('2:3', '0:1', '"', {
        type: 'INSTANCE',
        transform: at(100, 100),
        size: { x: 100, y: 100 },
        symbolData: { symbolID: '2:1' },
      }),
      frame(END, '#', 600, 100),
      frame(OTHER, '$', 600, 400),
    ),
  )
  look()
  // The path of layer 2:2 as seen inside instance 2:3. The link must be stored for this path,
  // leaving the component's own layer 2:2 without interactions.
  const inner = 'I2:3;2:2'
  engine.setSelection([inner])
  const linked = () => engine.readNode(inner)!.prototypeInteractions?.[0]?.actions?.[0]?.transitionNodeID
  drag([200, 150], [400, 150], [650, 150])
  expect(linked()).toBe(END)
  expect(engine.readNode('2:2')!.prototypeInteractions).toBeUndefined()
  // The last drop left the pointer inside END. This moves it out of that frame before the press,
  // to 8 pixels from the end of the new arrow.
  engine.pointer(PointerType.MOVE, 592, 150, 0, 0, 0, 0.5, 1, 0, 0)
  drag([592, 150], [500, 300], [650, 450])
  expect(linked()).toBe(OTHER)
})

test('arrows are drawn for layers in a slot', () => {
  engine = testEngine(
    documentOf(
      frame('2:1', '!', 100, 600),
      layer('2:2', '2:1', '!', { type: 'FRAME', name: 'Slot' }),
      frame(END, '#', 600, 100),
    ),
  )
  // The order counts: 2:1 must be a component with its slot before an instance of it can be
  // inserted and offer slot content to fill.
  engine.runCommand('CREATE_COMPONENT', { refs: ['2:1'] })
  engine.runCommand('CONVERT_TO_SLOT', { refs: ['2:2'] })
  const [card] = engine.runCommand('INSERT_INSTANCE', { main: '2:1', x: 100, y: 100 }).created
  const content = engine.slotContent(`I${card};2:2`)!
  const button = layer('2:9', content, '!', { prototypeInteractions: [on('5:1', to(END))] })
  engine.applyChanges({ nodeChanges: [button] } as never, 'user')
  look()
  engine.events()
  // click the middle of the arrow
  drag([400, 150])
  expect(engine.events()).toContainEqual(
    expect.objectContaining({ type: 'PROTOTYPE_CONNECTION_SELECTED', node: '2:9' }),
  )
})

test('interactions inherited from a component have no arrow on the instance', () => {
  // The instance lists both interactions, but `ofMain` is also on its component and so counts as
  // inherited. Only `own` may get an arrow here.
  const [ofMain, own] = [on('5:1', to(END)), on('5:2', to(OTHER))]
  const symbolOverrides = [{ guidPath: { guids: [] }, prototypeInteractions: [ofMain, own] }]
  engine = testEngine(
    documentOf(
      frame('1:9', '!', 100, 600, { type: 'SYMBOL', prototypeInteractions: [ofMain] }),
      frame(START, '"', 100, 100, {
        type: 'INSTANCE',
        symbolData: { symbolID: '1:9', symbolOverrides },
        prototypeInteractions: [ofMain, own],
      }),
      frame(END, '#', 600, 100),
      frame(OTHER, '$', 600, 400),
    ),
  )
  look()
  // From the instance's right edge at 200, 150, an arrow to END at 600, 150 would have its middle
  // at 400, 150. The one to OTHER at 600, 450 has it at 400, 300.
  const chosen = (x: number, y: number) => {
    engine.events()
    drag([x, y])
    return engine.events().some(({ type }) => type === 'PROTOTYPE_CONNECTION_SELECTED')
  }
  // click the middle of each possible arrow
  expect([chosen(400, 150), chosen(400, 300)]).toEqual([false, true])
})
