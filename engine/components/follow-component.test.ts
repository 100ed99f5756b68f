/*
 * Checks that instances follow their component wherever they have no value of their own, and that
 * their own values survive when the component is restructured. Most tests start from `scene`,
 * change layers by commands or direct writes, and compare the values that the layers show
 * afterwards. Whether an override was stored is tested indirectly: the component is changed, and
 * an instance that doesn't follow must have one. The order of the steps is often what is tested,
 * for example whether an override is older than the property that controls the same text.
 */
import { expect, test } from 'vitest'
import { rotation } from '../../src/shared/geometry/matrix.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'
import { workCounts } from '../work-counts.ts'
import { requireLayerByName, runCommandOrThrow, solidFill } from './fixture.ts'

const [blue, red, green] = [solidFill(0, 0, 1), solidFill(1, 0, 0), solidFill(0, 1, 0)]

/** Creates a button component with a label, a card component that contains a button, and an instance of each. */
function scene(): TestEngine {
  // The variable has the same red as the style 2:1, so that all ways to colour a layer can share
  // one expectation.
  const colorVar = { dataType: 'COLOR', resolvedDataType: 'COLOR', value: { colorValue: red[0]!.color } }
  // The card 1:4 contains the button instance 1:5, so the label is shown at two levels of nesting
  // in 1:7 and at one level in 1:6. The page 0:2 holds the style and the variable.
  return testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', name: 'Button' }),
      layer('1:2', '1:1', '!', { type: 'FRAME', name: 'Part', fillPaints: blue }),
      layer('1:3', '1:2', '!', { type: 'TEXT', name: 'Label', textData: { characters: 'Go' }, fontSize: 12 }),
      layer('1:4', '0:1', '"', { type: 'SYMBOL', name: 'Card' }),
      layer('1:5', '1:4', '!', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
      layer('1:6', '0:1', '#', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
      layer('1:7', '0:1', '$', { type: 'INSTANCE', symbolData: { symbolID: '1:4' } }),
      layer('2:1', '0:2', '!', { styleType: 'FILL', name: 'Red', fillPaints: red }),
      layer('2:2', '0:2', '"', { type: 'VARIABLE_SET', variableSetModes: [{ id: '2:9', name: 'Mode' }] }),
      layer('2:3', '0:2', '#', {
        type: 'VARIABLE',
        variableSetID: { guid: '2:2' },
        variableResolvedType: 'COLOR',
        variableDataValues: { entries: [{ modeID: '2:9', variableData: colorVar }] },
      }),
    ),
  )
}

/** Detaches the nested instance that replaced the frame "Part" in the button. */
function detachPart(engine: TestEngine) {
  // When "Part" becomes a component, an instance with a new id takes its place in the button. It
  // is found by its type, as the button contains no other instance.
  const inButton = engine.readNodes(['1:1'], { subtree: true })
  runCommandOrThrow(engine, 'DETACH_INSTANCE', {
    refs: [inButton.find(({ type }) => type === 'INSTANCE')!.guid],
  })
}

/**
 * The same layer in four places, from the most deeply nested instance to the component. The
 * instances come first, so they still show blue when it is their turn, and red is a real change
 * for them.
 */
const refs = ['I1:7;1:5;1:2', 'I1:6;1:2', 'I1:5;1:2', '1:2']
test.each<[string, (engine: TestEngine) => unknown]>([
  ['a colour', (engine) => engine.setProps(refs, { fillPaints: red })],
  [
    'colours, each by itself',
    (engine) => engine.setEach(refs.map((ref) => ({ refs: [ref], fields: { fillPaints: red } }))),
  ],
  ['a style', (engine) => runCommandOrThrow(engine, 'APPLY_STYLE', { refs, style: '2:1' })],
  [
    'a variable',
    (engine) =>
      runCommandOrThrow(engine, 'BIND_VARIABLE', { refs, target: 'fillPaints[0].color', variable: '2:3' }),
  ],
])('instances changed by %s together with their component still follow it', (_, change) => {
  const engine = scene()
  change(engine)
  const shown = () => refs.map((ref) => engine.readNode(ref)!.fillPaints![0]!.color)
  expect(shown()).toEqual(refs.map(() => red[0]!.color))
  // Green is written to the component alone. It reaches the instances only if the change before
  // has left no override in them.
  engine.setProps(['1:2'], { fillPaints: green })
  expect(shown()).toEqual(refs.map(() => green[0]!.color))
})

