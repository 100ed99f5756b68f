import { beforeEach, expect, test } from 'vitest'
import { PointerType } from '../engine.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'
import { CanvasInput } from '../input/input.ts'
import { annotatedLayersOf } from './annotated-layers.ts'
import { annotationHitBoxes } from './annotations.ts'

/**
 * On the page, SCREEN covers 100 to 300 in both directions and CARD, inside it, 120 to 220. OTHER
 * covers x = 400 to 500 and y = 100 to 200. USE is an instance of BUTTON, which contains LABEL.
 */
const [SCREEN, CARD, OTHER, BUTTON, LABEL, USE] = ['1:1', '1:2', '1:3', '1:4', '1:5', '1:6'] as const
/**
 * The position is relative to the parent, so CARD at 20, 20 in SCREEN is at 120, 120 on the page.
 */
const at = (x: number, y: number) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
const solid = { fillPaints: [{ type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 } }] }

let engine: TestEngine

beforeEach(() => {
  engine = testEngine(
    documentOf(
      layer(SCREEN, '0:1', '!', { type: 'FRAME', size: { x: 200, y: 200 }, ...at(100, 100) }),
      layer(CARD, SCREEN, '!', { ...at(20, 20), ...solid }),
      layer(OTHER, '0:1', '"', { ...at(400, 100), ...solid }),
      layer(BUTTON, '0:1', '#', { type: 'SYMBOL', ...at(600, 100) }),
      layer(LABEL, BUTTON, '!'),
      layer(USE, '0:1', '$', {
        type: 'INSTANCE',
        symbolData: { symbolID: BUTTON },
        ...at(600, 300),
      }),
    ),
  )
  engine.it.input = new CanvasInput(engine.it)
  engine.setViewport(1000, 800, 1, 1000, 800)
  // With this camera, page coordinates equal canvas coordinates, so the tests can press at a
  // layer's page position.
  engine.setCamera({ x: 0, y: 0, zoom: 1 })
})

/**
 * Presses at the first point, moves through the others and releases at the last one. With a single
 * point there is no move, which makes it a click.
 */
function drag(...way: [x: number, y: number][]) {
  const point = (type: PointerType, [x, y]: [number, number]) =>
    engine.pointer(type, x, y, 0, type === PointerType.UP ? 0 : 1, 0, 0.5, 1, 0, 0)
  point(PointerType.DOWN, way[0]!)
  for (const each of way.slice(1)) point(PointerType.MOVE, each)
  point(PointerType.UP, way.at(-1)!)
}
const place = (ref: string) => engine.readNode(ref)!.transform!.m02
const opened = () => engine.events().filter(({ type }) => type === 'ANNOTATION_OPEN')

// The opacity changes before Dev Mode starts, so its undo step lies below that of the measurement.
// Undo must stop at it, and reach it again once Dev Mode ends.
test('in Dev Mode undo reverts annotations but no changes of the design', () => {
  engine.setProps([CARD], { opacity: 0.5 })
  engine.setViewerMode(true, { devEdits: true, inspect: true })
  engine.command('MEASUREMENT_ADD', { from: CARD, to: SCREEN, side: 'LEFT', inner: 0.5 })
  expect(engine.devInfo().measurements).toHaveLength(1)
  expect(engine.undoState().canUndo).toBe(true)
  engine.undo()
  expect(engine.devInfo().measurements).toEqual([])
  expect(engine.undoState().canUndo).toBe(false)
  engine.undo()
  expect(engine.readNode(CARD)!.opacity).toBe(0.5)
  // Dragging CARD by 50 px must not move it either.
  drag([150, 150], [200, 150])
  expect(place(CARD)).toBe(20)
  engine.setViewerMode(false)
  engine.undo()
  expect(engine.readNode(CARD)!.opacity ?? 1).toBe(1)
})

// The first way joins a second note to the last step. The other exports and imports the history
// and never calls the note it gets.
test.each([
  ['that another joined', (note: () => void) => (engine.txnBeginAmend(''), note(), engine.txnCommit())],
  ['that was stored', () => engine.importUndoHistory(engine.exportUndoHistory())],
])('in Dev Mode undo takes back a step %s, where it only has notes', (_, follow) => {
  const note = (value: string) => () =>
    engine.setProps([CARD], { pluginData: [{ pluginID: 'a', key: 'b', value }] })
  engine.setViewerMode(true, { devEdits: true, inspect: true })
  engine.txnBegin('Note')
  note('1')()
  engine.txnCommit()
  follow(note('2'))
  expect(engine.undoState().canUndo).toBe(true)
  engine.undo()
  expect(engine.readNode(CARD)!.pluginData).toBeUndefined()

  // Now the last step contains a design change. Even with a note joined to it, Dev Mode may not
  // undo it, as that would revert the opacity too.
  engine.setViewerMode(false)
  engine.setProps([CARD], { opacity: 0.5 })
  engine.setViewerMode(true, { devEdits: true, inspect: true })
  follow(note('3'))
  expect(engine.undoState().canUndo).toBe(false)
})

