import { expect, test } from 'vitest'
import { testEngine } from '../../../../../engine/fixture.ts'
import { emptyDocument, runOn } from './fixture.ts'

const COLOR = { r: 0.25, g: 0.5, b: 0.75 }
const SOLID = {
  type: 'SOLID',
  visible: false,
  opacity: 0.5,
  blendMode: 'MULTIPLY',
  color: COLOR,
  boundVariables: {},
}
const GRADIENT = {
  type: 'GRADIENT_RADIAL',
  visible: true,
  opacity: 1,
  blendMode: 'NORMAL',
  gradientTransform: [
    [0, 1, 0],
    [-1, 0, 1],
  ],
  gradientStops: [0, 1].map((position) => ({
    position,
    color: { ...COLOR, a: position },
    boundVariables: {},
  })),
}
const IMAGE = {
  type: 'IMAGE',
  visible: true,
  opacity: 1,
  blendMode: 'NORMAL',
  scaleMode: 'TILE',
  imageHash: 'ab'.repeat(20),
  scalingFactor: 0.5,
  filters: { exposure: 0.25, saturation: -0.5 },
}
const SHADOW = {
  type: 'DROP_SHADOW',
  visible: true,
  color: { ...COLOR, a: 0.5 },
  offset: { x: 1, y: 2 },
  radius: 8,
  spread: 0,
  blendMode: 'SCREEN',
  boundVariables: {},
  showShadowBehindNode: true,
}

/** A value of each property that isn't the one it begins with, in the order in which they are written. */
const VALUES: Record<string, unknown> = {
  name: 'Çizim 1',
  visible: false,
  locked: true,
  x: 12.5,
  y: -40,
  rotation: 30,
  fills: [SOLID, GRADIENT, IMAGE],
  strokes: [GRADIENT],
  opacity: 0.25,
  blendMode: 'OVERLAY',
  isMask: true,
  maskType: 'LUMINANCE',
  effects: [SHADOW, { type: 'LAYER_BLUR', visible: true, blurType: 'NORMAL', radius: 4, boundVariables: {} }],
  strokeWeight: 3,
  strokeAlign: 'OUTSIDE',
  strokeJoin: 'BEVEL',
  strokeMiterLimit: 8,
  dashPattern: [4, 2],
  constraints: { horizontal: 'STRETCH', vertical: 'SCALE' },
  cornerRadius: 6,
  cornerSmoothing: 0.5,
  pointCount: 7,
  innerRadius: 0.5,
  clipsContent: false,
  layoutGrids: [
    { pattern: 'GRID', visible: true, color: { ...COLOR, a: 0.5 }, boundVariables: {}, sectionSize: 8 },
  ],
  layoutMode: 'HORIZONTAL',
  layoutWrap: 'WRAP',
  primaryAxisAlignItems: 'CENTER',
  counterAxisAlignItems: 'MAX',
  counterAxisAlignContent: 'SPACE_BETWEEN',
  itemSpacing: 10,
  counterAxisSpacing: 4,
  itemReverseZIndex: true,
  strokesIncludedInLayout: true,
  paddingLeft: 1,
  paddingRight: 2,
  verticalPadding: 5,
  minWidth: 20,
  maxHeight: 400,
  characters: 'Merhaba dünya',
  fontName: { family: 'Inter', style: 'Bold' },
  fontSize: 24,
  lineHeight: { unit: 'PERCENT', value: 150 },
  letterSpacing: { unit: 'PIXELS', value: 1 },
  textCase: 'UPPER',
  textDecoration: 'UNDERLINE',
  textDecorationStyle: 'WAVY',
  textDecorationOffset: { unit: 'PIXELS', value: 2 },
  textDecorationColor: { value: SOLID },
  textDecorationSkipInk: true,
  textWrapStyle: 'BALANCE',
  hyperlink: { type: 'URL', value: 'https://example.com/' },
  textAutoResize: 'HEIGHT',
  textAlignHorizontal: 'RIGHT',
  textAlignVertical: 'BOTTOM',
  paragraphIndent: 3,
  paragraphSpacing: 4,
  maxLines: 2,
  textTruncation: 'ENDING',
  description: 'For lists',
  annotations: [{ label: 'Note', labelMarkdown: 'Note', properties: [{ type: 'WIDTH' }] }],
  backgrounds: [
    { type: 'SOLID', visible: true, opacity: 1, blendMode: 'NORMAL', color: COLOR, boundVariables: {} },
  ],
}

const READ = `
const round = (value) => typeof value === 'number' ? Math.round(value * 1e4) / 1e4
  : Array.isArray(value) ? value.map(round)
  : value && typeof value === 'object' ? Object.fromEntries(Object.entries(value).map(([key, each]) => [key, round(each)]))
  : value
const differences = (node) => Object.entries(VALUES)
  .filter(([name]) => name in node)
  .filter(([name, value]) => JSON.stringify(round(node[name])) !== JSON.stringify(round(value)))
  .map(([name]) => node.type + '.' + name + ' is ' + JSON.stringify(round(node[name])))`

test('each property of each type reads back as it was written, also from the stored document', async () => {
  const engine = emptyDocument()
  const written = await runOn(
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

  const reopened = testEngine()
  reopened.loadKiwi(engine.encodeDocumentKiwi())
  const read = await runOn(
    reopened,
    `const VALUES = ${JSON.stringify(VALUES)}
    ${READ}
    const all = vuzir.root.findAll((node) => node.name === VALUES.name)
    for (const node of all) for (const difference of differences(node)) console.log(difference)
    vuzir.closePlugin(String(all.length))`,
  )
  expect(read).toEqual(['message: 12'])
})

test('sides and corners of their own make the common value mixed', async () => {
  const told = await runOn(
    emptyDocument(),
    `const box = vuzir.createRectangle()
    box.cornerRadius = 6
    box.topLeftRadius = 2
    box.strokeWeight = 4
    box.strokeLeftWeight = 1
    console.log(box.cornerRadius === vuzir.mixed, box.topRightRadius, box.strokeWeight === vuzir.mixed, box.strokeTopWeight)
    vuzir.closePlugin()`,
  )
  expect(told).toEqual([true, 6, true, 4])
})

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
  const told = await runOn(
    emptyDocument(),
    `const box = vuzir.createRectangle(), frame = vuzir.createFrame()
    try { ${code} } catch (error) { console.log(error.message) }
    vuzir.closePlugin()`,
  )
  expect(told).toEqual([reason])
})
