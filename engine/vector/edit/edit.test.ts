/*
 * Tests path editing from input to stored result. A test builds layers in an in-memory engine,
 * drives an edit through pointer and key events or through runCommand, then reads the outcome from
 * the document, the undo history, engine events or rendered pixels. edited() creates the engine,
 * the edit and a Hand together; tests that need another starting state assemble these themselves.
 * Pointer positions are page positions, while network vertices are relative to their layer, so the
 * corner of a box at page (200, 100) is vertex (100, 0). Each test makes its own engine, so just
 * the loaded kit is shared.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, describe, expect, it } from 'vitest'
import { IDENTITY_MATRIX } from '../../../src/shared/geometry/matrix.ts'
import { emptyNetwork } from '../../../src/shared/look/network.ts'
import { parseAbsoluteSvgPath, pathBounds } from '../../../src/shared/look/path-data.ts'
import type { Paint } from '../../../src/shared/schema/index.ts'
import { runCommand } from '../../commands/run.ts'
import type { PointerInput } from '../../core-interfaces.ts'
import type { DocNode } from '../../doc/node.ts'
import { PointerType } from '../../engine.ts'
import { endVertices } from '../../geom/network-edits.ts'
import { CanvasInput } from '../../input/input.ts'
import type { EngineInstance } from '../../instance.ts'
import { createTestEngine, type Drawn, solidPaint, startPaintingInNode } from '../../look/fixture.ts'
import { networkOf, outlineOf } from '../../look/outline.ts'
import { hooks } from '../../parts.ts'
import { networkFromPath, networkLayerFields } from '../network.ts'
import { EditedPath } from './edited-path.ts'
import { gradientHandles } from './gradient.ts'
import { VectorEdit } from './vector-edit.ts'

/**
 * Assigned by beforeAll, so it is still undefined while the describe blocks are being collected.
 * Engines must therefore be created inside the test callbacks or in helpers called from them.
 */
let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

type Keys = Partial<Pick<PointerInput, 'shift' | 'alt' | 'primary' | 'clicks'>>

/** Creates a pointer event at 100 % zoom, where page units equal CSS pixels. */
const pointerAt = (type: PointerType, [x, y]: readonly [number, number], keys: Keys = {}): PointerInput => ({
  type,
  x,
  y,
  page: { x, y },
  button: 0,
  buttons: 1,
  shift: false,
  alt: false,
  primary: false,
  ctrl: false,
  pressure: 0.5,
  clicks: 1,
  kind: 0,
  time: 0,
  ...keys,
})

/** Simulates a user's pointer and keyboard input in a vector edit. */
class Hand {
  /**
   * The edit may be any mode that has handlePointer and handleKey, because nothing else of it is
   * used here. The blur and gradient tests rely on this when they cast engine.mode.
   */
  constructor(readonly edit: VectorEdit) {}

  send(type: PointerType, at: readonly [number, number], keys: Keys = {}) {
    this.edit.handlePointer(pointerAt(type, at, keys))
  }

  /** Drags from the first position through the others, and releases at the last one. */
  pull(places: readonly (readonly [number, number])[], keys: Keys = {}) {
    // With a single position the loop below has nothing to send, so the press is followed directly
    // by the release at the same place, which is a click. The list must not be empty, as its first
    // and last entries are read unconditionally.
    this.send(PointerType.DOWN, places[0], keys)
    for (const place of places.slice(1)) this.send(PointerType.MOVE, place, keys)
    this.send(PointerType.UP, places[places.length - 1], keys)
    return this
  }

  click(x: number, y: number, keys: Keys = {}) {
    // The modifier keys go into both the press and the release, because pull() passes the same
    // keys to each event it sends.
    return this.pull([[x, y]], keys)
  }

  press(key: string, shift = false) {
    // Only the key-down phase is sent, with the same string as code and key. There is no matching
    // key-up, so this can't be used to test a key that is held.
    this.edit.handleKey({
      phase: 'down',
      code: key,
      key,
      shift,
      alt: false,
      primary: false,
      ctrl: false,
      repeat: false,
    })
    return this
  }
}

/**
 * Spans 100 to 200 on both axes, with its centre at (150, 150). The positions in the tests below
 * are derived from these numbers, so changing them breaks many expectations at once.
 */
const box: Drawn = { x: 100, y: 100, w: 100, h: 100, fillPaints: [solidPaint(1, 0, 0)] }

/**
 * The edit receives every layer of the first page, in page order, so edit.paths[i] belongs to
 * layers[i] at the start. A test that wants a layer to be a mere neighbour has to take its path
 * out of the edit again.
 */
function edited(layers: Drawn[], tool = 'MOVE'): { engine: EngineInstance; edit: VectorEdit; hand: Hand } {
  const engine = createTestEngine(kit, layers)
  const edit = new VectorEdit(engine, engine.doc.pages[0].nodes)
  engine.setMode(edit)
  edit.setTool(tool)
  return { engine, edit, hand: new Hand(edit) }
}

/** Returns the bounds of a layer's path on the page: left, top, right, bottom. */
function onPage(engine: EngineInstance, node: DocNode) {
  // Adds just the translation of the page matrix to the local bounds, so the result is right only
  // for layers that are neither rotated nor scaled. Values are rounded to a tenth, which keeps a
  // snapped 250.5 distinguishable from 250 and 251.
  const b = pathBounds(outlineOf(node).line)
  const { m02, m12 } = engine.doc.pageMatrix(node)
  return b && [b.x0 + m02, b.y0 + m12, b.x1 + m02, b.y1 + m12].map((v) => Math.round(v * 10) / 10)
}
const first = (engine: EngineInstance): DocNode => engine.doc.pages[0].nodes[0]
/**
 * Copies each record one level deep, so a later write to a field of the live record doesn't alter
 * the snapshot. Nested values are shared with the document and would hide a change made to them in
 * place.
 */
const state = (engine: EngineInstance) => engine.doc.pages[0].nodes.map((n) => ({ ...n.rec }))

