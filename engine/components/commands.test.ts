/*
 * Drives the component commands end to end: a test builds a small document in memory, runs
 * commands on the engine, and reads the layers back to compare them. Most tests start from
 * `scene`, which has plain frames that the test itself turns into components, or from `cards`,
 * which adds two instances of a ready-made card. A layer inside an instance has a path as its id,
 * made of `I`, the instance, and the layer's key in the component. Commands can change these
 * paths, so layers are often looked up by name again after a step instead of reusing an earlier
 * id. The steps of a test build on each other, and undo is used in between to return to an earlier
 * state.
 */
import { expect, test } from 'vitest'
import { rotation, translateMatrix } from '../../src/shared/geometry/matrix.ts'
import type { PointerInput } from '../core-interfaces.ts'
import { E_INVALID, OK } from '../engine.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'
import { MoveLayers } from '../input/gestures/move.ts'
import { ResizeLayers } from '../input/gestures/resize.ts'
import { selectionBox } from '../input/selection-box.ts'
import { workCounts } from '../work-counts.ts'
import { createTestCards, requireLayerByName, runCommandOrThrow, solidFill } from './fixture.ts'

/**
 * Moves a layer without rotating or scaling it. The fields `m02` and `m12` hold the x and y offset
 * from the parent, so `at(80, 0)` puts a layer 80 to the right of its parent's origin. The result
 * is spread into the fields of a layer.
 */
const at = (x: number, y: number) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
const red = solidFill(1, 0, 0)

/** Creates a button with a background, a text and a frame that will be a slot, two icons, and an empty card. */
function scene(): TestEngine {
  // The shared fill is white while `Back` is blue and the overrides are red. Reading a single
  // color channel is therefore enough to tell them apart: red is 1 in an overridden `Back` and 0
  // in an original one.
  const frame = { type: 'FRAME', size: { x: 100, y: 40 }, fillPaints: solidFill(1, 1, 1) }
  return testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...frame, name: 'Button' }),
      layer('1:2', '1:1', '!', { name: 'Back', fillPaints: solidFill(0, 0, 1) }),
      layer('1:3', '1:1', '"', { type: 'TEXT', name: 'Label', textData: { characters: 'Go' } }),
      layer('1:4', '1:1', '#', { type: 'FRAME', name: 'More', size: { x: 20, y: 20 }, ...at(80, 0) }),
      layer('1:5', '1:4', '!', { name: 'Dot', size: { x: 5, y: 5 } }),
      layer('1:10', '0:1', '"', { ...frame, name: 'Star', ...at(0, 100) }),
      layer('1:12', '0:1', '#', { ...frame, name: 'Moon', ...at(0, 200) }),
      layer('1:20', '0:1', '$', { ...frame, name: 'Card', size: { x: 300, y: 200 }, ...at(300, 0) }),
    ),
  )
}

// Follows one pair of overrides, a fill and a text, through changes that replace or rearrange the
// layers they apply to. The instance that carries them lies inside another instance, so the
// overrides are reached through a path with two ids.
test('overrides in a nested instance survive variant changes, swaps and new frames in the component', () => {
  const engine = scene()
  // Keeps the encoded document from before the first command, so that the end of the test can
  // prove that undo restores the complete content and not just the visible layers.
  const start = engine.encodeDocumentKiwi()
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:10'] })
  // Adding a variant to a single component also creates the component set around both. The command
  // returns the new variant, so the id of the set has to be read from that variant's parent.
  const [large] = runCommandOrThrow(engine, 'ADD_VARIANT', { ref: '1:1' })
  const set = engine.readNode(large!)!.parentIndex!.guid as string
  expect(engine.componentInfo(set)).toMatchObject({
    kind: 'COMPONENT_SET',
    properties: [{ type: 'VARIANT', variantOptions: ['Default', 'Variant 2'] }],
  })
  runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: set,
    type: 'TEXT',
    name: 'Words',
    bind: ['1:3'],
  })

  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:20'] })
  // The coordinates refer to the page even though a parent is given. The card starts at x = 300,
  // so the button ends up 20 from its left edge.
  const [inner] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', parent: '1:20', x: 320, y: 20 })
  const [card] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:20', x: 900, y: 0 })
  // The path names the outer instance first and then the nested instance's id in the component. It
  // remains valid as long as the card's component keeps that nested instance, whichever component
  // the button itself shows.
  const button = `I${card};${inner}`
  expect(requireLayerByName(engine, card!, 'Button')).toMatchObject({ guid: button, type: 'INSTANCE' })

  engine.setProps([requireLayerByName(engine, button, 'Back').guid], { fillPaints: red })
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'Words', value: 'Stop' })
  // Looks both layers up by name on each call, because the two variants have different layers with
  // the same names. A fixed id would miss the layer after the switch to the other variant.
  const changed = () => [
    requireLayerByName(engine, button, 'Back').fillPaints![0]!.color!.r,
    requireLayerByName(engine, button, 'Label').textData!.characters,
  ]
  expect(changed()).toEqual([1, 'Stop'])

  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'Property', value: 'Variant 2' })
  expect(engine.componentInfo(button)).toMatchObject({ main: { ref: large }, kind: 'NESTED_INSTANCE' })
  expect(changed()[0]).toBe(1)
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'Property', value: 'Default' })
  // Wraps the background in a new frame inside the component. The layer keeps its id but gets
  // another parent, so an override that depended on the place in the layer tree would be lost
  // here.
  runCommandOrThrow(engine, 'FRAME_SELECTION', { refs: ['1:2'] })
  expect(changed()).toEqual([1, 'Stop'])
  // The star has no layers, so neither override finds a target while it is shown. They have to
  // stay stored nevertheless, because swapping back to the button must show the red fill and the
  // text again.
  runCommandOrThrow(engine, 'SWAP_INSTANCE', { ref: button, main: '1:10' })
  expect(engine.readNode(button)!.childIds ?? []).toEqual([])
  runCommandOrThrow(engine, 'SWAP_INSTANCE', { ref: button, main: '1:1' })
  expect(changed()).toEqual([1, 'Stop'])

  // Reads what determines the look and leaves out ids and types. Detaching turns derived layers
  // into stored nodes, so these two necessarily differ before and after.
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
  // The card around the button is expected to become a frame too. Its layers came from a
  // component, and a detached button can't be stored among them without the card having layers of
  // its own.
  runCommandOrThrow(engine, 'DETACH_INSTANCE', { refs: [button] })
  expect(engine.readNode(card!)!.type).toBe('FRAME')
  expect(rows(card!)).toEqual(before)

  // The loop has no body because `undo` itself reports whether there was a step to undo. It ends
  // when the history is empty, which must lead back to the document encoded at the start.
  while (engine.undo());
  expect(engine.encodeDocumentKiwi()).toEqual(start)
})

// The scale factor is part of the instance's record and disappears when the instance becomes a
// frame. Detaching therefore has to write the scaled values into the layers.
test('a scaled instance looks the same after it is detached', () => {
  const look = { strokePaints: red, strokeWeight: 4, cornerRadius: 6 }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', ...look }),
      layer('1:2', '1:1', '!', look),
      layer('1:3', '0:1', '"', {
        type: 'INSTANCE',
        symbolData: { symbolID: '1:1', uniformScaleFactor: 2 },
        size: { x: 200, y: 200 },
      }),
    ),
  )
  // Returns one row for the instance and one for the layer inside it. With a factor of 2, the
  // stroke weight of 4 reads as 8 in both rows, before and after detaching.
  const shown = () =>
    engine
      .readNodes(['1:3'], { subtree: true })
      .map(({ strokeWeight, cornerRadius, size }) => [strokeWeight, cornerRadius, size])
  const before = shown()
  expect(before.map(([weight]) => weight)).toEqual([8, 8])
  runCommandOrThrow(engine, 'DETACH_INSTANCE', { refs: ['1:3'] })
  expect(shown()).toEqual(before)
})

