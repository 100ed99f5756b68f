/*
 * Tests how component instances behave in an engine loaded with the sample document. Each test
 * edits layers through the engine and then checks what it reads back, which events it reports or
 * which nodes it says are missing. Components 2:1 and its text 2:3 are the source, while 3:1 and
 * 3:2 are instances that show them. An engine is created per test, but steps within a test build
 * on each other, because overrides set early must survive later edits of the component.
 */
import { expect, test } from 'vitest'
import { COMPONENTS_DOCUMENT } from '../../src/renderer/editor/samples/components.ts'
import { guidKey, type Message } from '../../src/shared/schema/index.ts'
import { E_INVALID, OK } from '../engine.ts'
import { testEngine } from '../fixture.ts'

/**
 * Refers to layer 2:3 as shown inside instance 3:1. The layer is read and edited by this reference
 * like a stored one.
 */
const LABEL = 'I3:1;2:3'
const red = [{ type: 'SOLID' as const, color: { r: 1, g: 0, b: 0, a: 1 }, opacity: 1, visible: true }]

test('instances follow their component and keep their overrides', () => {
  const engine = testEngine(COMPONENTS_DOCUMENT)
  const start = engine.encodeDocumentKiwi()
  engine.setProps([LABEL], { fontSize: 20 })
  engine.setProps(['3:1'], { fillPaints: red })
  expect(engine.readNode(LABEL)!.fontSize).toBe(20)
  expect(engine.readNode('3:1')!.fillPaints![0]!.color!.r).toBe(1)
  expect(engine.readNode('3:2')!.fillPaints![0]!.color!.r).toBeCloseTo(0.05)

  // Instance 3:1 has its own fill, so it takes the new corner radius but stays red. Instance 3:2
  // has none and follows the component to an empty fill list.
  engine.setProps(['2:1'], { cornerRadius: 3, fillPaints: [] })
  engine.setProps(['2:3'], { fontSize: 30, textCase: 'UPPER' })
  expect(engine.readNode('3:1')).toMatchObject({ cornerRadius: 3, fillPaints: [{ color: { r: 1 } }] })
  expect(engine.readNode(LABEL)).toMatchObject({ fontSize: 20, textCase: 'UPPER' })
  expect(engine.readNode('3:2')!.fillPaints).toEqual([])

  // the text is controlled by a property: typing in an instance sets the property's value, and typing in the component
  // its default
  engine.setProps([LABEL], { textData: { characters: 'Buy' } })
  expect(engine.readNode('3:1')!.componentPropAssignments).toMatchObject([
    { value: { textValue: { characters: 'Buy' } } },
  ])
  engine.setProps(['2:3'], { textData: { characters: 'Go' } })
  expect(engine.readNode(LABEL)!.textData!.characters).toBe('Buy')
  expect(engine.readNode('2:1')!.componentPropDefs![0]!.initialValue!.textValue!.characters).toBe('Go')

  // Undoes until nothing is left. The equal bytes then show that no override or property value
  // stays behind.
  while (engine.undo());
  expect(engine.encodeDocumentKiwi()).toEqual(start)
})

test('editing a component reports all instances that look different, also in other components', () => {
  const engine = testEngine(COMPONENTS_DOCUMENT)
  engine.setProps(['2:3'], { fillPaints: red })
  const events = engine.events()
  const told = events.find((event) => event.type === 'NODES_CHANGED')!
  expect(told).toMatchObject({ refs: expect.arrayContaining(['3:1', '3:2']) })
  const stored = events.find((event) => event.type === 'DOCUMENT_CHANGED')!
  // the reported change contains two layers: the text, and the component, because the time of its last edit is recorded
  expect((stored.message as Message).nodeChanges!.map(({ guid }) => guidKey(guid!))).toEqual(['2:1', '2:3'])
  expect(events.find((event) => event.type === 'COMPONENTS_CHANGED')).toMatchObject({
    refs: expect.arrayContaining(['2:1', '3:1']),
  })
})

test('layers inside an instance can’t be moved, added or removed', () => {
  const engine = testEngine(COMPONENTS_DOCUMENT)
  expect(engine.setProps([LABEL], { transform: { m00: 1, m01: 0, m02: 9, m10: 0, m11: 1, m12: 9 } })).toBe(
    E_INVALID,
  )
  expect(engine.setProps([LABEL], { opacity: 0.5 })).toBe(OK)
  engine.setSelection([LABEL])
  // Deleting a layer inside an instance hides it there, and the component's own layer stays
  // visible.
  engine.runCommand('DELETE')
  expect(engine.readNode(LABEL)!.visible).toBe(false)
  expect(engine.readNode('2:3')!.visible).not.toBe(false)
})

test('a partial document reports each missing node once', () => {
  // The copy is shallow, so the filtered list is assigned to a new object and the shared sample
  // stays complete for other tests.
  const part = { ...COMPONENTS_DOCUMENT }
  part.nodeChanges = part.nodeChanges.filter(({ guid }) => guid !== '2:1' && guid !== '2:3')
  const engine = testEngine()
  engine.setPartial({ subset: true })
  engine.load(part)
  engine.readNodes(['0:1'], { subtree: true })
  expect(engine.takeLacking()).toEqual(['2:1'])
  // Changing and rereading the instance needs 2:1 again, but it was already reported, so the
  // second list is empty.
  engine.setProps(['3:1'], { name: 'Still without' })
  engine.readNode('3:1')
  expect(engine.takeLacking()).toEqual([])
})
