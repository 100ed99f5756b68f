/*
 * Checks that undo and redo put layers where the user expects them on the page after somebody else
 * has regrouped, moved, resized or deleted things in between. Most tests take the same path: steps
 * in one engine, a change by a second engine through `colleague`, then undo or redo and a
 * comparison of page boxes. Page boxes are compared because a layer's own transform counts from
 * its parent, which may have changed meanwhile. The expected numbers build on the document from
 * `start`, unless a test makes its own.
 */
import { expect, test } from 'vitest'
import { multiply, rotation, scaling, translation } from '../../src/shared/geometry/matrix.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import type { CommandName } from '../engine.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'

const frame = (guid: string, parent: string, transform: object, more: object = {}) =>
  layer(guid, parent, '~', { type: 'FRAME', frameMaskDisabled: true, transform, ...more })
/**
 * Read from the right: a point is scaled, then rotated, then moved. The layer at 30, 20 in this
 * frame is therefore taken to 60, 10 before the rotation. With unequal scales, a position that is
 * converted in the wrong order ends up visibly elsewhere.
 */
const turned = multiply(translation(700, 300), multiply(rotation(0.6), scaling(2, 0.5)))

/**
 * On the page, 1:4 begins at 930, 20 and 1:5 at 1050, 20, as their frame lies at 900, 0. The group
 * 1:8 exactly encloses its two layers of 100 by 100: 110 + 100 is its width of 210, and 50 + 100
 * its height of 150. Taking one of them out or moving it past the edge thus changes where the
 * group begins.
 */
const start = () =>
  testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { transform: translation(40, 40) }),
      layer('1:2', '0:1', '"', { transform: translation(200, 90) }),
      frame('1:3', '0:1', translation(900, 0), { size: { x: 500, y: 500 } }),
      layer('1:4', '1:3', '!', { transform: translation(30, 20) }),
      layer('1:5', '1:3', '"', { transform: translation(150, 20) }),
      frame('1:6', '0:1', turned, { size: { x: 500, y: 500 } }),
      layer('1:7', '1:6', '!', { transform: translation(30, 20) }),
      frame('1:8', '0:1', translation(200, 500), { resizeToFit: true, size: { x: 210, y: 150 } }),
      layer('1:9', '1:8', '!', { transform: translation(0, 0) }),
      layer('1:10', '1:8', '"', { transform: translation(110, 50) }),
    ),
  )

/**
 * Applies another user's change: runs `act` in a second engine with a copy of the document, and sends the result to
 * this engine.
 */
function colleague(engine: TestEngine, act: (other: TestEngine) => void) {
  const other = testEngine(undefined, 5)
  other.loadKiwi(engine.encodeDocumentKiwi())
  // Takes away the events from loading, so that only what `act` causes is sent on.
  other.events()
  act(other)
  for (const event of other.events())
    if (event.type === 'DOCUMENT_CHANGED') engine.applyChangesKiwi(event.bytes, 'peer')
}
/**
 * Returns a function of the engine, so the same command can run as the user's own step or be
 * handed to `colleague`.
 */
const command =
  (name: 'GROUP' | 'FRAME_SELECTION' | 'UNGROUP', ...refs: string[]) =>
  (engine: TestEngine) => {
    engine.setSelection(refs)
    engine.runCommand(name)
  }
/**
 * Rounds to tenths, since going through rotated and scaled parents and back leaves small
 * floating-point differences.
 */
const box = (engine: TestEngine, ref: string) => {
  const { x, y, width, height } = engine.pageBox([ref])!
  return [x, y, width, height].map((side) => Math.round(side * 10) / 10)
}

