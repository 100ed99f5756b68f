/*
 * Moves, copies, cuts and combines variants in a test engine, and checks what happens to their
 * names, property definitions and instances. A fresh engine and scene are made before each test,
 * and the helpers read these shared variables when they are called, so they follow the current
 * test. Tests that paste create further engines as other files, and give most of them a file key
 * to tell the files apart.
 */
import { beforeEach, expect, test } from 'vitest'
import { type TestEngine, testEngine } from '../fixture.ts'
import { type CardsScene, createTestCards, requireLayerByName, runCommandOrThrow } from './fixture.ts'

let engine: TestEngine
let made: CardsScene
let page: string
let instance: string

/** Creates a component set of buttons with a text property, and an instance of a red variant with the text "Buy". */
beforeEach(() => {
  engine = testEngine()
  made = createTestCards(engine)
  page = engine.pages()[0]!.guid
  instance = runCommandOrThrow(engine, 'INSERT_INSTANCE', {
    main: made.variants['Small Red'],
    x: 0,
    y: 900,
  })[0]!
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', {
    ref: instance,
    prop: property('Words'),
    value: 'Buy',
  })
})

/**
 * Looks a property up by name, as seen from an instance or component. Its id can differ in another
 * file, so `ref` and `at` must then name the layer and engine there.
 */
const property = (name: string, ref = instance, at = engine) =>
  at.componentInfo(ref)!.properties.find((each) => each.name === name)?.id
const words = (ref = instance, at = engine) => requireLayerByName(at, ref, 'Label').textData?.characters
const red = () => engine.readNode(made.variants['Small Red'])!

test('a variant moved out of its set keeps its properties, and becomes the same variant when moved back', () => {
  const start = engine.encodeDocumentKiwi()
  const before = red()
  // Outside the set, the variant values live on in the name: the set's name and the values are
  // joined with slashes, giving Button/Small/Red. The set's definitions are copied to the
  // component, so that the instance's text stays bound.
  engine.moveNodes([before.guid], page, 0)
  expect(red()).toMatchObject({ name: 'Button/Small/Red' })
  expect(engine.componentInfo(before.guid)!.kind).toBe('COMPONENT')
  expect(words()).toBe('Buy')
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', {
    ref: instance,
    prop: property('Words'),
    value: 'Sell',
  })
  expect(words()).toBe('Sell')

  // On the way back, "Button/" is cut from the name, and the remaining parts are matched to the
  // set's variant properties in order: Small to Size, Red to Tone.
  engine.moveNodes([before.guid], made.set, 2)
  expect(red()).toMatchObject({ name: before.name, variantPropSpecs: before.variantPropSpecs })
  expect(red().componentPropDefs).toBeUndefined()
  expect(words()).toBe('Sell')
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: instance, prop: 'Tone', value: 'Blue' })
  expect(words()).toBe('Sell')

  // Two moves and two property changes were made above. The update of a variant must belong to the
  // undo step of its move, otherwise four undos wouldn't restore the start.
  for (let step = 0; step < 4; step++) engine.undo()
  expect(engine.encodeDocumentKiwi()).toEqual(start)
})

test('a component moved into a set becomes a variant, and its properties are added to the set', () => {
  const label = requireLayerByName(engine, made.card, 'Title').guid
  runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: made.card,
    type: 'TEXT',
    name: 'Words',
    bind: [label],
  })
  runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: made.card,
    type: 'BOOL',
    name: 'Titled',
    bind: [label],
  })
  // Words already exists in the set and is merged by name, while Titled gets added. The card's
  // name supplies only the first variant property, Size. Tone comes from the default variant,
  // which is chosen among the other variants, so the card's position at index 0 has no influence.
  engine.moveNodes([made.card], made.set, 0)
  const info = engine.componentInfo(made.card)!
  expect(info).toMatchObject({ kind: 'VARIANT', variantProperties: { Size: 'Card', Tone: 'Blue' } })
  const names = engine.readNode(made.set)!.componentPropDefs!.map(({ name }) => name)
  expect(names.filter((name) => name === 'Words')).toHaveLength(1)
  expect(names).toContain('Titled')
  // the title is now controlled by the set's property with the same name
  engine.setProps([requireLayerByName(engine, made.cards[0]!, 'Title').guid], {
    textData: { characters: 'Offer' },
  })
  expect(engine.readNode(made.cards[0]!)!.componentPropAssignments).toMatchObject([
    { defID: engine.readNode(made.set)!.componentPropDefs!.find(({ name }) => name === 'Words')!.id },
  ])
})

