import { type Point, translation } from '../geometry/matrix.ts'
import { gradientBounds } from '../look/gradient.ts'
import { encodePathsAsNetwork } from '../look/paths-to-network.ts'
import { type EngineMessage, type EngineNodeChange, keysBetween } from '../schema/index.ts'
import { ImportBudget, TooLargeError } from './budget.ts'
import { type ReadOptions, SvgDocument } from './document.ts'
import { type Skipped, SvgImporter } from './importer.ts'
import { type GroupItem, groupItems, type ShapeItem, type SvgItem } from './items.ts'
import { isSinglePrecisionNumber, toLayerPaint } from './paints.ts'
import { parseXml } from './xml.ts'

export interface SvgOptions extends Pick<ReadOptions, 'asShown'> {
  /** Whether all layers are put into a frame with the size of the drawing. */
  frame?: boolean
  /** The colour profile of the document into which the layers are inserted. */
  colorProfile?: 'SRGB' | 'DISPLAY_P3'
}

export interface SvgImport {
  /** The new layers in the form that pasting accepts. Null if there are none. */
  message: EngineMessage | null
  skipped: Skipped
  /** The number of new layers. */
  layers: number
  /** Set if the drawing exceeds a limit, so that nothing was imported. */
  tooLarge?: true
}

/**
 * The session number in the temporary ids of new layers. When the layers are pasted, they get their final ids and their
 * parent.
 */
const TEMPORARY_SESSION = 4294967294
const TEMPORARY_PARENT = '0:1'

/**
 * Converts an SVG file to layers, with the top left corner of the outermost one at `origin`. Invalid files result in no
 * layers and don't throw an error.
 */
export function svgToMessage(
  text: string,
  origin: Point = { x: 0, y: 0 },
  options: SvgOptions = {},
): SvgImport {
  const nothing = { message: null, skipped: { text: 0, images: 0 }, layers: 0 }
  try {
    const budget = new ImportBudget()
    const root = parseXml(text, budget)
    if (root?.name !== 'svg') return nothing
    const document = new SvgDocument(root, budget, {
      wide: options.colorProfile === 'DISPLAY_P3',
      asShown: options.asShown,
    })
    const importer = new SvgImporter(document)
    const items = importer.importItems()
    const [top] = options.frame ? wrapInFrame(items, document) : groupItems(items, undefined, 1)
    const message = top ? createMessage(top, origin, budget) : null
    return { message, skipped: importer.skipped, layers: message?.nodeChanges.length ?? 0 }
  } catch (error) {
    if (error instanceof TooLargeError) return { ...nothing, tooLarge: true }
    throw error
  }
}

function wrapInFrame(items: SvgItem[], { size }: SvgDocument): SvgItem[] {
  const sized = [size.width, size.height].every((side) => side > 0 && isSinglePrecisionNumber(side))
  return groupItems(items, 'svg', 1).map((all) => ({
    ...all,
    frame: true,
    box: sized ? { x: 0, y: 0, ...size } : all.box,
  }))
}

function createMessage(rootItem: SvgItem, origin: Point, budget: ImportBudget): EngineMessage {
  const nodeChanges: EngineNodeChange[] = []
  const blobs: string[] = []
  // all layers inside the drawing's frame are scaled when it is resized
  const tied: Fields =
    rootItem.kind === 'group' && rootItem.frame
      ? { horizontalConstraint: 'SCALE', verticalConstraint: 'SCALE' }
      : {}
  const add = (item: SvgItem, parent: string, position: string, corner: Point) => {
    budget.spend('layers')
    const { name, box, opacity } = item
    const guid = `${TEMPORARY_SESSION}:${nodeChanges.length + 1}`
    nodeChanges.push({
      guid,
      phase: 'CREATED',
      name,
      parentIndex: { guid: parent, position },
      size: { x: box.width, y: box.height },
      transform: translation(box.x - corner.x, box.y - corner.y),
      ...(opacity < 1 && { opacity }),
      ...(item !== rootItem && tied),
      ...(item.kind === 'group' ? groupFields(item) : shapeFields(item, blobs)),
    })
    if (item.kind !== 'group') return
    const positions = keysBetween('!', '~', item.children.length)
    for (const [i, child] of item.children.entries()) add(child, guid, positions[i], box)
  }
  add(rootItem, TEMPORARY_PARENT, '!', { x: rootItem.box.x - origin.x, y: rootItem.box.y - origin.y })
  const region = {
    parent: TEMPORARY_PARENT,
    nodes: [`${TEMPORARY_SESSION}:1`],
    enclosingFrameOffset: { x: 0, y: 0 },
  }
  return {
    type: 'NODE_CHANGES',
    sessionID: 0,
    nodeChanges,
    blobs,
    clipboardSelectionRegions: [region],
  } as EngineMessage
}

type Fields = Partial<EngineNodeChange>

const groupFields = ({ frame }: GroupItem): Fields => ({
  type: 'FRAME',
  fillPaints: [],
  strokeWeight: 1,
  strokeAlign: 'INSIDE',
  ...(frame ? { frameMaskDisabled: false } : { resizeToFit: true, frameMaskDisabled: true }),
})

function shapeFields(item: ShapeItem, blobs: string[]): Fields {
  const { type, box, fills, strokes, cornerRadius, backgroundBlur } = item
  const strokeWeight = strokes.length > 0 ? item.strokeWidth : 1
  const over = gradientBounds({ x: box.width, y: box.height }, strokeWeight)
  const paints = (list: ShapeItem['fills']) =>
    list.map((paint) =>
      toLayerPaint(paint, { ...over, x: box.x + over.x, y: box.y + over.y }),
    ) as Fields['fillPaints']
  const network = () =>
    encodePathsAsNetwork(item.paths, box, fills.length > 0 && strokes.length === 0, item.evenOdd)
  return {
    type,
    fillPaints: paints(fills),
    strokePaints: paints(strokes),
    strokeWeight,
    strokeAlign: 'CENTER',
    strokeCap: item.cap,
    strokeJoin: item.join,
    miterLimit: item.miter,
    ...(item.dash.length > 0 && { dashPattern: item.dash }),
    ...(item.mask && { mask: true, maskType: 'OUTLINE' }),
    ...(backgroundBlur && { effects: [{ type: 'BACKGROUND_BLUR', radius: backgroundBlur, visible: true }] }),
    ...(cornerRadius && { cornerRadius }),
    ...(type === 'VECTOR' && {
      vectorData: {
        vectorNetworkBlob: blobs.push(network()) - 1,
        normalizedSize: { x: box.width, y: box.height },
      },
    }),
  }
}
