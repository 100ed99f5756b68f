/*
 * Runs edits through the test engine on groups whose recorded origin and visible corner differ,
 * and checks where layers then stand on the page. Two tables start from the same small document:
 * one follows a layer already in the group through an edit and its undo, the other looks at what
 * the edit creates or moves. The last two tests also read the change messages that the edits emit.
 */
import { expect, test } from 'vitest'
import { MOVES_NOTHING_ON_PAGE } from '../../src/shared/document/index.ts'
import { decodeMessage, guidKey } from '../../src/shared/schema/index.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'

const at = (x: number, y: number) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
const group = { type: 'FRAME', resizeToFit: true, frameMaskDisabled: true } as const
const command =
  (name: Parameters<TestEngine['runCommand']>[0], ref: string) =>
  (engine: TestEngine): unknown => {
    engine.setSelection([ref])
    return engine.runCommand(name)
  }

/**
 * Creates a group whose recorded origin is 60 units to the left of its only layer. The user sees the group where the
 * layer is, at x = 170 on the page.
 */
const behind = () =>
  testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', ...at(100, 0) }),
      layer('1:2', '1:1', '!', { ...group, ...at(10, 0) }),
      layer('1:3', '1:2', '!', at(60, 0)),
    ),
  )

// The layer starts at 100 + 10 + 60 = 170, and only setting the position may move it: the visible
// corner goes to 20 in a parent at 100, so 120. Taken as the recorded origin, the same 20 would
// give 180.
test.each<[string, (engine: TestEngine) => unknown, x: number]>([
  ['its parent is ungrouped', command('UNGROUP', '1:1'), 170],
  ['it is moved to another parent', (engine) => engine.moveNodes(['1:2'], '0:1', 0), 170],
  ['a layer in it is grouped', command('GROUP', '1:3'), 170],
  ['its position is set', (engine) => engine.setProps(['1:2'], at(20, 0)), 120],
  ['its size is set', (engine) => engine.command('RESIZE_GROUPS', { refs: ['1:2'], width: 300 }), 170],
  ['it is scaled', (engine) => engine.command('SCALE_LAYERS', { refs: ['1:2'], factor: 2 }), 170],
])('a group whose recorded origin isn’t its visible corner has the right position when %s', (_, run, x) => {
  const engine = behind()
  run(engine)
  expect(engine.pageBox(['1:3'])!.x).toBe(x)
  // A single undo has to bring back the whole edit, so a run may not leave several undo steps
  // behind.
  engine.undo()
  expect(engine.pageBox(['1:3'])!.x).toBe(170)
})

test.each<[string, (engine: TestEngine) => string, x: number]>([
  [
    'a layer that is pasted in place',
    (engine) => {
      engine.setSelection(['1:3'])
      engine.pasteKiwi(engine.encodeSelectionKiwi()!, { inPlace: true })
      return engine.getSelection().refs[0]!
    },
    170,
  ],
  [
    'copied',
    (engine) => {
      const [copy] = engine.it.write('Copy', (write) => {
        const copies = write.copy([engine.it.doc.node('1:2')!], engine.it.doc.node('1:1')!)
        // This places the copy's visible corner, so it shows at 100 + 10 = 110. Placing its
        // recorded origin there would show it at 170.
        write.set(copies[0]!, at(10, 0))
        return copies
      })
      return copy!.key
    },
    110,
  ],
  [
    'an instance that replaces a layer when that becomes a component',
    (engine) => {
      command('CREATE_COMPONENT', '1:1')(engine)
      command('CREATE_COMPONENT', '1:3')(engine)
      return engine.readNode('1:2', { childIds: true })!.childIds![0]!
    },
    170,
  ],
  [
    'a layer created by a message from the page',
    (engine) => {
      // The visible corner is at 170, so a local x of 5 means 175. Counted from the recorded
      // origin it would be 115.
      const made = layer('1:4', '1:2', '#', at(5, 0))
      engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges: [made] }, 'user')
      return '1:4'
    },
    175,
  ],
  [
    'a layer that keeps its local position in another parent',
    (engine) => {
      // The layer sits exactly on the visible corner, so the local x it keeps is 0, although its
      // record says 60.
      engine.moveNodes(['1:3'], '0:1', 0, { keepLocal: true })
      return '1:3'
    },
    0,
  ],
])('positions in a group are relative to its visible corner, not to its recorded origin: %s', (_, run, x) => {
  const engine = behind()
  const ref = run(engine)
  expect(engine.pageBox([ref])!.x).toBe(x)
})

test('moving a layer beyond the edge of its group changes no other record until the group becomes a frame', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...group, ...at(100, 0) }),
      layer('1:2', '1:1', '!', at(0, 0)),
      layer('1:3', '1:1', '#', at(200, 0)),
    ),
  )
  const places = () => ['1:1', '1:2', '1:3'].map((ref) => engine.pageBox([ref])!.x)
  // Takes the events so far, so that the first message read below comes from the move.
  engine.events()
  engine.setProps(['1:2'], at(-30, 0))
  expect(places()).toEqual([70, 70, 300])
  const told = engine.events().flatMap((event) => (event.type === 'DOCUMENT_CHANGED' ? event.bytes : []))
  const { nodeChanges = [] } = decodeMessage(told[0]!)
  // The group now shows at 70 instead of 100, yet only the moved layer has a new transform in the
  // message.
  expect(nodeChanges.flatMap(({ guid, transform }) => (transform ? guidKey(guid!) : []))).toEqual(['1:2'])
  engine.setProps(['1:1'], { resizeToFit: false })
  expect(places()).toEqual([70, 70, 300])
  engine.undo()
  engine.undo()
  expect(places()).toEqual([100, 100, 300])
})

test('grouping a group whose recorded origin isn’t its visible corner counts as moving no layer', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...group, ...at(100, 0) }),
      layer('1:2', '1:1', '!', at(0, 0)),
      layer('1:3', '0:1', '"', at(500, 0)),
    ),
  )
  // Moves the visible corner to 70 while the recorded origin stays at 100, the mismatch this test
  // needs.
  engine.setProps(['1:2'], at(-30, 0))
  engine.events()
  engine.setSelection(['1:1', '1:3'])
  engine.runCommand('GROUP')
  const told = engine.events().flatMap((event) => (event.type === 'DOCUMENT_CHANGED' ? event.bytes : []))
  expect(decodeMessage(told[0]!).ackID).toBe(MOVES_NOTHING_ON_PAGE)
})