// A slot starts as a derived layer of the instance. The first layer added to it creates a stored
// content frame, which then stands in for the slot and has a different id.
test('a slot can be filled with ordinary layers, emptied and reset', () => {
  const engine = scene()
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:10'] })
  runCommandOrThrow(engine, 'CONVERT_TO_SLOT', { refs: ['1:4'] })
  const [button] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', x: 500, y: 0 })
  // This is the id of the slot before it has content of its own. It is kept, because the slot can
  // still be read under this id later, after the content frame has taken its place.
  const slot = requireLayerByName(engine, button!, 'More').guid
  const [star] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:10', parent: slot })
  // The lookup by name now finds the content frame. It must have taken over the slot's size of 20
  // by 20 and its x offset of 80, or the button would look different after the insertion.
  const filled = requireLayerByName(engine, button!, 'More')
  expect(filled).toMatchObject({ isSlotContent: true, size: { x: 20, y: 20 } })
  expect(filled.transform!.m02).toBe(80)
  // The two children are the `Dot` that the component put there and the new star. Filling a slot
  // adds to its default layers and doesn't replace them.
  expect(engine.readNode(filled.guid, { childIds: true })!.childIds).toHaveLength(2)
  // layers in a slot can be moved like any other layer
  expect(engine.setProps([star!], { ...at(3, 4) })).toBe(OK)
  // The page position adds up along the parents: 500 for the button, 80 for the slot and 3 for the
  // star make 583. Vertically only the star's own offset of 4 remains.
  expect(engine.pageBox([star!])).toMatchObject({ x: 583, y: 4 })
  // the slot's content frame looks like the slot, and can be overridden on the instance
  expect(engine.setProps([filled.guid], { fillPaints: red })).toBe(OK)
  // A content frame is stored, unlike the slot it stands for, yet it has to accept both plain
  // values and variable bindings. The binding further down gives it the corner radius 7.
  expect(engine.readNode(filled.guid)!.fillPaints).toMatchObject(red)
  const [collection] = runCommandOrThrow(engine, 'CREATE_VARIABLE_COLLECTION')
  const [variable] = runCommandOrThrow(engine, 'CREATE_VARIABLE', { collection, type: 'FLOAT', value: 7 })
  runCommandOrThrow(engine, 'BIND_VARIABLE', { refs: [filled.guid], target: 'CORNER_RADIUS', variable })
  expect(engine.readNode(filled.guid)!.cornerRadius).toBe(7)
  const property = engine.componentInfo(button!)!.properties.find(({ type }) => type === 'SLOT')!
  // The property must refer to the content frame, not to the slot's earlier id, so that code which
  // starts from the property reaches the layer that is now shown.
  expect(property).toMatchObject({ overridden: true, boundLayers: [filled.guid] })

  // layers can also be moved into a slot; other parts of an instance don't accept any
  const [other] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', x: 700, y: 0 })
  const empty = requireLayerByName(engine, other!, 'More').guid
  // `moveNodes` returns how many nodes were moved. The background refuses the card and gives 0,
  // while the slot in the next line accepts it and gives 1.
  expect(engine.moveNodes(['1:20'], `I${other};1:2`, 0)).toBe(0)
  expect(engine.moveNodes(['1:20'], empty, 0)).toBe(1)
  expect(requireLayerByName(engine, other!, 'Card').parentIndex!.guid).toBe(
    requireLayerByName(engine, other!, 'More').guid,
  )
  // One undo reverts both the move and the content frame created for it. The slot is then found
  // under its own derived id again.
  engine.undo()
  expect(requireLayerByName(engine, other!, 'More').guid).toBe(empty)
  engine.setSelection(['1:20'])
  const copied = engine.encodeSelectionKiwi()!
  // The selected slot decides where the paste goes. The slot is empty of own content at this
  // point, so pasting has to create the content frame just as moving a layer does.
  engine.setSelection([empty])
  engine.pasteKiwi(copied)
  expect(requireLayerByName(engine, other!, 'Card').guid).toBe(engine.getSelection().refs[0])

  // the content frame represents the slot: it can be hidden but not moved out
  expect(engine.moveNodes([filled.guid], '0:1', 0)).toBe(0)
  runCommandOrThrow(engine, 'DELETE', { refs: [filled.guid] })
  // Deleting the content frame hides the slot. The frame still exists, and both its id and the
  // slot's derived id report the layer as invisible.
  expect([engine.readNode(filled.guid)!.visible, engine.readNode(slot)!.visible]).toEqual([false, false])

  // Clearing and resetting differ: clearing keeps the content frame with no children, so the
  // instance shows an empty slot. Resetting gives up the instance's own content, so `Dot` is a
  // derived layer of the component again.
  runCommandOrThrow(engine, 'CLEAR_SLOT', { ref: filled.guid })
  expect(engine.readNode(filled.guid, { childIds: true })!.childIds).toEqual([])
  runCommandOrThrow(engine, 'RESET_SLOT', { ref: filled.guid })
  expect(requireLayerByName(engine, button!, 'Dot').derived).toBe(true)
})

test('layers can be added to an empty slot, and a component created from one is placed on the page', () => {
  const engine = scene()
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  runCommandOrThrow(engine, 'CONVERT_TO_SLOT', { refs: ['1:4'] })
  const [button] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', x: 500, y: 0 })
  // Asking for the content of a layer that isn't a slot gives null and creates nothing.
  expect(engine.slotContent(requireLayerByName(engine, button!, 'Back').guid)).toBeNull()
  const slot = requireLayerByName(engine, button!, 'More').guid
  // The first call provides a content frame although nothing has been inserted yet. The second
  // call must return the same frame, as a new one per call would leave earlier layers in a frame
  // that is no longer shown.
  const content = engine.slotContent(slot)!
  expect(engine.slotContent(slot)).toBe(content)
  const chip = layer('1:30', content, '~', { type: 'FRAME', name: 'Chip', ...at(2, 3) })
  // Adds the layer with a raw change instead of a command, with the content frame as its parent.
  // That works because the content frame is an ordinary stored node.
  expect(engine.applyChanges({ nodeChanges: [chip] } as never, 'user')).toBe(OK)

  // The new component moves to the page, and an instance takes its place in the slot at the same
  // offset of 2 and 3. The id `1:30` now belongs to the component, so the instance is looked up by
  // its name.
  const [main] = runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:30'] })
  expect(engine.readNode(main!)).toMatchObject({ type: 'SYMBOL', parentIndex: { guid: '0:1' } })
  expect(requireLayerByName(engine, button!, 'Chip')).toMatchObject({ type: 'INSTANCE', ...at(2, 3) })
  // Resetting discards what is in the slot, including the instance of the new component. The
  // component itself must survive, which it can only do because it was moved out to the page.
  runCommandOrThrow(engine, 'RESET_SLOT', { ref: content })
  expect(engine.readNode(main!)).toMatchObject({ type: 'SYMBOL', parentIndex: { guid: '0:1' } })
})

test('an instance dropped into a row is inserted at the pointer', () => {
  const engine = scene()
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:10'] })
  engine.setProps(['1:20'], { stackMode: 'HORIZONTAL' } as never)
  // The x coordinate is where the pointer drops the instance. In a row this selects a place in the
  // order of the children, not the final position.
  const drop = (x: number) =>
    runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:10', parent: '1:20', x, y: 20 })[0]
  // The calls run from left to right, so the middle instance is created last. The row starts at
  // 300 and the first star covers 300 to 400. Dropping at 390 lies in its right half, and
  // therefore inserts after the first and before the second.
  const [first, last, middle] = [drop(310), drop(590), drop(390)]
  expect(engine.readNode('1:20', { childIds: true })!.childIds).toEqual([first, middle, last])
})

// Uses one override on a nested layer and one on the instance itself, because they end up on
// different nodes: the fill on the component's layer `1:2`, the corner radius on the component.
test('pushing overrides applies them to the component without changing the instance’s look', () => {
  const engine = scene()
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  const [one] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', x: 500, y: 0 })
  const [two] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', x: 700, y: 0 })
  engine.setProps([requireLayerByName(engine, one!, 'Back').guid], { fillPaints: red })
  engine.setProps([one!], { cornerRadius: 9 })
  expect(engine.componentInfo(one!)!.canPush).toBe(true)
  runCommandOrThrow(engine, 'PUSH_CHANGES_TO_MAIN', { ref: one })
  expect(engine.readNode('1:2')!.fillPaints![0]!.color!.r).toBe(1)
  // The second instance was never edited. It has the radius 9 only if the value was really written
  // to the component.
  expect(engine.readNode(two!)!.cornerRadius).toBe(9)
  expect(requireLayerByName(engine, one!, 'Back').fillPaints![0]!.color!.r).toBe(1)
  // The first instance still looks red, but now because of its component. Its own overrides have
  // to be gone, otherwise it would no longer follow later changes of the component's fill.
  expect(engine.componentInfo(one!)).toMatchObject({ canPush: false, overrides: [] })
})

test('overrides can be reset all together, by kind, or for one layer', () => {
  const engine = scene()
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  const [one] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', x: 500, y: 0 })
  const back = requireLayerByName(engine, one!, 'Back').guid
  engine.setProps([back], { fillPaints: red, opacity: 0.5 })
  engine.setProps([one!], { fillPaints: red })
  // Resetting one kind reaches the instance and the layers inside it. `Back` returns to blue, with
  // a red value of 0, and the instance to white, while the opacity of `Back` stays at 0.5.
  runCommandOrThrow(engine, 'RESET_OVERRIDES', { ref: one, kind: 'FILL' })
  expect(engine.undoState().undoLabel).toBe('Reset fill')
  expect(engine.readNode(back)).toMatchObject({ opacity: 0.5, fillPaints: [{ color: { r: 0 } }] })
  expect(engine.readNode(one!)!.fillPaints![0]!.color!.g).toBe(1)
  // With a layer inside the instance as the reference, the reset applies to that layer. A missing
  // opacity means the default, hence the fallback to 1 in the check.
  runCommandOrThrow(engine, 'RESET_OVERRIDES', { ref: back })
  expect(engine.readNode(back)!.opacity ?? 1).toBe(1)
})