test.each<[string, string, (engine: TestEngine) => void]>([
  ['groups it', '1:1', command('GROUP', '1:1', '1:2')],
  ['frames it', '1:1', command('FRAME_SELECTION', '1:1', '1:2')],
  ['groups it in its frame', '1:4', command('GROUP', '1:4', '1:5')],
  ['ungroups its frame', '1:4', command('UNGROUP', '1:3')],
  ['ungroups its rotated frame', '1:7', command('UNGROUP', '1:6')],
  ['frames the layers in its group', '1:9', command('FRAME_SELECTION', '1:9', '1:10')],
  ['ungroups its group', '1:9', command('UNGROUP', '1:8')],
  ['adds another layer to its group', '1:9', (engine) => engine.moveNodes(['1:1'], '1:8', 0)],
  ['moves it into a rotated frame', '1:1', (engine) => engine.moveNodes(['1:1'], '1:6', 0)],
  [
    'groups it, frames the group and ungroups it',
    '1:1',
    (engine) => {
      command('GROUP', '1:1', '1:2')(engine)
      const group = engine.readNode('1:1')!.parentIndex!.guid
      command('FRAME_SELECTION', group)(engine)
      command('UNGROUP', group)(engine)
    },
  ],
])('undo and redo restore a layer’s positions on the page after a colleague %s', (_, ref, act) => {
  const engine = start()
  // All other layers with a fixed place are watched too: a group that is refitted wrongly would
  // shift its remaining layers while `ref` itself looks right.
  const others = ['1:1', '1:2', '1:4', '1:5', '1:7', '1:9', '1:10'].filter((each) => each !== ref)
  const places = [box(engine, ref)]
  // Two separate steps with fractions and a change of direction. For 1:1 the places are 40, 40,
  // then 73.3, 47.7, then 13.3, 89.6.
  for (const [x, y] of [
    [33.3, 7.7],
    [-60, 41.9],
  ] as const) {
    const { transform } = engine.readNode(ref)!
    engine.setProps([ref], { transform: multiply(translation(x, y), transform!) })
    places.push(box(engine, ref))
  }
  colleague(engine, act)
  // The parent that the colleague chose has to survive all undos and redos. The user only moved
  // the layer, so just its position is taken back.
  const held = engine.readNode(ref)!.parentIndex!.guid
  const still = others.map((each) => box(engine, each))
  expect(box(engine, ref)).toEqual(places[2])
  // Goes all the way back, all the way forth and back once more, because each undo or redo makes
  // new edits that the next one builds on.
  for (const [redo, place] of [
    [false, 1],
    [false, 0],
    [true, 1],
    [true, 2],
    [false, 1],
  ] as const) {
    engine[redo ? 'redo' : 'undo']()
    expect(box(engine, ref)).toEqual(places[place])
    expect(others.map((each) => box(engine, each))).toEqual(still)
  }
  expect(engine.readNode(ref)!.parentIndex!.guid).toBe(held)
})

test.each<[string, string[], CommandName[]]>([
  ['the auto layout of its frame was removed', ['1:3'], ['ADD_AUTO_LAYOUT', 'REMOVE_AUTO_LAYOUT']],
  ['its new auto layout was ungrouped', ['1:4', '1:5'], ['ADD_AUTO_LAYOUT', 'UNGROUP']],
  ['its new auto layout was a plain frame', ['1:4', '1:5'], ['ADD_AUTO_LAYOUT', 'REMOVE_AUTO_LAYOUT']],
])('after all steps are undone, a layer is where a colleague moved it while %s', (_, refs, commands) => {
  const engine = start()
  // Puts 1:5 lower than 1:4, so that the two aren't in a line before the auto layout arranges
  // them. This step stays on the undo list, as the test only takes back the two commands.
  engine.setProps(['1:5'], { transform: translation(150, 60) })
  const places = () => ['1:4', '1:5'].map((each) => box(engine, each).slice(0, 2))
  engine.setSelection(refs)
  for (const name of commands) engine.runCommand(name)
  const [first] = places()
  // The parent differs by case: it is 1:3 or a frame that the command made, whose id isn't known
  // beforehand. Measuring it lets the colleague's transform always land at 1210, 240 on the page;
  // in 1:3, which begins at 900, 0, that is a translation by 310, 240.
  const { x: left, y: top } = engine.pageBox([String(engine.readNode('1:5')!.parentIndex!.guid)])!
  const place = translation(1210 - left, 240 - top)
  colleague(engine, (other) => other.setProps(['1:5'], { transform: place }))
  const moved = [first, [1210, 240]]
  expect(places()).toEqual(moved)
  // The auto layout is back and decides the positions, so the colleague's move can't show yet. It
  // must not be lost, though, as the next undo has to bring it out again.
  engine.undo()
  const inRow = places()
  expect(inRow).not.toEqual(moved)
  engine.undo()
  expect(places()).toEqual([[930, 20], moved[1]])
  engine.redo()
  expect(places()).toEqual(inRow)
  engine.redo()
  expect(places()).toEqual(moved)
})