describe('moving points', () => {
  it('gives the handle to the segment in whose direction a corner is dragged', () => {
    const { edit, hand } = edited([box], 'BEND')
    hand.pull([
      [100, 100],
      [100, 120],
      [100, 140],
    ])
    const { vertices, segments } = edit.paths[0].net
    // Finds the top left corner without assuming a vertex order: its x is 0, and no other vertex
    // with x = 0 lies higher. Vertices with any other x pass the inner test and so don't take
    // part.
    const corner = vertices.findIndex(
      ({ x }, i) => x === 0 && vertices.every((v) => v.x || v.y >= vertices[i].y),
    )
    // The left side is the one segment with both ends at x = 0. The drag goes straight down along
    // it, so this side must receive the handle rather than the top side.
    const left = segments.find((s) => vertices[s.a].x === 0 && vertices[s.b].x === 0)!
    // The corner can be either end of the segment, and each end has its own handle fields. The
    // drag went from y = 100 to y = 140, hence a handle length of 40.
    expect(left.a === corner ? left.ay : left.by).toBe(40)
  })

  it('turns a shape into a path at the first change, and keeps its position on release', () => {
    const { engine, hand } = edited([box])
    const before = state(engine)
    // Opening the edit alone doesn't convert the layer; the type changes with the first
    // modification.
    expect(first(engine).type).toBe('ROUNDED_RECTANGLE')
    hand.pull([
      [200, 200],
      [230, 210],
      [260, 240],
    ])
    expect(first(engine).type).toBe('VECTOR')
    // The bottom right corner went from (200, 200) to (260, 240) while the opposite one stayed, so
    // the left and top bounds must still be 100 although the path got larger.
    expect(onPage(engine, first(engine))).toEqual([100, 100, 260, 240])
    expect(engine.steps.undoState().undoLabel).toBe('Move points')
    // A single undo has to bring back the old position and the old layer type, so the conversion
    // to a path belongs to the same step as the drag.
    engine.steps.undo()
    expect(state(engine)).toEqual(before)
  })

  it('reverts a cancelled drag', () => {
    const { engine, edit, hand } = edited([box])
    const before = state(engine)
    // The empty object adds no fields; its cast merely satisfies the type checker. Modifier keys
    // and the other omitted fields are therefore undefined in these events.
    edit.handlePointer({
      ...({} as PointerInput),
      type: PointerType.DOWN,
      x: 200,
      y: 200,
      page: { x: 200, y: 200 },
      button: 0,
      clicks: 1,
    })
    edit.handlePointer({
      ...({} as PointerInput),
      type: PointerType.MOVE,
      x: 260,
      y: 240,
      page: { x: 260, y: 240 },
    })
    // The document already changes during the drag, before any release. Without this check the
    // test would also pass if the move had done nothing.
    expect(state(engine)).not.toEqual(before)
    hand.press('Escape')
    expect(state(engine)).toEqual(before)
    // The reverted drag must not leave an empty step behind that a user would have to undo.
    expect(engine.steps.undoState().canUndo).toBe(false)
  })

  it.each([
    ['MOVE', 'UNDO'],
    ['MOVE', 'CANCEL'],
    ['PEN', 'UNDO'],
    ['PEN', 'CANCEL'],
  ])('accepts new input after a drag with %s was ended by %s', (tool, how) => {
    const { engine, edit } = edited([box], tool)
    // Events go through CanvasInput here instead of directly to the edit, so that its own tracking
    // of the pressed pointer is tested together with the edit's drag.
    const input = new CanvasInput(engine)
    engine.input = input
    const send = (type: number, x: number, y: number) =>
      input.handlePointer({
        ...({} as PointerInput),
        type,
        x,
        y,
        page: { x, y },
        button: 0,
        clicks: 1,
        kind: 0,
      })
    const before = state(engine)
    const press = () => {
      send(PointerType.DOWN, 200, 200)
      send(PointerType.MOVE, 230, 210)
      send(PointerType.MOVE, 260, 240)
    }
    press()
    expect(state(engine)).not.toEqual(before)
    if (how === 'UNDO') runCommand(engine, 'UNDO', {})
    else send(PointerType.CANCEL, 260, 240)
    // Ending the drag must restore the layers and also clear the edit's drag. A drag left in place
    // would be continued by the next move event.
    expect([state(engine), edit.drag]).toEqual([before, null])
    // The button is physically still down after UNDO or CANCEL, so a move and a release of the old
    // drag still arrive. They must not change the restored layers.
    send(PointerType.MOVE, 270, 250)
    send(PointerType.UP, 270, 250)
    expect(state(engine)).toEqual(before)
    // A fresh press must work normally again, and must be undoable with one step.
    press()
    send(PointerType.UP, 260, 240)
    expect(state(engine)).not.toEqual(before)
    engine.steps.undo()
    expect(state(engine)).toEqual(before)
  })

  it('ignores Delete while a point is being dragged', () => {
    const { engine, edit, hand } = edited([], 'PEN')
    hand.click(300, 300)
    // The second point exists as soon as the button goes down, and the button is still down when
    // Delete arrives. If Delete took effect, the following moves would refer to a point that is
    // gone.
    hand.send(PointerType.DOWN, [400, 300])
    hand.press('Delete')
    hand.send(PointerType.MOVE, [450, 330])
    hand.send(PointerType.UP, [450, 330])
    expect(edit.paths[0].net.vertices).toHaveLength(2)
    expect(engine.steps.undoState().undoLabel).toBe('Add point')
  })

  it('ends the pen’s path with the first Escape, and the edit with the second', () => {
    const { engine, edit, hand } = edited([box], 'PEN')
    // edited() sets the tool of the edit, while the expectations below also read engine.tool, so
    // that is set here. The edit is then made the current mode again after the tool change.
    engine.setTool('PEN')
    engine.setMode(edit)
    hand.click(300, 300).click(400, 300).press('Escape')
    // The first Escape must leave neither a running path nor any selected point, yet the edit and
    // its tool stay active.
    expect([edit.running, edit.paths.some((path) => path.vertices.size > 0)]).toEqual([null, false])
    expect([engine.mode, engine.tool]).toEqual([edit, 'PEN'])
    hand.press('Escape')
    expect([engine.mode, engine.tool]).toEqual([null, 'MOVE'])
  })

  it('snaps to ruler guides and to the points of nearby paths', () => {
    const star: Drawn = { type: 'REGULAR_POLYGON', x: 300, y: 40, w: 60, h: 60 }
    const { engine, edit, hand } = edited([box, star])
    // Takes the polygon out of the edit but leaves its layer on the page, so its points can serve
    // only as snapping targets.
    edit.paths.pop()
    engine.view.rulers = true
    engine.viewport = { ...engine.viewport, width: 800, height: 600 }
    const guid = { sessionID: 1, localID: 99 }
    engine.writeSystem((write) =>
      write.set(engine.doc.pages[0], { guides: [{ axis: 'X', offset: 250.5, guid }] }),
    )
    hand.pull([
      [200, 200],
      [240, 210],
      [253, 222],
    ])
    // The pointer ended at (253, 222). The guide at 250.5 is 2.5 units away and takes over x,
    // whereas y has no target nearby and keeps the pointer's value.
    expect(onPage(engine, first(engine))).toEqual([100, 100, 250.5, 222])
    // The polygon's top point is at x = 330. Snapping to objects is off, so only this point can attract the dragged
    // one.
    engine.view.snapToObjects = false
    // Starts at the position where the first drag left the corner. The pointer ends at x = 327, 3
    // units from the polygon's top point, so x becomes 330 while y stays 240.
    hand.pull([
      [250.5, 222],
      [300, 230],
      [327, 240],
    ])
    expect(onPage(engine, first(engine))).toEqual([100, 100, 330, 240])
  })

  it.each([
    ['MOVE', 251.2, 251],
    ['MOVE', 250.3, 250],
    ['PEN', 251.2, 251],
    ['PEN', 250.3, 250],
  ])('snaps a point to whole pixels when the pixel grid is visible: %s at %d', (tool, x, lands) => {
    const near: Drawn = { x: 250, y: 300, w: 50, h: 50 }
    const { engine, edit, hand } = edited([box, near], tool)
    // Keeps the second layer on the page as a neighbour whose left edge is at x = 250. At 251.2
    // the point must land on the nearest whole pixel, 251, and not be drawn to that edge.
    edit.paths.pop()
    engine.viewport = { ...engine.viewport, width: 2000, height: 2000 }
    // pointerAt() still gives x and page.x the same number at this zoom. The expected bounds are
    // page positions, so they compare with page.x.
    engine.camera = { ...engine.camera, zoom: 4 }
    Object.assign(engine.view, { pixelGrid: true, snapToPixelGrid: true })
    // The pen's first click lands on the box's corner and picks it up, so the second click extends
    // the same layer and both tools can share one expectation.
    if (tool === 'PEN') hand.click(200, 200).click(x, 220)
    else
      hand.pull([
        [200, 200],
        [220, 210],
        [x, 220],
      ])
    expect(onPage(engine, first(engine))).toEqual([100, 100, lands, 220])
  })

  it('selects the points inside a lasso', () => {
    const { edit, hand } = edited([box], 'LASSO')
    const around = [
      [90, 90],
      [210, 90],
      [210, 110],
      [110, 110],
      [110, 210],
      [90, 210],
    ] as const
    // Returns the selected vertices as text in layer coordinates. The set holds indices, whose
    // order depends on how points were selected, so callers sort the result before they compare
    // it.
    const chosen = () =>
      [...edit.paths[0].vertices].map((i) => edit.paths[0].net.vertices[i]).map(({ x, y }) => `${x},${y}`)
    // The polygon is L-shaped and encloses three corners of the box. The corner at (200, 200) lies
    // in its notch: a lasso that used only the bounding rectangle would wrongly select it too.
    hand.pull(around)
    expect(chosen().sort()).toEqual(['0,0', '0,100', '100,0'])
    const corner = [
      [190, 90],
      [210, 90],
      [210, 110],
      [190, 110],
    ] as const
    // Alt subtracts the enclosed corner (100, 0) from the selection, and Shift adds it again
    // below. Without a modifier, the same small lasso would have to replace the selection.
    hand.pull(corner, { alt: true })
    expect(chosen().sort()).toEqual(['0,0', '0,100'])
    hand.pull(corner, { shift: true })
    expect(chosen()).toHaveLength(3)
  })

  it('applies selection commands to points, not to layers', () => {
    const { engine, edit, hand } = edited([box, { ...box, x: 400 }])
    const chosen = () => edit.paths.map((path) => path.vertices.size)
    runCommand(engine, 'SELECT_ALL')
    expect(chosen()).toEqual([4, 4])
    hand.click(100, 100)
    runCommand(engine, 'SELECT_INVERSE')
    // The click reduced the selection to one corner of the first box. The inverse covers both
    // paths: 4 - 1 = 3 points in the first and all 4 in the second.
    expect(chosen()).toEqual([3, 4])
    runCommand(engine, 'SELECT_NONE')
    expect(chosen()).toEqual([0, 0])
    hand.click(100, 100)
    runCommand(engine, 'DELETE')
    // Removing one corner without healing also removes the two sides that met there, so 4 - 2 = 2
    // segments remain and the path is open.
    expect(edit.paths[0].net.segments).toHaveLength(2)
    // Layers given in `refs` are deleted as a whole, whatever points are selected.
    runCommand(engine, 'DELETE', { refs: [edit.paths[1].node.key] })
    expect(engine.doc.pages[0].nodes).toHaveLength(1)
    // Selecting what is already selected must not count as leaving the edited layer.
    engine.selectAsUser(engine.selection)
    expect(engine.mode).toBe(edit)
    // Selecting another layer in the layer list or a menu ends vector editing.
    engine.selectAsUser(['0:1'])
    expect(engine.mode).toBeNull()
  })

  it('ends when a command selects another layer, which Delete then removes', () => {
    const { engine, edit } = edited([box])
    // The engine's selection has to name the edited layer first, since the commands below act on
    // it or replace it.
    engine.selectAsUser([edit.paths[0].node.key])
    engine.setMode(edit)
    runCommand(engine, 'FLIP_HORIZONTAL')
    expect(engine.mode).toBe(edit)
    // Grouping makes the new group the selection. The edited layer is no longer the selected one,
    // so the mode ends, and the Delete that follows removes a layer instead of points.
    runCommand(engine, 'GROUP')
    expect(engine.mode).toBeNull()
    runCommand(engine, 'DELETE')
    expect(engine.doc.pages[0].nodes).toHaveLength(0)
  })

  it('ends when undo restores the selection of another layer', () => {
    const { engine, edit, hand } = edited([box, { ...box, x: 400 }])
    const [own, other] = engine.doc.pages[0].nodes.map(({ key }) => key)
    engine.selectAsUser([other])
    // Creates an undo step while the other layer is selected. Undoing it later restores that
    // selection, which is what has to end the edit.
    runCommand(engine, 'FLIP_HORIZONTAL')
    engine.selectAsUser([own])
    engine.setMode(edit)
    hand.pull([
      [200, 200],
      [230, 210],
    ])
    // The first undo takes back the dragged point, whose step belongs to the edited layer, so the
    // mode must survive it. The second one reaches the flip.
    runCommand(engine, 'UNDO')
    expect(engine.mode).toBe(edit)
    runCommand(engine, 'UNDO')
    expect([engine.mode, engine.selection]).toEqual([null, [other]])
  })

  it('selects points with a rectangle, deletes them with and without healing, and removes an empty layer', () => {
    const { engine, edit, hand } = edited([{ ...box, type: 'ELLIPSE' }])
    // Starts outside the ellipse, so it draws a selection rectangle. Of the four points on the
    // ellipse, only the rightmost one at (200, 150) lies between x = 190 and 230.
    hand.pull([
      [190, 90],
      [230, 210],
    ])
    expect(edit.paths[0].vertices.size).toBe(1)
    // Shift+Delete heals: the neighbours of the removed point are connected, so four segments
    // become three. Without healing two would remain.
    hand.press('Delete', true)
    expect(edit.paths[0].net.segments).toHaveLength(3)
    expect(first(engine).get('vectorData')).toBeTruthy()
    hand.pull([
      [0, 0],
      [400, 400],
    ])
    // All remaining points are selected now. A layer without any points has nothing to show, so it
    // must disappear together with them.
    hand.press('Delete')
    expect(engine.doc.pages[0].nodes).toHaveLength(0)
  })
})

