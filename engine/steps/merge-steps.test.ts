/*
 * Checks on real engines that undoing a step merged from several writes gives back the right
 * layout, above all where groups shift their origin or auto layout moves layers. A test builds an
 * engine from a small tree, makes user writes directly and agent writes through `inOneStep`, then
 * undoes and compares. Steps with `undoTo` 0 are taken back by `undo`, those with 4 by
 * `actorUndo(4)`, so the two must match. Some tests compare positions within the parent, others
 * boxes on the page, because a layer can stay in place on the page while its recorded position
 * changes.
 */
import { beforeAll, expect, test } from 'vitest'
import { blankDocument, documentOf, layer, random, type TestEngine, testEngine } from '../fixture.ts'
import { startTextInNode } from '../text/fixture.ts'

beforeAll(startTextInNode)

/**
 * Replaces the whole transform, so a call with one argument also sets the vertical position to 0.
 */
const at = (x: number, y = 0) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
const group = { type: 'FRAME', resizeToFit: true, frameMaskDisabled: true }
/**
 * The group 1:1 begins at 500 and 1:2 lies at its left edge, so moving 1:2 also moves the group's
 * origin. 1:3 lies at 500 + 150 = 650 on the page. 1:5 is two groups deep, and 1:9 is the only
 * layer of a group that an auto layout positions.
 */
const groups = documentOf(
  layer('1:1', '0:1', '!', { ...group, ...at(500), size: { x: 400, y: 100 } }),
  layer('1:2', '1:1', '!'),
  layer('1:3', '1:1', '"', at(150)),
  layer('1:4', '1:1', '#', { ...group, ...at(300) }),
  layer('1:5', '1:4', '!'),
  layer('1:6', '0:1', '"', { type: 'FRAME', ...at(1000), stackMode: 'HORIZONTAL', stackSpacing: 10 }),
  layer('1:7', '1:6', '!'),
  layer('1:8', '1:6', '"', { ...group }),
  layer('1:9', '1:8', '!'),
  layer('1:10', '0:1', '#', at(0, 300)),
)

/** Returns the id, name, parent, position and width of all layers on the page, rounded to hundredths. */
const places = (engine: TestEngine) =>
  engine
    .readNodes(['0:1'], { subtree: true })
    .map(({ guid, name, parentIndex, transform, size }) =>
      [
        guid,
        name,
        parentIndex?.guid,
        transform?.m02.toFixed(2),
        transform?.m12.toFixed(2),
        size?.x.toFixed(2),
      ].join(),
    )

/**
 * Reads the position at the time of the call, so repeated moves add up even if the group's origin
 * has shifted in between. The distance is in the parent's coordinates.
 */
function move(engine: TestEngine, ref: string, by: number) {
  const { transform } = engine.readNode(ref)!
  engine.setProps([ref], { transform: { ...transform!, m02: transform!.m02 + by } })
}

/**
 * Runs several writes of an agent that are merged into one undo step. `undoTo` is the undo history that gets the step.
 */
function inOneStep(engine: TestEngine, undoTo: number, ...writes: (() => void)[]) {
  // Each write begins and ends by itself. A single pair of calls around the loop would leave no
  // separate steps to merge.
  for (const write of writes) {
    engine.actorBegin(4, { label: 'Agent', merge: true, undoTo })
    write()
    engine.actorEnd(false)
  }
}

test('undo of a step with several writes restores the positions of grouped layers, also after reopening the file', () => {
  const engine = testEngine(groups)
  const start = places(engine)
  inOneStep(
    engine,
    0,
    () => engine.setProps(['1:4'], { name: 'Renamed' }),
    () => move(engine, '1:2', -64),
    () => move(engine, '1:5', 38),
  )
  // The second engine gets the document and history in exported form, so the export must carry
  // what undo needs. It has to be taken before the first engine undoes the step.
  const again = testEngine(blankDocument())
  again.loadKiwi(engine.encodeDocumentKiwi())
  again.importUndoHistory(engine.exportUndoHistory())
  engine.undo()
  again.undo()
  expect(places(engine)).toEqual(start)
  expect(places(again)).toEqual(start)
})

test('an agent can undo the move of a layer at the edge of a group', () => {
  const engine = testEngine(groups)
  const start = places(engine)
  inOneStep(engine, 4, () => move(engine, '1:2', -64))
  expect(engine.actorInfo(4).canUndo).toBe(true)
  engine.actorUndo(4, false)
  expect(places(engine)).toEqual(start)
})