// A text with `autoRename` takes its name from its characters, so overriding the text inside an
// instance also changes the name shown there.
test('resetting a text also resets its automatic name, but not one given by the user', () => {
  const engine = scene()
  engine.setProps(['1:3'], { autoRename: true, name: 'Go' })
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  // Inserts a fresh instance, types into its text, optionally gives it a name, and resets the
  // text. Returns the name and the characters that remain. The id is determined before typing, as
  // the layer can't be found as `Go` afterwards.
  const type = (name?: string) => {
    const [one] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', x: 500, y: 0 })
    const label = requireLayerByName(engine, one!, 'Go').guid
    engine.setProps([label], { textData: { characters: 'Pay now' } })
    expect(engine.readNode(label)!.name).toBe('Pay now')
    if (name) engine.setProps([label], { name })
    // Resets by kind and not everything, since the kind `TEXT` has to treat the two names
    // differently: it removes one that followed the characters and keeps one that was set
    // explicitly.
    runCommandOrThrow(engine, 'RESET_OVERRIDES', { ref: one, kind: 'TEXT' })
    const { name: now, textData } = engine.readNode(label)!
    return [now, textData!.characters]
  }
  expect(type()).toEqual(['Go', 'Go'])
  expect(type('Call to action')).toEqual(['Call to action', 'Go'])
})

test('an automatically named text is named after the text of its property', () => {
  const engine = scene()
  engine.setProps(['1:3'], { autoRename: true, name: 'Go' })
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: '1:1',
    type: 'TEXT',
    name: 'Words',
    bind: ['1:3'],
  })
  const [one] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', x: 500, y: 0 })
  // Gets the id while the text still has its default name. Once the property has a value, the
  // layer is called `Pay now`.
  const label = requireLayerByName(engine, one!, 'Go').guid
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { refs: [one], prop: 'Words', value: 'Pay now' })
  expect(engine.readNode(label)!.name).toBe('Pay now')
  // In an instance the name follows from the property value. A detached copy has no such property,
  // so the derived name has to be written into the stored text.
  const [copy] = runCommandOrThrow(engine, 'DUPLICATE', { refs: [one] })
  runCommandOrThrow(engine, 'DETACH_INSTANCE', { refs: [copy] })
  expect(engine.readNodes([copy!], { subtree: true }).map(({ name }) => name)).toContain('Pay now')
  // A name set by the user has priority over the one derived from the property, although the
  // property still has its value.
  engine.setProps([label], { name: 'Call to action' })
  expect(engine.readNode(label)!.name).toBe('Call to action')
})

test('a deleted component that is still in use is hidden, and can be restored', () => {
  const engine = scene()
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  const [one] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', x: 500, y: 0 })
  const box = (id: string) => engine.pageBox([id])!
  // Computes the x coordinate 100 to the right of a layer. The first instance covers 500 to 600,
  // so the second one is placed at 700.
  const beside = (id: string) => box(id).x + box(id).width + 100
  const [next] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', x: beside(one!), y: 0 })
  // Two instances still need the component, so deleting it must not take away their layers. The
  // text remains readable, but there is no place to go to until the component is restored.
  runCommandOrThrow(engine, 'DELETE', { refs: ['1:1'] })
  expect(requireLayerByName(engine, one!, 'Label').textData!.characters).toBe('Go')
  expect(engine.runCommand('GO_TO_MAIN_COMPONENT', { refs: [one] }).error?.code).toBe('main-elsewhere')
  runCommandOrThrow(engine, 'RESTORE_COMPONENT', { ref: one })
  // The component has to return to the page itself, not merely become reachable again. The second
  // instance ends at 800, so the check below expects the restored component at 900.
  expect(engine.readNode('1:1')!.parentIndex!.guid).toBe('0:1')
  // the restored component is placed in free space
  expect(box('1:1').x).toBe(beside(next!))
  runCommandOrThrow(engine, 'GO_TO_MAIN_COMPONENT', { refs: [one] })
  expect(engine.getSelection().refs).toEqual(['1:1'])
  // Going to the component remembers the instance from which the command was called, and returning
  // selects that instance again.
  runCommandOrThrow(engine, 'RETURN_TO_INSTANCE')
  expect(engine.getSelection().refs).toEqual([one])
})

// The button is placed in the card first. After that, each way of putting the card into the button
// has to be refused: inserting, moving an existing instance, and swapping a nested one.
test('a component can’t contain itself, at any depth', () => {
  const engine = scene()
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:20'] })
  runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', parent: '1:20' })
  expect(engine.runCommand('INSERT_INSTANCE', { main: '1:20', parent: '1:1' }).error?.code).toBe('circular')
  const [loose] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:20', x: 900, y: 900 })
  expect(engine.moveNodes([loose!], '1:1', 0)).toBe(0)
  const inner = requireLayerByName(engine, loose!, 'Button').guid
  // This instance isn't in the button's component, but it belongs to the card's. Swapping it to
  // the card would make the card show itself.
  expect(engine.runCommand('SWAP_INSTANCE', { ref: inner, main: '1:20' }).error?.code).toBe('circular')
  // two users can still create such a cycle together; the inner instance then shows nothing
  engine.applyChanges(
    {
      type: 'NODE_CHANGES',
      nodeChanges: [layer('9:1', '1:1', '~', { type: 'INSTANCE', symbolData: { symbolID: '1:20' } })],
    } as never,
    'peer',
  )
  // A peer's change is accepted even though it closes the cycle. Reading both components must
  // still end, and the low limit shows that the layers aren't repeated over and over.
  expect(engine.readNodes(['1:1', '1:20'], { subtree: true }).length).toBeLessThan(30)
})

/**
 * Provides a document with two instances of the same card. Tests change the first and use the
 * second to see what reaches the component. `inside` searches the first card unless another
 * reference is given, and does so anew on each call, so it returns the current id.
 */
function cards() {
  const engine = testEngine()
  const made = createTestCards(engine)
  const [first, second] = made.cards as [string, string]
  return {
    ...made,
    engine,
    first,
    second,
    inside: (name: string, ref = first) => requireLayerByName(engine, ref, name),
  }
}

test('layers that a component put into a slot can be overridden in each instance', () => {
  const { engine, card, dot, star, first, second, inside } = cards()
  // Fills the slot in the card's component, not in an instance. Both cards therefore show the dot
  // as a derived layer, with the path made of the card's id and the dot's own id.
  const [own] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: dot, parent: inside('More', card).guid })
  const shown = inside('Dot')
  expect(shown).toMatchObject({ guid: `I${first};${own}`, parentIndex: { guid: inside('More').guid } })
  const box = engine.pageBox([shown.guid])!
  // Compares offsets from the card instead of page positions, since the instance and the component
  // lie at different places. The dot must sit at the same place within both.
  expect(box.x - engine.pageBox([first])!.x).toBe(engine.pageBox([own!])!.x - engine.pageBox([card])!.x)

  engine.setProps([inside('Shape', shown.guid).guid], { fillPaints: red })
  // The shape's original fill has a green value of 1 and the red override has 0. The list
  // therefore shows at once which of the three cards the override has reached.
  const green = (ref: string) => inside('Shape', inside('Dot', ref).guid).fillPaints![0]!.color!.g
  expect([first, second, card].map(green)).toEqual([0, 1, 1])

  // adding a layer to the slot keeps the layers that the component has put there
  runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: star, parent: inside('More').guid })
  expect(inside('More')).toMatchObject({
    isSlotContent: true,
    childIds: [expect.anything(), expect.anything()],
  })
  // The slot now has its own content frame, in which the dot is stored for this card. The override
  // made while the dot was still derived has to move along with it.
  expect(green(first)).toBe(0)
  // Returns to the slot without own content, so that the detaching below has to create the dot
  // from the component's layer itself.
  engine.undo()

  runCommandOrThrow(engine, 'DETACH_INSTANCE', { refs: [first] })
  expect(inside('Dot').derived).toBeUndefined()
  // Detaching must keep both the overridden fill and the exact place on the page. `box` was
  // measured while the dot was still a derived layer.
  expect([green(first), engine.pageBox([inside('Dot').guid])]).toEqual([0, box])
  engine.setProps([inside('Dot').guid], { opacity: 0.5 })
  expect(inside('Dot', second).opacity).toBeUndefined()
})

