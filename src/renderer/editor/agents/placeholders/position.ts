import {
  type Box,
  boundsOfLayer,
  boxesOverlap,
  IDENTITY_MATRIX,
  type Matrix,
  multiply,
  translation,
} from '../../../../shared/geometry/matrix.ts'

/** Calculates where in the document an agent's new image goes. */

/**
 * Longer side of a placeholder that doesn't fill an existing layer, in page units. If there isn't enough space, the
 * placeholder is smaller.
 */
const PLACEHOLDER_SIZE = 512
/** Largest share of the visible canvas that an image may take up. */
const MAX_VIEW_SHARE = 0.6
/** Distance between two images that are generated at the same time, in page units. */
const GAP = 24

const FILLABLE: ReadonlySet<string> = new Set([
  ...['FRAME', 'SYMBOL', 'COMPONENT', 'COMPONENT_SET', 'INSTANCE', 'RECTANGLE', 'ROUNDED_RECTANGLE'],
  ...['ELLIPSE', 'REGULAR_POLYGON', 'POLYGON', 'STAR', 'VECTOR', 'BOOLEAN_OPERATION'],
])
const CONTAINERS: ReadonlySet<string> = new Set(['SECTION'])

interface Size {
  width: number
  height: number
}

export interface PlaceholderTarget {
  page: string
  /** The existing layer that the image will fill. */
  nodeId?: string
  /** The parent of the new layer, if the image doesn't fill an existing one. */
  parentId?: string
  box: Box
  /** Bounding box of the image on the page. */
  world: Box
  /** The outline that is drawn for the placeholder. `m` transforms it to page coordinates. */
  shape: Size & { m: Matrix; ellipse?: true; radius?: readonly number[] }
}

export interface PlacementLayer {
  type: string
  size: { x: number; y: number }
  transform?: Matrix
  parent: string | null
  /** Radii of the four corners, starting at the top left. Missing if all corners are square. */
  radius?: readonly number[]
}

/** What this module needs to know about the editor. */
export interface PlacementContext {
  page: string | null
  selection: readonly string[]
  read(id: string): PlacementLayer | null
  /** Converts page coordinates to canvas pixels: multiply them by `zoom`, then add `x` and `y`. */
  camera: { x: number; y: number; zoom: number }
  viewport: Size
  /** The part of the canvas that no panel covers, in canvas pixels. */
  view: Box | null
  /** Boxes of the other placeholders on the page. */
  taken?: readonly Box[]
}

const MAX_DEPTH = 256

function transformToPage(readLayer: PlacementContext['read'], id: string): Matrix {
  let m = IDENTITY_MATRIX
  let up: string | null = id
  for (let level = 0; up && level < MAX_DEPTH; level++) {
    const layer: PlacementLayer | null = readLayer(up)
    if (!layer || layer.type === 'CANVAS' || layer.type === 'DOCUMENT') break
    m = multiply(layer.transform ?? IDENTITY_MATRIX, m)
    up = layer.parent
  }
  return m
}

/** Returns the size of an image with this aspect ratio. Its longer side is at most `PLACEHOLDER_SIZE`. */
export function placeholderSize(aspect: number, maxWidth = Infinity, maxHeight = Infinity): Size {
  const width = aspect >= 1 ? PLACEHOLDER_SIZE : PLACEHOLDER_SIZE * aspect
  const height = aspect >= 1 ? PLACEHOLDER_SIZE / aspect : PLACEHOLDER_SIZE
  const scale = Math.min(1, maxWidth / width, maxHeight / height)
  const side = (length: number) => Math.max(1, Math.round(length * scale))
  return { width: side(width), height: side(height) }
}

const centerIn = ({ width, height }: Size, container: Box): Box => ({
  x: Math.round(container.x + (container.width - width) / 2),
  y: Math.round(container.y + (container.height - height) / 2),
  width,
  height,
})

const boundingBoxOnPage = (m: Matrix, { x, y, width, height }: Box): Box =>
  boundsOfLayer(multiply(m, translation(x, y)), { x: width, y: height })

const targetInParent = (page: string, parentId: string, m: Matrix, box: Box): PlaceholderTarget => ({
  page,
  parentId,
  box,
  world: boundingBoxOnPage(m, box),
  shape: { m: multiply(m, translation(box.x, box.y)), width: box.width, height: box.height },
})

const MAX_MOVES = 100

/**
 * Positions a placeholder in `box`. If other placeholders are there already, it moves to the right until there is
 * space.
 */