test('layers of a group in an auto layout keep the user’s positions when an agent’s change of the layout is undone', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', stackMode: 'HORIZONTAL', stackSpacing: 10 }),
      layer('1:2', '1:1', '!'),
      layer('1:3', '1:1', '"', { ...group, ...at(110), size: { x: 150, y: 100 } }),
      layer('1:4', '1:3', '!'),
      layer('1:5', '1:3', '"', at(50)),
    ),
  )
  const placeOf = (ref: string) => engine.readNode(ref)!.transform!.m02
  // 1:4 was at the group's left edge, so the group closes up around it: 1:4 is at 0 again and 1:5
  // goes from 50 to 40. The row keeps the group at 110.
  move(engine, '1:4', 10)
  engine.setProps(['1:5'], at(70))
  expect(placeOf('1:5')).toBe(70)
  inOneStep(engine, 4, () => engine.moveNodes(['1:2'], '0:1', 0))
  // Without 1:2 the row has moved the group to 0. Undo must return the group to 110 but keep the
  // user's 70 + 30 = 100 for 1:5.
  move(engine, '1:5', 30)
  engine.actorUndo(4, false)
  expect(['1:3', '1:4', '1:5'].map(placeOf)).toEqual([110, 0, 100])
})

test.each<[string, (engine: TestEngine) => void]>([
  ['moved out of', (engine) => engine.moveNodes(['1:3'], '1:6', 0)],
  ['deleted from', (engine) => engine.runCommand('DELETE', { refs: ['1:3'] })],
])(
  'undo restores the position of a layer that was %s a group, although the user has moved a layer at the group’s edge',
  (_, take) => {
    const engine = testEngine(groups)
    inOneStep(engine, 4, () => take(engine))
    move(engine, '1:2', 40)
    // this write is merged with the agent's first one, although the user has moved a layer in between
    inOneStep(engine, 4, () => engine.setProps(['1:10'], { name: 'Renamed' }))
    // The user's first move took the group's origin from 500 to 540, and this one takes it to 530
    // after the merge. The old position 150 must therefore become 120 for the layer to return to
    // 650 on the page.
    move(engine, '1:2', -10)
    engine.actorUndo(4, false)
    expect(engine.pageBox(['1:3'])).toMatchObject({ x: 650, y: 0 })
  },
)

// Deleting 1:2 moves the group's origin, since it lies at the edge, while deleting 1:3 doesn't.
test.each(['1:2', '1:3'])(
  'undo restores the position of a layer that an agent deleted from a group, although the user has ungrouped it (%s)',
  (ref) => {
    const engine = testEngine(groups)
    const { x, y } = engine.pageBox([ref])!
    inOneStep(engine, 4, () => engine.runCommand('DELETE', { refs: [ref] }))
    engine.runCommand('UNGROUP', { refs: ['1:1'] })
    engine.actorUndo(4, false)
    expect(engine.pageBox([ref])).toMatchObject({ x, y })
  },
)

test('undo of an agent’s move at the edge of a group doesn’t move layers that the user has grouped in it', () => {
  const engine = testEngine(groups)
  const boxes = () => ['1:3', '1:4'].map((ref) => engine.pageBox([ref]))
  const before = boxes()
  inOneStep(engine, 4, () => move(engine, '1:2', -64))
  // The two layers now have another parent, so their boxes on the page are compared instead of
  // their recorded positions.
  engine.runCommand('GROUP', { refs: ['1:3', '1:4'] })
  engine.actorUndo(4, false)
  expect(boxes()).toEqual(before)
})

test.each([
  ['moved', at(200), 'x'],
  ['resized', { textAutoResize: 'HEIGHT', size: { x: 61, y: 20 } }, 'y'],
] as const)(
  'undo of an agent’s step restores the position that the user gave a centred text after the agent %s it',
  (_, fields, axis) => {
    const engine = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', {
          type: 'TEXT',
          textData: { characters: 'Hi' },
          textAutoResize: 'WIDTH_AND_HEIGHT',
          textAlignHorizontal: 'CENTER',
          textAlignVertical: 'CENTER',
        }),
      ),
    )
    // A centred text keeps its middle when its size changes, while its top left corner moves.
    // Longer text grows in width in the first case, but in height once the width is fixed at 61.
    const middle = () => {
      const { x, y, width, height } = engine.pageBox(['1:1'])!
      return axis === 'x' ? x + width / 2 : y + height / 2
    }
    // stores the size of the characters
    engine.setProps(['1:1'], { fontSize: 17 })
    inOneStep(engine, 4, () => engine.setProps(['1:1'], fields))
    engine.setProps(['1:1'], { textData: { characters: 'Sign up for our newsletter' } })
    engine.setProps(['1:1'], at(400, 300))
    const expected = middle()
    inOneStep(engine, 4, () => engine.setProps(['1:1'], at(500, 500)))
    engine.actorUndo(4, false)
    expect(middle()).toBeCloseTo(expected)
  },
)

