/*
 * Tests node properties from the plugin's side: each test runs plugin code in an empty document
 * and compares what it logged. The code is passed as a string, so values from the test reach it
 * only by interpolation. Arguments of console.log arrive as separate entries of one flat list, and
 * the message given to closePlugin is added to it. The cases cover reading back written values,
 * values shared by sides or corners, writes that change nothing, and the exact texts of refusals.
 */
import { expect, test } from 'vitest'
import { testEngine } from '../../../../../engine/fixture.ts'
import { emptyDocument, runPluginAndGetLog } from './fixture.ts'
import { READ, VALUES } from './samples.ts'

test('every property of every type returns the written value, also after the document was saved and opened', async () => {
  const engine = emptyDocument()
  // VALUES is inserted as JSON, so it can only hold what JSON can express. All properties of a
  // node are written before any is compared, which also reveals a write that alters a property
  // written earlier. Errors are logged too, so the empty list below means that nothing was refused
  // either.
  const written = await runPluginAndGetLog(
    engine,
    `const VALUES = ${JSON.stringify(VALUES)}
    ${READ}
    const types = ['Rectangle', 'Ellipse', 'Polygon', 'Star', 'Line', 'Vector', 'Text', 'Frame', 'Component', 'Section', 'Slice', 'Page']
    for (const type of types) {
      const node = vuzir['create' + type]()
      for (const [name, value] of Object.entries(VALUES)) {
        if (name in node) try { node[name] = value } catch (error) { console.log(node.type + '.' + name + ': ' + error.message) }
      }
      for (const difference of differences(node)) console.log(difference)
    }
    vuzir.closePlugin()`,
  )
  expect(written).toEqual([])

  // A second engine shares no state with the first, so the values read below can only come from
  // the encoded document.
  const reopened = testEngine()
  reopened.loadKiwi(engine.encodeDocumentKiwi())
  const read = await runPluginAndGetLog(
    reopened,
    `const VALUES = ${JSON.stringify(VALUES)}
    ${READ}
    const all = vuzir.root.findAll((node) => node.name === VALUES.name)
    for (const node of all) for (const difference of differences(node)) console.log(difference)
    vuzir.closePlugin(String(all.length))`,
  )
  // One node for each of the 12 types, found by the name written above. Without this count, the
  // test would also pass if the search found no nodes. The number has to change together with the
  // list of types.
  expect(read).toEqual(['message: 12'])
})

test('different sides or corners make the common value mixed', async () => {
  const told = await runPluginAndGetLog(
    emptyDocument(),
    `const box = vuzir.createRectangle()
    box.cornerRadius = 6
    box.topLeftRadius = 2
    box.strokeWeight = 4
    box.strokeLeftWeight = 1
    console.log(box.cornerRadius === vuzir.mixed, box.topRightRadius, box.strokeWeight === vuzir.mixed, box.strokeTopWeight)
    vuzir.closePlugin()`,
  )
  // Setting the common radius to 6 sets all corners. With the top left one at 2, the common value
  // is mixed, while the top right one keeps 6. The stroke behaves the same way with 4 and 1.
  expect(told).toEqual([true, 6, true, 4])
})

test('truncating a text can be turned off again', async () => {
  const told = await runPluginAndGetLog(
    emptyDocument(),
    `const text = vuzir.createText()
    for (const value of ['ENDING', 'DISABLED']) {
      text.textTruncation = value
      console.log(text.textTruncation)
    }
    vuzir.closePlugin()`,
  )
  // If the second write had no effect, the list would contain 'ENDING' twice.
  expect(told).toEqual(['ENDING', 'DISABLED'])
})

test('a plugin can write unchanged values to layers of an instance, even to properties that only the main component can change', async () => {
  // Writing back the same x is outside the try block, so it has to succeed without help. Only the
  // change to 13 may be refused, and x must still be 12.5 after it.
  const told = await runPluginAndGetLog(
    emptyDocument(),
    `const main = vuzir.createComponent()
    const box = vuzir.createRectangle()
    main.appendChild(box)
    box.x = 12.5
    const [shown] = main.createInstance().children
    shown.x = shown.x
    try { shown.x = 13 } catch { console.log('refused') }
    console.log(shown.x)
    vuzir.closePlugin()`,
  )
  expect(told).toEqual(['refused', 12.5])
})

test('a text keeps a name that a plugin gave it, even if this was already its automatic name', async () => {
  // Until it is named, the text takes its name from its characters, so it is already called
  // 'Title' when the plugin writes that name. The write must still turn off automatic naming, or
  // the new characters would rename the text to 'Welcome'.
  const told = await runPluginAndGetLog(
    emptyDocument(),
    `const main = vuzir.createComponent()
    const text = vuzir.createText()
    main.appendChild(text)
    text.characters = 'Title'
    const [shown] = main.createInstance().children
    shown.name = shown.name
    text.name = 'Title'
    text.characters = 'Welcome'
    console.log(text.name)
    vuzir.closePlugin()`,
  )
  expect(told).toEqual(['Title'])
})

