/*
 * Checks the translation between the document's records and the form that agents read and write,
 * in both directions. The tests start with schemas and single values, go on to paints, effects and
 * text sizes, and then convert whole layer specs against a node and its parent. The last ones
 * cover describing layers, reporting values that weren't applied and looking up names. Most
 * conversions collect their problems in an array or a `rejected` list instead of throwing, so the
 * tests compare those messages along with the results. The layers are plain object literals, and
 * no test depends on another.
 */
import { expect, test } from 'vitest'
import type { EngineNodeChange } from '../../schema/index.ts'
import {
  convertAutoLayoutProperties,
  convertForAgents,
  convertFromAgents,
  convertLayerProperties,
  createRecordSchema,
  createTypeSchema,
  describeLayer,
  describePropertyOrType,
  findUnappliedProperties,
  isEquivalentForAgents,
  layerProps,
} from './index.ts'
import { parseEffects, parseLayoutGuides } from './layers/effects.ts'
import { describePaints, parsePaints } from './layers/paints.ts'
import { parseLetterSpacing, parseLineHeight } from './layers/texts.ts'

/**
 * 40 hex digits, which are 20 bytes of 0xab. Upper case on purpose for the round trip below, which
 * expects lower case back.
 */
const HASH = 'AB'.repeat(20)
const FRAME = { type: 'FRAME', guid: '1:1' } as const
const COLUMN = { type: 'FRAME', stackMode: 'VERTICAL' } as const

/**
 * Drops the converted value and returns the messages. The path "x" is passed in, so each expected
 * message in the table below starts with it.
 */
function problems(type: string, value: unknown, isArray = false): string[] {
  const errors: string[] = []
  convertFromAgents(type, isArray, value, 'x', errors)
  return errors
}

test('creates schemas with the names that agents use', () => {
  const paint = createRecordSchema('Paint')
  expect(Object.keys(paint.properties!)).toEqual(
    expect.arrayContaining(['imageRef', 'scaleMode', 'videoRef']),
  )
  // Hidden for three reasons: `image` is renamed to `imageRef`, the thumbnails are excluded by the
  // rule for Paint, and names that end in "Var" bind a variable.
  for (const hidden of ['image', 'thumbHash', 'imageThumbnail', 'colorVar', 'stopsVar'])
    expect(paint.properties).not.toHaveProperty(hidden)
  // The rule has no text for `originalImageWidth`, so `joinNotes` leaves the missing part out and
  // "read-only" stands without a separator.
  expect(paint).toMatchObject({
    additionalProperties: false,
    description: expect.stringMatching(/^Also read on writes: imageHash \(= imageRef\), .*\.$/),
    properties: { originalImageWidth: { description: 'read-only' } },
  })
  // The default depth of 1 is used up by Paint itself. Its fields are created with depth 0, so a
  // ColorStop is reduced to a list of its names.
  const stops = createTypeSchema('Paint', true).items?.properties?.stops
  expect(stops?.items).toEqual({ type: 'object', description: 'schema/document ColorStop: color, position' })
  // A list of bytes is one hex string for agents, so it isn't wrapped in an array schema as other
  // types are.
  expect(createTypeSchema('byte', true)).toEqual({ type: 'string', description: 'hex' })
  expect(createTypeSchema('EffectType', false).enum).toEqual(
    expect.arrayContaining(['LAYER_BLUR', 'TEXTURE']),
  )
  expect(createTypeSchema('ImageScaleMode', false).enum).not.toContain('STRETCH')
  // VariableData fields are hidden in most types, but PrototypeAction is in `HOLDS_VALUES`, where
  // such a field is the value itself.
  expect(Object.keys(createRecordSchema('PrototypeAction', 0).properties!)).toContain('targetVariableData')
})