test('a layer that was moved and then deleted in one step returns to its original parent', () => {
  const engine = testEngine(groups)
  const start = places(engine)
  inOneStep(
    engine,
    0,
    () => engine.moveNodes(['1:5'], '0:1', 0),
    () => engine.runCommand('DELETE', { refs: ['1:5', '1:1'] }),
  )
  // The deletion recorded the page as the parent of 1:5, so the merged step must take the parent
  // from the earlier move.
  engine.undo()
  expect(places(engine)).toEqual(start)
})

test('a step of random writes to groups and auto layout is undone and redone completely', () => {
  const refs = ['1:1', '1:2', '1:3', '1:4', '1:5', '1:6', '1:7', '1:8', '1:9', '1:10']
  for (let seed = 0; seed < 60; seed++) {
    const next = random(seed)
    const some = () => refs[Math.floor(next() * refs.length)]!
    const engine = testEngine(groups)
    const start = places(engine)
    const done: string[] = []
    const write = () => {
      const ref = some()
      const other = some()
      const what = Math.floor(next() * 6)
      done.push(`${what} ${ref} ${other}`)
      // An earlier write of the same step may have deleted or ungrouped this layer.
      if (!engine.readNode(ref)) return
      if (what < 2) move(engine, ref, Math.floor(next() * 300) - 150)
      else if (what === 2) engine.moveNodes([ref], other, 0)
      else if (what === 3) engine.runCommand('DELETE', { refs: [ref] })
      else if (what === 4) engine.runCommand('GROUP', { refs: [ref] })
      else engine.runCommand('UNGROUP', { refs: [ref] })
    }
    inOneStep(engine, 0, write, write, write, write)
    const end = places(engine)
    // Some seeds change nothing, which leaves no step to undo.
    if (!engine.undo()) continue
    expect(places(engine), `undo of seed ${seed}: ${done.join(', ')}`).toEqual(start)
    engine.redo()
    expect(places(engine), `redo of seed ${seed}: ${done.join(', ')}`).toEqual(end)
  }
})

test('after an agent’s step is undone, the user’s changes to other layers are as if the step had never existed', () => {
  // The agent writes to the first list and the user to the second, so they never set fields of the
  // same layer directly. They still affect each other through shared groups and the auto layout.
  const [theirs, others] = [
    ['1:3', '1:7', '1:9', '1:10'],
    ['1:1', '1:2', '1:4', '1:5', '1:6'],
  ]
  let undone = 0
  for (let seed = 0; seed < 80; seed++) {
    const next = random(seed)
    const some = (refs: readonly string[]) => refs[Math.floor(next() * refs.length)]!
    const [engine, without] = [testEngine(groups), testEngine(groups)]
    const done: string[] = []
    for (let step = 0; step < 5; step++) {
      const isAnswer = next() < 0.5
      // Random values are drawn before writing, so that both engines get identical user writes.
      const [ref, into, by] = [some(isAnswer ? theirs : others), some(others), Math.floor(next() * 200) - 100]
      const what = Math.floor(next() * 3)
      done.push(`${isAnswer ? 'answer' : 'person'} ${what} ${ref} ${into} ${by}`)
      // 1:9 is renamed instead of moved out, because its group would be left empty.
      const write = (at: TestEngine) => {
        if (what === 0) move(at, ref, by)
        else if (isAnswer && what === 1 && ref !== '1:9') at.moveNodes([ref], into, 0)
        else at.setProps([ref], ref === '1:6' ? { stackSpacing: 33 } : { name: `Name ${by}` })
      }
      if (isAnswer) inOneStep(engine, 4, () => write(engine))
      else for (const each of [engine, without]) write(each)
    }
    if (!engine.actorInfo(4).canUndo) continue
    engine.actorUndo(4, false)
    undone++
    expect(places(engine), `seed ${seed}: ${done.join(', ')}`).toEqual(places(without))
  }
  // Seeds without an agent step to undo are skipped, so this makes sure that enough of the 80
  // reach the comparison.
  expect(undone).toBeGreaterThan(60)
})