test('the annotation tool opens a new annotation for the clicked layer, except for viewers', () => {
  engine.setTool('ANNOTATION')
  drag([150, 150])
  // The index -1 stands for an annotation that doesn't exist yet. The box is that of CARD on the
  // page, not its position in SCREEN.
  expect(opened()).toMatchObject([{ ref: CARD, index: -1, x: 120, y: 120, width: 100, height: 100 }])
  expect(engine.it.tool).toBe('MOVE')
  engine.setViewerMode(true, { inspect: true })
  engine.setTool('ANNOTATION')
  drag([150, 150])
  // Empty although the same test has already seen such an event, so this relies on events() not
  // returning earlier events again.
  expect(opened()).toEqual([])
})

test('a measurement connects the sides of two layers', () => {
  engine.setViewerMode(true, { devEdits: true, inspect: true })
  engine.setTool('MEASUREMENT')
  // Starts on the right edge of CARD (120 + 100 = 220) and ends on the left edge of OTHER at 400.
  drag([220, 170], [300, 170], [400, 170])
  expect(engine.readNode('0:1')!.annotationMeasurements).toMatchObject([
    { fromNode: CARD, toNode: OTHER, fromNodeSide: 'RIGHT' },
  ])
})

test('while one design is shown alone, other designs can’t be clicked', () => {
  const press = (x: number, y: number) => {
    drag([x, y])
    return engine.getSelection().refs
  }
  expect(press(450, 150)).toEqual([OTHER])
  engine.setFocus(SCREEN)
  // OTHER is outside SCREEN, so the click selects nothing, while CARD within it stays clickable.
  expect(press(450, 150)).toEqual([])
  expect(press(150, 150)).toEqual([CARD])
  engine.setFocus(null)
  expect(press(450, 150)).toEqual([OTHER])
})

test('annotations of a component also show on its instances', () => {
  const noted = () => annotatedLayersOf(engine.it.shownPage!).map(({ id }) => id)
  expect(noted()).toEqual([])
  engine.setProps([LABEL], { annotations: [{ label: 'Says what happens' }] })
  // A layer inside an instance has an id made of the instance's id and that of the component's
  // layer, here `I1:6;1:5`.
  expect(noted()).toEqual([LABEL, `I${USE};${LABEL}`])
  engine.runCommand('DELETE', { refs: [USE] })
  expect(noted()).toEqual([LABEL])
})

test('an annotation on a layer inside an instance belongs to that instance only', () => {
  const inside = `I${USE};${LABEL}`
  engine.setProps([inside], { annotations: [{ label: 'Only here' }] })
  expect(annotatedLayersOf(engine.it.shownPage!).map(({ id }) => id)).toEqual([inside])
})

test('an annotation card is next to the design, on the left if the right side is taken', () => {
  // SCREEN is centred on x = 200, so comparing with 200 tells on which side of it the card is.
  const cards = () => annotationHitBoxes(engine.it).map(({ ref, dot, box }) => [ref, dot, box.x > 200, box.y])
  engine.setProps([CARD], { annotations: [{ label: 'Red' }] })
  engine.setAnnotationView(true, true)
  // right of the screen that contains the card, at the height of the card
  expect(cards()).toEqual([[CARD, false, true, 120]])
  // Moves OTHER to x = 310, which leaves only 10 px beside SCREEN, whose right edge is at 300.
  engine.setProps([OTHER], { transform: { m00: 1, m01: 0, m02: 310, m10: 0, m11: 1, m12: 100 } })
  expect(cards()).toEqual([[CARD, false, false, 120]])
})

test('a right click on a frame’s name opens the frame’s context menu', () => {
  engine.setSelection([OTHER])
  // without a canvas, text can't be measured, so give every name the same width
  Object.assign(engine.it, { canvas: { pen: { measure: () => 60 } } })
  // SCREEN's name box lies above its top edge, from y = 80 to 98, and takes clicks from x = 100 to
  // 168: the measured 60 plus 8. OTHER is selected beforehand, so the menu must take its layer
  // from the name and not from the selection.
  const [x, y] = [110, 92]
  engine.pointer(PointerType.DOWN, x, y, 2, 2, 0, 0.5, 1, 0, 0)
  engine.pointer(PointerType.UP, x, y, 2, 0, 0, 0.5, 1, 0, 0)
  expect(engine.events().find(({ type }) => type === 'CONTEXT_MENU')).toMatchObject({ refs: [SCREEN] })
})