test('duplicating a component’s layer in a slot puts the copy into the same slot', () => {
  const { engine, card, dot, first, second, inside } = cards()
  runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: dot, parent: inside('More', card).guid })
  const inSlot = (ref: string) => inside('More', ref).childIds
  // The original is derived and can't be duplicated where it is stored, as that would change the
  // component. The copy has to go into this instance's own content for the slot.
  const [copy] = runCommandOrThrow(engine, 'DUPLICATE', { refs: [inside('Dot').guid] })
  expect(inSlot(first)).toEqual([expect.anything(), copy])
  engine.undo()
  expect(inSlot(first)).toHaveLength(1)

  // Copying by clipboard has to end in the same slot. One existing dot and two pastes make three
  // layers, and the selection holds just the last one pasted.
  engine.setSelection([inside('Dot').guid])
  const copied = engine.encodeSelectionKiwi()!
  engine.pasteKiwi(copied)
  engine.pasteKiwi(copied)
  expect(inSlot(first)).toHaveLength(3)
  expect(engine.getSelection().refs).toEqual(inSlot(first)!.slice(-1))
  // The copies belong to the first card. The component and the second card still have one dot
  // each, which shows that nothing was written to the component.
  expect([card, second].map((ref) => inSlot(ref)!.length)).toEqual([1, 1])

  // copy the layer by dragging it with Alt
  const shown = inside('Dot', second).guid
  engine.setSelection([shown])
  const from = engine.pageBox([shown])!
  // Builds a pointer position 1 inside the layer's corner, moved right by the given distance.
  // Holding Alt makes the gesture drag a copy and leave the original in place.
  const to = (by: number) =>
    ({ x: 0, y: 0, page: { x: from.x + 1 + by, y: from.y + 1 }, alt: true }) as PointerInput
  const drag = new MoveLayers(engine.it, to(0), [shown], true)
  drag.move(to(12))
  drag.finish()
  // The gesture is used directly, without the input code that normally surrounds it. The test
  // therefore completes the undo step itself, so that the following `undo` reverts exactly this
  // drag.
  engine.it.steps.commit()
  const [own, dragged] = inSlot(second)!.map((ref) => engine.pageBox([ref])!)
  expect(dragged).toMatchObject({ x: own!.x + 12, y: own!.y })
  engine.undo()

  // drag the copy out of the card, whose slot continues to follow the component
  const away = new MoveLayers(engine.it, to(0), [shown], true)
  away.move(to(5000))
  away.finish()
  engine.it.steps.commit()
  // Moving by 5000 leaves the card, so the copy becomes a child of the page. The slot must list
  // the original derived id afterwards, which proves that the card did not get a content frame of
  // its own.
  expect(engine.readNode(engine.getSelection().refs[0]!)!.parentIndex!.guid).toBe('0:1')
  expect(inSlot(second)).toEqual([shown])
  expect(inSlot(card)).toHaveLength(1)
})

test('an instance follows changes of a component that a property value selects', () => {
  const { engine, set, dot, inside } = cards()
  const [button] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: set })
  // The component for the icon now comes from a property value, not from the record of the nested
  // instance. The button has to depend on the dot's component too, or the color change below would
  // not reach it.
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'Icon', value: dot })
  expect(inside('Shape', button).type).toBe('ELLIPSE')
  engine.setProps([inside('Shape', dot).guid], { fillPaints: red })
  expect(inside('Shape', button).fillPaints).toMatchObject(red)
})

test('commands on several instances apply to all that support them', () => {
  const { engine, first, second, card, inside } = cards()
  const buttons = [inside('Button').guid, inside('Button', second).guid]
  const words = () => [first, second].map((ref) => inside('Label', ref).textData!.characters)
  // The card's component and the first card have no property called `Words`; only the two buttons
  // do. The command must skip the references that don't fit and still change the others.
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', {
    refs: [card, first, ...buttons],
    prop: 'Words',
    value: 'Both',
  })
  expect(words()).toEqual(['Both', 'Both'])
  // The values are stored for buttons inside the cards. Resetting the cards has to include
  // everything below them, so both texts return to the component's default.
  runCommandOrThrow(engine, 'RESET_OVERRIDES', { refs: [first, second] })
  expect(words()).toEqual(['Button', 'Button'])
  // The star lies within the button and the button within the card, so the references overlap. The
  // result follows the order of `refs`, and the card that contains both must have become a frame
  // as well.
  const [icon, button] = runCommandOrThrow(engine, 'DETACH_INSTANCE', {
    refs: [inside('Star').guid, buttons[0]],
  })
  expect([icon, button, first].map((ref) => engine.readNode(ref!)!.type)).toEqual(['FRAME', 'FRAME', 'FRAME'])
  expect(inside('Shape').derived).toBeUndefined()
})

test('swapping a component stores overrides under the new component’s keys', () => {
  const { engine, first, variants, inside } = cards()
  // Creates the test components a second time. This gives a variant with the same layer names but
  // unrelated ids, from a different component set.
  const other = createTestCards(engine).variants['Large Red']
  const button = inside('Button').guid
  engine.setProps([inside('Badge').guid], { fillPaints: red })
  // One override is on the badge and the other on a text that the property `Words` controls. They
  // are carried over in different ways: by matching the layer, and by matching the property's name
  // and type.
  engine.setProps([inside('Label').guid], { textData: { characters: 'Mine' } })
  runCommandOrThrow(engine, 'SWAP_INSTANCE', { ref: button, main: other })
  // delete the first component set, to prove that the overrides no longer depend on it
  engine.applyChanges(
    {
      nodeChanges: [{ guid: engine.componentInfo(variants['Small Blue'])!.main!.set, phase: 'REMOVED' }],
    } as never,
    'user',
  )
  expect([inside('Badge').fillPaints, inside('Label').textData!.characters]).toMatchObject([red, 'Mine'])
  // The typed text counts as the value of `Words` on the new component. Resetting this one
  // property is therefore enough to show the default text again.
  runCommandOrThrow(engine, 'RESET_OVERRIDES', { ref: button, prop: 'Words' })
  expect(inside('Label', first).textData!.characters).toBe('Button')
})

test('pushing overrides keeps property values on the instance and on nested instances', () => {
  const { engine, card, first, second, inside } = cards()
  // Sets a property on the button in the card's component. Both cards inherit it, and the push
  // below must not lose it when it writes to the same nested button.
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', {
    ref: inside('Button', card).guid,
    prop: 'With icon',
    value: false,
  })
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', {
    ref: inside('Button').guid,
    prop: 'Words',
    value: 'Mine',
  })
  engine.setProps([inside('Button').guid, inside('Badge').guid], { opacity: 0.5 })
  // Pushing treats the two kinds of changes differently. The opacity moves to the component and
  // appears in the second card, while the text `Mine` stays a value of the first card's button.
  runCommandOrThrow(engine, 'PUSH_CHANGES_TO_MAIN', { ref: first })
  const look = (ref: string) => [
    inside('Label', ref).textData!.characters,
    inside('Star', ref).visible,
    inside('Button', ref).opacity,
    inside('Badge', ref).opacity,
  ]
  expect([look(first), look(second)]).toEqual([
    ['Mine', false, 0.5, 0.5],
    ['Button', false, 0.5, 0.5],
  ])
})

test('creating a component from a part of another one doesn’t change existing instances', () => {
  const { engine, card, first, second, inside } = cards()
  const words = runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: card,
    type: 'TEXT',
    name: 'Heading',
    bind: [inside('Title', card).guid],
  })[0]
  // Puts a frame around the title, which is already bound to a property of the card. The title is
  // thus one level deeper than the part that becomes a component later.
  const [part] = runCommandOrThrow(engine, 'FRAME_SELECTION', { refs: [inside('Title', card).guid] })
  runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: card,
    type: 'BOOL',
    name: 'Headed',
    bind: [part],
  })
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: first, prop: words, value: 'Mine' })
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: second, prop: 'Headed', value: false })
  engine.setProps([inside('Title').guid], { fillPaints: red })
  // Collects one result for each way in which the part was changed: a property value, a direct
  // override, an untouched text, and visibility. The green value is 0 where the title is red.
  const look = () => [
    inside('Title').textData!.characters,
    inside('Title').fillPaints![0]!.color!.g,
    inside('Title', second).textData!.characters,
    engine.readNode(`I${second};${part}`)!.visible,
  ]
  const before = look()
  expect(before).toEqual(['Mine', 0, 'A card', false])
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: [part] })
  expect(look()).toEqual(before)
  // The id `part` now belongs to the component on the page. The instance left in the card is still
  // found under the same key in the next line, which keeps the paths of existing overrides valid.
  expect(engine.readNode(part!)!.parentIndex!.guid).toBe('0:1')
  expect(engine.readNode(`I${first};${part}`)!.type).toBe('INSTANCE')
  // the property of the card still controls the text in the new component
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: second, prop: words, value: 'New' })
  runCommandOrThrow(engine, 'EDIT_COMPONENT_PROPERTY', { ref: card, prop: words, defaultValue: 'All' })
  // The three cards show three sources of the text: the first its own older value, the second its
  // new value, and the component the new default. The binding has to work across the border of the
  // new component.
  expect([first, second, card].map((ref) => inside('Title', ref).textData!.characters)).toEqual([
    'Mine',
    'New',
    'All',
  ])
})

test('creating a component from a nested instance doesn’t bring back a text that a property value has replaced', () => {
  const engine = scene()
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:20'] })
  const [button] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', parent: '1:20' })
  const [card] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:20', x: 900, y: 0 })
  const label = () => requireLayerByName(engine, card!, 'Label')
  // The order matters: the text is overridden directly before the property exists. The override
  // remains in the record when the property later takes control of the same text.
  engine.setProps([label().guid], { textData: { characters: 'Old' } })
  const [prop] = runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: '1:1',
    type: 'TEXT',
    name: 'Words',
    bind: ['1:3'],
  })
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: button, prop, value: 'Save' })
  // The value set on the button in the card's component has priority over the older override.
  // Creating a component rewrites overrides, and must not make the hidden `Old` effective again.
  expect(label().textData!.characters).toBe('Save')
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: [button] })
  expect(label().textData!.characters).toBe('Save')
})

