/*
 * Produces a flat list of nodes for variables, component sets and four linked screens. The
 * builders at the top create layers, interactions and variable references, and the constants below
 * combine them while the module loads, so helpers and shared ids must be declared before the
 * constants that use them. Screens, variants and variables refer to each other by id strings, and
 * child ids are often the parent's id with a digit added. The nodes hang from the pages "0:1" and
 * "0:2", which the document that takes in the list has to contain.
 */
import type { EngineNodeChange } from '../../../shared/schema/index.ts'
import { colorFromHex, createNode, solidFill, sortKeyAt, translateTo } from './node-builders.ts'

/**
 * The prototype of a small shop. It has a counter, two languages, cards that lift when the pointer is over them, hearts
 * that keep their state, a long scrolling page and a form.
 */

const [INK, GREY, BLUE, LINE] = [0x1e1e1e, 0x6b7280, 0x0d99ff, 0xe5e7eb]
/**
 * The variable set and its two modes. Translated variables store a value for each mode, and the
 * language button switches the set to the Turkish one.
 */
const [WORDS, ENGLISH, TURKISH] = ['6:900', '6:901', '6:902']
const COUNT = '6:910'
/**
 * Shared by all callers of the interaction helpers, including other modules that import the
 * exported one. The ids therefore depend on the order of the calls.
 */
let interactionCount = 0

/**
 * The index sets the order among siblings. The fields come last, so they could replace the id or
 * the parent.
 */
const createChild = (guid: string, parent: string, i: number, fields: object): EngineNodeChange =>
  createNode({ guid, parentIndex: { guid: parent, position: sortKeyAt(i) }, ...fields })

/**
 * Spread into a node's fields. A later size or transform replaces the whole object, so a caller
 * that changes only the height must repeat the width.
 */
const box = (x: number, y: number, width: number, height: number) => ({
  transform: translateTo(x, y),
  size: { x: width, y: height },
})

/**
 * The size is an estimate from the number of characters: "Coffee" at 28 gets a width of 6 * 28 *
 * 0.6 = 100.8 and a height of 36. Sizes above 15 are semi-bold. Extra fields come last, so they
 * can replace the estimated size or the dark fill.
 */
const createText = (
  guid: string,
  parentId: string,
  childIndex: number,
  [x, y]: readonly [number, number],
  characters: string,
  fontSize: number,
  extraFields: object = {},
) =>
  createChild(guid, parentId, childIndex, {
    type: 'TEXT',
    name: characters,
    ...box(x, y, characters.length * fontSize * 0.6, Math.round(fontSize * 1.3)),
    textData: { characters },
    textAutoResize: 'WIDTH_AND_HEIGHT',
    fontName: { family: 'Inter', style: fontSize > 15 ? 'Semi Bold' : 'Medium', postscript: '' },
    fontSize,
    fillPaints: solidFill(INK),
    ...extraFields,
  })

/**
 * Refers to a helper declared just after it. That works because the body runs at the first call,
 * by which time both constants exist.
 */
export const interactionOnClick = (...actions: object[]) => interactionOn('ON_CLICK', ...actions)
/**
 * Returns an array with one interaction, ready for prototypeInteractions. The counter rises before
 * use, so the first id is "6:5001". The form below uses the fixed id "6:5900", so the counter must
 * stay under 900.
 */
const interactionOn = (interactionType: string, ...actions: object[]) => [
  { id: `6:${5000 + ++interactionCount}`, event: { interactionType }, actions },
]
/**
 * With its defaults it opens another screen. SWAP_STATE instead exchanges a variant for the one
 * with the given id, and this is how the hearts and cards change.
 */
const navigateTo = (
  transitionNodeID: string,
  navigationType = 'NAVIGATE',
  transitionType = 'SMART_ANIMATE',
) => ({
  connectionType: 'INTERNAL_NODE',
  navigationType,
  transitionNodeID,
  transitionType,
  transitionDuration: 0.25,
  easingType: 'OUT_CUBIC',
})
/**
 * Names no target node, because the destination is the screen the visitor came from.
 */
const BACK = { connectionType: 'BACK', transitionType: 'SLIDE_OUT_TO_RIGHT', transitionDuration: 0.25 }

/**
 * Stands for the current value of a variable. The type has to agree with the variable's own type,
 * for example FLOAT for COUNT.
 */
const alias = (id: string, type: string) => ({
  dataType: 'ALIAS',
  resolvedDataType: type,
  value: { alias: { guid: id } },
})
const number = (floatValue: number) => ({
  dataType: 'FLOAT',
  resolvedDataType: 'FLOAT',
  value: { floatValue },
})
/**
 * Arguments keep their order, which matters for GREATER: the count comes first and the limit
 * second.
 */