describe('the pen', () => {
  it('draws a closed, filled shape with one undo step per point', () => {
    const { engine, edit, hand } = edited([], 'PEN')
    hand.click(10, 10).click(110, 10)
    // Dragging while placing the third point pulls out its handles, so this corner is curved. That
    // is why only the left and top bounds are compared further down.
    hand.pull([
      [110, 110],
      [80, 140],
    ])
    // Clicking the first point closes the path instead of adding a fourth vertex, which leaves
    // three segments, one region and no running path.
    hand.click(10, 10)
    const node = first(engine)
    expect(edit.running).toBeNull()
    expect(edit.paths[0].net).toMatchObject({
      segments: { length: 3 },
      regions: [{ loops: [{ length: 3 }] }],
    })
    expect(onPage(engine, node)?.slice(0, 2)).toEqual([10, 10])
    // Three placed points and the closing click make four steps. The last undo removes the first
    // point, and the layer with it.
    for (let i = 0; i < 4; i++) engine.steps.undo()
    expect(engine.doc.pages[0].nodes).toHaveLength(0)
  })

  it('continues from the last remaining point after undo and redo', () => {
    const { engine, edit, hand } = edited([], 'PEN')
    // Undoes one step, or redoes one if the argument is true, and then takes the pending events,
    // as a client would after each action.
    const undone = (redo = false) => {
      engine.steps.undo(0, redo)
      engine.takeEvents()
    }
    hand.click(10, 10).click(110, 10).click(110, 110)
    undone()
    undone(true)
    undone()
    hand.click(60, 60)
    expect(edit.paths[0].net).toMatchObject({ vertices: { length: 3 }, segments: { length: 2 } })
    // After undo, redo and undo, vertices 0 and 1 remain. The new vertex 2 must be connected to
    // vertex 1, not to the removed third point or to the start.
    expect(edit.paths[0].net.segments.at(-1)).toMatchObject({ a: 1, b: 2 })
    // Undo doesn't resume a path that was ended with Escape.
    hand.press('Escape')
    undone()
    expect(edit.running).toBeNull()
  })

  it('stays the current tool when its first point is undone', () => {
    const { engine, hand } = edited([], 'PEN')
    engine.setTool('PEN')
    hand.click(10, 10)
    engine.steps.undo()
    engine.takeEvents()
    // The undone point must still be redoable even though undoing it ended the mode.
    expect([engine.mode, engine.tool, engine.steps.undoState().redoLabel]).toEqual([null, 'PEN', 'Add point'])
  })

  it('leaves no layer and no undo step for a path with a single point', () => {
    const { engine, edit, hand } = edited([], 'PEN')
    engine.setMode(edit)
    hand.click(10, 10)
    engine.setMode(null)
    expect(engine.doc.pages[0].nodes).toHaveLength(0)
    // Checks that the discarded point left no step whose undo would bring the layer back.
    engine.steps.undo()
    expect(engine.doc.pages[0].nodes).toHaveLength(0)
  })

  it('draws at the pointer in a frame with auto layout, which positions the path once it is finished', () => {
    const row = { type: 'FRAME', stackMode: 'HORIZONTAL', stackPrimarySizing: 'FIXED', w: 400 } as const
    const engine = createTestEngine(kit, [{ ...row, h: 200, stackSpacing: 10, children: [{ w: 100 }] }])
    const edit = new VectorEdit(engine, []).withTool('PEN')
    engine.setMode(edit)
    new Hand(edit).click(150, 20).click(190, 20).click(190, 60)
    // The first child is the 100 wide layer that was already in the frame, so the drawn path is
    // the second one.
    const [, node] = first(engine).nodes
    expect(onPage(engine, node)).toEqual([150, 20, 190, 60])
    // While the path is being drawn, the event names it as lying above the layout. This lets it
    // stay under the pointer instead of jumping to its place in the row.
    expect(engine.takeEvents().findLast(({ type }) => type === 'VECTOR_EDIT')).toMatchObject({
      aboveFlow: [node.key],
    })
    engine.setMode(null)
    engine.updateDerivedState()
    // Once finished, the path follows the first child: 100 wide plus a spacing of 10 gives x =
    // 110, and y becomes 0. Its size of 40 by 40 is unchanged.
    expect(onPage(engine, node)).toEqual([110, 0, 150, 40])
    // This undo must remove the third point and nothing else. The remaining horizontal line has
    // height 0 and still sits at x = 110, so the placement is not a step of its own.
    engine.steps.undo()
    engine.updateDerivedState()
    expect(networkOf(node)?.vertices).toHaveLength(2)
    expect(onPage(engine, node)).toEqual([110, 0, 150, 0])
  })

  it('keeps a path in the auto layout after a point was undone, and can redo this point', () => {
    const row = { type: 'FRAME', stackMode: 'HORIZONTAL', stackPrimarySizing: 'FIXED', w: 400 } as const
    const engine = createTestEngine(kit, [{ ...row, h: 200, stackSpacing: 10, children: [{ w: 100 }] }])
    const edit = new VectorEdit(engine, []).withTool('PEN')
    engine.setMode(edit)
    new Hand(edit).click(150, 20).click(190, 20).click(190, 60)
    engine.steps.undo()
    // Leaves the edit while a point is undone, so the redo below runs without an active edit and
    // still has to restore the path in its laid out position.
    engine.setMode(null)
    engine.steps.undo(0, true)
    engine.updateDerivedState()
    expect(onPage(engine, first(engine).nodes[1])).toEqual([110, 0, 150, 40])
  })

  it('continues a path from an open end, and splits a clicked segment', () => {
    const { engine, edit, hand } = edited(
      [{ type: 'LINE', x: 100, y: 100, w: 100, h: 0, strokePaints: [solidPaint(0, 0, 0)] }],
      'PEN',
    )
    // The click hits the middle of the line, so it inserts a vertex there and raises the count
    // from 2 to 3.
    hand.click(150, 100)
    expect(edit.paths[0].net.vertices).toHaveLength(3)
    // The first click picks up the open end at (200, 100), and the second one extends the path
    // from there by a vertical segment.
    hand.click(200, 100).click(200, 200)
    expect(onPage(engine, first(engine))).toEqual([100, 100, 200, 200])
  })
})