// Columns: type, value, first expected message (undefined if the value is accepted) and whether
// the value is a list. The limits are tested one step outside: 2 ** 32 is one more than the
// largest uint, and 1e39 is beyond a 32-bit float, which ends near 3.4e38. The text in
// `originalImageWidth` causes no message, because values for read-only fields are ignored before
// their type matters.
test.each<[string, unknown, string | undefined, boolean?]>([
  ['uint', 2.5, 'x: a whole number'],
  ['uint', -1, 'x: 0 or more'],
  ['uint', 2 ** 32, 'x: a whole number from 0 to 4294967295'],
  ['int', 2 ** 31, 'x: a whole number from -2147483648 to 2147483647'],
  ['float', '3', 'x: a number'],
  ['float', 1e39, 'x: a number that the file can hold'],
  ['GUID', '12:x', 'x: an id "123:456"'],
  ['EffectType', 'foreground_blur', undefined],
  ['Color', 'red', 'x: a colour "#RRGGBB" / "#RRGGBBAA" (got "red")'],
  [
    'Paint',
    { type: 'IMAGE', imageRef: 'short' },
    'x.imageRef: a 40-digit hex hash (read one from get_design_context)',
  ],
  ['Paint', { originalImageWidth: 'read back' }, undefined],
  ['ColorStop', { colour: '#000' }, 'x.colour: unknown field (ColorStop takes color, position)'],
  ['ColorStop', [{ position: 'a' }, 5], 'x[0].position: a number', true],
])('%s reads %j and says %s', (type, value, problem, isArray) => {
  // Further messages of the same value aren't compared. For an accepted value the list is empty
  // and its first element is undefined.
  expect(problems(type, value, isArray)[0]).toBe(problem)
})

test('reads values as they were written', () => {
  const paint = { type: 'IMAGE', imageHash: HASH, scaleMode: 'CROP', opacity: 0.5 }
  // Two translations meet here: the alias `imageHash` stands for `imageRef`, which is the
  // document's `image`, and CROP is stored as STRETCH.
  const stored = convertFromAgents('Paint', false, paint, 'x', []) as EngineNodeChange
  expect(stored).toMatchObject({ imageScaleMode: 'STRETCH', image: { hash: Array(20).fill(0xab) } })
  // `visible: true` and `blendMode: 'NORMAL'` are defaults and are left out of what agents read.
  expect(convertForAgents('Paint', false, { ...stored, visible: true, blendMode: 'NORMAL' })).toEqual({
    type: 'IMAGE',
    opacity: 0.5,
    imageRef: HASH.toLowerCase(),
    scaleMode: 'CROP',
  })
  expect(convertFromAgents('GUID', false, '12-34', 'x', [])).toBe('12:34')
  // false and 0 are kept, because they differ from the defaults
  expect(convertForAgents('Paint', false, { opacity: 0, visible: false })).toEqual({
    opacity: 0,
    visible: false,
  })
})

test.each<[unknown, unknown, boolean, boolean?]>([
  [0, null, true],
  [0.5, 0.5015, true],
  [0.5, 0.503, false],
  [100, 100.009, true],
  ['fill', 'FILL', true],
  [{ a: 1 }, { a: 1, b: 2 }, true, true],
  [{ a: 1 }, { a: 1, b: 2 }, false],
  [[], undefined, true],
])('%j and %j are the same: %s', (a, b, same, subset) =>
  expect(isEquivalentForAgents(a, b, subset)).toBe(same),
)

test('paints get the panel’s defaults, and a colour’s transparency becomes the paint’s', () => {
  const read = (value: unknown) => {
    const errors: string[] = []
    return { paints: parsePaints(value, 'fills', errors), errors }
  }
  // The alpha 80 is 128 of 255, about 0.5. It moves to the paint's opacity and the colour itself
  // becomes opaque; describing the paint joins both again to "#FF000080".
  const half = [{ type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 }, opacity: 128 / 255 }]
  expect(read('#FF000080').paints).toMatchObject(half)
  expect(read([{ color: '#FF000080' }]).paints).toMatchObject(half)
  expect(describePaints(half as never)).toEqual([{ type: 'SOLID', color: '#FF000080' }])
  // Without a type, the `imageRef` is enough to make it an IMAGE paint.
  expect(read([{ imageRef: HASH }]).paints).toMatchObject([{ type: 'IMAGE', imageScaleMode: 'FILL' }])
  expect(read(null)).toEqual({ paints: [], errors: [] })
  expect(read(5).errors).toEqual(['fills: "#RRGGBB" or a list of paints'])
  const gradient = { type: 'GRADIENT_LINEAR', stops: [{ color: '#000', position: 0 }] }
  // One bad paint doesn't discard the list: just the last entry, "#0F0", is kept. The errors count
  // positions in the given list, not in the result.
  const { paints, errors } = read([gradient, { type: 'IMAGE' }, 'nothing', '#0F0'])
  expect(paints).toHaveLength(1)
  expect(errors.map((error) => error.split(' ')[0])).toEqual([
    'fills[0].stops:',
    'fills[1].imageRef:',
    'fills[2]:',
  ])
})