const variableExpression = (
  resolvedDataType: string,
  expressionFunction: string,
  ...expressionArguments: object[]
) => ({
  dataType: 'EXPRESSION',
  resolvedDataType,
  value: { expressionValue: { expressionFunction, expressionArguments } },
})
/**
 * Binds a layer's text to a variable. The characters given to createText remain in the node as its
 * stored text, so callers pass the English value or the starting count.
 */
const showsVariable = (id: string, type = 'STRING') => ({
  parameterConsumptionMap: { entries: [{ variableField: 'TEXT_DATA', variableData: alias(id, type) }] },
})

/**
 * The English text doubles as the variable's name. The local id is used for the guid, the sort key
 * and the sort position, so 911 gives "6:911", "v911" and "911". Screens refer to these guids
 * directly, so renumbering a variable means changing its users too.
 */
const createTranslatedVariable = (localId: number, english: string, turkish: string) =>
  createNode({
    guid: `6:${localId}`,
    type: 'VARIABLE',
    name: english,
    parentIndex: { guid: '0:2', position: `v${localId}` },
    variableSetID: { guid: WORDS },
    variableResolvedType: 'STRING',
    variableDataValues: {
      entries: [
        [ENGLISH, english],
        [TURKISH, turkish],
      ].map(([modeID, textValue]) => ({
        modeID,
        variableData: { dataType: 'STRING', resolvedDataType: 'STRING', value: { textValue } },
      })),
    },
    sortPosition: String(localId),
  })

/**
 * The set comes before its variables, which point to it by id. COUNT belongs to the same set, so
 * it needs a value for each language mode, and both start at 0.
 */
const VARIABLES = [
  createNode({
    guid: WORDS,
    type: 'VARIABLE_SET',
    name: 'Words',
    parentIndex: { guid: '0:2', position: 'c' },
    sortPosition: 'a',
    variableSetModes: [
      { id: ENGLISH, name: 'English', sortPosition: 'a' },
      { id: TURKISH, name: 'Turkish', sortPosition: 'b' },
    ],
  }),
  createNode({
    guid: COUNT,
    type: 'VARIABLE',
    name: 'In the bag',
    parentIndex: { guid: '0:2', position: 'v0' },
    variableSetID: { guid: WORDS },
    variableResolvedType: 'FLOAT',
    variableDataValues: {
      entries: [ENGLISH, TURKISH].map((modeID) => ({ modeID, variableData: number(0) })),
    },
    sortPosition: '0',
  }),
  createTranslatedVariable(911, 'Coffee', 'Kahve'),
  createTranslatedVariable(912, 'Fresh every morning', 'Her sabah taze'),
  createTranslatedVariable(913, 'Buy', 'Satın al'),
]

/**
 * The index sets both the sort key and the place on the canvas. Screens are 390 wide at steps of
 * 460, which leaves 70 between them; index 3 puts the shop at x 1380.
 */
const createScreen = (
  guid: string,
  screenIndex: number,
  name: string,
  extraFields: object = {},
): EngineNodeChange =>
  createChild(guid, '0:1', screenIndex, {
    type: 'FRAME',
    name,
    ...box(screenIndex * 460, 0, 390, 844),
    fillPaints: solidFill(0xffffff),
    ...extraFields,
  })

/**
 * The place holds x, y and width, while the height is fixed at 48. The type allows shorter arrays,
 * but a missing number would leave a coordinate undefined. The label only names the frame; the
 * visible text is a separate node that callers add with the button's id as parent. The result is
 * an array, so callers spread it.
 */
const createButton = (
  guid: string,
  parentId: string,
  childIndex: number,
  place: readonly number[],
  label: string,
  extraFields: object,
) => [
  createChild(guid, parentId, childIndex, {
    type: 'FRAME',
    name: label,
    ...box(place[0]!, place[1]!, place[2]!, 48),
    cornerRadius: 12,
    fillPaints: solidFill(BLUE),
    stackMode: 'HORIZONTAL',
    stackPrimarySizing: 'FIXED',
    stackCounterSizing: 'FIXED',
    stackPrimaryAlignItems: 'CENTER',
    stackCounterAlignItems: 'CENTER',
    ...extraFields,
  }),
]
/**
 * Spread into the extra fields of a text to replace the dark default fill on coloured backgrounds.
 */
const white = { fillPaints: solidFill(0xffffff) }

// ---------------------------------------------------------------- components