test('components created from parts of another one are placed in free space', () => {
  const engine = scene()
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', x: 200, y: 0 })
  // The first new component goes 100 to the right of the rightmost layer, at 600 + 100 = 700. It
  // is 20 wide and ends at 720, so the second one has to take it into account and goes to 820.
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:4'] })
  const [second] = runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:3'] })
  // the existing layers end at 300 and 600
  expect(['1:4', second!].map((id) => engine.readNode(id)!.transform!.m02)).toEqual([700, 820])
})

test('a nested instance can be hidden and swapped in its component, even if properties control both', () => {
  const { engine, variants, dot, first, inside } = cards()
  const icon = inside('Star', variants['Small Blue']).guid
  // The icon's component and visibility are bound to properties of the button. Editing the layer
  // in its component must change what the properties provide, because a value written only to the
  // layer would stay without effect.
  runCommandOrThrow(engine, 'SWAP_INSTANCE', { ref: icon, main: dot })
  runCommandOrThrow(engine, 'TOGGLE_VISIBLE', { refs: [icon] })
  expect([engine.readNode(icon), inside('Dot', first)]).toMatchObject([
    { name: 'Dot', visible: false },
    { visible: false },
  ])
})

test('a layer moved out of its component keeps the values of its properties', () => {
  const { engine, set, variants, dot, inside } = cards()
  const defaults = { Words: 'New', Icon: dot, 'With icon': false }
  for (const [prop, defaultValue] of Object.entries(defaults))
    runCommandOrThrow(engine, 'EDIT_COMPONENT_PROPERTY', { ref: set, prop, defaultValue })
  // The icon is looked up as `Dot`, since the new default of `Icon` has already replaced the star.
  // Both ids are taken before the move.
  const [label, icon] = ['Label', 'Dot'].map((name) => inside(name, variants['Small Blue']).guid)
  // On the page there is no component to provide property values. The text, the selected icon and
  // its visibility therefore have to be written into the layers as they leave.
  engine.moveNodes([label!, icon!], '0:1', 0)
  expect([engine.readNode(label!)!.textData!.characters, engine.readNode(icon!)]).toMatchObject([
    'New',
    { name: 'Dot', visible: false },
  ])
  // The moved text must also have lost its link to the property. Otherwise the old property value
  // would continue to cover whatever is typed.
  engine.setProps([label!], { textData: { characters: 'Typed' } })
  expect(engine.readNode(label!)!.textData!.characters).toBe('Typed')
})

test('instances keep their look when a property is deleted, or a nested instance is detached', () => {
  const { engine, set, card, second, inside } = cards()
  const button = inside('Button').guid
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'Words', value: 'Mine' })
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'With icon', value: false })
  engine.setProps([inside('Badge').guid], { opacity: 0.5 })
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', {
    ref: inside('Button', second).guid,
    prop: 'Tone',
    value: 'Red',
  })
  engine.setProps([inside('Label', second).guid], { textData: { characters: 'Theirs' }, fontSize: 20 })
  // Writes the scale factors directly into the records, one for the second card and one for the
  // button within the card's component. In the second card both apply to the button's layers.
  engine.it.steps.run('', (write) => {
    for (const [ref, uniformScaleFactor] of [
      [second, 2],
      [inside('Button', card).guid, 1.5],
    ] as const) {
      const node = engine.it.doc.node(ref)!
      write.set(node, { symbolData: { ...node.rec.symbolData, uniformScaleFactor } })
    }
  })
  const look = () => [
    inside('Label').textData!.characters,
    inside('Star').visible,
    inside('Badge').opacity,
    inside('Label', second).textData!.characters,
    inside('Label', second).fontSize,
    Math.round(inside('Button', second).fillPaints![0]!.color!.g * 255),
  ]
  const before = look()
  // The font size shows that the two scales multiply: 20 × 2 × 1.5 = 60. The last number is the
  // green channel of the red variant's fill, converted from the range 0 to 1 into 0 to 255.
  expect(before).toEqual(['Mine', false, 0.5, 'Theirs', 60, 0x48])
  runCommandOrThrow(engine, 'DETACH_INSTANCE', { refs: [inside('Button', card).guid] })
  // The path had three parts before: the card, the button and the text. With the button detached
  // in the component, its layers belong to the card directly, so the overrides must have moved to
  // the shorter path.
  expect(inside('Label').guid.split(';')).toHaveLength(2)
  expect(look()).toEqual(before)
  // Restores the nested button, so that deleting the properties is tested with the same look as
  // the starting point. The values then have to be kept as direct overrides of the text and the
  // icon.
  engine.undo()
  for (const prop of ['Words', 'With icon'])
    runCommandOrThrow(engine, 'DELETE_COMPONENT_PROPERTY', { ref: set, prop })
  expect(look()).toEqual(before)
})

test('an instance of a deleted variant still belongs to its component set', () => {
  const { engine, set, variants, inside } = cards()
  const button = inside('Button').guid
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'Words', value: 'Mine' })
  runCommandOrThrow(engine, 'DELETE', { refs: [variants['Small Blue']] })
  // The instance still refers to the deleted variant and reports its values. It must also know the
  // set, as the name and the available properties come from there.
  expect(engine.componentInfo(button)).toMatchObject({
    main: { ref: variants['Small Blue'], set, name: 'Button' },
    properties: [{ value: 'Small' }, { value: 'Blue' }, { value: 'Mine' }, {}, {}, {}],
  })
  engine.setProps([set], { name: 'Knob' })
  expect(engine.readNode(button)!.name).toBe('Knob')
  // Changing one variant value searches for the variant that matches all values. The size has to
  // come from the deleted variant, so that `Small` and `Red` together lead to `Small Red`.
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'Tone', value: 'Red' })
  expect(engine.componentInfo(button)!.main!.ref).toBe(variants['Small Red'])
  engine.undo()
  // the same after the whole component set was deleted
  for (const variant of Object.values(variants).slice(1))
    runCommandOrThrow(engine, 'DELETE', { refs: [variant] })
  runCommandOrThrow(engine, 'DELETE', { refs: [set] })
  // Even without variants and without the set, the instance has to show its layers and keep its
  // property value.
  expect([engine.readNode(set), inside('Label').textData!.characters]).toEqual([null, 'Mine'])
})

test('an instance shows the variant that a variable selects', () => {
  const { engine, variants, inside } = cards()
  const [collection, mode] = runCommandOrThrow(engine, 'CREATE_VARIABLE_COLLECTION')
  const [variable] = runCommandOrThrow(engine, 'CREATE_VARIABLE', {
    collection,
    type: 'STRING',
    value: 'Red',
  })
  const button = inside('Button').guid
  // Binds a string variable to the variant property `Tone`. The variable's value is used as the
  // name of the variant value, so the text `Red` selects the variant `Small Red`.
  runCommandOrThrow(engine, 'BIND_VARIABLE', { refs: [button], target: 'componentProperties.Tone', variable })
  const shown = () => engine.readNode(button)!.fillPaints
  // Gives the selected variant a color that the fixture didn't set. The instance can have it only
  // if it really follows this variant and its later changes.
  engine.setProps([variants['Small Red']], { fillPaints: solidFill(0, 1, 1) })
  expect(shown()).toMatchObject(solidFill(0, 1, 1))
  // Deletes the variant that the button uses without the variable. The selection by the variable
  // must not depend on whether that variant still exists.
  runCommandOrThrow(engine, 'DELETE', { refs: [variants['Small Blue']] })
  expect(shown()).toMatchObject(solidFill(0, 1, 1))
  engine.setProps([variants['Small Green']], { fillPaints: solidFill(1, 1, 0) })
  runCommandOrThrow(engine, 'SET_VARIABLE_VALUE', { variable, mode, value: 'Green' })
  expect(shown()).toMatchObject(solidFill(1, 1, 0))
})

test.each([
  ['True', 'False'],
  ['true', 'false'],
  ['On', 'Off'],
  ['Yes', 'No'],
])('a boolean variable selects the variant "%s" or "%s"', (on, off) => {
  const engine = scene()
  // With the mode `MULTIPLE`, each frame becomes a component of its own instead of one component
  // around both. The two are then combined into a set.
  const refs = runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:10', '1:12'], mode: 'MULTIPLE' })
  const [set] = runCommandOrThrow(engine, 'COMBINE_AS_VARIANTS', { refs })
  const { name } = engine.componentInfo(set!)!.properties[0]!
  // The index serves as the red value of the fill: the variant for true is black with 0, and the
  // one for false is red with 1. The fill thus reveals which variant is shown.
  for (const [at, value] of [on, off].entries())
    engine.setProps([refs[at]!], { name: `${name}=${value}`, fillPaints: solidFill(at, 0, 0) })
  const [instance] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: refs[0], x: 500, y: 500 })
  const [collection, mode] = runCommandOrThrow(engine, 'CREATE_VARIABLE_COLLECTION')
  const [variable] = runCommandOrThrow(engine, 'CREATE_VARIABLE', {
    collection,
    type: 'BOOLEAN',
    value: true,
  })
  runCommandOrThrow(engine, 'BIND_VARIABLE', {
    refs: [instance],
    target: `componentProperties.${name}`,
    variable,
  })
  const shown = () => engine.readNode(instance!)!.fillPaints
  expect(shown()).toMatchObject(solidFill(0, 0, 0))
  runCommandOrThrow(engine, 'SET_VARIABLE_VALUE', { variable, mode, value: false })
  // The instance was inserted from the variant for true, so the first check alone would also pass
  // without the binding. This change to false proves that the variable makes the choice.
  expect(shown()).toMatchObject(solidFill(1, 0, 0))
})

