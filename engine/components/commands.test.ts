import { expect, test } from 'vitest'
import { OK } from '../engine.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'
import { fill, find, run } from './fixture.ts'

const at = (x: number, y: number) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
const red = fill(1, 0, 0)

/** A button of a background, a text and a place for more; two icons; an empty card. */
function scene(): TestEngine {
  const frame = { type: 'FRAME', size: { x: 100, y: 40 }, fillPaints: fill(1, 1, 1) }
  return testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...frame, name: 'Button' }),
      layer('1:2', '1:1', '!', { name: 'Back', fillPaints: fill(0, 0, 1) }),
      layer('1:3', '1:1', '"', { type: 'TEXT', name: 'Label', textData: { characters: 'Go' } }),
      layer('1:4', '1:1', '#', { type: 'FRAME', name: 'More', size: { x: 20, y: 20 }, ...at(80, 0) }),
      layer('1:5', '1:4', '!', { name: 'Dot', size: { x: 5, y: 5 } }),
      layer('1:10', '0:1', '"', { ...frame, name: 'Star', ...at(0, 100) }),
      layer('1:12', '0:1', '#', { ...frame, name: 'Moon', ...at(0, 200) }),
      layer('1:20', '0:1', '$', { ...frame, name: 'Card', size: { x: 300, y: 200 }, ...at(300, 0) }),
    ),
  )
}

test('changes two levels down outlive variants, swaps and a new frame in the component', () => {
  const engine = scene()
  const start = engine.encodeDocumentKiwi()
  run(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  run(engine, 'CREATE_COMPONENT', { refs: ['1:10'] })
  const [large] = run(engine, 'ADD_VARIANT', { ref: '1:1' })
  const set = engine.readNode(large!)!.parentIndex!.guid as string
  expect(engine.componentInfo(set)).toMatchObject({
    kind: 'COMPONENT_SET',
    properties: [{ type: 'VARIANT', variantOptions: ['Default', 'Variant 2'] }],
  })
  run(engine, 'ADD_COMPONENT_PROPERTY', { ref: set, type: 'TEXT', name: 'Words', bind: ['1:3'] })

  run(engine, 'CREATE_COMPONENT', { refs: ['1:20'] })
  const [inner] = run(engine, 'INSERT_INSTANCE', { main: '1:1', parent: '1:20', x: 320, y: 20 })
  const [card] = run(engine, 'INSERT_INSTANCE', { main: '1:20', x: 900, y: 0 })
  const button = `I${card};${inner}`
  expect(find(engine, card!, 'Button')).toMatchObject({ guid: button, type: 'INSTANCE' })

  engine.setProps([find(engine, button, 'Back').guid], { fillPaints: red })
  run(engine, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'Words', value: 'Stop' })
  const changed = () => [
    find(engine, button, 'Back').fillPaints![0]!.color!.r,
    find(engine, button, 'Label').textData!.characters,
  ]
  expect(changed()).toEqual([1, 'Stop'])

  run(engine, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'Property', value: 'Variant 2' })
  expect(engine.componentInfo(button)).toMatchObject({ main: { ref: large }, kind: 'NESTED_INSTANCE' })
  expect(changed()[0]).toBe(1)
  run(engine, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'Property', value: 'Default' })
  run(engine, 'FRAME_SELECTION', { refs: ['1:2'] })
  expect(changed()).toEqual([1, 'Stop'])
  run(engine, 'SWAP_INSTANCE', { ref: button, main: '1:10' })
  expect(engine.readNode(button)!.childIds ?? []).toEqual([])
  run(engine, 'SWAP_INSTANCE', { ref: button, main: '1:1' })
  expect(changed()).toEqual([1, 'Stop'])

  const rows = (ref: string) =>
    engine
      .readNodes([ref], { subtree: true })
      .map(({ name, size, transform, fillPaints, textData, visible }) => ({
        name,
        size,
        transform,
        fillPaints,
        words: textData?.characters,
        visible,
      }))
  const before = rows(card!)
  run(engine, 'DETACH_INSTANCE', { refs: [button] })
  expect(engine.readNode(card!)!.type).toBe('FRAME')
  expect(rows(card!)).toEqual(before)

  while (engine.undo());
  expect(engine.encodeDocumentKiwi()).toEqual(start)
})