const createVariant = (
  guid: string,
  variantSetId: string,
  childIndex: number,
  name: string,
  bounds: readonly number[],
  extraFields: object,
) =>
  createChild(guid, variantSetId, childIndex, {
    type: 'SYMBOL',
    name: `State=${name}`,
    ...box(bounds[0]!, bounds[1]!, bounds[2]!, bounds[3]!),
    variantPropSpecs: [{ propDefId: `${variantSetId}9`, value: name }],
    ...extraFields,
  })
/**
 * The property id is the set's id with a 9 added, so "6:100" defines "6:1009". createVariant
 * derives the same id from its set, so the two must change together. The initial value is "Rest",
 * so a set needs a variant with that name.
 */
const createVariantSet = (guid: string, childIndex: number, name: string, bounds: readonly number[]) =>
  createChild(guid, '0:1', childIndex, {
    type: 'FRAME',
    name,
    isStateGroup: true,
    ...box(bounds[0]!, bounds[1]!, bounds[2]!, bounds[3]!),
    cornerRadius: 5,
    strokePaints: solidFill(0x9747ff),
    strokeWeight: 1,
    componentPropDefs: [
      {
        id: `${guid}9`,
        name: 'State',
        type: 'VARIANT',
        initialValue: { textValue: { characters: 'Rest' } },
        sortPosition: 'a',
      },
    ],
  })

/**
 * The three parameters match the order of the depth tuples of the cards: offset, radius and alpha.
 */
const shadow = (y: number, radius: number, a: number) => ({
  type: 'DROP_SHADOW',
  color: colorFromHex(0, a),
  offset: { x: 0, y },
  radius,
  spread: 0,
  visible: true,
  blendMode: 'NORMAL',
  showShadowBehindNode: false,
})

/**
 * A click swaps the heart for the variant with the given id. The two variants name each other,
 * "6:110" to "6:120" and back, so repeated clicks toggle the heart.
 */
const createHeartVariant = (
  guid: string,
  childIndex: number,
  name: string,
  rgb: number,
  nextVariantId: string,
) => [
  createVariant(guid, '6:100', childIndex, name, [16 + childIndex * 60, 16, 32, 32], {
    prototypeInteractions: interactionOnClick(navigateTo(nextVariantId, 'SWAP_STATE')),
  }),
  createChild(`${guid}1`, guid, 0, {
    type: 'ELLIPSE',
    name: 'Heart',
    ...box(4, 4, 24, 24),
    fillPaints: solidFill(rgb),
  }),
]

/**
 * Both variants get child layers with the same names, which lets smart animate pair them while the
 * card lifts. Each also holds an instance of the resting heart, so a heart can be clicked inside a
 * card. The extra fields come last and carry the hover interaction of the resting card.
 */
const createCardVariant = (
  guid: string,
  childIndex: number,
  name: string,
  depth: readonly [number, number, number],
  extraFields: object,
) => [
  createVariant(guid, '6:200', childIndex, name, [20 + childIndex * 380, 20, 342, 140], {
    cornerRadius: 16,
    fillPaints: solidFill(0xffffff),
    effects: [shadow(...depth)],
    ...extraFields,
  }),
  createChild(`${guid}1`, guid, 0, {
    type: 'ROUNDED_RECTANGLE',
    name: 'Picture',
    ...box(16, 16, 108, 108),
    cornerRadius: 12,
    fillPaints: solidFill(0xf5a524),
  }),
  createText(`${guid}2`, guid, 1, [140, 32], 'Coffee', 20, showsVariable('6:911')),
  createText(`${guid}3`, guid, 2, [140, 64], 'Fresh every morning', 14, {
    ...showsVariable('6:912'),
    fillPaints: solidFill(GREY),
  }),
  createChild(`${guid}4`, guid, 3, {
    type: 'INSTANCE',
    name: 'Heart',
    ...box(294, 16, 32, 32),
    symbolData: { symbolID: '6:110' },
  }),
]

/**
 * Indexes 20 and 21 sort the sets after the screens, which use 3 to 6. At y 1000 they lie below
 * the usual screen height of 844. Only the resting card reacts to hovering; it swaps to the lifted
 * one, whose shadow is deeper and darker.
 */
const COMPONENTS = [
  createVariantSet('6:100', 20, 'Heart', [0, 1000, 124, 64]),
  ...createHeartVariant('6:110', 0, 'Rest', LINE, '6:120'),
  ...createHeartVariant('6:120', 1, 'Loved', 0xff4f7b, '6:110'),
  createVariantSet('6:200', 21, 'Card', [200, 1000, 782, 180]),
  ...createCardVariant('6:210', 0, 'Rest', [2, 8, 0.12], {
    prototypeInteractions: interactionOn('ON_HOVER', navigateTo('6:220', 'SWAP_STATE')),
  }),
  ...createCardVariant('6:220', 1, 'Lifted', [12, 32, 0.24], {}),
]

