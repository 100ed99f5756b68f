/*
 * Builds one document whose prototype links the samples use, as a flat list of node changes passed
 * to `createDocumentMessage`. The tree exists only through guids: a screen hangs under page 0:1,
 * and a button names its screen's guid as parent. The helpers nest by argument, so `clickTo` or
 * `clickAction` makes the interactions that `createButton` stores on its frame. `SHOP_SCREENS` is
 * appended last, and the Shop and Long page buttons point at 6:1 and 6:3, which are not created
 * here.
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
import { SHOP_SCREENS } from './prototype-shop.ts'

/**
 * Opens or navigates to another node on click. The interaction id comes from the number after the
 * colon in `destination`, plus 1000, so '5:2' gives '9:1002'. The destination must therefore have
 * the form 'a:b' with a numeric second part.
 */
const clickTo = (
  destination: string,
  navigationType: string,
  transitionType = 'INSTANT_TRANSITION',
  transitionDuration = 0.3,
  easingType = 'OUT_CUBIC',
) => [
  {
    id: `9:${Number(destination.split(':')[1]) + 1000}`,
    event: { interactionType: 'ON_CLICK' },
    actions: [
      {
        connectionType: 'INTERNAL_NODE',
        navigationType,
        transitionNodeID: destination,
        transitionType,
        transitionDuration,
        easingType,
      },
    ],
  },
]

/**
 * Covers actions such as BACK and CLOSE that need no target, so there is no `transitionNodeID`.
 */
const clickAction = (connectionType: string) => [
  {
    event: { interactionType: 'ON_CLICK' },
    actions: [
      {
        connectionType,
        transitionType: 'INSTANT_TRANSITION',
        transitionDuration: 0.3,
        easingType: 'OUT_CUBIC',
      },
    ],
  },
]

/**
 * Screens are 390 wide and start every 460 units, which leaves gaps of 70: index 2 starts at x
 * 920. `extraFields` is spread last so that it can replace defaults, as Menu does with its height
 * of 320.
 */
const createScreen = (
  guid: string,
  screenIndex: number,
  name: string,
  fillHex: number,
  extraFields: object = {},
): EngineNodeChange =>
  createNode({
    guid,
    type: 'FRAME',
    name,
    parentIndex: { guid: '0:1', position: sortKeyAt(screenIndex) },
    transform: translateTo(screenIndex * 460, 0),
    size: { x: 390, y: 844 },
    fillPaints: solidFill(fillHex),
    ...extraFields,
  })

/**
 * Returns the frame and then its label, so callers must spread the result. The label's guid is the
 * button's with a 0 appended ('5:11' gives '5:110'), and that guid must stay free.
 */
const createButton = (
  guid: string,
  parentId: string,
  childIndex: number,
  y: number,
  label: string,
  interactions: object,
) => [
  createNode({
    guid,
    type: 'FRAME',
    name: label,
    parentIndex: { guid: parentId, position: sortKeyAt(childIndex) },
    transform: translateTo(24, y),
    size: { x: 342, y: 52 },
    cornerRadius: 12,
    fillPaints: solidFill(0x0d99ff),
    prototypeInteractions: interactions,
  }),
  createNode({
    guid: `${guid}0`,
    type: 'TEXT',
    name: 'Label',
    parentIndex: { guid, position: sortKeyAt(0) },
    transform: translateTo(0, 16),
    size: { x: 342, y: 20 },
    textData: { characters: label },
    textAlignHorizontal: 'CENTER',
    fontSize: 16,
    fillPaints: solidFill(0xffffff),
  }),
]

/**
 * A document with everything that prototypes can do: linked screens, an overlay, a button that goes back and a small
 * shop.
 */
export const PROTOTYPE_DOCUMENT: EngineMessage = createDocumentMessage([
  createRoot(),
  createPage('0:1', 'Page 1', 0, 0x1e1e1e),
  createInternalPage(),
  createScreen('5:1', 0, 'Start', 0xffffff, {
    prototypeStartingPoint: { name: 'Flow 1', description: '', position: 'a' },
  }),
  ...createButton('5:11', '5:1', 0, 600, 'Next', clickTo('5:2', 'NAVIGATE', 'SMART_ANIMATE')),
  ...createButton('5:13', '5:1', 2, 528, 'Shop', clickTo('6:1', 'NAVIGATE', 'SLIDE_FROM_RIGHT')),
  ...createButton('5:14', '5:1', 3, 456, 'Long page', clickTo('6:3', 'NAVIGATE', 'DISSOLVE')),
  ...createButton('5:12', '5:1', 1, 672, 'Open menu', clickTo('5:3', 'OVERLAY', 'MOVE_FROM_BOTTOM')),
  createScreen('5:2', 1, 'Details', 0xe5f4ff),
  ...createButton('5:21', '5:2', 0, 672, 'Back', clickAction('BACK')),
  createScreen('5:3', 2, 'Menu', 0xffffff, {
    size: { x: 390, y: 320 },
    cornerRadius: 24,
    overlayPositionType: 'BOTTOM_CENTER',
    overlayBackgroundInteraction: 'CLOSE_ON_CLICK_OUTSIDE',
    overlayBackgroundAppearance: {
      backgroundType: 'SOLID_COLOR',
      backgroundColor: colorFromHex(0x000000, 0.4),
    },
  }),
  ...createButton('5:31', '5:3', 0, 220, 'Close', clickAction('CLOSE')),
  ...SHOP_SCREENS,
])