describe('freehand drawing', () => {
  it('keeps an unfinished stroke when the window loses focus, as one undo step', () => {
    const engine = createTestEngine(kit, [])
    const hands = new CanvasInput(engine)
    engine.input = hands
    engine.setTool('PENCIL')
    const send = (type: PointerType, x: number) => hands.handlePointer(pointerAt(type, [x, 100]))
    for (const from of [100, 300]) {
      send(PointerType.DOWN, from)
      for (let x = from; x <= from + 100; x += 10) send(PointerType.MOVE, x)
      // Losing focus ends the stroke at from + 100. The events at from + 150 belong to a button
      // that was pressed before, so they must neither lengthen this stroke nor start another one.
      hands.handleBlur()
      send(PointerType.MOVE, from + 150)
      send(PointerType.UP, from + 150)
    }
    const drawn = () => engine.doc.pages[0].nodes.map((node) => onPage(engine, node))
    expect(drawn()).toEqual([
      [100, 100, 200, 100],
      [300, 100, 400, 100],
    ])
    // One of the two strokes remains, so a stroke is a single step however many moves it took.
    engine.steps.undo()
    expect(drawn()).toHaveLength(1)
  })
})

describe('other tools', () => {
  it('bends a segment through the pointer', () => {
    const { engine, hand } = edited([box], 'BEND')
    hand.pull([
      [150, 100],
      [150, 70],
      [150, 60],
    ])
    // The pointer ends at y = 60, and the curve's highest point is where it passes through the
    // pointer. The precision of 0 digits allows a deviation below 0.5.
    expect(onPage(engine, first(engine))?.[1]).toBeCloseTo(60, 0)
  })

  it('empties and fills areas', () => {
    const { engine, edit, hand } = edited([box], 'PAINT_BUCKET')
    hand.click(150, 150)
    expect(edit.paths[0].net.regions).toHaveLength(0)
    hand.click(150, 150)
    expect(edit.paths[0].net.regions).toHaveLength(1)
    expect(onPage(engine, first(engine))).toEqual([100, 100, 200, 200])
  })

  it('cuts a filled shape into two closed halves', () => {
    const { edit, hand } = edited([box], 'CUT')
    // The cut runs from above the box to below it, so it crosses the outline twice and separates
    // the filled area completely.
    hand.pull([
      [150, 50],
      [150, 250],
    ])
    expect(edit.paths[0].net.regions).toHaveLength(2)
  })

  it('keeps a filled shape whole if the cut ends inside it, and opens an unfilled one', () => {
    // Has an outline but no fill. The same partial cut is thus applied to a filled and an unfilled
    // shape in one test.
    const line = { ...box, x: 300, fillPaints: [], strokePaints: [solidPaint(0, 0, 1)] }
    const { engine, edit, hand } = edited([box, line], 'CUT')
    for (const x of [150, 350])
      hand.pull([
        [x, 50],
        [x, 150],
      ])
    // The helper colours() is declared further down in this describe block. That works because
    // test callbacks run after the whole block has been evaluated.
    expect(colours(engine, [120, 150], [180, 150])).toEqual(['100', '100'])
    expect(first(engine).type).toBe('ROUNDED_RECTANGLE')
    // The filled box keeps one region and four vertices, and above it even keeps its layer type.
    // The unfilled outline is cut at its top side, which replaces that crossing with two open
    // ends: 4 + 2 = 6 vertices and no region.
    expect(edit.paths.map(({ net }) => [net.regions.length, net.vertices.length])).toEqual([
      [1, 4],
      [0, 6],
    ])
  })

  it('erases the part of a path under the eraser and leaves open ends', () => {
    const { edit, hand } = edited([box], 'ERASE')
    hand.click(150, 100)
    const { net } = edit.paths[0]
    expect(net.regions).toHaveLength(0)
    // The click is at local x = 50 and the eraser reaches 10 units to each side, so one of the new
    // ends lies at x = 40 on the top side.
    expect(net.vertices.some((v) => Math.abs(v.x - 40) < 1 && v.y === 0)).toBe(true)
  })

  it('erases every part of a curve under the eraser with one click', () => {
    // A narrow arch that rises from (0, 0) to y = 90 and comes back to (12, 0). At y = 40 its two
    // branches are about 8 units apart, so one eraser click can touch both.
    const bend = networkFromPath(parseAbsoluteSvgPath('M0 0C10 120 10 120 12 0')!)
    const { edit, hand } = edited([box], 'ERASE')
    edit.changePaths('Draw', () => bend)
    hand.click(106, 140)
    const { vertices, segments } = edit.paths[0].net
    // Erasing a piece from each branch leaves the two feet and the arch's far end, which makes
    // three segments.
    expect(segments).toHaveLength(3)
    // The click is at local (6, 40). No remaining vertex may lie within the eraser's radius of 10;
    // the slightly smaller limit allows for numeric error.
    for (const { x, y } of vertices) expect(Math.hypot(x - 6, y - 40)).toBeGreaterThan(9.99)
  })

  it('joins the areas of two layers into one shape', () => {
    const two = [box, { ...box, x: 150, y: 150 }]
    const { engine, edit, hand } = edited(two, 'SHAPE_BUILDER')
    // The boxes overlap between 150 and 200, which gives three areas: each box without the
    // overlap, and the overlap itself. The diagonal has a position in every one of them.
    hand.pull([
      [110, 110],
      [175, 175],
      [240, 240],
    ])
    expect(engine.doc.pages[0].nodes).toHaveLength(1)
    expect(edit.paths[0].net.regions).toHaveLength(1)
    expect(onPage(engine, first(engine))).toEqual([100, 100, 250, 250])
  })

  /**
   * Returns the colours at some positions on the page, each as three digits (0 or 1) for red, green and blue, or "-"
   * where nothing is painted.
   */
  const colours = (engine: EngineInstance, ...places: [number, number][]) =>
    places.map(([x, y]) => {
      // Renders one page unit into one pixel, so the sample covers the square from (x, y) to (x +
      // 1, y + 1). Sample positions should stay clear of edges, where colours would mix.
      const [r, g, b] = hooks.calls.renderRegionPixels!(engine, {
        x,
        y,
        w: 1,
        h: 1,
        width: 1,
        height: 1,
      })!.pixels
      // A red value of 245 is taken to mean that nothing is painted there. A test paint must not
      // produce this value, which holds for the pure colours used here.
      return r === 245 ? '-' : [r, g, b].map((v) => Math.round(v / 255)).join('')
    })
  const blue = { ...box, fillPaints: [solidPaint(0, 0, 1)] }

  it.each([
    [
      'merges areas across a shared edge, even if the pointer moves fast',
      [
        [110, 150],
        [290, 150],
      ],
      {},
      ['100', '100', '100'],
      2,
    ],
    [
      'deletes an area and keeps the colours of the others',
      [[150, 150]],
      { alt: true },
      ['-', '001', '100'],
      2,
    ],
    ['separates a clicked area from its neighbours', [[250, 150]], {}, ['100', '001', '100'], 3],
  ] as const)('the shape builder %s', (_, way, keys, seen, regions) => {
    // Red, blue and red boxes stand side by side and touch at x = 200 and x = 300. In the first
    // case just two positions are given, one in the red and one in the blue box, and the merged
    // area takes the red of the first.
    const { engine, edit, hand } = edited([box, { ...blue, x: 200 }, { ...box, x: 300 }], 'SHAPE_BUILDER')
    hand.pull(way, keys)
    expect(colours(engine, [150, 150], [250, 150], [350, 150])).toEqual(seen)
    // The list has a single entry because the three layers have become one path, whatever was done
    // with the areas.
    expect(edit.paths.map(({ net }) => net.regions.length)).toEqual([regions])
  })

  it('an area merged with the shape builder can be recoloured', () => {
    // The boxes overlap between 150 and 200. The drag starts in the blue part, crosses the overlap
    // and ends in the red part, so the merged area had several colours before.
    const { engine, hand } = edited([{ ...blue, x: 150 }, box], 'SHAPE_BUILDER')
    hand.pull([
      [220, 150],
      [170, 150],
      [120, 150],
    ])
    engine.setMode(null)
    const [path] = engine.doc.pages[0].nodes
    // Both sampled places must turn green. An area that kept a colour of its own from merging
    // would ignore the layer's new fill.
    engine.write('Colour', (write) => write.set(path, { fillPaints: [solidPaint(0, 1, 0)] }))
    expect(colours(engine, [120, 150], [220, 150])).toEqual(['010', '010'])
  })

  it('the shape builder keeps holes', () => {
    const ring = {
      ...box,
      type: 'ELLIPSE',
      arcData: { startingAngle: 0, endingAngle: 2 * Math.PI, innerRadius: 0.5 },
    } as const
    const { engine, hand } = edited([ring, { ...box, x: 190 }], 'SHAPE_BUILDER')
    // The hole has a radius of 25 around (150, 150), so at this height the ring's right band runs
    // from x = 175 to 200. The drag starts inside that band and ends in the box, without passing
    // through the hole.
    hand.pull([
      [185, 150],
      [250, 150],
    ])
    expect(colours(engine, [110, 150], [150, 150], [250, 150])).toEqual(['100', '-', '100'])
  })

  it('fills a closed path without paints at the first click', () => {
    const { engine, hand } = edited([{ ...box, fillPaints: [] }], 'PAINT_BUCKET')
    hand.click(150, 150)
    // A layer without any fill has no colour to reuse, so the bucket supplies white.
    expect(colours(engine, [150, 150])).toEqual(['111'])
  })

  it('cuts only the areas that the line crosses, and keeps colours after flattening and simplifying', () => {
    const engine = createTestEngine(kit, [box, { ...blue, y: 300 }])
    runCommand(engine, 'FLATTEN', { refs: engine.doc.pages[0].nodes.map((n) => n.key) })
    // This edit isn't made the engine's mode; Hand passes events to it directly. It must be
    // created after flattening, because it edits the layer that results from that command.
    const edit = new VectorEdit(engine, [first(engine)]).withTool('CUT')
    new Hand(edit).pull([
      [150, 50],
      [150, 250],
    ])
    // The cut line ends at y = 250 and the blue box begins at y = 300. The red area becomes two
    // and the blue one stays whole, which makes three.
    expect(edit.paths[0].net.regions).toHaveLength(3)
    runCommand(engine, 'VECTOR_SIMPLIFY', { refs: [first(engine).key] })
    // Applies what the simplify command prepared, so the colours are compared on the final network
    // with its regions.
    hooks.calls.pathTool?.(engine, { op: 'apply' })
    expect(colours(engine, [120, 150], [180, 150], [150, 350])).toEqual(['100', '100', '001'])
  })

  it('draws each corner with its point’s own join style', () => {
    const stroked = {
      ...box,
      strokePaints: [solidPaint(0, 0, 1)],
      strokeWeight: 40,
      strokeAlign: 'CENTER',
    } as Drawn
    const { engine, edit } = edited([stroked])
    edit.changePaths('Join', ({ net, table }) => {
      // The style is registered in the table and the vertex refers to it, so other vertices keep
      // their own join. Vertex 0 is the top left corner here.
      net.vertices[0].style = table.findOrAddStyle(0, { strokeJoin: 'BEVEL' })
      return net
    })
    // The stroke is 40 wide and centred, so its outer corner is at (80, 80). The bevel cuts it off
    // along x + y = 180: the sample at (83, 83) sums to 166 and is empty, while the mirrored
    // sample at the unchanged right corner is painted.
    expect(colours(engine, [83, 83], [216, 83], [150, 83])).toEqual(['-', '001', '001'])
  })

  it('erases part of a long line even if the pointer crosses it fast', () => {
    const line: Drawn = { type: 'LINE', x: 0, y: 100, w: 5000, h: 0, strokePaints: [solidPaint(0, 0, 0)] }
    const { edit, hand } = edited([line], 'ERASE')
    // Both positions are 50 units from the line, well beyond the eraser's reach of 10. The line is
    // hit only if the way between the two events counts as erased.
    hand.pull([
      [120, 50],
      [120, 150],
    ])
    expect(edit.paths[0].net.segments).toHaveLength(2)
  })

  it('widens a stroke at one position', () => {
    const { engine, hand } = edited(
      [{ type: 'LINE', x: 100, y: 100, w: 100, h: 0, strokePaints: [solidPaint(0, 0, 0)], strokeWeight: 4 }],
      'VARIABLE_WIDTH',
    )
    hand.pull([
      [150, 100],
      [150, 110],
      [150, 120],
    ])
    const [point] = first(engine).get('variableWidthPoints') ?? []
    // The click at the middle of the line gives position 0.5. The pointer ends 20 units from the
    // line, and 20 divided by the stroke weight of 4 gives 5 on both sides.
    expect([point.position, point.ascent, point.descent].map((v) => Math.round((v ?? 0) * 10) / 10)).toEqual([
      0.5, 5, 5,
    ])
    hand.press('Delete')
    // Removing the last width point clears the field instead of leaving an empty list.
    expect(first(engine).get('variableWidthPoints')).toBeUndefined()
  })
})