test('writing an unchanged side or corner keeps the variable that is bound to all of them', async () => {
  const told = await runPluginAndGetLog(
    emptyDocument(),
    `const box = vuzir.createRectangle()
    const sizes = vuzir.variables.createVariableCollection('Sizes')
    const size = vuzir.variables.createVariable('Size', sizes, 'FLOAT')
    size.setValueForMode(sizes.defaultModeId, 4)
    for (const field of ['cornerRadius', 'strokeWeight']) box.setBoundVariable(field, size)
    box.topLeftRadius = box.topLeftRadius
    box.strokeLeftWeight = box.strokeLeftWeight
    console.log(Object.keys(box.boundVariables))
    box.topLeftRadius = 5
    console.log(box.topRightRadius, Object.keys(box.boundVariables))
    vuzir.closePlugin()`,
  )
  // Writing back the bound value 4 leaves both bindings in place. Setting one corner to 5 removes
  // the binding of cornerRadius, the other corners keep 4, and strokeWeight stays bound.
  expect(told).toEqual([['cornerRadius', 'strokeWeight'], 4, ['strokeWeight']])
})

// Each row has the code to run and the complete message that it must cause. The code can use box
// and frame; box is created first, which is why its id is 1:1 in one of the messages.
test.each([
  ['box.opacity = 2', 'in set_opacity: Number must be less than or equal to 1'],
  [
    "box.strokeAlign = 'LEFT'",
    "in set_strokeAlign: invalid enum value 'LEFT', expected 'CENTER' | 'INSIDE' | 'OUTSIDE'",
  ],
  [
    "box.fills = [{ type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 } }]",
    "fills[0].color: Unrecognized key(s) in object: 'a'",
  ],
  [
    "box.fills = [{ type: 'GRADIENT_FOO', gradientStops: [] }]",
    "fills[0].type: invalid enum value 'GRADIENT_FOO'",
  ],
  ["box.effects = [{ type: 'DROP_SHADOW' }]", 'effects[0].color: expected an object {r, g, b, a}'],
  ["box.effects = [{ type: 'GLASS' }, { type: 'GLASS' }]", 'A layer can have only one glass effect'],
  ['box.width = 3', "Cannot assign to read only property 'width' of object 'RECTANGLE'"],
  ['box.remove(); box.x', 'The node with id "1:1" does not exist'],
  ['box.cornerRaduis = 3', "object is not extensible: cannot set 'cornerRaduis'"],
  ["box.layoutMode = 'HORIZONTAL'", "object is not extensible: cannot set 'layoutMode'"],
  ['box.remove = 3', "Cannot assign to read only property 'remove' of object 'RECTANGLE'"],
  ["vuzir.createPaintStyle().colour = 'red'", 'Setting colour on a style is not supported in Mirelo yet'],
  [
    "vuzir.createText().characters = 'a'.repeat(1000001)",
    'in set_characters: A text holds at most 1000000 characters',
  ],
  ['box.x = Infinity', 'in set_x: Expected a number'],
  ['box.x = 1e300', 'in set_x: Number must be less than or equal to 16777216'],
  ['box.resize(1e300, 10)', 'in set_resize: Numbers must be between -16777216 and 16777216'],
  [
    "box.effects = [{ type: 'LAYER_BLUR', radius: 1e9 }]",
    'in set_effects: Numbers must be between -16777216 and 16777216',
  ],
  [
    'box.relativeTransform = [[0, 0, 0], [0, 0, 0]]',
    'in set_relativeTransform: Expected a Transform that leaves the layer an area',
  ],
  ['frame.gridRowCount = 2', 'in set_gridRowCount: Can only set gridRowCount on a node with layoutMode GRID'],
  [
    "frame.layoutSizingHorizontal = 'FILL'",
    'in set_layoutSizingHorizontal: FILL needs an auto layout parent',
  ],
  ['frame.appendChild(frame)', 'Cannot move a node into itself or its descendants'],
  ['frame.appendChild(vuzir.currentPage)', 'Cannot move a page into a node'],
  ['box.resize(0, 5)', 'in resize: Expected width and height to be numbers ≥ 0.01'],
  ["box.setSharedPluginData('a', 'k', 'v')", 'The namespace must be at least 3 characters'],
  [
    "box.setRelaunchData({ go: '' })",
    `in setRelaunchData: The command "go" isn't in the manifest's relaunchButtons`,
  ],
])('%s is refused', async (code, reason) => {
  // Every row gets its own document, so ids and changes don't carry over from one row to the next.
  const told = await runPluginAndGetLog(
    emptyDocument(),
    `const box = vuzir.createRectangle(), frame = vuzir.createFrame()
    try { ${code} } catch (error) { console.log(error.message) }
    vuzir.closePlugin()`,
  )
  // Code that isn't refused logs nothing and fails here, because the list is then empty.
  expect(told).toEqual([reason])
})
