/*
 * Builds a document that puts many node types side by side, with two frames whose children show
 * layout behaviour. The auto layout frame's stored positions follow its own settings: padding 16,
 * a child 64 wide and spacing 12 put the second child at x 92. In the constraints frame of 240 by
 * 160, Pinned ends at 224 and 144, which leaves 16 at the right and bottom.
 */
import type { EngineMessage, EngineNodeChange } from '../../../shared/schema/index.ts'
import {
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
 * Takes the bounds as one [x, y, w, h] tuple, relative to the parent, and `index` as the place
 * among siblings. `overrides` is spread last, so it can add fields for one type or replace a
 * default, including the fill.
 */
const createLayer = (
  guid: string,
  type: string,
  name: string,
  parentGuid: string,
  index: number,
  [x, y, w, h]: [number, number, number, number],
  fillHex: number,
  overrides: object = {},
): EngineNodeChange =>
  createNode({
    guid,
    type,
    name,
    parentIndex: { guid: parentGuid, position: sortKeyAt(index) },
    transform: translateTo(x, y),
    size: { x: w, y: h },
    fillPaints: solidFill(fillHex),
    ...overrides,
  })

/** A document with one layer of each kind, an auto layout frame and layers with constraints. */
export const TYPES_DOCUMENT: EngineMessage = createDocumentMessage([
  createRoot(),
  createPage('0:1', 'Page 1', 0, 0x1e1e1e),
  createInternalPage(),
  createLayer('1:1', 'FRAME', 'Auto layout', '0:1', 0, [0, 0, 320, 120], 0xffffff, {
    stackMode: 'HORIZONTAL',
    stackSpacing: 12,
    stackHorizontalPadding: 16,
    stackVerticalPadding: 16,
    stackPaddingRight: 16,
    stackPaddingBottom: 16,
    stackPrimarySizing: 'FIXED',
    stackCounterSizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
  }),
  createLayer('1:2', 'ROUNDED_RECTANGLE', 'Fixed', '1:1', 0, [16, 16, 64, 64], 0x0d99ff),
  createLayer('1:3', 'ROUNDED_RECTANGLE', 'Fill', '1:1', 1, [92, 16, 100, 64], 0x14ae5c, {
    stackChildPrimaryGrow: 1,
  }),
  createLayer('1:4', 'ELLIPSE', 'Absolute', '1:1', 2, [284, 8, 24, 24], 0xf24822, {
    stackPositioning: 'ABSOLUTE',
    horizontalConstraint: 'MAX',
  }),
  createLayer('1:10', 'FRAME', 'Constraints', '0:1', 1, [380, 0, 240, 160], 0xffffff),
  createLayer('1:11', 'ROUNDED_RECTANGLE', 'Pinned', '1:10', 0, [144, 104, 80, 40], 0xffc700, {
    horizontalConstraint: 'STRETCH',
    verticalConstraint: 'MAX',
  }),
  createLayer('1:12', 'ELLIPSE', 'Dot', '1:10', 1, [16, 16, 32, 32], 0x9747ff, {
    horizontalConstraint: 'CENTER',
    verticalConstraint: 'SCALE',
  }),
  createLayer('1:20', 'VECTOR', 'Vector', '0:1', 2, [0, 200, 80, 60], 0xd9d9d9),
  createLayer('1:21', 'BOOLEAN_OPERATION', 'Subtract', '0:1', 3, [120, 200, 80, 80], 0xd9d9d9, {
    booleanOperation: 'SUBTRACT',
  }),
  createLayer('1:22', 'TEXT', 'Heading', '0:1', 4, [240, 200, 120, 24], 0x000000, {
    fontSize: 20,
    textAutoResize: 'WIDTH_AND_HEIGHT',
  }),
])