function findFreeTarget(
  pageId: string,
  parentId: string,
  parentToPage: Matrix,
  box: Box,
  takenBoxes: readonly Box[],
): PlaceholderTarget {
  let target = targetInParent(pageId, parentId, parentToPage, box)
  for (let i = 0; i < MAX_MOVES && takenBoxes.some((each) => boxesOverlap(each, target.world)); i++)
    target = targetInParent(pageId, parentId, parentToPage, {
      ...target.box,
      x: target.box.x + box.width + GAP,
    })
  return target
}

/**
 * Returns where a new image goes: into the selected layer if that is possible, or else into the centre of the visible
 * canvas. Null if no page is open.
 */
export function findPlaceholderTarget(context: PlacementContext, aspect = 1): PlaceholderTarget | null {
  const { page, selection, read, camera, viewport, taken = [] } = context
  if (!page) return null
  const [id] = selection
  const layer = selection.length === 1 && id ? read(id) : null
  if (id && layer && layer.size.x > 0 && layer.size.y > 0) {
    const m = transformToPage(read, id)
    const own: Box = { x: 0, y: 0, width: layer.size.x, height: layer.size.y }
    if (FILLABLE.has(layer.type)) {
      const world = boundingBoxOnPage(m, own)
      const { width, height } = own
      const corners =
        layer.type === 'ELLIPSE' ? { ellipse: true as const } : layer.radius && { radius: layer.radius }
      // A layer can wait for only one image.
      if (!taken.some((each) => boxesOverlap(each, world)))
        return { page, nodeId: id, box: own, world, shape: { m, width, height, ...corners } }
    } else if (CONTAINERS.has(layer.type))
      return findFreeTarget(page, id, m, centerIn(placeholderSize(aspect, own.width, own.height), own), taken)
  }
  const zoom = camera.zoom > 0 ? camera.zoom : 1
  const view = context.view ?? { x: 0, y: 0, ...viewport }
  const visible: Box = {
    x: (view.x - camera.x) / zoom,
    y: (view.y - camera.y) / zoom,
    width: Math.max(1, view.width) / zoom,
    height: Math.max(1, view.height) / zoom,
  }
  const size = placeholderSize(aspect, MAX_VIEW_SHARE * visible.width, MAX_VIEW_SHARE * visible.height)
  return findFreeTarget(page, page, IDENTITY_MATRIX, centerIn(size, visible), taken)
}

/**
 * Changes a placeholder's size to suit an image with another aspect ratio. If the image fills an existing layer,
 * nothing changes.
 */
export function changeTargetAspect(
  target: PlaceholderTarget,
  aspect: number,
  readLayer: PlacementContext['read'],
): PlaceholderTarget {
  const { page, parentId, box } = target
  if (target.nodeId || !parentId) return target
  const side = Math.max(box.width, box.height)
  const size = placeholderSize(aspect, side, side)
  if (size.width === box.width && size.height === box.height) return target
  const m = parentId === page ? IDENTITY_MATRIX : transformToPage(readLayer, parentId)
  return targetInParent(page, parentId, m, centerIn(size, box))
}

/** Returns the aspect ratio with which to generate the image: that of the layer that it fills, or else 1. */
export const targetAspect = ({ nodeId, box }: PlaceholderTarget): number =>
  nodeId ? box.width / Math.max(1, box.height) : 1

type Args = Readonly<Record<string, unknown>>
const isGiven = (value: unknown) => value !== undefined && value !== null

/**
 * Adds a placeholder's position to the arguments of the tool that places the image, unless the agent has chosen a
 * position itself.
 */
export function addPlaceholderToArgs(args: Args, target?: PlaceholderTarget): { args: Args; box?: Box } {
  if (!target) return { args }
  const { nodeId, parentId, x, y, width, height, ...rest } = args
  if (target.nodeId) {
    const isElsewhere = isGiven(nodeId) || (isGiven(parentId) && parentId !== target.nodeId)
    return { args: isElsewhere ? args : { ...rest, nodeId: target.nodeId } }
  }
  if ([nodeId, parentId, x, y].some(isGiven)) return { args }
  return { args: { ...args, parentId: target.parentId }, box: target.box }
}

/** Returns where an image goes in a box: in the centre, with the requested size or else as large as possible. */
export function fitImageInBox(box: Box, image: Size, requestedSize: Partial<Size> = {}): Box {
  const aspect = image.width / Math.max(1, image.height)
  const { width, height } = requestedSize
  if (width !== undefined && height !== undefined) return centerIn({ width, height }, box)
  if (width !== undefined) return centerIn({ width, height: Math.max(1, Math.round(width / aspect)) }, box)
  if (height !== undefined) return centerIn({ width: Math.max(1, Math.round(height * aspect)), height }, box)
  const scale = Math.min(box.width / Math.max(1, image.width), box.height / Math.max(1, image.height))
  const side = (length: number) => Math.max(1, Math.round(length * scale))
  return centerIn({ width: side(image.width), height: side(image.height) }, box)
}