test.each<[string, string, (other: TestEngine) => void]>([
  ['adds a layer before it in a second auto layout', '1:6', (other) => other.moveNodes(['1:2'], '1:6', 0)],
  [
    'adds auto layout to the frame into which it was moved',
    '1:8',
    (other) => {
      other.setSelection(['1:8'])
      other.runCommand('ADD_AUTO_LAYOUT')
    },
  ],
])('undo moves a layer out of an auto layout to its old position, even if a colleague %s', (_, next, act) => {
  const engine = start()
  const place = box(engine, '1:1')
  const row = { stackMode: 'HORIZONTAL' } as const
  // The second frame gets auto layout here only in the first case; in the other one the colleague
  // adds it.
  engine.setProps(next === '1:6' ? ['1:3', next] : ['1:3'], row)
  engine.moveNodes(['1:1'], '1:3', 1)
  engine.moveNodes(['1:1'], next, 1)
  // Either change makes a layout place 1:1 anew without anybody having moved it. Were that taken
  // for a colleague's move, undo would keep the new position instead of returning the layer.
  colleague(engine, act)
  engine.undo()
  expect(engine.readNode('1:1')!.parentIndex!.guid).toBe('1:3')
  engine.undo()
  expect(box(engine, '1:1')).toEqual(place)
})

test('after all steps are undone, a frame has the size that a colleague gave it while auto layout was off', () => {
  const engine = start()
  engine.setProps(['1:5'], { transform: translation(30, 380) })
  engine.setSelection(['1:3'])
  engine.runCommand('ADD_AUTO_LAYOUT')
  engine.runCommand('REMOVE_AUTO_LAYOUT')
  colleague(engine, (other) => other.setProps(['1:3'], { size: { x: 640, y: 610 } }))
  engine.undo()
  // With auto layout back, the height is 500 again while the colleague's width of 640 already
  // shows. Their height of 610 appears only after the second undo.
  expect(box(engine, '1:3')).toEqual([900, 0, 640, 500])
  engine.undo()
  expect(box(engine, '1:3')).toEqual([900, 0, 640, 610])
})

test('after all steps are undone, layers have their sizes from while auto layout was off, which stretches them', () => {
  const engine = start()
  engine.setProps(['1:4', '1:5'], { size: { x: 440, y: 100 } })
  engine.setProps(['1:5'], { transform: translation(30, 160) })
  engine.setSelection(['1:3'])
  engine.runCommand('ADD_AUTO_LAYOUT')
  engine.runCommand('REMOVE_AUTO_LAYOUT')
  colleague(engine, (other) => {
    other.setProps(['1:4'], { size: { x: 200, y: 70 } })
    other.setProps(['1:3'], { size: { x: 400, y: 500 } })
  })
  engine.undo()
  // The layer was 30 from the left edge and, being 440 wide in a frame of 500, 30 from the right.
  // In the frame that is now 400 wide, stretching leaves 400 - 30 - 30 = 340. The height of 70 is
  // the colleague's.
  expect(box(engine, '1:4')).toEqual([930, 20, 340, 70])
  engine.undo()
  // The stretched 340 must not stick: 1:4 returns to the 200 that the colleague gave it, and 1:5,
  // which they didn't resize, to its 440.
  expect(box(engine, '1:4')).toEqual([930, 20, 200, 70])
  expect(box(engine, '1:5')).toEqual([930, 160, 440, 100])
})

test('after all steps are undone, a layer is where a colleague drew it while auto layout was off', () => {
  const engine = start()
  engine.setSelection(['1:3'])
  engine.runCommand('ADD_AUTO_LAYOUT')
  engine.runCommand('REMOVE_AUTO_LAYOUT')
  // Drawn at 200, 90 in the frame at 900, 0, it lies at 1100, 90 on the page. No step of the user
  // knows this layer, yet undoing them makes the layout arrange it and then let go of it.
  const drawn = layer('5:1', '1:3', '~', { transform: translation(200, 90), size: { x: 40, y: 40 } })
  colleague(engine, (other) =>
    other.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges: [drawn] }, 'user'),
  )
  engine.undo()
  expect(box(engine, '5:1')).not.toEqual([1100, 90, 40, 40])
  engine.undo()
  expect(box(engine, '5:1')).toEqual([1100, 90, 40, 40])
})