test('variant values can’t contain characters that separate them in the variant’s name', () => {
  const { engine, set, variants, inside } = cards()
  // A variant's name lists its values as `Name=value` pairs separated by commas. Renaming the
  // layer is therefore a way to edit the values, and here even adds a third property that the
  // other variants lack.
  engine.setProps([variants['Small Blue']], { name: 'Size=Tiny, Tone=Blue, Loud=No' })
  expect(engine.componentInfo(inside('Button').guid)!.properties.slice(0, 3)).toMatchObject([
    { name: 'Size', value: 'Tiny' },
    { name: 'Tone', value: 'Blue' },
    { name: 'Loud', value: 'No' },
  ])
  // A comma or an equals sign in a name or value would be read as a separator the next time the
  // variant's name is parsed. All the ways of entering one have to be refused, including a new
  // property's name.
  for (const [name, args] of [
    ['SET_VARIANT_PROPERTIES', { ref: variants['Small Red'], values: { Size: 'S, M' } }],
    ['EDIT_COMPONENT_PROPERTY', { ref: set, prop: 'Size', name: 'a=b' }],
    ['EDIT_COMPONENT_PROPERTY', { ref: set, prop: 'Size', oldValue: 'Large', newValue: 'L,XL' }],
    ['ADD_COMPONENT_PROPERTY', { ref: set, type: 'VARIANT', name: 'On, off' }],
  ] as const)
    expect(engine.runCommand(name, args).error?.code).toBe('name-invalid')
  // two properties of a set can't have the same name either
  const same = engine.runCommand('EDIT_COMPONENT_PROPERTY', { ref: set, prop: 'Tone', name: 'Size' })
  expect(same.error?.code).toBe('name-taken')
  // Renaming to a name in use is an error, but adding a property with such a name succeeds and
  // appends a number. The existing variants get the new property with the value `Default`.
  runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', { ref: set, type: 'VARIANT', name: 'Size' })
  expect(engine.readNode(variants['Small Red'])!.name).toBe('Size=Small, Tone=Red, Size 2=Default')
})

test('a variant property is renamed once all variants use the new name', () => {
  const engine = scene()
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  const [large] = runCommandOrThrow(engine, 'ADD_VARIANT', { ref: '1:1' })
  const set = engine.readNode(large!)!.parentIndex!.guid as string
  const [instance] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: large!, x: 900, y: 0 })
  const properties = (ref: string) =>
    engine.componentInfo(ref)!.properties.map(({ name, value }) => [name, value])
  // At this point one variant says `Kind` and the other still says `Property`. The instance must
  // keep the old property name until the last variant agrees, otherwise it would have two
  // half-filled properties.
  engine.setProps(['1:1'], { name: 'Kind=Quiet' })
  expect(properties(instance!)[0]).toEqual(['Property', 'Variant 2'])
  engine.setProps([large!], { name: 'Kind=Loud' })
  expect(properties(instance!)).toEqual([['Kind', 'Loud']])
  expect(engine.componentInfo(set)!.properties).toMatchObject([
    { name: 'Kind', variantOptions: ['Quiet', 'Loud'] },
  ])
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: instance!, prop: 'Kind', value: 'Quiet' })
  expect(engine.componentInfo(instance!)!.main!.ref).toBe('1:1')
  // undo the instance's new value, then the last variant's new name, which had also renamed the property
  engine.undo()
  // The first undo reverted the instance's value and this one reverts the last variant's name. The
  // property has to get its old name back in the same step, because the variants disagree again.
  engine.undo()
  expect(properties(instance!)[0]).toEqual(['Property', 'Variant 2'])
})

test('two variant properties can be renamed at once without mixing their values', () => {
  const engine = testEngine()
  const { set, variants } = createTestCards(engine)
  // Finds the id that a property has under its current name. Comparing ids shows whether a
  // property was renamed or replaced by a new one.
  const idOf = (property: string) =>
    engine.componentInfo(set)!.properties.find(({ name }) => name === property)!.id
  const before = ['Size', 'Tone'].map(idOf)
  for (const ref of Object.values(variants)) {
    const [size, tone] = engine.readNode(ref)!.name!.split(', ')
    // Renames both properties and also swaps their order, so `Size=Small, Tone=Blue` becomes
    // `Colour=Blue, Height=Small`. Matching by position would then confuse them, while the
    // unchanged values still identify each one.
    engine.setProps([ref], { name: `${tone!.replace('Tone', 'Colour')}, ${size!.replace('Size', 'Height')}` })
  }
  // `Height` must have the id of the former `Size`, and `Colour` that of `Tone`.
  expect(['Height', 'Colour'].map(idOf)).toEqual(before)
})

test('the first variant property of a component replaces the default one', () => {
  const engine = scene()
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  const [id] = runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: '1:1',
    type: 'VARIANT',
    name: 'Size',
    defaultValue: 'S',
  })
  // The list must have exactly one entry. A remaining default property next to `Size` would make
  // the comparison fail.
  expect(engine.componentInfo('1:1')!.properties).toMatchObject([{ id, name: 'Size', value: 'S' }])
  expect(engine.readNode('1:1')!.name).toBe('Size=S')
})

test('an instance can have its own variable bindings, and can remove those of its component', () => {
  const { engine, card, variants, first, second, inside } = cards()
  const { entries } = inside('Star', variants['Small Blue']).parameterConsumptionMap!
  // The star already has bindings to properties of its component. They are stored in the same kind
  // of list as variable bindings, so this confirms what is there before more bindings are added.
  expect(entries!.map(({ variableField }) => variableField)).toEqual(['VISIBLE', 'OVERRIDDEN_SYMBOL_ID'])
  const [collection, mode] = runCommandOrThrow(engine, 'CREATE_VARIABLE_COLLECTION')
  const [variable] = runCommandOrThrow(engine, 'CREATE_VARIABLE', { collection, type: 'FLOAT', value: 5 })
  runCommandOrThrow(engine, 'BIND_VARIABLE', { refs: [card], target: 'CORNER_RADIUS', variable })
  // Removes the binding in the first card only, while the variable is 5. That card keeps the 5 as
  // a fixed value, and the second follows the variable to 9.
  runCommandOrThrow(engine, 'DETACH_VARIABLE', { refs: [first], target: 'CORNER_RADIUS' })
  runCommandOrThrow(engine, 'SET_VARIABLE_VALUE', { variable, mode, value: 9 })
  expect([first, second].map((ref) => engine.readNode(ref)!.cornerRadius)).toEqual([5, 9])
  // bindings that were reset don't return with the next binding, and an instance's own bindings don't count as
  // overrides
  runCommandOrThrow(engine, 'BIND_VARIABLE', { refs: [second], target: 'OPACITY', variable })
  runCommandOrThrow(engine, 'RESET_OVERRIDES', { ref: second })
  runCommandOrThrow(engine, 'BIND_VARIABLE', { refs: [second], target: 'X_POSITION', variable })
  // The corner radius comes from the component's binding, and the x position is the instance's
  // own. The opacity binding was reset before the second one was added and must not reappear with
  // it.
  expect(engine.boundVariables(second).map(({ target }) => target)).toEqual(['CORNER_RADIUS', 'X_POSITION'])
  expect(engine.componentInfo(second)!.overrides).toEqual([])
})

test('deleting a style that a component uses changes none of its instances', () => {
  const { engine, card } = cards()
  const [style] = runCommandOrThrow(engine, 'CREATE_STYLE', { type: 'FILL', from: card, apply: true })
  // Inserted after the style was applied, so the instance gets its fill, and the style itself,
  // from the component.
  const [later] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: card })
  // change the component, so that the index lists the instance before it
  engine.setProps([card], { effects: [] })
  runCommandOrThrow(engine, 'DELETE_STYLE', { style })
  // When a style is deleted, its users have to keep their look. For the instance this must happen
  // through the component: a fill written to the instance itself would be listed as an override.
  expect([engine.readNode(style!), engine.componentInfo(later!)!.overrides]).toEqual([null, []])
})

test('exponentially nested components are cut off before they fill the memory', () => {
  // Builds 12 components, where each contains 8 instances of the one before. The first has none,
  // because `level && 8` gives 0 there. The instance `2:40` is the first one in level 4, and shows
  // the component of level 3.
  const levels = Array.from({ length: 12 }, (_, level) => [
    layer(`1:${level}`, '0:1', `a${level}`, { type: 'SYMBOL' }),
    ...Array.from({ length: level && 8 }, (_, n) =>
      layer(`2:${level * 10 + n}`, `1:${level}`, `a${n}`, {
        type: 'INSTANCE',
        symbolData: { symbolID: `1:${level - 1}` },
      }),
    ),
  ])
  const engine = testEngine(documentOf(...levels.flat()))
  const count = (ref: string) => engine.readNodes([ref], { subtree: true, fields: [] }).length
  // Three levels of nesting are still shown completely: the instance itself, 8 instances in it, 64
  // in those, and 512 in those, which makes 585 layers.
  expect(count('2:40')).toBe(1 + 8 + 64 + 512)
  // This instance shows the component of level 6 and would have 1 + 8 + 64 and so on up to 8 to
  // the power of 6, almost 300,000 layers. It is cut off after its direct children.
  expect(count('2:70')).toBe(1 + 8)
})