test('effects and guides get the panel’s defaults', () => {
  const errors: string[] = []
  const glass = { type: 'GLASS', depth: 500 }
  // An empty object becomes a drop shadow, `depth` is the alias of `refractionRadius` and is
  // limited from 500 to 100, and the second GLASS is dropped with an error.
  const effects = parseEffects([{ type: 'LAYER_BLUR', radius: 8 }, {}, glass, glass], 'effects', errors)
  expect(effects).toMatchObject([
    { type: 'FOREGROUND_BLUR', radius: 8 },
    { type: 'DROP_SHADOW', offset: { x: 0, y: 4 } },
    { type: 'GLASS', refractionRadius: 100, bevelSize: 1 },
  ])
  expect(errors).toEqual(['effects[3]: a layer has one GLASS effect at most'])
  expect(parseEffects([{ type: 'LAYER_BLUR', blurType: 'PROGRESSIVE' }], 'effects', [])).toMatchObject([
    { startRadius: 0, endOffset: { x: 0.5, y: 1 } },
  ])
  expect(parseLayoutGuides([{ pattern: 'STRIPES' }], 'grids', [])).toMatchObject([
    { numSections: 5, type: 'STRETCH', gutterSize: 20, axis: 'X' },
  ])
})

// Percentages are stored as RAW factors, so "150%" becomes 1.5, while "auto" is 100 PERCENT. An
// expected null means that the value has to throw.
test.each([
  ['auto', { value: 100, units: 'PERCENT' }],
  ['150%', { value: 1.5, units: 'RAW' }],
  ['24px', { value: 24, units: 'PIXELS' }],
  [
    { value: 120, unit: 'PERCENT' },
    { value: 1.2, units: 'RAW' },
  ],
  ['-5', null],
  ['1.2.3', null],
])('the line height %j is %j', (given, expected) => {
  if (expected) expect(parseLineHeight(given)).toEqual(expected)
  else expect(() => parseLineHeight(given)).toThrow('a number (px), "150%" or "auto"')
})

// Unlike line heights, a percentage keeps its number and unit here, and may be negative. A number
// without a unit is in pixels.
test('letter spacing is in px or a percentage of the font size', () => {
  expect(parseLetterSpacing('-2%')).toEqual({ value: -2, units: 'PERCENT' })
  expect(parseLetterSpacing('1.5')).toEqual({ value: 1.5, units: 'PIXELS' })
  expect(() => parseLetterSpacing('tight')).toThrow()
})

/**
 * Converts a spec for an existing frame without a parent unless told otherwise. The result has the
 * document's `fields` and the `rejected` properties with their reasons.
 */
const fields = (
  spec: object,
  node: EngineNodeChange = FRAME,
  parent: EngineNodeChange | null = null,
  creating = false,
) => convertLayerProperties(spec as Record<string, unknown>, node, parent, { creating })

test('a new frame without a size hugs its content; an existing one keeps its size', () => {
  const hug = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'
  const layout = { layoutMode: 'VERTICAL' }
  expect(fields(layout, FRAME, null, true).fields).toMatchObject({
    stackPrimarySizing: hug,
    stackCounterSizing: hug,
  })
  // In a VERTICAL layout the width is the counter axis, so a given width fixes that axis and the
  // height still hugs.
  expect(fields({ ...layout, width: 300 }, FRAME, null, true).fields).toMatchObject({
    stackPrimarySizing: hug,
    stackCounterSizing: 'FIXED',
    size: { x: 300 },
  })
  expect(fields(layout).fields).toMatchObject({ stackPrimarySizing: 'FIXED', stackCounterSizing: 'FIXED' })
  // This converter leaves out the size even if the spec has a width.
  expect(convertAutoLayoutProperties({ ...layout, width: 500 }, FRAME)).not.toHaveProperty('size')
})