describe('commands on points', () => {
  const selected = () => {
    const all = edited([box])
    // The rectangle covers x = 190 to 230 and y = 90 to 230, so it selects the two right corners
    // of the box and neither of the left ones.
    all.hand.pull([
      [190, 90],
      [230, 230],
    ])
    return all
  }

  it('moves the selected points and sets their corner radius', () => {
    const { engine } = selected()
    // The given x is a page position and applies to both selected points, so the right side moves
    // from 200 to 300.
    expect(runCommand(engine, 'VECTOR_SET_POINTS', { x: 300 }).status).toBe(0)
    expect(onPage(engine, first(engine))).toEqual([100, 100, 300, 200])
    runCommand(engine, 'VECTOR_SET_POINTS', { cornerRadius: 20 })
    expect(outlineOf(first(engine)).line.verbs.filter((v) => v === 3)).toHaveLength(2)
    // Moving and rounding are two steps. The first command also turned the rectangle into a path,
    // so undoing both must restore the original type.
    engine.steps.undo()
    engine.steps.undo()
    expect(first(engine).type).toBe('ROUNDED_RECTANGLE')
  })

  it('close a path of two halves by joining one pair of ends after the other', () => {
    // Both halves run between (40, 0) and (40, 80), but they are separate subpaths. Each of the
    // two places therefore has two vertices that coincide without being connected.
    const path = parseAbsoluteSvgPath('M40 0C0 0 0 80 40 80M40 80C80 80 80 0 40 0')!
    const engine = createTestEngine(kit, [box])
    engine.write('Draw', (write) => {
      write.set(first(engine), {
        type: 'VECTOR',
        ...networkLayerFields(engine.doc, networkFromPath(path), IDENTITY_MATRIX),
      })
    })
    const edit = new VectorEdit(engine, [first(engine)])
    engine.setMode(edit)
    const [drawn] = edit.paths
    // Selects exactly the given vertices, joins them and returns the selection afterwards. The
    // indices refer to the network as it is at the time of the call.
    const join = (...ends: number[]) => {
      drawn.vertices.clear()
      for (const end of ends) drawn.vertices.add(end)
      runCommand(engine, 'VECTOR_JOIN')
      return [...drawn.vertices]
    }
    expect(join(1, 2)).toEqual([1])
    // The first join merged vertex 2 into 1, so the former vertex 3 is now number 2. Joining it
    // with 0 closes the path.
    expect(join(0, 2)).toEqual([0])
    expect(outlineOf(first(engine)).closed).toBe(true)
  })

  it('are refused if no points are selected', () => {
    expect(runCommand(createTestEngine(kit, [box]), 'VECTOR_DELETE_AND_HEAL').error).toEqual({
      code: 'nothing-selected',
    })
  })

  it('join two lines into one path, which can’t be split', () => {
    const line = (x: number): Drawn => ({
      type: 'LINE',
      x,
      y: 50,
      w: 40,
      h: 0,
      strokePaints: [solidPaint(0, 0, 0)],
    })
    const engine = createTestEngine(kit, [line(0), line(60)])
    // The keys are those of the two lines, in the order they were passed. The gap from x = 40 to
    // 60 is bridged, so the joined path spans 0 to 100.
    const { created } = runCommand(engine, 'VECTOR_JOIN', { refs: ['1:10', '1:11'] })
    expect(onPage(engine, first(engine))).toEqual([0, 50, 100, 50])
    expect(engine.doc.pages[0].nodes).toHaveLength(1)
    expect(runCommand(engine, 'VECTOR_SPLIT', { refs: created }).error).toEqual({ code: 'nothing-to-apply' })
  })
})

