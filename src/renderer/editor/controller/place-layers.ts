import type { NodeRecord } from '../../../../engine/index.ts'
import { isDesign } from '../../../shared/document/layer-kinds.ts'
import { boxContains, intersectBoxes, translation } from '../../../shared/geometry/matrix.ts'
import { type EngineMessage, type EngineNodeChange, keysBetween } from '../../../shared/schema/index.ts'
import { type ImportedImage, layerSizeForImage } from '../images/import-media.ts'
import { hashToBytes, placeholderFields } from '../images/thumb-hash.ts'
import type { EditorController } from './controller.ts'
import { layerAndAncestors } from './geometry.ts'

const GAP_BETWEEN_LAYERS = 20

/** The session number in the temporary ids of new layers. The layers get real ids when they are pasted. */
const PLACEHOLDER_SESSION = 4294967294
const PLACEHOLDER_ROOT = `${PLACEHOLDER_SESSION}:0`

interface Point {
  x: number
  y: number
}

/** Returns a paint that shows an imported image, animation or video. */
export function createMediaPaint(image: ImportedImage): NonNullable<EngineNodeChange['fillPaints']>[number] {
  return {
    type: image.video ? 'VIDEO' : 'IMAGE',
    image: { hash: hashToBytes(image.hash), ...(image.name ? { name: image.name } : {}) },
    imageScaleMode: 'FILL',
    opacity: 1,
    visible: true,
    blendMode: 'NORMAL',
    transform: { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
    originalImageWidth: image.width,
    originalImageHeight: image.height,
    ...placeholderFields(image),
    ...(image.animated ? { animatedImage: { hash: hashToBytes(image.animated) }, animationFrame: 0 } : {}),
    ...(image.video ? { video: { hash: hashToBytes(image.video) } } : {}),
  } as NonNullable<EngineNodeChange['fillPaints']>[number]
}

/** Returns the top left corners of layers that are placed in a row, and the size of the whole row. */
export function arrangeInRow(sizes: readonly Point[]): { corners: Point[]; size: Point } {
  let next = 0
  const corners = sizes.map(({ x }) => {
    const corner = { x: next, y: 0 }
    next += x + GAP_BETWEEN_LAYERS
    return corner
  })
  return {
    corners,
    size: { x: Math.max(0, next - GAP_BETWEEN_LAYERS), y: Math.max(0, ...sizes.map(({ y }) => y)) },
  }
}

/**
 * Returns a message that creates a rectangle for each image, side by side from `origin`, in page units.
 * `firstImageSize` replaces the size of the first image.
 */
export function createImageRowMessage(
  images: readonly ImportedImage[],
  origin: Point,
  firstImageSize?: Point,
): EngineMessage {
  const positions = keysBetween('', null, images.length)
  const sizes = sizesOf(images, firstImageSize)
  const { corners } = arrangeInRow(sizes)
  const nodeChanges = images.map((image, i): EngineNodeChange => {
    const [x, y] = [origin.x + corners[i].x, origin.y + corners[i].y]
    return {
      guid: `${PLACEHOLDER_SESSION}:${i + 1}`,
      phase: 'CREATED',
      type: 'ROUNDED_RECTANGLE',
      name: image.name,
      parentIndex: { guid: PLACEHOLDER_ROOT, position: positions[i] as string },
      size: sizes[i],
      transform: translation(Math.round(x), Math.round(y)),
      fillPaints: [createMediaPaint(image)],
      ...(image.video ? { videoPlayback: { autoplay: true, mediaLoop: true, muted: false } } : {}),
      strokeWeight: 1,
      strokeAlign: 'INSIDE',
    }
  })
  const region = {
    parent: PLACEHOLDER_ROOT,
    nodes: nodeChanges.map((node) => node.guid as string),
    enclosingFrameOffset: { x: 0, y: 0 },
  }
  return {
    type: 'NODE_CHANGES',
    sessionID: 0,
    nodeChanges,
    clipboardSelectionRegions: [region],
  } as EngineMessage
}

const sizesOf = (images: readonly ImportedImage[], first?: Point): Point[] =>
  images.map((image, i) => (i === 0 && first) || layerSizeForImage(image))

/**
 * Places imported images at a point of the canvas, or in the middle of the view. They are added to the frame at that
 * point. If `frameHitPoint` is given, they are added to the frame at `frameHitPoint` instead. Returns the number of new
 * layers.
 */
export function placeImages(
  ed: EditorController,
  images: readonly ImportedImage[],
  canvasPoint?: Point,
  firstImageSize?: Point,
  frameHitPoint?: Point,
): number {
  const row = (origin: Point) => createImageRowMessage(images, origin, firstImageSize)
  return placeLayersInRow(
    ed,
    sizesOf(images, firstImageSize),
    canvasPoint && dropSpotAt(ed, canvasPoint, frameHitPoint),
    row,
  )
}

/**
 * A position for new layers, remembered together with its frame. Reading the files of the new layers takes time, and
 * the user may move the frame or go to another page before it has finished.
 */
export interface DropSpot {
  page: string
  /** Id of the frame at the position, or of the page if there is none. */
  into: string
  /** The position in page coordinates. */
  at: Point
  /**
   * Where the frame was when the position was chosen. If the frame has moved since, the new layers are moved by the
   * same distance.
   */
  from: Point
  /**
   * Whether the position is the middle of the view because the user didn't point anywhere. In auto layout, the centre
   * of the new layers then decides their index.
   */
  isMiddle?: boolean
}

/**
 * Returns the position for new layers at a point of the canvas, together with the frame at that point. If
 * `frameHitPoint` is given, the frame at `frameHitPoint` is used instead.
 */
export function dropSpotAt(ed: EditorController, { x, y }: Point, frameHitPoint = { x, y }): DropSpot {
  const { page } = ed.store
  const frame = frameForDropAt(ed, frameHitPoint.x, frameHitPoint.y)
  const from = (frame && ed.engine.pageBox([frame])) || { x: 0, y: 0 }
  return { page, into: frame ?? page, at: canvasToPagePoint(ed, x, y), from }
}

/**
 * Returns the position at which new layers of this size are in the middle of the view. They go into the frame there if
 * at least half of their area is inside it, otherwise onto the page.
 */
export function dropSpotInView(ed: EditorController, size: Point): DropSpot {
  const { x, y } = ed.engine.viewCenter()
  const camera = ed.engine.getCamera()
  const at = { x: x - size.x / 2, y: y - size.y / 2 }
  const middle = dropSpotAt(ed, { x: x * camera.zoom + camera.x, y: y * camera.zoom + camera.y })
  const spot = { ...middle, at, isMiddle: true }
  for (const node of layerAndAncestors(ed, spot.into)) {
    const frame = acceptsDroppedLayers(node) && ed.engine.pageBox([node.guid])
    if (!frame) continue
    const { width, height } = intersectBoxes(frame, { ...at, width: size.x, height: size.y })
    if (Math.max(0, width) * Math.max(0, height) >= (size.x * size.y) / 2)
      return { ...spot, into: node.guid, from: frame }
  }
  return { ...spot, into: spot.page, from: { x: 0, y: 0 } }
}

/**
 * Adds layers side by side, at a chosen position or in the middle of the view. `createRow` creates the layers, starting
 * at the given point of the page. Returns the number of new layers.
 */
export function placeLayersInRow(
  ed: EditorController,
  sizes: readonly Point[],
  spot: DropSpot | undefined,
  createRow: (origin: Point) => EngineMessage,
): number {
  if (sizes.length === 0) return 0
  if (spot) {
    const { page, into, at, from, isMiddle } = spot
    const now = into === page ? from : ed.engine.pageBox([into])
    // if the frame no longer exists, add the layers to the page, at the same position
    const by = now ? { x: now.x - from.x, y: now.y - from.y } : { x: 0, y: 0 }
    return ed.engine.paste(createRow({ x: at.x + by.x, y: at.y + by.y }), {
      inPlace: true,
      pointed: !isMiddle,
      into: now ? into : page,
    })
  }
  const { size } = arrangeInRow(sizes)
  const centre = centerForNewLayers(ed)
  return ed.engine.paste(createRow({ x: centre.x - size.x / 2, y: centre.y - size.y / 2 }))
}

/**
 * Returns the point around which new layers are placed. This is normally the centre of the view. If a frame is
 * selected, new layers go into that frame. If the view's centre is outside the frame, they would be cut off there, so
 * the frame's own centre is returned.
 */
function centerForNewLayers(ed: EditorController): Point {
  const centre = ed.engine.viewCenter()
  const [first, ...more] = ed.selection
  const node = first && more.length === 0 ? ed.store.readNode(first) : null
  const box = node && isDesign(node) && ed.engine.pageBox([node.guid])
  if (!box || boxContains(box, { ...centre, width: 0, height: 0 })) return centre
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 }
}

/** Converts a point of the canvas, in CSS pixels, to page coordinates. */
export function canvasToPagePoint(ed: EditorController, x: number, y: number): Point {
  const camera = ed.engine.getCamera()
  return { x: (x - camera.x) / camera.zoom, y: (y - camera.y) / camera.zoom }
}

/**
 * Whether new layers can be dropped into a layer. Instances accept them only in their slots, so a photo that is dropped
 * on a button goes into the frame around it.
 */
const acceptsDroppedLayers = (node: NodeRecord) =>
  isDesign(node) && node.type !== 'INSTANCE' && (!node.derived || node.isSlot === true)

/**
 * Returns the id of the frame that receives layers dropped at a point of the canvas, or null if they go onto the page.
 */
export function frameForDropAt(ed: EditorController, x: number, y: number): string | null {
  for (const ref of ed.engine.hitTest(x, y))
    for (const node of layerAndAncestors(ed, ref)) if (acceptsDroppedLayers(node)) return node.guid
  return null
}