test('setting a value that a layer already has creates no override', () => {
  const engine = scene()
  const label = requireLayerByName(engine, '1:6', 'Label').guid
  // The label shows these values already, although its record doesn't contain them.
  engine.setProps([label], { textDecoration: 'NONE', layoutGrids: [], strokeCap: 'NONE' })
  const other = { textDecoration: 'UNDERLINE', strokeCap: 'ROUND' } as const
  // A stored NONE would now hide the new values of the component.
  engine.setProps(['1:3'], other)
  expect(engine.readNode(label)).toMatchObject(other)
})

test('writing back the sizes of a photo in a component and in its instance creates no override', () => {
  // layout computes the photo's height from that of the rotated layer, and its width from its height
  const photo = { proportionsConstrained: true, stackChildAlignSelf: 'STRETCH', size: { x: 124, y: 82 } }
  const row = { type: 'SYMBOL', stackMode: 'HORIZONTAL', stackCounterSizing: 'RESIZE_TO_FIT' }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', row),
      layer('1:2', '1:1', '!', { size: { x: 254, y: 29 }, transform: rotation(Math.PI / 6) }),
      layer('1:3', '1:1', '"', photo),
      layer('1:4', '0:1', '"', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
    ),
  )
  const refs = ['1:3', 'I1:4;1:3']
  const sizes = () => refs.map((ref) => engine.readNode(ref)!.size!)
  const read = sizes()
  // Writes back exactly what was read. Layout and records differ in precision, so these sizes may
  // differ slightly from the calculated ones and must still count as unchanged.
  engine.setEach(refs.map((ref, i) => ({ refs: [ref], fields: { size: read[i]! } })))
  // The proportions are released so that the width can change by itself. The instance gets the
  // width of 300 only if the write above has stored no size in it.
  engine.setProps(['1:3'], { proportionsConstrained: false, size: { x: 300, y: 82 } })
  expect(sizes().map(({ x }) => x)).toEqual([300, 300])
})

test('overrides are kept when a part of the component becomes a component, even if they are older than the property', () => {
  const engine = scene()
  // The first is the button inside the card instance, the second a button directly on the page.
  // One overrides the text and the other the visibility, both before the properties exist.
  const [card, button] = ['I1:7;1:5', '1:6']
  const words = (ref: string) => requireLayerByName(engine, ref, 'Label').textData?.characters
  engine.setProps([requireLayerByName(engine, card, 'Label').guid], { textData: { characters: 'Stop' } })
  engine.setProps([requireLayerByName(engine, button, 'Label').guid], { visible: false })
  runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: '1:1',
    type: 'TEXT',
    name: 'Words',
    bind: ['1:3'],
  })
  runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: '1:1',
    type: 'BOOL',
    name: 'Seen',
    bind: ['1:3'],
  })
  // Moves the label into a component of its own, with an instance in its former place. The
  // overrides must now reach it through one more level.
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:2'] })
  expect([words('1:2'), words(card), words(button)]).toEqual(['Go', 'Stop', 'Go'])
  expect(requireLayerByName(engine, button, 'Label').visible).toBe(false)
  // the properties still control what wasn't overridden
  runCommandOrThrow(engine, 'EDIT_COMPONENT_PROPERTY', { ref: '1:1', prop: 'Words', defaultValue: 'Begin' })
  // The overridden text stays, while the other button has no text of its own and takes the new
  // default.
  expect([words(card), words(button)]).toEqual(['Stop', 'Begin'])
})

test('a property value with priority over an older text override is kept when a frame becomes a component', () => {
  const engine = scene()
  engine.setProps([requireLayerByName(engine, 'I1:7;1:5', 'Label').guid], {
    textData: { characters: 'Stop' },
  })
  runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: '1:1',
    type: 'TEXT',
    name: 'Words',
    bind: ['1:3'],
  })
  // This value is set after the text override, so it has priority and the label shows "Wait"
  // instead of "Stop".
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: 'I1:7;1:5', prop: 'Words', value: 'Wait' })
  // The button instance gets a new frame around it, which then becomes a component. The instance
  // 1:7 must take over both values, and also which of them has priority.
  const [frame] = runCommandOrThrow(engine, 'FRAME_SELECTION', { refs: ['1:5'] })
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: [frame] })
  expect(requireLayerByName(engine, '1:7', 'Label').textData?.characters).toBe('Wait')
})

