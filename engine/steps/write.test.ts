import { expect, test } from 'vitest'
import { STILL } from '../../src/shared/document/index.ts'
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

/** A group in a frame whose record says that it begins 60 further left than the layer in it. */
const behind = () =>
  testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', ...at(100, 0) }),
      layer('1:2', '1:1', '!', { ...group, ...at(10, 0) }),
      layer('1:3', '1:2', '!', at(60, 0)),
    ),
  )

test.each<[string, (engine: TestEngine) => unknown, x: number]>([
  ['what is around it is ungrouped', command('UNGROUP', '1:1'), 170],
  ['it is put into something else', (engine) => engine.moveNodes(['1:2'], '0:1', 0), 170],
  ['a layer in it is grouped', command('GROUP', '1:3'), 170],
  ['it gets a place', (engine) => engine.setProps(['1:2'], at(20, 0)), 120],
  ['it gets a size', (engine) => engine.command('RESIZE_GROUPS', { refs: ['1:2'], width: 300 }), 170],
  ['it is scaled', (engine) => engine.command('SCALE_LAYERS', { refs: ['1:2'], factor: 2 }), 170],
])('a group that begins elsewhere than its record says lies where it is meant to when %s', (_, run, x) => {
  const engine = behind()
  run(engine)
  expect(engine.pageBox(['1:3'])!.x).toBe(x)
  engine.undo()
  expect(engine.pageBox(['1:3'])!.x).toBe(170)
})

test.each<[string, (engine: TestEngine) => string, x: number]>([
  [
    'pasted where it was',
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
        write.set(copies[0]!, at(10, 0))
        return copies
      })
      return copy!.key
    },
    110,
  ],
  [
    'an instance that a component in a component leaves there',
    (engine) => {
      command('CREATE_COMPONENT', '1:1')(engine)
      command('CREATE_COMPONENT', '1:3')(engine)
      return engine.readNode('1:2', { childIds: true })!.childIds![0]!
    },
    170,
  ],
  [
    'made by a page',
    (engine) => {
      const made = layer('1:4', '1:2', '#', at(5, 0))
      engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges: [made] }, 'user')
      return '1:4'
    },
    175,
  ],
  [
    'put elsewhere with the place that it has',
    (engine) => {
      engine.moveNodes(['1:3'], '0:1', 0, { keepLocal: true })
      return '1:3'
    },
    0,
  ],
])('the place of a layer in such a group counts from where people see that begin: %s', (_, run, x) => {
  const engine = behind()
  const ref = run(engine)
  expect(engine.pageBox([ref])!.x).toBe(x)
})

test('a layer that is moved beyond the edge of its group gives no other a place, until the group is a frame', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...group, ...at(100, 0) }),
      layer('1:2', '1:1', '!', at(0, 0)),
      layer('1:3', '1:1', '#', at(200, 0)),
    ),
  )
  const places = () => ['1:1', '1:2', '1:3'].map((ref) => engine.pageBox([ref])!.x)
  engine.events()
  engine.setProps(['1:2'], at(-30, 0))
  expect(places()).toEqual([70, 70, 300])
  const told = engine.events().flatMap((event) => (event.type === 'DOCUMENT_CHANGED' ? event.bytes : []))
  const { nodeChanges = [] } = decodeMessage(told[0]!)
  expect(nodeChanges.flatMap(({ guid, transform }) => (transform ? guidKey(guid!) : []))).toEqual(['1:2'])
  engine.setProps(['1:1'], { resizeToFit: false })
  expect(places()).toEqual([70, 70, 300])
  engine.undo()
  engine.undo()
  expect(places()).toEqual([100, 100, 300])
})

test('grouping a group that begins elsewhere than its record says counts as leaving all in their places', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...group, ...at(100, 0) }),
      layer('1:2', '1:1', '!', at(0, 0)),
      layer('1:3', '0:1', '"', at(500, 0)),
    ),
  )
  engine.setProps(['1:2'], at(-30, 0))
  engine.events()
  engine.setSelection(['1:1', '1:3'])
  engine.runCommand('GROUP')
  const told = engine.events().flatMap((event) => (event.type === 'DOCUMENT_CHANGED' ? event.bytes : []))
  expect(decodeMessage(told[0]!).ackID).toBe(STILL)
})