test('nudges are undone together although a colleague grouped the layer between them', () => {
  const engine = start()
  // Runs with the same name join into one step, so a single undo has to cover both nudges, from 40
  // back to 20, though the layer's parent changed between them.
  const nudge = () => {
    engine.txnBeginRun('Nudge', true)
    const { transform } = engine.readNode('1:4')!
    engine.setProps(['1:4'], { transform: multiply(translation(0, 10), transform!) })
    engine.txnCommit()
  }
  const place = box(engine, '1:4')
  nudge()
  colleague(engine, command('GROUP', '1:4', '1:5'))
  nudge()
  engine.undo()
  expect(box(engine, '1:4')).toEqual(place)
  expect(engine.undoState().canUndo).toBe(false)
})

test('nudges can be undone after a reload although a colleague moved and ungrouped the frame around the layers', () => {
  const engine = start()
  const refs = ['1:4', '1:5', '1:1']
  engine.moveNodes(['1:1'], '1:3', 2)
  let place: number[] = []
  for (const [i, ref] of refs.entries()) {
    // The frame lies at 900, 1000 and 1100 in turn, so each layer's old position was recorded
    // against another place of it. `place` is overwritten in each round and ends as the box of 1:1
    // just before its nudge.
    colleague(engine, (other) => other.setProps(['1:3'], { transform: translation(900 + i * 100, 0) }))
    place = box(engine, ref)
    engine.txnBeginRun('Nudge', true)
    const { transform } = engine.readNode(ref)!
    engine.setProps([ref], { transform: multiply(translation(0, 10), transform!) })
    engine.txnCommit()
  }
  // Stands in for the reload: the steps go through their stored form, so whatever undo needs to
  // know about the former frame has to be kept in there.
  engine.importUndoHistory(engine.exportUndoHistory())
  colleague(engine, command('UNGROUP', '1:3'))
  engine.undo()
  expect(box(engine, '1:1')).toEqual(place)
})

test('undo restores the position of a layer although a colleague has ungrouped the group that it came from', () => {
  const engine = start()
  const place = box(engine, '1:9')
  engine.moveNodes(['1:9'], '0:1', 0)
  colleague(engine, command('UNGROUP', '1:8'))
  engine.undo()
  expect(box(engine, '1:9')).toEqual(place)
})

test('undo of grouping leaves a nested group in place although a colleague has ungrouped the frame around it', () => {
  const engine = start()
  engine.moveNodes(['1:8'], '1:3', 0)
  // At -18 the layer sticks out on the left, so the group has to begin further left than before.
  // Its position and that of its layers then only fit together if they are restored against the
  // same start.
  engine.setProps(['1:9'], { transform: translation(-18, 0) })
  const places = () => ['1:8', '1:9', '1:10', '1:4'].map((each) => box(engine, each))
  const before = places()
  command('GROUP', '1:8', '1:4')(engine)
  colleague(engine, command('UNGROUP', '1:3'))
  engine.undo()
  expect(places()).toEqual(before)
})

test.each<[string, (engine: TestEngine) => void]>([
  ['moved out of', (engine) => engine.moveNodes(['1:9'], '1:3', 0)],
  ['deleted from', (engine) => engine.command('DELETE', { refs: ['1:9'] })],
])(
  'a layer that was %s a group returns relative to the frame that a colleague has moved, although the group is gone',
  (_, act) => {
    const engine = start()
    engine.moveNodes(['1:8'], '1:3', 0)
    const [x, y, ...size] = box(engine, '1:9') as [number, number]
    act(engine)
    // Moves the frame by 120 and 84 and deletes the last layer of the group, which goes away with
    // it. Undo can't return 1:9 into the group, so its old place has to be worked out from the
    // frame around that.
    colleague(engine, (other) => {
      other.setProps(['1:3'], { transform: translation(1020, 84) })
      other.command('DELETE', { refs: ['1:10'] })
    })
    expect(engine.readNode('1:8')).toBe(null)
    engine.undo()
    expect(box(engine, '1:9')).toEqual([x + 120, y + 84, ...size])
  },
)