// ---------------------------------------------------------------- screens

const SHOP = '6:1'
/**
 * "Add" stores COUNT + 1 back into COUNT, and the badge shows the same variable. "Buy" opens the
 * thanks screen only if COUNT is greater than 2: from 0, two presses of "Add" aren't enough, but
 * three are. The condition has no alternative branch, so a press below that limit runs no action.
 * Texts bound to the words follow the mode that the language button sets.
 */
const SHOP_SCREEN = [
  createScreen(SHOP, 3, 'Shop', { fillPaints: solidFill(0xf9fafb) }),
  createText('6:11', SHOP, 0, [24, 64], 'Coffee', 28, showsVariable('6:911')),
  createChild('6:12', SHOP, 1, {
    type: 'ELLIPSE',
    name: 'Badge',
    ...box(326, 62, 40, 40),
    fillPaints: solidFill(0xff4f7b),
  }),
  createText('6:13', SHOP, 2, [336, 72], '0', 16, { ...showsVariable(COUNT, 'FLOAT'), ...white }),
  createChild('6:14', SHOP, 3, {
    type: 'INSTANCE',
    name: 'Card',
    ...box(24, 140, 342, 140),
    symbolData: { symbolID: '6:210' },
  }),
  ...createButton('6:15', SHOP, 4, [24, 620, 165], 'Add', {
    prototypeInteractions: interactionOnClick({
      connectionType: 'SET_VARIABLE',
      targetVariable: { id: { guid: COUNT } },
      targetVariableData: variableExpression('FLOAT', 'ADD', alias(COUNT, 'FLOAT'), number(1)),
    }),
  }),
  createText('6:151', '6:15', 0, [70, 12], '+', 20, white),
  ...createButton('6:16', SHOP, 5, [201, 620, 165], 'Buy', {
    prototypeInteractions: interactionOnClick({
      connectionType: 'CONDITIONAL',
      conditionalActions: [
        {
          condition: variableExpression('BOOLEAN', 'GREATER', alias(COUNT, 'FLOAT'), number(2)),
          actions: [navigateTo('6:2', 'NAVIGATE', 'PUSH_FROM_RIGHT')],
        },
      ],
    }),
  }),
  createText('6:161', '6:16', 0, [60, 12], 'Buy', 16, { ...showsVariable('6:913'), ...white }),
  ...createButton('6:17', SHOP, 6, [24, 692, 342], 'Türkçe', {
    fillPaints: solidFill(INK),
    prototypeInteractions: interactionOnClick({
      connectionType: 'SET_VARIABLE_MODE',
      targetVariableSetID: { guid: WORDS },
      targetVariableModeID: TURKISH,
    }),
  }),
  createText('6:171', '6:17', 0, [140, 12], 'Türkçe', 16, white),
  // an auto layout frame, which adapts its width to the text in each language
  createChild('6:18', SHOP, 7, {
    type: 'FRAME',
    name: 'Labels',
    ...box(24, 300, 260, 33),
    cornerRadius: 8,
    fillPaints: solidFill(LINE),
    stackMode: 'HORIZONTAL',
    stackSpacing: 12,
    stackHorizontalPadding: 12,
    stackPaddingRight: 12,
    stackVerticalPadding: 8,
    stackPaddingBottom: 8,
    stackPrimarySizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
    stackCounterSizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
  }),
  createText('6:181', '6:18', 0, [12, 8], 'Fresh every morning', 13, showsVariable('6:912')),
  createText('6:182', '6:18', 1, [160, 8], 'Buy', 13, showsVariable('6:913')),
]

/**
 * Three places lead here: the buy button, the last row of the list and the form. Going back
 * instead of to a fixed screen returns the visitor to the right one. The interaction sits on the
 * whole screen, so a click needs no button.
 */
const thanks = [
  createScreen('6:2', 4, 'Thanks', {
    fillPaints: solidFill(0xecfdf3),
    prototypeInteractions: interactionOnClick(BACK),
  }),
  createText('6:21', '6:2', 0, [24, 380], 'Thank you!', 32),
]

/**
 * Rows are 36 apart, so the last one starts at 16 + 29 * 36 = 1060, far below the list's height of
 * 240. Only that row has a link, so the visitor must scroll the list to reach it. The row ids run
 * from "6:700" to "6:729" and would reach the variables at "6:900" with more than 200 rows.
 */