// Columns: spec, the whole reason, and optionally the node and its parent. `constructor` is there
// because every plain object inherits that name, so a lookup that isn't limited to own keys would
// take it for a property.
test.each<[object, string, EngineNodeChange?, EngineNodeChange?]>([
  [{ fillPaints: '#000' }, 'unknown property (the document\'s fillPaints is "fills")'],
  [{ LayoutMode: 'VERTICAL' }, 'unknown property (did you mean "layoutMode"?)'],
  [{ gap: 24 }, 'unknown property (did you mean "itemSpacing"?)'],
  [{ lineHeight: 1.5 }, '1.5 would be pixels: "150%" is a share of the font\'s size', { type: 'TEXT' }],
  [{ padding: [1, 2, 3] }, 'a number, [vertical, horizontal] or [top, right, bottom, left]'],
  [{ padding: [-1, 0, 0, 0] }, '0 or more'],
  [{ trim: { middle: 0.5 } }, '{start, end} (0–1)'],
  [{ layoutSizingHorizontal: 'FILL' }, 'FILL needs an auto layout parent'],
  [{ layoutSizingHorizontal: 'HUG' }, 'HUG needs an auto layout frame or a text', { type: 'ELLIPSE' }],
  [
    { layoutSizingHorizontal: 'FILL' },
    "an absolute layer can't fill",
    { type: 'ELLIPSE', stackPositioning: 'ABSOLUTE' },
    COLUMN,
  ],
  [{ characters: 'Hi' }, 'only for text layers'],
  [{ constructor: 1 }, 'unknown property'],
])('%j is refused: %s', (spec, reason, node, parent) => {
  // A missing node in the table is undefined, for which the helper's default FRAME steps in. A
  // refused property must leave nothing behind in `fields`.
  const { rejected, fields: written } = fields(spec, node, parent)
  expect(rejected.map((each) => each.reason)).toEqual([reason])
  expect(written).toEqual({})
})

// The specs list their keys in an unhelpful order on purpose, such as `strokeTopWeight` before
// `strokeWeight`: the specific value has to win over the general one wherever it stands.
test('properties are written in the order in which they depend on each other', () => {
  const text: EngineNodeChange = { type: 'TEXT', textAutoResize: 'WIDTH_AND_HEIGHT' }
  expect(fields({ height: 100, width: 200, type: 'TEXT', children: [], nodeId: '1:1' }).rejected).toEqual([])
  expect(fields({ height: 100, width: 200 }).fields).toEqual({ size: { x: 200, y: 100 } })
  // Setting the width of a text that grows in both directions leaves just its height automatic,
  // unless the same spec chooses `textAutoResize` itself.
  expect(fields({ width: 200 }, text).fields.textAutoResize).toBe('HEIGHT')
  expect(fields({ width: 200, textAutoResize: 'NONE' }, text).fields.textAutoResize).toBe('NONE')
  expect(fields({ padding: 8, paddingTop: 0 }).fields).toMatchObject({
    stackVerticalPadding: 0,
    stackPaddingRight: 8,
  })
  expect(fields({ strokeTopWeight: 0, strokeWeight: 2 }).fields).toMatchObject({
    borderStrokeWeightsIndependent: true,
    borderTopWeight: 0,
    borderLeftWeight: 2,
  })
  expect(fields({ cornerRadius: [4, 0, 4, 0] }).fields).toMatchObject({
    rectangleCornerRadiiIndependent: true,
  })
  const refused: [Record<string, unknown>, string][] = [
    [{ gridColumnCount: 0 }, 'greater than or equal to 1'],
    [{ gridColumnCount: 2.5 }, 'a whole number'],
    [{ gridColumnSizes: ['wide'] }, '"1fr" or "hug"'],
    [{ gridColumnCount: 3, gridColumnSizes: [50] }, 'one for each of the 3'],
  ]
  for (const [asked, reason] of refused)
    expect(fields({ layoutMode: 'GRID', ...asked }).rejected[0]?.reason).toContain(reason)
  // A refused property doesn't block the others: a page takes its new name although it has no
  // width to set.
  const page = fields({ name: 'Home', width: 5 }, { type: 'CANVAS' })
  expect(page).toMatchObject({ fields: { name: 'Home' }, rejected: [{ property: 'width' }] })
  expect(page.fields).not.toHaveProperty('size')
  // a grid that hugs its content has no space for flexible columns
  const grid = { ...FRAME, ...fields({ layoutMode: 'GRID' }).fields }
  const [column] = grid.gridColumns!.entries!
  const flexible = { minSizing: { type: 'FLEX', value: 1 }, maxSizing: { type: 'FLEX', value: 1 } }
  const gridColumnSizes = {
    entries: [{ id: column!.id, trackSize: flexible }],
  } as EngineNodeChange['gridColumnSizes']
  // Searching the serialised sizes finds a FLEX in either the minimum or the maximum of a track.
  const hugging = fields({ layoutSizingHorizontal: 'HUG' }, { ...grid, gridColumnSizes }).fields
  expect(JSON.stringify(hugging.gridColumnSizes)).not.toContain('FLEX')
})