it('keeps an arrowhead at the end of its path when the path gets longer or shorter', () => {
  const engine = createTestEngine(kit, [
    { type: 'LINE', x: 100, y: 100, w: 100, h: 0, strokePaints: [solidPaint(0, 0, 0)] },
  ])
  const caps = () => {
    // Reads the network afresh from the document, so the caps are checked as stored and not as the
    // edit holds them.
    const { net, table } = new EditedPath(engine, first(engine))
    return endVertices(net).map((end) => [
      net.vertices[end].x,
      table.entry(net.vertices[end].style)?.strokeCap,
    ])
  }
  runCommand(engine, 'SET_END_CAPS', { refs: ['1:10'], end: 'ARROW' })
  const edit = new VectorEdit(engine, [first(engine)]).withTool('PEN')
  engine.setMode(edit)
  const hand = new Hand(edit)
  // The first click picks up the line's right end, the next two add points, and Escape ends the
  // path. The last vertex is then at page x = 300, which is 200 in the layer.
  hand.click(200, 100).click(250, 140).click(300, 100).press('Escape')
  const longer = [
    [0, 'NONE'],
    [200, 'ARROW'],
  ]
  expect(caps()).toEqual(longer)
  runCommand(engine, 'VECTOR_SIMPLIFY', { refs: ['1:10'], threshold: 2 })
  expect(caps()).toEqual(longer)
  edit.setTool('MOVE')
  // Deletes the last point, so the end moves back to the point at page x = 250, which is 150 in
  // the layer. The arrowhead must pass to that vertex.
  hand.click(300, 100).press('Delete')
  expect(caps()).toEqual([
    [0, 'NONE'],
    [150, 'ARROW'],
  ])
})