test('undo restores a layer’s position in a group although a colleague has replaced the group’s other layers', () => {
  const engine = start()
  const place = box(engine, '1:9')
  engine.moveNodes(['1:9'], '0:1', 0)
  colleague(engine, (other) => {
    // This has to come before the deletion, or the group would be empty in between and disappear.
    // Afterwards it begins at 1:1 rather than at its old layers, so the old transform of 1:9 no
    // longer gives the right place.
    other.moveNodes(['1:1'], '1:8', 0)
    other.command('DELETE', { refs: ['1:10'] })
  })
  engine.undo()
  expect(box(engine, '1:9')).toEqual(place)
  expect(engine.readNode('1:9')!.parentIndex!.guid).toBe('1:8')
})

test('undo of a move at the edge of a nested group keeps the group’s other layers where a colleague moved them', () => {
  const engine = start()
  command('GROUP', '1:8', '1:2')(engine)
  const move = (each: TestEngine, ref: string, x: number, y: number) =>
    each.setProps([ref], { transform: multiply(translation(x, y), each.readNode(ref)!.transform!) })
  // Moving 1:9 to the left makes its group begin 100 further left as well. If undo simply restored
  // the group's old transform, the colleague's move of it would be lost and 1:10 would shift.
  move(engine, '1:9', -100, 0)
  colleague(engine, (other) => move(other, '1:8', 300, 40))
  const [[x, ...rest], beside] = [box(engine, '1:9'), box(engine, '1:10')]
  engine.undo()
  // From 200, the user's move leads to 100 and the colleague's to 400, so taking back only the
  // first gives 500.
  expect(box(engine, '1:9')).toEqual([x! + 100, ...rest])
  expect(box(engine, '1:10')).toEqual(beside)
})

test('undo moves a layer out of a nested group that a colleague has rotated, and the group’s other layers stay in place', () => {
  const engine = start()
  command('GROUP', '1:8', '1:2')(engine)
  engine.moveNodes(['1:1'], '1:8', 0)
  colleague(engine, (other) => {
    const { transform } = other.readNode('1:8')!
    // Multiplied from the right, the rotation turns the group around its own origin. When 1:1
    // leaves, the group shrinks along rotated axes, so its new origin has to be found in its own
    // space to keep the others still.
    other.setProps(['1:8'], { transform: multiply(transform!, rotation(0.4)) })
  })
  const places = () => ['1:9', '1:10', '1:2'].map((ref) => box(engine, ref))
  const before = places()
  engine.undo()
  expect(places()).toEqual(before)
})

test('redo of a move at the edge of a group moves no other layer, although a colleague has added one to the group', () => {
  const engine = start()
  // The layer goes past the left and upper edge, so the group begins at a new point. With 1:1
  // added before the redo, it begins elsewhere again, and the transform from the first time no
  // longer fits.
  engine.setProps(['1:9'], { transform: translation(-100, -20) })
  const [moved, beside] = [box(engine, '1:9'), box(engine, '1:10')]
  engine.undo()
  colleague(engine, (other) => other.moveNodes(['1:1'], '1:8', 0))
  engine.redo()
  expect([box(engine, '1:9'), box(engine, '1:10')]).toEqual([moved, beside])
})

test('undo removes groups that would be empty', () => {
  const engine = start()
  const groups = () =>
    engine.readNodes(['0:1'], { subtree: true }).flatMap(({ guid, resizeToFit }) => (resizeToFit ? guid : []))
  engine.command('DUPLICATE', { refs: ['1:1'] })
  const [copy] = engine.getSelection().refs
  // A group around the copy alone: undoing the duplication takes out its only layer, and the group
  // has to go with it and return on redo.
  colleague(engine, command('GROUP', copy!))
  const place = box(engine, copy!)
  expect(groups()).toHaveLength(2)
  engine.undo()
  expect(groups()).toEqual(['1:8'])
  engine.redo()
  expect(box(engine, copy!)).toEqual(place)
  expect(groups()).toHaveLength(2)
  engine.undo()

  command('UNGROUP', '1:8')(engine)
  colleague(engine, command('GROUP', '1:9', '1:10'))
  const regrouped = groups()
  // The layers of 1:8 are in the colleague's group now and stay there. Bringing back 1:8 would
  // leave it empty, so the list of groups is unchanged.
  engine.undo()
  expect(groups()).toEqual(regrouped)
})