test('text pushed to a component replaces its text, even if that is formatted and controlled by a property', () => {
  const engine = scene()
  engine.setProps([requireLayerByName(engine, 'I1:7;1:5', 'Label').guid], {
    textData: { characters: 'Stop' },
  })
  runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: '1:1',
    type: 'TEXT',
    name: 'Words',
    bind: ['1:3'],
  })
  // Has one style id for each character: in "Go", the G uses style 1 and is red, and the o has no
  // special style.
  const styled = { characterStyleIDs: [1, 0], styleOverrideTable: [{ styleID: 1, fillPaints: red }] }
  engine.setProps([requireLayerByName(engine, '1:5', 'Label').guid], {
    textData: { characters: 'Go', ...styled },
  })
  // Pushes "Stop" from the card instance to the card component, where it has to replace the
  // formatted "Go" of the nested button.
  runCommandOrThrow(engine, 'PUSH_CHANGES_TO_MAIN', { refs: ['1:7'] })
  expect(['1:4', '1:7'].map((ref) => requireLayerByName(engine, ref, 'Label').textData?.characters)).toEqual([
    'Stop',
    'Stop',
  ])
})

test('a text override that is older than its property can be pushed to the component', () => {
  const engine = scene()
  const label = requireLayerByName(engine, '1:6', 'Label').guid
  // The override is made before the property exists, so at first no property value belongs to it.
  engine.setProps([label], { textData: { characters: 'Stop' } })
  runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: '1:1',
    type: 'TEXT',
    name: 'Words',
    bind: ['1:3'],
  })
  runCommandOrThrow(engine, 'PUSH_CHANGES_TO_MAIN', { refs: ['1:6'] })
  const words = () =>
    ['1:1', '1:6', '1:7'].map((ref) => requireLayerByName(engine, ref, 'Label').textData?.characters)
  // The instance 1:7 shows the text too, although it was never changed, because the push has
  // reached the button component.
  expect(words()).toEqual(['Stop', 'Stop', 'Stop'])
  // The pushed override must be gone from 1:6, as it would otherwise keep "Stop" here.
  engine.setProps(['1:3'], { textData: { characters: 'Go on' } })
  expect(words()).toEqual(['Go on', 'Go on', 'Go on'])
})

test('formatted text controlled by a property can be recoloured in an instance, and still follows the component', () => {
  const engine = scene()
  const characterStyleIDs = [1, 0]
  const styled = {
    characters: 'Go',
    characterStyleIDs,
    styleOverrideTable: [{ styleID: 1, fillPaints: red }],
  }
  engine.setProps(['1:3'], { textData: styled })
  runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: '1:1',
    type: 'TEXT',
    name: 'Words',
    bind: ['1:3'],
  })
  const label = requireLayerByName(engine, '1:6', 'Label').guid
  // Returns the text and the colour of its first special style, which is undefined if no character
  // has one.
  const shown = (ref = label) => {
    const { characters, styleOverrideTable = [] } = engine.readNode(ref)!.textData!
    return [characters, styleOverrideTable[0]?.fillPaints?.[0]?.color]
  }
  engine.setProps([label], {
    textData: { ...styled, styleOverrideTable: [{ styleID: 1, fillPaints: green }] },
  })
  expect(shown()).toEqual(['Go', green[0]!.color])
  // A fill for the whole layer replaces the colours of single characters, so no special colour is
  // left.
  engine.setProps([label], { fillPaints: blue })
  expect(shown()).toEqual(['Go', undefined])
  engine.setProps([label], {
    textData: { ...styled, styleOverrideTable: [{ styleID: 1, fillPaints: green }] },
  })
  // The instance has overridden the formatting but not the words, so it shows the new text of the
  // component.
  engine.setProps(['1:3'], { textData: { characters: 'Begin' } })
  expect(shown()[0]).toBe('Begin')
  // The green formatting was made for the text "Go". It wasn't lost while the component showed
  // other words, and appears again with the same text.
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: '1:6', prop: 'Words', value: 'Go' })
  expect(shown()).toEqual(['Go', green[0]!.color])
  runCommandOrThrow(engine, 'RESET_OVERRIDES', { refs: ['1:6'] })
  // After the reset nothing of the instance's own is left, neither the property value nor the
  // formatting.
  expect(shown()).toEqual(shown('1:3'))
})

