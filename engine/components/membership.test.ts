/*
 * Checks what happens to component properties when a component moves out of or into a set. Before
 * each test a fresh engine gets the card fixtures and one instance whose text is set through a
 * property, and the helpers read that shared state when they are called. The tests then move
 * components with `moveNodes` and compare what the instance shows with what the records hold.
 */
import { beforeEach, expect, test } from 'vitest'
import { type TestEngine, testEngine } from '../fixture.ts'
import { buildCards, type Cards, find, run } from './fixture.ts'

let engine: TestEngine
let made: Cards
let page: string
let instance: string

/** A red button that says "Buy", of a set whose words are a property. */
beforeEach(() => {
  engine = testEngine()
  made = buildCards(engine)
  page = engine.pages()[0]!.guid
  instance = run(engine, 'INSERT_INSTANCE', { main: made.variants['Small Red'], x: 0, y: 900 })[0]!
  run(engine, 'SET_COMPONENT_PROPERTY', { ref: instance, prop: property('Words'), value: 'Buy' })
})

/**
 * The default `ref` is evaluated at each call, so it follows the instance that `beforeEach` has
 * just made.
 */
const property = (name: string, ref = instance) =>
  engine.componentInfo(ref)!.properties.find((each) => each.name === name)?.id
const words = (ref = instance) => find(engine, ref, 'Label').textData?.characters
const red = () => engine.readNode(made.variants['Small Red'])!

test('a variant that leaves its set keeps its properties, and is the same variant when it comes back', () => {
  const start = engine.encodeDocumentKiwi()
  const before = red()
  engine.moveNodes([before.guid], page, 0)
  expect(red()).toMatchObject({ name: 'Button/Small/Red' })
  expect(engine.componentInfo(before.guid)!.kind).toBe('COMPONENT')
  expect(words()).toBe('Buy')
  run(engine, 'SET_COMPONENT_PROPERTY', { ref: instance, prop: property('Words'), value: 'Sell' })
  expect(words()).toBe('Sell')

  engine.moveNodes([before.guid], made.set, 2)
  expect(red()).toMatchObject({ name: before.name, variantPropSpecs: before.variantPropSpecs })
  // The definitions stay with the set; a copy left on the variant would show up here.
  expect(red().componentPropDefs).toBeUndefined()
  expect(words()).toBe('Sell')
  // Switching to another variant must carry the given text along.
  run(engine, 'SET_COMPONENT_PROPERTY', { ref: instance, prop: 'Tone', value: 'Blue' })
  expect(words()).toBe('Sell')

  // Two moves and two property changes make four undo steps; a step added above must raise this
  // count.
  for (let step = 0; step < 4; step++) engine.undo()
  expect(engine.encodeDocumentKiwi()).toEqual(start)
})

test('a component that is put into a set becomes a variant of it, with its own properties beside the set’s', () => {
  const label = find(engine, made.card, 'Title').guid
  // This name is also taken in the set, while "Titled" below is new to it, so one must merge and
  // the other be added.
  run(engine, 'ADD_COMPONENT_PROPERTY', { ref: made.card, type: 'TEXT', name: 'Words', bind: [label] })
  run(engine, 'ADD_COMPONENT_PROPERTY', { ref: made.card, type: 'BOOL', name: 'Titled', bind: [label] })
  engine.moveNodes([made.card], made.set, 0)
  const info = engine.componentInfo(made.card)!
  expect(info).toMatchObject({ kind: 'VARIANT', variantProperties: { Size: 'Card', Tone: 'Blue' } })
  const names = engine.readNode(made.set)!.componentPropDefs!.map(({ name }) => name)
  expect(names.filter((name) => name === 'Words')).toHaveLength(1)
  expect(names).toContain('Titled')
  // the title goes by the set's property of that name now
  engine.setProps([find(engine, made.cards[0]!, 'Title').guid], { textData: { characters: 'Offer' } })
  expect(engine.readNode(made.cards[0]!)!.componentPropAssignments).toMatchObject([
    { defID: engine.readNode(made.set)!.componentPropDefs!.find(({ name }) => name === 'Words')!.id },
  ])
})
