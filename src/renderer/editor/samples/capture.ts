/*
 * Builds a fixed document once, when the module is loaded: a page with a row, a column, a grid and
 * a triangle. Small helpers fill in the fields that the layers share, and the literal IDs link
 * children to their parents. The triangle's outline travels separately, as the first entry of the
 * message's blob list, which the vector layer refers to by index 0.
 */
import { setTrackCount, setTrackSizing } from '../../../shared/geometry/grid-tracks.ts'
import { encodeNetwork } from '../../../shared/look/network.ts'
import { bytesToBase64, type EngineMessage, type EngineNodeChange } from '../../../shared/schema/index.ts'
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
 * The parent is always page 0:1, and `childIndex` sets the order there. There is no default size,
 * so callers pass `size` in `extraFields`, which is spread last and can override any field. Each
 * frame with a `stackMode`, grids included, also gets `bordersTakeSpace`.
 */
const createWhiteFrame = (
  guid: string,
  name: string,
  childIndex: number,
  x: number,
  y: number,
  extraFields: object = {},
): EngineNodeChange =>
  createNode({
    guid,
    type: 'FRAME',
    name,
    parentIndex: { guid: '0:1', position: sortKeyAt(childIndex) },
    transform: translateTo(x, y),
    fillPaints: solidFill(0xffffff),
    frameMaskDisabled: false,
    ...('stackMode' in extraFields && { bordersTakeSpace: true }),
    ...extraFields,
  })

/**
 * Position and size are written out by hand and agree with the parent's layout. In the row, the
 * second rectangle starts at 16 + 64 + 12 = 92 and is 320 - 92 - 16 = 212 wide. Nothing here
 * derives these numbers, so change them together with a frame's padding, spacing or size.
 */
const createRectangle = (
  guid: string,
  name: string,
  parentId: string,
  childIndex: number,
  [x, y, w, h]: [number, number, number, number],
  rgb: number,
  extraFields: object = {},
): EngineNodeChange =>
  createNode({
    guid,
    type: 'ROUNDED_RECTANGLE',
    name,
    parentIndex: { guid: parentId, position: sortKeyAt(childIndex) },
    transform: translateTo(x, y),
    size: { x: w, y: h },
    fillPaints: solidFill(rgb),
    ...extraFields,
  })

const paddingFields = (p: number) => ({
  stackHorizontalPadding: p,
  stackVerticalPadding: p,
  stackPaddingRight: p,
  stackPaddingBottom: p,
})

/** Returns the fields of a grid layout whose rows and columns share the space evenly. */
function evenGridFields(columns: number, rows: number, sessionId: number): Partial<EngineNodeChange> {
  // The track functions work on a node, so this temporary one stands in for the frame until its
  // fields are taken out.
  let grid = { guid: `${sessionId}:0`, stackMode: 'GRID' } as EngineNodeChange
  // Each call merges its result into `grid`, so the next track function sees the earlier changes.
  // Spreading `undefined` changes nothing.
  const add = (fields: Partial<EngineNodeChange> | undefined) => {
    grid = { ...grid, ...fields }
  }
  add(setTrackCount(grid, 'columns', columns, sessionId).frame)
  add(setTrackCount(grid, 'rows', rows, sessionId).frame)
  // The tracks are addressed by index, so both counts have to be set first. With 3 columns, the
  // indices are 0, 1 and 2.
  for (const axis of ['columns', 'rows'] as const)
    add(
      setTrackSizing(grid, axis, [...Array(axis === 'rows' ? rows : columns).keys()], {
        type: 'FLEX',
        value: 1,
      }),
    )
  // The temporary `guid` must not be returned: `createWhiteFrame` spreads these fields last, so it
  // would replace the frame's own ID. `stackMode` stays in and makes the frame a grid.
  const { guid, ...fields } = grid
  return fields
}

/**
 * The points span 80 by 90, which the triangle's `size` and `normalizedSize` repeat, so change all
 * three together.
 */
export const CAPTURE_VECTOR_POINTS: readonly [number, number][] = [
  [0, 0],
  [80, 20],
  [40, 90],
]

/** Encodes a closed and filled polygon as a vector network, in base64. */
export function encodePolygon(points: readonly (readonly [number, number])[]): string {
  // Segment i joins point i to the next one, and the modulo leads the last back to point 0: three
  // points give 0-1, 1-2 and 2-0.
  return bytesToBase64(
    encodeNetwork({
      vertices: points.map(([x, y]) => ({ x, y, style: 0 })),
      segments: points.map((_, i) => ({
        a: i,
        b: (i + 1) % points.length,
        ax: 0,
        ay: 0,
        bx: 0,
        by: 0,
        style: 0,
      })),
      regions: [{ evenOdd: false, style: 0, loops: [points.map((_, i) => i)] }],
    }),
  )
}

/** Frames with auto layout and grid layout, and a vector shape, for screenshots of the editor. */
export const CAPTURE_DOCUMENT: EngineMessage = createDocumentMessage(
  [
    createRoot(),
    createPage('0:1', 'Page 1', 0),
    createInternalPage(),
    createWhiteFrame('1:1', 'Row', 0, 0, 0, {
      size: { x: 320, y: 96 },
      stackMode: 'HORIZONTAL',
      stackSpacing: 12,
      stackPrimarySizing: 'FIXED',
      ...paddingFields(16),
    }),
    createRectangle('1:2', 'First', '1:1', 0, [16, 16, 64, 64], 0x0d99ff, { cornerRadius: 8 }),
    createRectangle('1:3', 'Second', '1:1', 1, [92, 16, 212, 64], 0x14ae5c, {
      cornerRadius: 8,
      stackChildPrimaryGrow: 1,
    }),
    createWhiteFrame('1:10', 'Column', 1, 380, 0, {
      size: { x: 200, y: 220 },
      stackMode: 'VERTICAL',
      stackSpacing: 8,
      ...paddingFields(12),
    }),
    ...[0xf24822, 0xffc700, 0x9747ff].map((rgb, i) =>
      createRectangle(`1:${11 + i}`, `Item ${i + 1}`, '1:10', i, [12, 12 + i * 64, 176, 56], rgb, {
        cornerRadius: 6,
      }),
    ),
    createWhiteFrame('1:20', 'Grid', 2, 0, 160, {
      size: { x: 320, y: 200 },
      ...evenGridFields(3, 2, 1),
      gridColumnGap: 10,
      gridRowGap: 10,
      ...paddingFields(10),
    }),
    createNode({
      guid: '1:30',
      type: 'VECTOR',
      name: 'Triangle',
      parentIndex: { guid: '0:1', position: sortKeyAt(3) },
      transform: translateTo(400, 270),
      size: { x: 80, y: 90 },
      vectorData: { vectorNetworkBlob: 0, normalizedSize: { x: 80, y: 90 } },
      fillPaints: solidFill(0xffc700),
    }),
  ],
  [encodePolygon(CAPTURE_VECTOR_POINTS)],
)