test.each<[string, (engine: TestEngine) => unknown]>([
  ['that becomes a component', (engine) => runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:2'] })],
  [
    'that becomes a component and is detached again',
    (engine) => {
      runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:2'] })
      detachPart(engine)
    },
  ],
  [
    'that becomes a component and whose property is deleted',
    (engine) => {
      runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:2'] })
      // Converting "Part" to a slot has created a property with the name of the layer, which is
      // deleted here.
      runCommandOrThrow(engine, 'DELETE_COMPONENT_PROPERTY', { ref: '1:1', prop: 'Part' })
    },
  ],
  [
    'whose property is deleted',
    (engine) => runCommandOrThrow(engine, 'DELETE_COMPONENT_PROPERTY', { ref: '1:1', prop: 'Part' }),
  ],
  ['whose instance is detached', (engine) => runCommandOrThrow(engine, 'DETACH_INSTANCE', { refs: ['1:5'] })],
])('layers that an instance added to a slot %s are kept and can be edited', (_, change) => {
  const engine = scene()
  engine.setProps(['1:2'], { stackMode: 'VERTICAL', stackPrimarySizing: 'RESIZE_TO_FIT' })
  runCommandOrThrow(engine, 'CONVERT_TO_SLOT', { refs: ['1:2'] })
  // The layer is created on the page first and then moved into the slot of the nested button, so
  // it belongs to the instance 1:7 alone.
  engine.applyChanges({ nodeChanges: [layer('3:1', '0:1', '~', { name: 'Own' })] } as never, 'user')
  expect(engine.moveNodes(['3:1'], 'I1:7;1:5;1:2', 9)).toBe(1)
  const names = (ref = '1:7') => engine.readNodes([ref], { subtree: true }).map(({ name }) => name)
  expect(names()).toEqual(expect.arrayContaining(['Label', 'Own']))
  change(engine)
  // The copy must have its own version of the added layer. This is tested by deleting the
  // original, after which the copy still shows it.
  const [copy] = runCommandOrThrow(engine, 'DUPLICATE', { refs: ['1:7'] })
  expect(names(copy)).toEqual(names())
  runCommandOrThrow(engine, 'DELETE', { refs: ['1:7'] })
  expect(names(copy)).toEqual(expect.arrayContaining(['Label', 'Own']))
  engine.undo()
  expect(names()).toEqual(expect.arrayContaining(['Label', 'Own']))
  // The added layer has kept its id 3:1 in the slot, so it can be duplicated there like any other
  // layer.
  runCommandOrThrow(engine, 'DUPLICATE', { refs: ['3:1'] })
  expect(names().filter((name) => name === 'Own')).toHaveLength(2)
  // The first undo removes the second "Own", the next one the copy of the whole instance. The
  // original must still have its added layer after both.
  engine.undo()
  engine.undo()
  expect(names()).toEqual(expect.arrayContaining(['Label', 'Own']))
})

test('property values are kept when their layer moves into a nested component and is detached again', () => {
  const engine = scene()
  runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: '1:1',
    type: 'TEXT',
    name: 'Words',
    bind: ['1:3'],
  })
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: '1:6', prop: 'Words', value: 'Stop' })
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:2'] })
  // the property is still reported as used
  expect(engine.componentInfo('1:1')!.properties[0]!.boundLayers).toHaveLength(1)
  // The label returns to the button itself, and both the value and the connection with the
  // property must return with it.
  detachPart(engine)
  const words = () =>
    ['1:1', '1:6'].map((ref) => requireLayerByName(engine, ref, 'Label').textData?.characters)
  expect(words()).toEqual(['Go', 'Stop'])
  // Setting another value shows that the property still controls the label, and that "Stop" wasn't
  // just left behind as fixed text.
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: '1:6', prop: 'Words', value: 'Wait' })
  expect(words()).toEqual(['Go', 'Wait'])
  // The detached frame has a new id, so 1:2 can't be used for it and it is looked up by name.
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: [requireLayerByName(engine, '1:1', 'Part').guid] })
  // Deleting the property must turn the shown values into plain ones, also when the label is
  // inside a nested component.
  runCommandOrThrow(engine, 'DELETE_COMPONENT_PROPERTY', { ref: '1:1', prop: 'Words' })
  expect(words()).toEqual(['Go', 'Wait'])
})