// Zero, false and empty lists need care here: a frame without paints is described with `fills:
// []`, and `opacity: 0` and `visible: false` must not be dropped as if they were missing.
test('describes what differs from the defaults or from a new layer', () => {
  const white = { fillPaints: parsePaints('#FFFFFF', '', []) }
  expect(describeLayer({ ...FRAME, name: 'A', ...white } as EngineNodeChange, null)).toEqual({
    id: '1:1',
    name: 'A',
    type: 'FRAME',
    fills: [{ type: 'SOLID', color: '#FFFFFF' }],
  })
  const row: EngineNodeChange = { type: 'FRAME', stackMode: 'HORIZONTAL' }
  expect(describeLayer({ ...FRAME, ...white } as EngineNodeChange, row)).not.toHaveProperty(
    'layoutPositioning',
  )
  expect(describeLayer({ ...FRAME, stackPositioning: 'ABSOLUTE' }, row)).toMatchObject({
    layoutPositioning: 'ABSOLUTE',
  })
  expect(describeLayer({ ...FRAME, opacity: 0, visible: false }, null)).toMatchObject({
    fills: [],
    opacity: 0,
    visible: false,
  })
  expect(describeLayer({ type: 'CANVAS', guid: '0:1', size: { x: 5, y: 5 } }, null)).not.toHaveProperty(
    'width',
  )
  // One entry in the style override table is enough to mark the text as mixed.
  const mixed = { characters: 'ab', styleOverrideTable: [{ styleID: 1 }] }
  expect(describeLayer({ type: 'TEXT', textData: mixed }, null)).toMatchObject({
    mixedStyles: true,
    characters: 'ab',
  })
})

// `m02` is the x position, so 50 is requested, while the resulting FRAME has no transform and
// counts as 0. The parent is an auto layout, hence the advice to make the layer absolute.
test('reports values that the engine didn’t accept, with the reason', () => {
  const asked = {
    ...FRAME,
    transform: { m00: 1, m01: 0, m02: 50, m10: 0, m11: 1, m12: 0 },
    size: { x: 300, y: 10 },
  }
  // The layout is vertical, so its counter axis is the width, and hugging there explains why the
  // requested 300 wasn't kept.
  const hugs = { ...FRAME, stackMode: 'VERTICAL', stackCounterSizing: 'RESIZE_TO_FIT' } as const
  expect(findUnappliedProperties(['x'], asked, COLUMN, FRAME, COLUMN)[0]).toMatchObject({
    requested: 50,
    actual: 0,
    reason: expect.stringContaining('layoutPositioning ABSOLUTE'),
  })
  expect(findUnappliedProperties(['width'], asked, null, hugs, null)[0]?.reason).toBe(
    'it is hugging its content on that axis (set layoutSizingHorizontal FIXED first)',
  )
})

// A name may come from either side: `fills` leads to the document's `fillPaints` and back, and
// `Paint.imageRef` gives the same description as `Paint.image` apart from the name.
test('describes everything that can be written, and suggests similar names', () => {
  const value = (name: string) => (describePropertyOrType(name) as { value?: object }).value
  expect(value('reaction')).toMatchObject({ schema: { required: ['trigger'] }, note: expect.any(String) })
  expect(value('fills')).toMatchObject({ documentFields: ['fillPaints'] })
  expect(value('fillPaints')).toMatchObject({ type: 'Paint[]', layerProperty: 'fills' })
  expect(value('stackSpacing')).toMatchObject({ layerProperty: 'itemSpacing' })
  expect(value('EffectType')).toMatchObject({ kind: 'enum', values: expect.arrayContaining(['TEXTURE']) })
  expect(value('Paint.imageRef')).toEqual({ ...value('Paint.image'), name: 'Paint.imageRef' })
  expect(describePropertyOrType('fil')).toMatchObject({ error: expect.stringContaining('Close: fills, ') })
  expect(describePropertyOrType('constructor')).toMatchObject({ ok: false })
  // Each property offered to the tools must be describable, so one added to the layer schemas is
  // checked here without a new test. The second argument names the property that fails.
  for (const name of Object.keys(layerProps)) expect(describePropertyOrType(name).ok, name).toBe(true)
})