it('simplifying or offsetting keeps a rectangle with a stroke on one side a rectangle', () => {
  const borders = { borderStrokeWeightsIndependent: true, borderBottomWeight: 4 }
  const engine = createTestEngine(kit, [
    { ...box, cornerRadius: 10, strokePaints: [solidPaint(0, 0, 1)], ...borders } as Drawn,
  ])
  runCommand(engine, 'VECTOR_SIMPLIFY', { refs: ['1:10'], threshold: 0 })
  // Weights for single sides exist for rectangles, not for general paths, so simplifying must
  // leave the layer's type and these fields alone.
  expect(first(engine).rec).toMatchObject(borders)
  runCommand(engine, 'VECTOR_OFFSET', { refs: ['1:10'], offset: 20, join: 'MITER' })
  // The offset is applied to the rectangle's own fields: the radius grows from 10 to 10 + 20 = 30,
  // and each side moves outwards by 20, so the bounds run from 80 to 220.
  expect(first(engine).rec).toMatchObject({ type: 'ROUNDED_RECTANGLE', cornerRadius: 30, ...borders })
  expect(onPage(engine, first(engine))).toEqual([80, 80, 220, 220])
})

it('simplifying curves keeps the straight sides between them', () => {
  const engine = createTestEngine(kit, [{ ...box, w: 300, cornerRadius: 30 }])
  runCommand(engine, 'VECTOR_SIMPLIFY', { refs: ['1:10'], threshold: 0 })
  const { segments } = new EditedPath(engine, first(engine)).net
  // A segment is straight if both of its handles are zero. Four of them must survive, one for each
  // side between the rounded corners.
  expect(segments.filter((s) => !s.ax && !s.ay && !s.bx && !s.by)).toHaveLength(4)
  expect(onPage(engine, first(engine))).toEqual([100, 100, 400, 200])
})

it('simplifying a blunt corner doesn’t bend the long sides next to it', () => {
  const engine = createTestEngine(kit, [box])
  // At (10, 70) the direction turns by only about 18 degrees, between a side of length 10 and a
  // much longer one. Such a corner is easily mistaken for part of a curve.
  const path = parseAbsoluteSvgPath('M10 80L10 70L30 10L90 10L90 80Z')!
  engine.write('Draw', (write) => {
    write.set(first(engine), {
      type: 'VECTOR',
      ...networkLayerFields(engine.doc, networkFromPath(path), IDENTITY_MATRIX),
    })
  })
  runCommand(engine, 'VECTOR_SIMPLIFY', { refs: ['1:10'], threshold: 0.5 })
  const { segments } = new EditedPath(engine, first(engine)).net
  // No segment may have received a handle. Comparing with an empty list makes a failure show the
  // bent segments.
  expect(segments.filter((s) => s.ax || s.ay || s.bx || s.by)).toEqual([])
})

it('sets the caps at the start and end of a line separately', () => {
  const engine = createTestEngine(kit, [{ type: 'LINE', w: 40, h: 0, strokePaints: [solidPaint(0, 0, 0)] }])
  runCommand(engine, 'SET_END_CAPS', { refs: ['1:10'], end: 'ARROW' })
  const caps = () => hooks.calls.endCaps?.(engine, '1:10')
  expect(caps()).toEqual({ start: 'NONE', end: 'ARROW' })
  runCommand(engine, 'SET_END_CAPS', { refs: ['1:10'], start: 'ARROW' })
  expect(caps()).toEqual({ start: 'ARROW', end: 'ARROW' })
  // Caps at both ends are possible without converting the line, so it must not have gained a
  // network.
  expect(first(engine).get('vectorData')).toBeUndefined()
})

it('moves the ends of a progressive blur within its layer, with one undo step per drag', () => {
  const blur = { type: 'FOREGROUND_BLUR', blurOpType: 'PROGRESSIVE', radius: 8 } as const
  const engine = createTestEngine(kit, [{ ...box, effects: [blur] }])
  // The layer has one effect, at index 0. Index 1 is refused with a negative status, while a valid
  // index returns 0 and starts the edit.
  expect(hooks.calls.startBlurEdit?.(engine, '1:10', 1)).toBe(-3)
  expect(hooks.calls.startBlurEdit?.(engine, '1:10', 0)).toBe(0)
  // Starting the edit made it the engine's mode. The cast just lets Hand accept it.
  const hand = new Hand(engine.mode as VectorEdit)
  hand.pull([
    [150, 200],
    [160, 180],
    [175, 150],
  ])
  // Moves the other end, which starts at the middle of the top side. Its new position is 80 units
  // above the layer, so y is limited to 0.
  hand.pull([
    [150, 100],
    [125, 20],
  ])
  // Offsets are fractions of the layer's size. The first drag ended at (175, 150), which gives 75
  // / 100 and 50 / 100 for the end; the second gives 25 / 100 for the start's x.
  expect(first(engine).get('effects')[0]).toMatchObject({
    startOffset: { x: 0.25, y: 0 },
    endOffset: { x: 0.75, y: 0.5 },
  })
  expect(engine.steps.history().map(({ label }) => label)).toEqual(['Effect', 'Effect'])
})