test.each<[string, (engine: TestEngine, part: string) => unknown]>([
  [
    'ends',
    (engine, part) => {
      // Deletes the property of the new nested component, not the one of the button that passes
      // its value on to it.
      runCommandOrThrow(engine, 'DELETE_COMPONENT_PROPERTY', { ref: part, prop: 'Words' })
      // the property of the button is now reported as unused, because nothing is controlled by it any more
      expect(engine.componentInfo('1:1')!.properties[0]!.boundLayers).toEqual([])
    },
  ],
  [
    'is in an instance that is detached',
    (engine) => runCommandOrThrow(engine, 'DETACH_INSTANCE', { refs: ['1:5'] }),
  ],
])('property values are kept when the nested component’s property that received them %s', (_, change) => {
  const engine = scene()
  runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: '1:1',
    type: 'TEXT',
    name: 'Words',
    bind: ['1:3'],
  })
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: '1:6', prop: 'Words', value: 'Stop' })
  // Gives the button in the card instance a value too, so that values at two levels of nesting
  // have to be kept.
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: 'I1:7;1:5', prop: 'Words', value: 'Wait' })
  // The id of the new component is passed to `change`, because the nested property has to be
  // deleted there.
  const [part] = runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:2'] })
  const words = () =>
    ['1:1', '1:6', '1:7'].map((ref) => requireLayerByName(engine, ref, 'Label').textData?.characters)
  change(engine, part!)
  expect(words()).toEqual(['Go', 'Stop', 'Wait'])
})

test('an icon recoloured in one colour keeps it on all paths when swapped for an icon with more paths', () => {
  // The index is appended to the id of the icon, so the paths of 1:1 are 1:10 and 1:11, and those
  // of 1:2 are 1:20 to 1:23.
  const icon = (id: string, position: string, paths: number) => [
    layer(id, '0:1', position, { type: 'SYMBOL' }),
    ...Array.from({ length: paths }, (_, i) =>
      layer(`${id}${i}`, id, `${i}`, { type: 'VECTOR', name: 'Vector', fillPaints: blue }),
    ),
  ]
  const engine = testEngine(
    documentOf(
      ...icon('1:1', '!', 2),
      ...icon('1:2', '"', 4),
      layer('2:1', '0:1', '#', { type: 'SYMBOL' }),
      layer('2:2', '2:1', '!', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
      layer('3:1', '0:1', '$', { type: 'INSTANCE', symbolData: { symbolID: '2:1' } }),
    ),
  )
  // Rows of other types give an empty list, which `flatMap` drops, so only the colours of the
  // paths remain, in their order.
  const colors = () =>
    engine
      .readNodes(['I3:1;2:2'], { subtree: true })
      .flatMap(({ type, fillPaints }) => (type === 'VECTOR' ? fillPaints![0]!.color : []))
  engine.setProps(['I3:1;2:2;1:10'], { fillPaints: red })
  runCommandOrThrow(engine, 'SWAP_INSTANCE', { refs: ['I3:1;2:2'], main: '1:2' })
  const [b, r] = [blue[0]!.color, red[0]!.color]
  // Only one of the two paths was red, so this isn't a colour for the whole icon. The red stays on
  // the first path and the additional paths keep their blue.
  expect(colors()).toEqual([r, b, b, b])
  runCommandOrThrow(engine, 'SWAP_INSTANCE', { refs: ['I3:1;2:2'], main: '1:1' })
  // Now both paths are red, so the paths that the larger icon has in addition become red as well.
  engine.setProps(['I3:1;2:2;1:10', 'I3:1;2:2;1:11'], { fillPaints: red })
  runCommandOrThrow(engine, 'SWAP_INSTANCE', { refs: ['I3:1;2:2'], main: '1:2' })
  expect(colors()).toEqual([r, r, r, r])
})

// The second case passes the text that the label shows anyway as the default value. This must not
// cut the connection with the variable.
test.each([
  ['', {}],
  [' with the words shown', { defaultValue: 'Go' }],
])(
  'text bound to a variable is still translated after it became a property%s, also in instances',
  (_, given) => {
    const engine = scene()
    const [collection] = runCommandOrThrow(engine, 'CREATE_VARIABLE_COLLECTION', { name: 'Languages' })
    runCommandOrThrow(engine, 'ADD_VARIABLE_MODE', { collection, name: 'German' })
    const { modes } = engine.variableCollections().find(({ id }) => id === collection)!
    // The mode that the collection was created with comes first, followed by the added German one.
    const [english, german] = modes.map(({ modeId }) => modeId)
    const [variable] = runCommandOrThrow(engine, 'CREATE_VARIABLE', {
      collection,
      type: 'STRING',
      name: 'Go',
      value: 'Go',
    })
    runCommandOrThrow(engine, 'SET_VARIABLE_VALUE', { variable, mode: german, value: 'Los' })
    runCommandOrThrow(engine, 'BIND_VARIABLE', { refs: ['1:3'], target: 'TEXT_DATA', variable })
    // The property now controls the text in place of the direct binding, and has to keep the
    // variable as the source of its default.
    runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
      ref: '1:1',
      type: 'TEXT',
      name: 'Words',
      bind: ['1:3'],
      ...given,
    })
    const words = () =>
      ['1:1', '1:6', '1:7'].map((ref) => requireLayerByName(engine, ref, 'Label').textData?.characters)
    expect(words()).toEqual(['Go', 'Go', 'Go'])
    // Changes the mode for one instance, so the component and the card instance stay English.
    runCommandOrThrow(engine, 'SET_VARIABLE_MODE', { refs: ['1:6'], collection, mode: german })
    expect(words()).toEqual(['Go', 'Los', 'Go'])
    // The translated text comes from the default of the property through the variable, so it
    // doesn't count as an override.
    expect(engine.componentInfo('1:6')!.properties[0]).toMatchObject({ value: 'Los', overridden: false })
    runCommandOrThrow(engine, 'SET_VARIABLE_MODE', { page: '0:1', collection, mode: german })
    expect(words()).toEqual(['Los', 'Los', 'Los'])
    runCommandOrThrow(engine, 'SET_VARIABLE_VALUE', { variable, mode: german, value: 'Auf geht’s' })
    expect(words()).toEqual(['Auf geht’s', 'Auf geht’s', 'Auf geht’s'])
    runCommandOrThrow(engine, 'SET_VARIABLE_MODE', { page: '0:1', collection, mode: english })
    // The variant is added while the page is English. If this stored the shown words as plain
    // text, the labels would stay "Go" in the German mode.
    runCommandOrThrow(engine, 'ADD_VARIANT', { ref: '1:1' })
    runCommandOrThrow(engine, 'SET_VARIABLE_MODE', { page: '0:1', collection, mode: german })
    expect(words()).toEqual(['Auf geht’s', 'Auf geht’s', 'Auf geht’s'])
    // Text typed into the component replaces the variable, so "Start" is shown although the mode
    // is still German.
    engine.setProps(['1:3'], { textData: { characters: 'Start' } })
    expect(words()).toEqual(['Start', 'Start', 'Start'])
  },
)

