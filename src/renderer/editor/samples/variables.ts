/*
 * Builds a document in which two cards take their look from variables and styles. Primitive
 * variables hold plain values, themed variables hold a value or an alias for each of two modes,
 * and the cards refer to themed variables and styles by guid. Cards and text also store the
 * resolved values next to those references, so a changed variable or style needs the same change
 * in the literals. Nodes are linked by guids built from local numbers: 5 for variables, 6 for
 * styles and 2 for card layers.
 */
import type { EngineMessage, EngineNodeChange } from '../../../shared/schema/index.ts'
import {
  colorFromHex,
  createDocumentMessage,
  createInternalPage,
  createNode,
  createPage,
  createRoot,
  solidFill,
  sortKeyAt,
  translateTo,
} from './node-builders.ts'

/**
 * Guids of the two collection nodes, which variables name in `variableSetID`.
 */
const PRIMITIVES = '7:1'
const THEME = '7:2'
/**
 * Ids of modes, not of nodes. They key the entries of a variable's values and must match the modes
 * declared by its collection: VALUE for Primitives, LIGHT and DARK for Theme.
 */
const VALUE = '5:100'
const LIGHT = '5:200'
const DARK = '5:201'

type VariableType = 'COLOR' | 'FLOAT' | 'STRING' | 'BOOLEAN'
/**
 * An alias holds the local number of another variable, so { alias: 4 } means 5:4.
 */
type VariableValue = number | string | boolean | { alias: number }

/**
 * Wraps a value in the form that the engine stores. `dataType` tells what is stored and
 * `resolvedDataType` what it leads to: { alias: 4 } with COLOR gives ALIAS and COLOR, while a
 * plain 8 with FLOAT gives FLOAT twice. The caller must pass a value that fits the type, because
 * the cast doesn't check it.
 */
function createVariableData(type: VariableType, value: VariableValue) {
  if (typeof value === 'object')
    return { dataType: 'ALIAS', resolvedDataType: type, value: { alias: { guid: `5:${value.alias}` } } }
  // Functions rather than ready values, so that `colorFromHex` runs only for a COLOR.
  const member = {
    COLOR: () => ({ colorValue: colorFromHex(value as number) }),
    FLOAT: () => ({ floatValue: value }),
    STRING: () => ({ textValue: value }),
    BOOLEAN: () => ({ boolValue: value }),
  }[type]()
  return { dataType: type, resolvedDataType: type, value: member }
}

const aliasOf = (local: number, type: VariableType) => createVariableData(type, { alias: local })

/**
 * Modes are sorted by the letters of 'ab', which covers at most two modes in a collection.
 */
const createCollection = (guid: string, name: string, sortKey: string, modes: [id: string, name: string][]) =>
  createNode({
    guid,
    type: 'VARIABLE_SET',
    name,
    parentIndex: { guid: '0:2', position: sortKey },
    sortPosition: sortKey,
    variableSetModes: modes.map(([id, mode], i) => ({ id, name: mode, sortPosition: 'ab'[i] })),
  })

/**
 * Creates a variable with one entry for each mode it has a value in. The sort key is used twice:
 * plain in `sortPosition`, and with a 'v' in front as the position under node 0:2, where styles
 * use an 's'.
 */
const createVariable = (
  localId: number,
  name: string,
  collectionGuid: string,
  type: VariableType,
  values: [mode: string, value: VariableValue][],
  sortKey: string,
  overrides: object = {},
): EngineNodeChange =>
  createNode({
    guid: `5:${localId}`,
    type: 'VARIABLE',
    name,
    parentIndex: { guid: '0:2', position: `v${sortKey}` },
    variableSetID: { guid: collectionGuid },
    variableResolvedType: type,
    variableDataValues: {
      entries: values.map(([modeID, value]) => ({ modeID, variableData: createVariableData(type, value) })),
    },
    sortPosition: sortKey,
    ...overrides,
  })

const createPrimitive = (
  local: number,
  name: string,
  type: VariableType,
  value: VariableValue,
  place: string,
  extra?: object,
) => createVariable(local, name, PRIMITIVES, type, [[VALUE, value]], place, extra)
/**
 * Both modes need a value, even when they are equal: bg/brand aliases variable 1 in Light and in
 * Dark.
 */
const createThemed = (
  local: number,
  name: string,
  type: VariableType,
  light: VariableValue,
  dark: VariableValue,
  place: string,
  extra?: object,
) =>
  createVariable(
    local,
    name,
    THEME,
    type,
    [
      [LIGHT, light],
      [DARK, dark],
    ],
    place,
    extra,
  )

/**
 * A style is a hidden node under 0:2 that carries the properties it stands for. Text styles are
 * TEXT nodes, and the other kinds are rounded rectangles. `fields` comes last and holds the actual
 * paints, effects, grids or type settings.
 */