test('a slot is filled with ordinary layers, emptied and reset', () => {
  const engine = scene()
  run(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  run(engine, 'CREATE_COMPONENT', { refs: ['1:10'] })
  run(engine, 'CONVERT_TO_SLOT', { refs: ['1:4'] })
  const [button] = run(engine, 'INSERT_INSTANCE', { main: '1:1', x: 500, y: 0 })
  const slot = find(engine, button!, 'More').guid
  const [star] = run(engine, 'INSERT_INSTANCE', { main: '1:10', parent: slot })
  const filled = find(engine, button!, 'More')
  expect(filled).toMatchObject({ isSlotContent: true, size: { x: 20, y: 20 } })
  expect(filled.transform!.m02).toBe(80)
  expect(engine.readNode(filled.guid, { childIds: true })!.childIds).toHaveLength(2)
  // free like any layer
  expect(engine.setProps([star!], { ...at(3, 4) })).toBe(OK)
  expect(engine.pageBox([star!])).toMatchObject({ x: 583, y: 4 })
  // what holds them looks like the slot, which the instance may change
  expect(engine.setProps([filled.guid], { fillPaints: red })).toBe(OK)
  expect(engine.readNode(filled.guid)!.fillPaints).toMatchObject(red)
  const property = engine.componentInfo(button!)!.properties.find(({ type }) => type === 'SLOT')!
  expect(property).toMatchObject({ overridden: true, boundLayers: [filled.guid] })

  // layers are also put there by hand; anywhere else the instance is closed
  const [other] = run(engine, 'INSERT_INSTANCE', { main: '1:1', x: 700, y: 0 })
  const empty = find(engine, other!, 'More').guid
  expect(engine.moveNodes(['1:20'], `I${other};1:2`, 0)).toBe(0)
  expect(engine.moveNodes(['1:20'], empty, 0)).toBe(1)
  expect(find(engine, other!, 'Card').parentIndex!.guid).toBe(find(engine, other!, 'More').guid)
  engine.undo()
  expect(find(engine, other!, 'More').guid).toBe(empty)
  engine.setSelection(['1:20'])
  const copied = engine.encodeSelectionKiwi()!
  engine.setSelection([empty])
  engine.pasteKiwi(copied)
  expect(find(engine, other!, 'Card').guid).toBe(engine.getSelection().refs[0])

  run(engine, 'CLEAR_SLOT', { ref: filled.guid })
  expect(engine.readNode(filled.guid, { childIds: true })!.childIds).toEqual([])
  run(engine, 'RESET_SLOT', { ref: filled.guid })
  expect(find(engine, button!, 'Dot').derived).toBe(true)
})

test('pushed changes become the component’s, and the instance looks the same', () => {
  const engine = scene()
  run(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  const [one] = run(engine, 'INSERT_INSTANCE', { main: '1:1', x: 500, y: 0 })
  const [two] = run(engine, 'INSERT_INSTANCE', { main: '1:1', x: 700, y: 0 })
  engine.setProps([find(engine, one!, 'Back').guid], { fillPaints: red })
  engine.setProps([one!], { cornerRadius: 9 })
  expect(engine.componentInfo(one!)!.canPush).toBe(true)
  run(engine, 'PUSH_CHANGES_TO_MAIN', { ref: one })
  expect(engine.readNode('1:2')!.fillPaints![0]!.color!.r).toBe(1)
  expect(engine.readNode(two!)!.cornerRadius).toBe(9)
  expect(find(engine, one!, 'Back').fillPaints![0]!.color!.r).toBe(1)
  expect(engine.componentInfo(one!)).toMatchObject({ canPush: false, overrides: [] })
})

test('changes are reset whole, by kind and below a layer', () => {
  const engine = scene()
  run(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  const [one] = run(engine, 'INSERT_INSTANCE', { main: '1:1', x: 500, y: 0 })
  const back = find(engine, one!, 'Back').guid
  engine.setProps([back], { fillPaints: red, opacity: 0.5 })
  engine.setProps([one!], { fillPaints: red })
  run(engine, 'RESET_OVERRIDES', { ref: one, kind: 'FILL' })
  expect(engine.undoState().undoLabel).toBe('Reset fill')
  expect(engine.readNode(back)).toMatchObject({ opacity: 0.5, fillPaints: [{ color: { r: 0 } }] })
  expect(engine.readNode(one!)!.fillPaints![0]!.color!.g).toBe(1)
  run(engine, 'RESET_OVERRIDES', { ref: back })
  expect(engine.readNode(back)!.opacity ?? 1).toBe(1)
})

test('a component in use is hidden away when deleted, and comes back', () => {
  const engine = scene()
  run(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  const [one] = run(engine, 'INSERT_INSTANCE', { main: '1:1', x: 500, y: 0 })
  run(engine, 'DELETE', { refs: ['1:1'] })
  expect(find(engine, one!, 'Label').textData!.characters).toBe('Go')
  expect(engine.runCommand('GO_TO_MAIN_COMPONENT', { refs: [one] }).error?.code).toBe('main-elsewhere')
  run(engine, 'RESTORE_COMPONENT', { ref: one })
  expect(engine.readNode('1:1')!.parentIndex!.guid).toBe('0:1')
  run(engine, 'GO_TO_MAIN_COMPONENT', { refs: [one] })
  expect(engine.getSelection().refs).toEqual(['1:1'])
  run(engine, 'RETURN_TO_INSTANCE')
  expect(engine.getSelection().refs).toEqual([one])
})

test('no component can show itself, however deep', () => {
  const engine = scene()
  run(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  run(engine, 'CREATE_COMPONENT', { refs: ['1:20'] })
  run(engine, 'INSERT_INSTANCE', { main: '1:1', parent: '1:20' })
  expect(engine.runCommand('INSERT_INSTANCE', { main: '1:20', parent: '1:1' }).error?.code).toBe('circular')
  const [loose] = run(engine, 'INSERT_INSTANCE', { main: '1:20', x: 900, y: 900 })
  expect(engine.moveNodes([loose!], '1:1', 0)).toBe(0)
  // peers can still make one: it ends where it began
  engine.applyChanges(
    {
      type: 'NODE_CHANGES',
      nodeChanges: [layer('9:1', '1:1', '~', { type: 'INSTANCE', symbolData: { symbolID: '1:20' } })],
    } as never,
    'peer',
  )
  expect(engine.readNodes(['1:1', '1:20'], { subtree: true }).length).toBeLessThan(30)
})