test('a write to several layers succeeds if at least one of them accepts it', () => {
  const engine = scene()
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  const [instance] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', x: 600, y: 0 })
  const back = requireLayerByName(engine, instance!, 'Back').guid
  const place = engine.readNode(back)!.transform
  // Combines a position with an opacity. A layer on the page accepts both, but a layer inside an
  // instance gets its position from the component and accepts just the opacity.
  const given = { ...at(7, 7), opacity: 0.5 }
  expect(engine.setProps(['1:20', back], given)).toBe(OK)
  expect(engine.readNode('1:20')).toMatchObject(given)
  expect(engine.readNode(back)).toMatchObject({ opacity: 0.5, transform: place })
  // With the position alone, there is nothing that the layer could accept. The write must then
  // report an error instead of succeeding without effect.
  expect(engine.setProps([back], at(9, 9))).toBe(E_INVALID)
})

test('variants that grow push the following columns and rows away, and their set grows', () => {
  const padded = {
    type: 'SYMBOL',
    stackMode: 'HORIZONTAL',
    stackPrimarySizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
  }
  // The variants take their size from their content in both directions, so padding makes them
  // grow. Each starts at 50 by 20, the size of the one layer in it.
  const hugging = {
    ...padded,
    stackCounterSizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
    size: { x: 50, y: 20 },
  }
  // The set is a grid with columns at 20 and 90 and rows at 20 and 60, with 20 between the
  // variants and at the edges.
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', isStateGroup: true, size: { x: 160, y: 100 } }),
      layer('1:2', '1:1', '!', { ...hugging, name: 'Size=S', ...at(20, 20) }),
      layer('1:3', '1:2', '!', { size: { x: 50, y: 20 } }),
      layer('1:4', '1:1', '"', { ...hugging, name: 'Size=M', ...at(90, 20) }),
      layer('1:5', '1:4', '!', { size: { x: 50, y: 20 } }),
      layer('1:6', '1:1', '#', { ...hugging, name: 'Size=L', ...at(20, 60) }),
      layer('1:7', '1:6', '!', { size: { x: 50, y: 20 } }),
      layer('1:8', '1:1', '$', { ...hugging, name: 'Size=XL', ...at(90, 60) }),
      layer('1:9', '1:8', '!', { size: { x: 50, y: 20 } }),
    ),
  )
  const placed = () =>
    engine
      .readNodes(['1:1', '1:4', '1:6', '1:8'])
      .map(({ transform, size }) => [transform!.m02, transform!.m12, size!.x, size!.y])
  const before = placed()
  const padding = { stackHorizontalPadding: 15, stackPaddingRight: 15, stackVerticalPadding: 10 }
  engine.setProps(['1:2'], padding)
  // The first variant grows from 50 by 20 to 80 by 40. The second column moves by 30 to 120 and
  // the second row by 20 to 80, and the set grows by the same amounts to 190 by 120.
  expect(placed()).toEqual([
    [0, 0, 190, 120],
    [120, 20, 50, 20],
    [20, 80, 50, 20],
    [120, 80, 50, 20],
  ])
  engine.it.steps.undo()
  expect(placed()).toEqual(before)
  // All four grow at once, but the second column still moves by only 30, since the variants of a
  // column share the space. The set ends at 120 + 80 + 20 = 220 by 80 + 40 + 20 = 140.
  engine.setProps(['1:2', '1:4', '1:6', '1:8'], padding)
  expect(placed()).toEqual([
    [0, 0, 220, 140],
    [120, 20, 80, 40],
    [20, 80, 80, 40],
    [120, 80, 80, 40],
  ])
})

test('a component set without variants can still change its layout', () => {
  const hugging = { stackMode: 'HORIZONTAL', stackPrimarySizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE' }
  // The set contains a plain frame instead of components. Arranging variants after a change of
  // size must cope with a set in which it finds none.
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', isStateGroup: true }),
      layer('1:2', '1:1', '!', { type: 'FRAME', ...hugging }),
      layer('1:3', '1:2', '!'),
    ),
  )
  expect(engine.setProps(['1:2'], { stackHorizontalPadding: 15 })).toBe(OK)
  // The layer in the frame is 100 wide, and the padding of 15 applies to both sides, which makes
  // 130.
  expect(engine.readNode('1:2')!.size!.x).toBe(130)
})

test('a property has the value that the instance shows, and writing that value changes nothing', () => {
  const engine = scene()
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  const [changed, other] = [300, 600].map(
    (y) => runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', x: 0, y })[0]!,
  )
  // Overrides the text before a property controls it. When the property is added, it has to report
  // this text as its overridden value, not the component's `Go`.
  engine.setProps([`I${changed};1:3`], { textData: { characters: 'Stop' } })
  runCommandOrThrow(engine, 'ADD_COMPONENT_PROPERTY', {
    ref: '1:1',
    type: 'TEXT',
    name: 'Words',
    bind: ['1:3'],
  })
  const words = () =>
    [changed, other].map((ref) => {
      const [property] = engine.componentInfo(ref!)!.properties
      return [
        property!.value,
        property!.overridden,
        requireLayerByName(engine, ref!, 'Label').textData!.characters,
      ]
    })
  expect(words()).toEqual([
    ['Stop', true, 'Stop'],
    ['Go', false, 'Go'],
  ])

  const [collection] = runCommandOrThrow(engine, 'CREATE_VARIABLE_COLLECTION', { name: 'Words' })
  const [word] = runCommandOrThrow(engine, 'CREATE_VARIABLE', {
    collection,
    type: 'STRING',
    name: 'Word',
    value: 'Wait',
  })
  // Sets the property to a reference to a variable instead of a text. The property then reports
  // `Wait`, the variable's current value.
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', {
    ref: other,
    prop: 'Words',
    value: { type: 'VARIABLE_ALIAS', id: word },
  })
  // Takes the stored records, not just the visible values. Writing back what a property reports
  // must leave them equal. Storing the plain text `Wait`, for example, would look the same but
  // break the link to the variable.
  const before = [changed, other].map((ref) => engine.it.doc.node(ref!)!.rec)
  for (const ref of [changed!, other!])
    for (const { id, value } of engine.componentInfo(ref)!.properties)
      runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref, prop: id, value })
  expect([changed, other].map((ref) => engine.it.doc.node(ref!)!.rec)).toEqual(before)
  expect(words()[1]).toEqual(['Wait', true, 'Wait'])
})

test('a layer stretched to a slot’s edges keeps its width while it is edited', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 400, y: 300 } }),
      layer('1:2', '1:1', '!', { type: 'FRAME', size: { x: 300, y: 200 }, horizontalConstraint: 'STRETCH' }),
      layer('1:3', '0:1', '"'),
    ),
  )
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  runCommandOrThrow(engine, 'CONVERT_TO_SLOT', { refs: ['1:2'] })
  const [card] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', x: 0, y: 1000 })
  // The card grows from 400 to 600, and the stretched slot with it from 300 to 500. The slot in
  // this instance thus has another size than in the component.
  engine.setProps([card!], { size: { x: 600, y: 300 } })
  engine.moveNodes(['1:3'], `I${card};1:2`, 0)
  engine.setProps(['1:3'], { horizontalConstraint: 'STRETCH' })
  // Edits something unrelated twice. The layer was stretched from a slot that is already 500 wide,
  // so no edit may widen it. Starting from the component's 300 instead would add 200.
  for (const opacity of [0.5, 0.6]) engine.setProps(['1:3'], { opacity })
  expect(engine.readNode('1:3')!.size!.x).toBe(100)
  engine.setProps([card!], { size: { x: 700, y: 300 } })
  // The slot is now 600 wide, 100 more than before, and the layer grows by the same 100 from 100
  // to 200.
  expect(engine.readNode('1:3')!.size!.x).toBe(200)
})

test('a slot that hugged its content keeps its size when it becomes fixed', () => {
  const list = { stackMode: 'VERTICAL', stackPrimarySizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE' }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 400, y: 300 } }),
      layer('1:2', '1:1', '!', { type: 'FRAME', ...list }),
      layer('1:3', '1:2', '!'),
      layer('1:4', '0:1', '"'),
    ),
  )
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  runCommandOrThrow(engine, 'CONVERT_TO_SLOT', { refs: ['1:2'] })
  const [card] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', x: 0, y: 1000 })
  engine.moveNodes(['1:4'], `I${card};1:2`, 0)
  const height = () => engine.readNode(`I${card};1:2`)!.size!.y
  // The slot hugs two layers of 100 each: the component's own and the one moved in. In the
  // component it is only 100 high.
  expect(height()).toBe(200)
  // A fixed slot no longer takes its height from its content. The height shown at this moment has
  // to be stored with the change, or the slot would fall back to the component's 100.
  engine.setProps([`I${card};1:2`], { stackPrimarySizing: 'FIXED' })
  expect(height()).toBe(200)
})