test('a variant copied to another file without its set becomes a component with the same properties', () => {
  const defs = engine.readNode(made.set)!.componentPropDefs!
  const names = defs.filter(({ type }) => type !== 'VARIANT').map(({ name }) => name)
  // a duplicate of the file contains a component set with the same ids, but another text
  const twin = testEngine()
  twin.loadKiwi(engine.encodeDocumentKiwi())
  // The id from `engine` also fits here, because the twin was loaded from the same bytes. A paste
  // that wrongly used the twin's set would show "Theirs" instead of "Button".
  runCommandOrThrow(twin, 'EDIT_COMPONENT_PROPERTY', {
    ref: made.set,
    prop: property('Words'),
    defaultValue: 'Theirs',
  })
  // the component Dot is now only used as the value of a property, and still has to be copied
  runCommandOrThrow(engine, 'EDIT_COMPONENT_PROPERTY', {
    ref: made.set,
    prop: property('Icon'),
    defaultValue: made.dot,
  })
  runCommandOrThrow(engine, 'DELETE', { refs: [requireLayerByName(engine, red().guid, 'Dot').guid] })
  engine.setFileKey('own')
  for (const there of [testEngine(), twin])
    for (const refs of [[red().guid], [red().guid, instance]]) {
      there.setFileKey('other')
      engine.setSelection(refs)
      there.pasteKiwi(engine.encodeSelectionKiwi()!)
      // When the variant was copied alone, `shown` is undefined, and a new instance is inserted
      // below to test the copy. That one shows the default "Button", while a copied instance keeps
      // its "Buy".
      const [copy, shown] = there.getSelection().refs as [string, string?]
      expect(there.readNode(copy)).toMatchObject({ type: 'SYMBOL', name: 'Button/Small/Red' })
      expect(words(copy, there)).toBe('Button')
      const user = shown ?? runCommandOrThrow(there, 'INSERT_INSTANCE', { main: copy, x: 0, y: 0 })[0]!
      const { main, properties } = there.componentInfo(user)!
      const icon = properties.find(({ name }) => name === 'Icon')!.value as string
      expect(there.readNode(icon)).toMatchObject({ type: 'SYMBOL', name: 'Dot' })
      expect(main).toMatchObject({ ref: copy })
      expect(properties.map(({ name }) => name)).toEqual(names)
      expect(words(user, there)).toBe(shown ? 'Buy' : 'Button')
      runCommandOrThrow(there, 'SET_COMPONENT_PROPERTY', {
        ref: user,
        prop: property('Words', user, there),
        value: 'Sell',
      })
      expect(words(user, there)).toBe('Sell')
      there.setSelection([])
    }

  runCommandOrThrow(engine, 'DELETE', { refs: [red().guid] })
  engine.setSelection([instance])
  twin.pasteKiwi(engine.encodeSelectionKiwi()!)
  expect(words(twin.getSelection().refs[0], twin), 'of a deleted variant').toBe('Buy')
})

test('a cut variant becomes a variant when pasted into a set, also in another file', () => {
  engine.setFileKey('own')
  const cut = made.variants['Large Green']
  const { name, variantPropSpecs } = engine.readNode(cut)!
  const twin = testEngine()
  twin.loadKiwi(engine.encodeDocumentKiwi())
  engine.setSelection([cut])
  // The variant must be encoded before `DELETE` removes the selection. The twin was loaded
  // earlier, so it still contains the original when the copy arrives.
  const bytes = engine.encodeSelectionKiwi({ cut: true })!
  runCommandOrThrow(engine, 'DELETE')
  const pasted = (there: TestEngine, set = made.set) => {
    there.setSelection([set])
    there.pasteKiwi(bytes)
    return there.readNode(there.getSelection().refs[0]!)!
  }
  for (const there of [engine, twin]) {
    const copy = pasted(there)
    expect(copy).toMatchObject({ parentIndex: { guid: made.set }, name, variantPropSpecs })
    expect(copy.componentPropDefs).toBeUndefined()
  }

  // another component set whose properties have the same ids by coincidence
  const there = testEngine()
  const { set } = createTestCards(there)
  // The copy's name Button/Large/Green now differs from the expected Chip/Large/Green, so equal
  // ids aren't mistaken for membership. The last two parts of the name then give Size=Large and
  // Colour=Green.
  there.setProps([set], { name: 'Chip' })
  runCommandOrThrow(there, 'EDIT_COMPONENT_PROPERTY', { ref: set, prop: 'Tone', name: 'Colour' })
  runCommandOrThrow(there, 'EDIT_COMPONENT_PROPERTY', { ref: set, prop: 'Words', name: 'Caption' })
  const copy = pasted(there, set)
  expect(copy.name).toBe('Size=Large, Colour=Green')
  const [user] = runCommandOrThrow(there, 'INSERT_INSTANCE', { main: copy.guid, x: 0, y: 900 }) as [string]
  // Caption has the id that Words has in the source file, so Words must be added as a separate
  // property. Caption is set last: a label bound to the wrong one would show "Not this".
  for (const [prop, value] of Object.entries({ Words: 'Sell', Caption: 'Not this' }))
    runCommandOrThrow(there, 'SET_COMPONENT_PROPERTY', {
      ref: user,
      prop: property(prop, user, there),
      value,
    })
  expect(words(user, there)).toBe('Sell')
})

test('components from several files can be combined as variants, even if their properties have equal ids', () => {
  const copies = ['Caption', 'Words', 'Words'].map((name) => {
    const there = testEngine()
    const { card } = createTestCards(there)
    const bind = [requireLayerByName(there, card, 'Title').guid]
    runCommandOrThrow(there, 'ADD_COMPONENT_PROPERTY', { ref: card, type: 'TEXT', name, bind })
    there.setFileKey(`with ${name}`)
    there.setSelection([card])
    engine.setSelection([])
    engine.pasteKiwi(there.encodeSelectionKiwi()!)
    return engine.getSelection().refs[0]!
  })
  const [set] = runCommandOrThrow(engine, 'COMBINE_AS_VARIANTS', { refs: copies })
  const defs = engine.readNode(set!)!.componentPropDefs!.filter(({ type }) => type === 'TEXT')
  expect(defs.map(({ name }) => name)).toEqual(['Caption', 'Words'])
  // The merged Words must control both cards that brought a property of this name. The first card
  // is bound to Caption, so it keeps "A card".
  runCommandOrThrow(engine, 'EDIT_COMPONENT_PROPERTY', { ref: set, prop: defs[1]!.id, defaultValue: 'Ours' })
  const titles = copies.map((copy) => requireLayerByName(engine, copy, 'Title').textData!.characters)
  expect(titles).toEqual(['A card', 'Ours', 'Ours'])
})