const createStyle = (localId: number, kind: string, name: string, sortKey: string, fields: object) =>
  createNode({
    guid: `6:${localId}`,
    type: kind === 'TEXT' ? 'TEXT' : 'ROUNDED_RECTANGLE',
    name,
    parentIndex: { guid: '0:2', position: `s${sortKey}` },
    styleType: kind,
    sortPosition: sortKey,
    size: { x: 100, y: 100 },
    visible: false,
    ...fields,
  })

/**
 * `lineHeight` is a pair of value and unit, because the styles mix them: [32, 'PIXELS'] for a
 * heading, [1.5, 'RAW'] for body text.
 */
const typographyFields = (font: string, fontSize: number, lineHeight: [number, string], spacing: number) => ({
  fontName: { family: 'Inter', style: font, postscript: '' },
  fontSize,
  lineHeight: { value: lineHeight[0], units: lineHeight[1] },
  letterSpacing: { value: spacing, units: 'PERCENT' },
})
const SAMPLE = { textData: { characters: 'Ag' } }
/**
 * Used by both style 6:2 and the card titles linked to it, so the two can't drift apart.
 */
const H2 = typographyFields('Semi Bold', 24, [32, 'PIXELS'], -1)

/**
 * Shared by style 6:20 and the card accents that link to it. Shadow/Large spreads it and replaces
 * the offset, radius and colour.
 */
const SMALL_SHADOW = {
  type: 'DROP_SHADOW',
  color: colorFromHex(0, 0.15),
  offset: { x: 0, y: 2 },
  radius: 4,
  spread: 0,
  visible: true,
  blendMode: 'NORMAL',
  showShadowBehindNode: false,
}

/**
 * Stores `rgb` as the plain colour and adds the alias beside it. Pass the colour that the variable
 * resolves to in the card's mode: variable 20 leads to 0xf5f5f5 in Light and 0x1e1e1e in Dark.
 */
const fillWithVariable = (rgb: number, local: number) => [
  { ...solidFill(rgb)[0], colorVar: aliasOf(local, 'COLOR') },
]

/**
 * Returns a frame, its title and its accent, which take three guids in a row from `localId`: 10
 * uses 2:10 to 2:12. Only the dark card sets a mode for Theme. The stored positions follow the
 * layout: 24 of padding, a title 32 high and spacing 16 put the accent at y 72, and 280 less both
 * paddings leaves 232 for its width.
 */
function createCardLayers(
  localId: number,
  name: string,
  x: number,
  isDark: boolean,
  sortKey: string,
): EngineNodeChange[] {
  // Matches radius/card, variable 23, which aliases 14 (8) in Light and 15 (16) in Dark.
  const radius = isDark ? 16 : 8
  const frame = `2:${localId}`
  return [
    createNode({
      guid: frame,
      type: 'FRAME',
      name,
      parentIndex: { guid: '0:1', position: sortKey },
      transform: translateTo(x, 0),
      size: { x: 280, y: 180 },
      fillPaints: fillWithVariable(isDark ? 0x1e1e1e : 0xf5f5f5, 20),
      cornerRadius: radius,
      rectangleTopLeftCornerRadius: radius,
      rectangleTopRightCornerRadius: radius,
      rectangleBottomRightCornerRadius: radius,
      rectangleBottomLeftCornerRadius: radius,
      stackMode: 'VERTICAL',
      stackSpacing: 16,
      stackHorizontalPadding: 24,
      stackVerticalPadding: 24,
      stackPaddingRight: 24,
      stackPaddingBottom: 24,
      stackPrimarySizing: 'FIXED',
      parameterConsumptionMap: {
        entries: [
          { variableField: 'CORNER_RADIUS', variableData: aliasOf(23, 'FLOAT') },
          { variableField: 'STACK_SPACING', variableData: aliasOf(12, 'FLOAT') },
        ],
      },
      ...(isDark && {
        variableModeBySetMap: { entries: [{ variableSetID: { guid: THEME }, variableModeID: DARK }] },
      }),
    }),
    createNode({
      guid: `2:${localId + 1}`,
      type: 'TEXT',
      name: 'Title',
      parentIndex: { guid: frame, position: sortKeyAt(0) },
      transform: translateTo(24, 24),
      size: { x: 232, y: 32 },
      textData: { characters: 'Card title' },
      textAutoResize: 'HEIGHT',
      ...H2,
      styleIdForText: { guid: '6:2' },
      fillPaints: fillWithVariable(isDark ? 0xffffff : 0x1e1e1e, 22),
    }),
    createNode({
      guid: `2:${localId + 2}`,
      type: 'ROUNDED_RECTANGLE',
      name: 'Accent',
      parentIndex: { guid: frame, position: sortKeyAt(1) },
      transform: translateTo(24, 72),
      size: { x: 232, y: 60 },
      cornerRadius: 8,
      fillPaints: solidFill(0x0d99ff),
      styleIdForFill: { guid: '6:10' },
      effects: [SMALL_SHADOW],
      styleIdForEffect: { guid: '6:20' },
    }),
  ]
}