const card = { size: { x: 100, y: 40 } }
const list = { type: 'FRAME', stackMode: 'VERTICAL', stackCounterSizing: 'FIXED', size: { x: 300, y: 40 } }
const takenOut = (engine: TestEngine) => engine.moveNodes(['1:4'], '0:1', 5)
/**
 * Also turns off stretching, as the list would otherwise set the width to 300 again.
 */
const resized = (engine: TestEngine) =>
  engine.setProps(['1:4'], { size: { x: 222, y: 77 }, stackChildAlignSelf: 'AUTO' })

test.each([
  ['GROUP', 'taken out', takenOut, [300, 40]],
  ['GROUP', 'resized', resized, [222, 77]],
  ['FRAME_SELECTION', 'taken out', takenOut, [300, 40]],
  ['DETACH_INSTANCE', 'taken out', takenOut, [300, 40]],
  ['DETACH_INSTANCE', 'resized', resized, [222, 77]],
] as const)(
  'undo of %s keeps the size of a stretched instance that was %s by a colleague',
  (name, _, act, size) => {
    const engine = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', { type: 'SYMBOL', ...card }),
        layer('1:3', '0:1', '"', list),
        layer('1:4', '1:3', '!', {
          type: 'INSTANCE',
          symbolData: { symbolID: '1:1' },
          stackChildAlignSelf: 'STRETCH',
          ...card,
        }),
      ),
    )
    engine.setSelection(['1:4'])
    engine.runCommand(name)
    colleague(engine, act)
    engine.undo()
    expect(engine.readNode('1:4')!.type).toBe('INSTANCE')
    // The instance is 100 wide on its own and 300 when stretched by the list. Taken out, it keeps
    // the 300 by 40 it had there, and undo must not fall back to the 100.
    expect(box(engine, '1:4').slice(2)).toEqual(size)
    engine.redo()
    expect(box(engine, '1:4').slice(2)).toEqual(size)
  },
)

test('undo keeps a colleague’s move of a layer while the new parent of its group hasn’t arrived yet', () => {
  const group = { type: 'FRAME', resizeToFit: true, frameMaskDisabled: true }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...group, transform: translation(400, 0) }),
      layer('1:2', '1:1', '!', { ...group, transform: translation(0, 0) }),
      layer('1:3', '1:2', '!', { transform: translation(0, 0) }),
      layer('1:4', '1:2', '"', { ...group, transform: translation(100, 60) }),
      layer('1:5', '1:4', '!', { transform: translation(0, 0) }),
    ),
  )
  // Applies a single raw change, which makes it possible to name a parent that this engine doesn't
  // have.
  const receive = (change: EngineNodeChange) =>
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 7, nodeChanges: [change] }, 'peer')
  command('UNGROUP', '1:4')(engine)
  receive({ guid: '1:5', transform: translation(198, -19) })
  const place = box(engine, '1:5')
  // No layer 7:1 exists here, so the way from 1:5 up to the page is broken during the undo. Its
  // place in 1:4 can then only be worked out from the groups in between, and shows once 1:1 is
  // back at 400, 0.
  receive({ guid: '1:1', parentIndex: { guid: '7:1', position: '!' }, transform: translation(0, 0) })
  engine.undo()
  receive({ guid: '1:1', parentIndex: { guid: '0:1', position: '!' }, transform: translation(400, 0) })
  expect(engine.readNode('1:5')!.parentIndex!.guid).toBe('1:4')
  expect(box(engine, '1:5')).toEqual(place)
})

test('a layer that was moved into a frame and framed there returns, although a colleague has deleted the frame', () => {
  const engine = start()
  engine.moveNodes(['1:1'], '1:3', 0)
  command('FRAME_SELECTION', '1:1', '1:4')(engine)
  colleague(engine, (other) => other.command('DELETE', { refs: ['1:3'] }))
  engine.undo()
  engine.undo()
  expect(engine.readNode('1:1')?.parentIndex?.guid).toBe('0:1')
  expect(box(engine, '1:1')).toEqual([40, 40, 100, 100])
  // 1:4 was in the frame from the start, so it would have been deleted without the user's steps
  // too. Only 1:1, which the user had brought in, comes back.
  expect(engine.readNode('1:4')).toBeNull()
})