const ROWS = 30
/**
 * The size replaces the usual one in full, and 2000 is more than a screen's height, so the page
 * scrolls. The header has the highest child index, so it lies above the content that passes under
 * it. It is 80 high, and the sticky title's text starts at y 92, just below it. The list scrolls
 * on its own inside the first part, which ends at y 980.
 */
const LONG_SCREEN = [
  createScreen('6:3', 5, 'Long page', { size: { x: 390, y: 2000 } }),
  createChild('6:31', '6:3', 0, {
    type: 'FRAME',
    name: 'First part',
    ...box(0, 80, 390, 900),
    fillPaints: solidFill(0xe5f4ff),
  }),
  createChild('6:32', '6:31', 0, {
    type: 'FRAME',
    name: 'Sticky title',
    // high enough for the title to stay visible when it sticks to the top of the screen, where the header covers its
    // upper part
    ...box(0, 0, 390, 124),
    fillPaints: solidFill(0xfff4cc),
    scrollBehavior: 'STICKY',
  }),
  createText('6:321', '6:32', 0, [24, 92], 'Stays until its part ends', 14),
  createChild('6:33', '6:31', 1, {
    type: 'FRAME',
    name: 'List',
    ...box(24, 300, 342, 240),
    cornerRadius: 12,
    fillPaints: solidFill(0xffffff),
    scrollDirection: 'VERTICAL',
    prototypeScrollbar: true,
  }),
  ...Array.from({ length: ROWS }, (_, i) =>
    createText(`6:${700 + i}`, '6:33', i, [20, 16 + i * 36], `Row ${i + 1}`, 14, {
      ...(i === ROWS - 1 && { prototypeInteractions: interactionOnClick(navigateTo('6:2')) }),
    }),
  ),
  ...createButton('6:34', '6:3', 1, [24, 1900, 342], 'Last row', {
    prototypeInteractions: interactionOnClick(navigateTo('6:4')),
  }),
  createText('6:341', '6:34', 0, [120, 12], 'To the form', 16, white),
  createChild('6:35', '6:3', 2, {
    type: 'FRAME',
    name: 'Header',
    ...box(0, 0, 390, 80),
    fillPaints: solidFill(INK),
    scrollBehavior: 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME',
  }),
  createText('6:351', '6:35', 0, [24, 42], 'A long page', 18, white),
]

/**
 * Here the frame has the longer id: the text "6:42" sits in the frame "6:421". The text is the
 * input itself, so it gets a fixed width of 310, the frame's 342 less 16 on each side, instead of
 * the estimate from the placeholder's length.
 */
const createTextInput = (
  guid: string,
  childIndex: number,
  y: number,
  placeholder: string,
  prototypeTextInput: object,
) => [
  createChild(`${guid}1`, '6:4', childIndex, {
    type: 'FRAME',
    name: `Around ${placeholder}`,
    ...box(24, y, 342, 48),
    cornerRadius: 12,
    fillPaints: solidFill(0xffffff),
    strokePaints: solidFill(LINE),
    strokeWeight: 1,
    strokeAlign: 'INSIDE',
  }),
  createText(guid, `${guid}1`, 0, [16, 14], placeholder, 15, {
    textAutoResize: 'NONE',
    size: { x: 310, y: 20 },
    fillPaints: solidFill(GREY),
    prototypeTextInput,
  }),
]
/**
 * Key code 13 is Enter, which opens the thanks screen without a button. This interaction is
 * written out because the helper has no place for a key trigger, and its fixed id doesn't use the
 * counter. The fields start at 140 and 204, which leaves 16 between frames of 48.
 */
const FORM_SCREEN = [
  createScreen('6:4', 6, 'Form', {
    fillPaints: solidFill(0xf9fafb),
    prototypeInteractions: [
      {
        id: '6:5900',
        event: { interactionType: 'ON_KEY_DOWN', keyTrigger: { keyCodes: [13], triggerDevice: 'KEYBOARD' } },
        actions: [navigateTo('6:2')],
      },
    ],
  }),
  createText('6:41', '6:4', 0, [24, 64], 'Who are you?', 28),
  ...createTextInput('6:42', 1, 140, 'Name', { type: 'TEXT', maxLength: 12 }),
  ...createTextInput('6:43', 2, 204, 'Password', { type: 'PASSWORD' }),
]

/**
 * Parents come before their children throughout, and variables and components come before the
 * screens that use them. Links between screens may point forward, as the shop's link to "6:2"
 * does.
 */
export const SHOP_SCREENS: EngineNodeChange[] = [
  ...VARIABLES,
  ...COMPONENTS,
  ...SHOP_SCREEN,
  ...thanks,
  ...LONG_SCREEN,
  ...FORM_SCREEN,
]