describe('a gradient on the canvas', () => {
  const stops = [0, 1].map((position) => ({ position, color: { r: position, g: 0, b: 0, a: 1 } }))
  const start = (type: Paint['type']) => {
    const engine = createTestEngine(kit, [{ ...box, fillPaints: [{ type, stops }] }])
    expect(hooks.calls.startPaintEdit?.(engine, '1:10', { paints: 'fillPaints', index: 0 })).toBe(0)
    const paint = () => first(engine).get('fillPaints')[0]
    // Returns the three handles in layer coordinates: two opposite ends and one at a right angle
    // to them. The centre isn't listed, but it is the midpoint of the first two.
    const points = () =>
      gradientHandles(paint().transform, { x: 0, y: 0, width: 100, height: 100 }).map(({ x, y }) =>
        [x, y].map(Math.round),
      )
    return { engine, paint, points, hand: new Hand(engine.mode as VectorEdit) }
  }

  it.each(['GRADIENT_RADIAL', 'GRADIENT_ANGULAR', 'GRADIENT_DIAMOND'] as const)(
    'moves as a whole by its centre and grows by its end: %s',
    (type) => {
      const { hand, points } = start(type)
      // The centre moves by (20, 10), and the handles that started at (0, 50), (100, 50) and (50,
      // 100) follow by the same amount.
      hand.pull([
        [150, 150],
        [170, 160],
      ])
      expect(points()).toEqual([
        [20, 60],
        [120, 60],
        [70, 110],
      ])
      // Drags the second handle towards the centre at local (70, 60), reducing its distance from
      // 50 to 20. The other two handles shrink to the same distance, and the centre stays.
      hand.pull([
        [220, 160],
        [190, 160],
      ])
      expect(points()).toEqual([
        [50, 60],
        [90, 60],
        [70, 80],
      ])
    },
  )

  it('keeps its colour stops sorted and the dragged one selected', () => {
    const { engine, hand, paint } = start('GRADIENT_LINEAR')
    // Pairs the stored stop positions with the selected index from the latest PAINT_EDIT event, so
    // that both can be compared after each action.
    const seen = () => {
      const { stop } = engine.takeEvents().findLast(({ type }) => type === 'PAINT_EDIT') as { stop?: number }
      return [paint().stops?.map(({ position }) => position), stop]
    }
    hand.click(150, 150)
    expect(seen()).toEqual([[0, 0.5, 1], 1])
    hand.click(125, 150)
    expect(seen()).toEqual([[0, 0.25, 0.5, 1], 1])
    // The stop dragged from 0.25 to 0.75 passes the one at 0.5. Sorting moves it from index 1 to
    // 2, and the selection has to follow it.
    hand.pull([
      [125, 150],
      [175, 150],
    ])
    expect(seen()).toEqual([[0, 0.5, 0.75, 1], 2])
  })
})

describe('while another client changes the layer', () => {
  const stop = (position: number) => ({ position, color: { r: position, g: 0, b: 0, a: 1 } })
  const gradient = (...positions: number[]) =>
    ({ type: 'GRADIENT_LINEAR', stops: positions.map(stop) }) as Paint
  // The second fill is the one being edited. Its stop at 0.5, index 1, is selected before the
  // fills are replaced.
  const [red, all, blue] = [solidPaint(1, 0, 0), gradient(0, 0.5, 0.75, 1), solidPaint(0, 0, 1)]

  it.each([
    ['a fill below goes', [all, blue], [[0, 0.75, 1], 1]],
    ['a fill comes below', [blue, red, all, blue], [1, 1, [0, 0.75, 1], 1]],
    ['a stop before it goes', [red, gradient(0.5, 0.75, 1), blue], [1, [0.75, 1], 1]],
    ['the stop itself goes', [red, gradient(0, 0.75, 1), blue], [1, [0, 0.75, 1], 1]],
    ['the gradient goes', [red, gradient(0, 0.25, 1)], [1, [0, 0.25, 1]]],
  ])('Delete removes only the selected colour stop of a gradient: %s', (_, next, left) => {
    const engine = createTestEngine(kit, [{ ...box, fillPaints: [red, all, blue] }])
    hooks.calls.startPaintEdit?.(engine, '1:10', { paints: 'fillPaints', index: 1 })
    hooks.calls.setPaintEditStop?.(engine, 1)
    // Writes the fills without going through the edit, as a change from elsewhere would. The edit
    // must then find its gradient and stop again, since both indices may have shifted.
    engine.steps.run('Fill', (write) => write.set(first(engine), { fillPaints: next }))
    engine.takeEvents()
    // The change may have ended the edit. No key is sent in that case, and the fills must simply
    // stay as they were written.
    if (engine.mode) new Hand(engine.mode as VectorEdit).press('Delete')
    const fills = first(engine).get('fillPaints')
    // Lists the stop positions for a gradient and 1 for a solid fill, so the expected values show
    // at once which paint sits where.
    expect(fills.map(({ stops }) => stops?.map(({ position }) => position) ?? 1)).toEqual(left)
  })

  // Builds an open path through the given x positions. Taking y as the remainder of x divided by
  // 20 makes points at successive multiples of ten alternate between 0 and 10, so they don't lie
  // on one straight line.
  const line = (...xs: number[]) => ({
    ...emptyNetwork(),
    vertices: xs.map((x) => ({ x, y: x % 20, style: 0 })),
    segments: xs.slice(1).map((_, a) => ({ a, b: a + 1, ax: 0, ay: 0, bx: 0, by: 0, style: 0 })),
  })

  it.each([
    ['one before it goes', [10, 20, 30, 40], [10, 20, 40]],
    ['one comes before it', [0, 5, 10, 20, 30, 40], [0, 5, 10, 20, 40]],
    ['it goes itself', [0, 10, 20, 40], [0, 10, 20, 40]],
    ['all move', [60, 70, 80, 90, 100], [60, 70, 80, 100]],
  ])('Delete removes only the selected point of a path: %s', (_, next, left) => {
    const { engine, edit, hand } = edited([{ x: 0, y: 0, w: 100, h: 20 }])
    const draw = (...xs: number[]) => {
      const fields = networkLayerFields(engine.doc, line(...xs), IDENTITY_MATRIX)
      engine.steps.run('Draw', (write) => write.set(first(engine), { type: 'VECTOR', ...fields }))
      engine.takeEvents()
    }
    draw(0, 10, 20, 30, 40)
    // Selects the point at x = 30 by its index. The next draw replaces the whole network, so the
    // edit has to work out where this point went: to index 2 if one before it is gone, or nowhere
    // if it was removed itself.
    edit.paths[0].vertices.add(3)
    draw(...next)
    // Shift heals the gap, so the neighbours remain connected and just the selected point is
    // missing from the result.
    hand.press('Delete', true)
    // Vertices are relative to the layer, whose origin can shift when points change. Adding the
    // layer's own x offset gives positions that compare with the numbers passed to draw().
    const { m02 } = first(engine).laid.transform
    expect(networkOf(first(engine))!.vertices.map(({ x }) => Math.round(x + m02))).toEqual(left)
  })

  it('Alt+click with the pen removes a point and clears the selection', () => {
    const { edit, hand } = edited([box], 'PEN')
    // Index 3 is the last of four vertices. After the Alt+click three remain, numbered 0 to 2, so
    // a selection that was kept would point past the end of the list.
    edit.paths[0].vertices.add(3)
    hand.click(100, 100, { alt: true })
    expect(edit.paths[0].net.vertices).toHaveLength(3)
    expect([...edit.paths[0].vertices]).toEqual([])
  })
})