test('instances update a corner radius without layout, and the weight of a stroke that takes up space with layout', () => {
  const row = {
    stackMode: 'HORIZONTAL',
    stackPrimarySizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
    stackCounterSizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
  }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', ...row, bordersTakeSpace: true, strokePaints: red }),
      layer('1:2', '1:1', '!'),
      layer('1:3', '0:1', '"', { type: 'FRAME', ...row }),
      layer('1:4', '1:3', '!', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
    ),
  )
  // The command creates the collection and its first mode, and returns both ids in this order.
  const [collection, mode] = runCommandOrThrow(engine, 'CREATE_VARIABLE_COLLECTION')
  const [variable] = runCommandOrThrow(engine, 'CREATE_VARIABLE', { collection, type: 'FLOAT', value: 5 })
  runCommandOrThrow(engine, 'BIND_VARIABLE', { refs: ['1:1'], target: 'CORNER_RADIUS', variable })
  const shown = () => {
    const { cornerRadius, size } = engine.readNode('1:4')!
    return [cornerRadius, size!.x]
  }
  // The child is 100 wide and the stroke adds 1 on each side, which makes 102.
  expect(shown()).toEqual([5, 102])
  // The counter keeps running, so only the difference counts. Reading the values above has already
  // done the layout that was still needed.
  const before = workCounts.layouts
  runCommandOrThrow(engine, 'SET_VARIABLE_VALUE', { variable, mode, value: 8 })
  // The list is evaluated from left to right. The values are read before the counter, so a layout
  // caused by reading them would be counted too.
  expect([...shown(), workCounts.layouts - before]).toEqual([8, 102, 0])
  // The same variable now sets both the corner radius and the stroke weight. With 10, the width
  // becomes 100 + 2 * 10 = 120, and the frame around the instance grows with it.
  runCommandOrThrow(engine, 'BIND_VARIABLE', { refs: ['1:1'], target: 'STROKE_WEIGHT', variable })
  runCommandOrThrow(engine, 'SET_VARIABLE_VALUE', { variable, mode, value: 10 })
  expect([...shown(), engine.readNode('1:3')!.size!.x]).toEqual([10, 120, 120])
})