/**
 * Scopes passed as the extra fields of a variable. spacing/lg spreads GAP to add a description
 * beside it.
 */
const GAP = { variableScopes: ['GAP'] }
const RADIUS = { variableScopes: ['CORNER_RADIUS'] }

/**
 * A document with collections of variables and their modes, variables that refer to others, styles of every kind, and
 * two cards that use all of them.
 */
export const VARIABLES_DOCUMENT: EngineMessage = createDocumentMessage([
  createRoot(),
  createPage('0:1', 'Page 1', 0, 0x2c2c2c),
  createInternalPage(),
  createCollection(PRIMITIVES, 'Primitives', 'a', [[VALUE, 'Value']]),
  createCollection(THEME, 'Theme', 'b', [
    [LIGHT, 'Light'],
    [DARK, 'Dark'],
  ]),
  createPrimitive(1, 'color/blue/500', 'COLOR', 0x0d99ff, 'a'),
  createPrimitive(2, 'color/blue/100', 'COLOR', 0xe5f4ff, 'b'),
  createPrimitive(3, 'color/gray/900', 'COLOR', 0x1e1e1e, 'c'),
  createPrimitive(4, 'color/gray/50', 'COLOR', 0xf5f5f5, 'd'),
  createPrimitive(5, 'color/white', 'COLOR', 0xffffff, 'e'),
  createPrimitive(11, 'spacing/sm', 'FLOAT', 8, 'f', GAP),
  createPrimitive(12, 'spacing/md', 'FLOAT', 16, 'g', GAP),
  createPrimitive(13, 'spacing/lg', 'FLOAT', 24, 'h', {
    ...GAP,
    description: "Space between a card's blocks",
  }),
  createPrimitive(14, 'radius/md', 'FLOAT', 8, 'i', RADIUS),
  createPrimitive(15, 'radius/lg', 'FLOAT', 16, 'j', RADIUS),
  createThemed(20, 'bg/primary', 'COLOR', { alias: 4 }, { alias: 3 }, 'a', {
    codeSyntax: { entries: [{ platform: 'WEB', value: 'var(--bg-primary)' }] },
  }),
  createThemed(21, 'bg/brand', 'COLOR', { alias: 1 }, { alias: 1 }, 'b'),
  createThemed(22, 'text/primary', 'COLOR', 0x1e1e1e, 0xffffff, 'c'),
  createThemed(23, 'radius/card', 'FLOAT', { alias: 14 }, { alias: 15 }, 'd', RADIUS),
  createThemed(24, 'label/cta', 'STRING', 'Sign up', 'Join now', 'e'),
  createThemed(25, 'feature/beta', 'BOOLEAN', true, false, 'f'),
  createStyle(1, 'TEXT', 'Heading/H1', 'a', {
    ...typographyFields('Bold', 32, [40, 'PIXELS'], -2),
    ...SAMPLE,
  }),
  createStyle(2, 'TEXT', 'Heading/H2', 'b', { ...H2, ...SAMPLE }),
  createStyle(3, 'TEXT', 'Body/Regular', 'c', {
    ...typographyFields('Regular', 14, [1.5, 'RAW'], 0),
    ...SAMPLE,
  }),
  createStyle(10, 'FILL', 'Brand/Primary', 'a', { fillPaints: solidFill(0x0d99ff) }),
  createStyle(11, 'FILL', 'Brand/Secondary', 'b', { fillPaints: solidFill(0x9747ff) }),
  createStyle(12, 'FILL', 'Neutral/Gray 100', 'c', { fillPaints: solidFill(0xf5f5f5) }),
  createStyle(20, 'EFFECT', 'Shadow/Small', 'a', { effects: [SMALL_SHADOW] }),
  createStyle(21, 'EFFECT', 'Shadow/Large', 'b', {
    effects: [{ ...SMALL_SHADOW, offset: { x: 0, y: 8 }, radius: 24, color: colorFromHex(0, 0.2) }],
  }),
  createStyle(30, 'GRID', 'Grid/8pt', 'a', {
    layoutGrids: [{ pattern: 'GRID', sectionSize: 8, visible: true, color: colorFromHex(0xff0000, 0.1) }],
  }),
  ...createCardLayers(1, 'Card', 0, false, '!'),
  ...createCardLayers(10, 'Card (Dark)', 320, true, '"'),
])