test('an instance that filled a list keeps its size outside it, and follows its component again inside', () => {
  const list = { type: 'FRAME', stackMode: 'VERTICAL', stackPrimarySizing: 'FIXED', size: { x: 300, y: 300 } }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 100, y: 40 }, ...at(0, -100) }),
      layer('1:2', '0:1', '"', list),
    ),
  )
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  const one = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', parent: '1:2' })[0]!
  // Makes the instance fill the width of the vertical list. It becomes 300 wide, while its
  // component is 100 wide, and the height of 40 still comes from the component.
  engine.setProps([one], { stackChildAlignSelf: 'STRETCH' })
  const { rec } = engine.it.doc.node(one)!
  const to = (x: number) => ({ page: { x, y: 20 }, x, y: 20, alt: false }) as PointerInput
  // Drags the instance through the given x positions within one gesture and returns its width
  // after each. The layout has to be updated before each reading, as `laid` otherwise still has
  // the size from before the move.
  const drag = (...way: number[]) => {
    const moving = new MoveLayers(engine.it, to(20), [one])
    const widths = way.map((x) => {
      moving.move(to(x))
      engine.it.updateDerivedState()
      return engine.it.doc.node(one)!.laid.size.x
    })
    moving.finish()
    engine.it.steps.commit()
    return widths
  }
  expect(drag(900, 20)).toEqual([300, 300])
  // Moving out of the list requires storing the width of 300 as an override, and moving back in
  // must remove it again. After a drag that ends where it began, no such override may be left.
  expect(engine.it.doc.node(one)!.rec.symbolData).toEqual(rec.symbolData)
  expect(drag(900)).toEqual([300])
  expect(engine.readNode(one)).toMatchObject({ size: { x: 300, y: 40 }, parentIndex: { guid: '0:1' } })
  engine.undo()
  engine.setProps(['1:1'], { size: { x: 100, y: 60 } })
  // The list determines the width again and the component the height. A leftover size override
  // from the drag would have kept the height at 40.
  expect(engine.readNode(one)!.size).toEqual({ x: 300, y: 60 })
})

test('instances still follow their component’s size after their frame was cropped or rounded to pixels', () => {
  const engine = scene()
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  const [button] = runCommandOrThrow(engine, 'INSERT_INSTANCE', {
    main: '1:1',
    parent: '1:20',
    x: 320.4,
    y: 20,
  })
  // A resize with Ctrl crops the frame: its edge moves, but the layers in it don't follow. The
  // button's size must therefore not be recorded as its own.
  const pointer = (x: number) =>
    ({ page: { x, y: 100 }, x, y: 100, ctrl: true, primary: true }) as unknown as PointerInput
  engine.setSelection(['1:20'])
  // The direction `{ x: 1, y: 0 }` stands for the right edge. Moving the pointer from 600 to 500
  // makes the card 100 narrower.
  const crop = new ResizeLayers(engine.it, pointer(600), selectionBox(engine.it)!, { x: 1, y: 0 })
  crop.move(pointer(500))
  engine.it.steps.commit()
  runCommandOrThrow(engine, 'ROUND_TO_PIXEL', { refs: [button] })
  // The button was inserted at 320.4 on the page, which is 20.4 within the card, and is rounded to
  // 20. The rounding may change the position but must not store a size.
  expect(engine.readNode(button!)!.transform!.m02).toBe(20)

  engine.setProps(['1:1'], { size: { x: 140, y: 50 } })
  expect(engine.readNode(button!)!.size).toEqual({ x: 140, y: 50 })
})

test.each([0, 90, 180, 270])(
  'an instance rotated by %i° keeps the size that its constraints determined',
  (angle) => {
    const engine = scene()
    runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
    const [button] = runCommandOrThrow(engine, 'INSERT_INSTANCE', {
      main: '1:1',
      parent: '1:20',
      x: 350,
      y: 50,
    }) as [string]
    const { guid, size } = engine.readNode(button)!
    // Turns the button around its center, which is at 50 and 20 for a size of 100 by 40, and then
    // moves it to 50, 50 in the card. Its center thus stays in place at every angle.
    const turned = (by: number) => ({
      transform: translateMatrix(rotation((by * Math.PI) / 180, 50, 20), 50, 50),
    })
    engine.setProps([guid], { horizontalConstraint: 'STRETCH', ...turned(angle) })
    engine.setProps(['1:20'], { size: { x: 360, y: 200 } })
    // The card grows by 60. Without a quarter turn the button's width takes this up and becomes
    // 160. At 90° or 270° its height runs along the card's width, so the height becomes 40 + 60 =
    // 100 and the width stays at 100.
    const wide = angle % 180 ? { x: 100, y: 100 } : { x: 160, y: 40 }
    // Rounds the size, because the sine and cosine in the rotation leave tiny errors in the
    // results.
    const shown = () => {
      const { x, y } = engine.readNode(button)!.size!
      return { x: Math.round(x), y: Math.round(y) }
    }
    expect(shown()).toEqual(wide)
    // An unrelated edit causes a new layout. The held side has to come from the instance's record
    // again and not be reset to the component's size.
    engine.setProps([guid], { name: 'Another name' })
    expect(shown()).toEqual(wide)
    // the other side still follows the component's size
    engine.setProps(['1:1'], { size: { x: 120, y: 60 } })
    // One side is held by the constraint and the other follows the component. At 90° the width
    // follows to 120 and the height stays at 100; at 0° the width stays at 160 and the height
    // follows to 60.
    expect(shown()).toEqual(angle % 180 ? { x: 120, y: 100 } : { x: 160, y: 60 })
    // rotating the instance further doesn't change its size
    const before = shown()
    engine.setProps([guid], turned(angle + 90))
    // After another quarter turn the constraint acts on the other side of the button. The sides
    // must keep their lengths all the same and not be exchanged or taken from the component.
    expect([size, shown()]).toEqual([{ x: 100, y: 40 }, before])
  },
)

test.each(['frame', 'component'])(
  'detaching many instances in a %s lays out their list only once, and handles nested ones',
  (kind) => {
    const engine = scene()
    runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
    runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:20'] })
    const [inner] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', parent: '1:20' })
    const [card] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:20', x: 900, y: 0 })
    engine.setProps(['1:10'], { stackMode: 'VERTICAL' })
    if (kind === 'component') runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:10'] })
    const list = Array.from(
      { length: 60 },
      () => runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:1', parent: '1:10' })[0]!,
    )
    const before = workCounts.laidLayers
    // `inner` lies in the component that `card` shows, so detaching both changes the component and
    // its instance in one command. The 60 others share one list.
    runCommandOrThrow(engine, 'DETACH_INSTANCE', { refs: [inner, card, ...list] })
    // Allows 20 layers per detached instance, 1,200 in total. Laying out the whole list after each
    // one would already mean 60 × 60 = 3,600 for the list's children alone.
    expect(workCounts.laidLayers - before).toBeLessThan(list.length * 20)
    // Expected for the card, the button in it, and the button's background. The button is a frame
    // here because it was detached in the component before or together with the card.
    const kinds = ['FRAME', 'FRAME', 'ROUNDED_RECTANGLE']
    expect(
      [
        card!,
        requireLayerByName(engine, card!, 'Button').guid,
        requireLayerByName(engine, card!, 'Back').guid,
      ].map((ref) => engine.readNode(ref)!.type),
    ).toEqual(kinds)
  },
)

test('an instance sized by its constraints keeps its size when its group is rotated', () => {
  // Rotates around the group's own origin and then puts it at 200, 100. The instance has no
  // rotation of its own, so its angle on the page comes from the group alone.
  const turned = (by: number) => ({ transform: translateMatrix(rotation((by * Math.PI) / 180), 200, 100) })
  const size = { x: 100, y: 40 }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', size, ...turned(0) }),
      layer('1:2', '0:1', '"', { type: 'FRAME', size: { x: 400, y: 400 } }),
      layer('1:3', '1:2', '!', { type: 'FRAME', resizeToFit: true, size, ...turned(0) }),
      layer('1:4', '1:3', '!', {
        type: 'INSTANCE',
        symbolData: { symbolID: '1:1' },
        horizontalConstraint: 'STRETCH',
        size,
      }),
    ),
  )
  // Widens the frame around the group by 100. The group has no constraint, but the instance in it
  // is stretched, and grows with the frame from 100 to 200.
  engine.setProps(['1:2'], { size: { x: 500, y: 400 } })
  // Turns the group in two steps, with a quarter turn in total. The width and height of the
  // instance are measured along its own axes and must not be exchanged when the group lies on its
  // side.
  for (const angle of [45, 90]) engine.setProps(['1:3'], turned(angle))
  engine.setProps(['1:4'], { name: 'Another name' })
  // The name change causes one more layout after the rotation. The width of 200 is the one held by
  // the constraint, and the height of 40 is that of the component.
  expect(engine.readNode('1:4')!.size).toEqual({ x: 200, y: 40 })
})
