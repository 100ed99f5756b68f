import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  boundsOfLayer,
  IDENTITY_MATRIX,
  invert,
  type Matrix,
  multiply,
  rotation,
  roundRotation,
  transformPoint,
} from '../../../../shared/geometry/matrix.ts'
import type { EditorController } from '../../controller/controller.ts'
import { enclosingGroupsTransform } from '../../controller/geometry.ts'

type Axis = 'x' | 'y'
type Reader = Pick<EditorController, 'store'>

/**
 * Returns a layer's transform relative to the frame that contains it. Groups in between are ignored, as everywhere in
 * the panel.
 */
function transformInFrame(ed: Reader, node: NodeRecord): Matrix {
  const chain = enclosingGroupsTransform(ed, node)
  const transform = node.transform ?? IDENTITY_MATRIX
  return chain === IDENTITY_MATRIX ? transform : multiply(chain, transform)
}

/**
 * Returns the x or y position of a layer inside its frame. For a mirrored layer, this is the position of the edge that
 * is on the left or top now, after mirroring.
 */
export function positionInFrame(ed: Reader, node: NodeRecord, axis: Axis): number {
  const m = transformInFrame(ed, node)
  const size = node.size ?? { x: 0, y: 0 }
  const isUpright = Math.abs(m.m01) < 1e-6 && Math.abs(m.m10) < 1e-6
  const corner = isUpright ? boundsOfLayer(m, size) : transformPoint(m, size.x, 0)
  return isMirrored(m) ? corner[axis] : axis === 'x' ? m.m02 : m.m12
}

export const isMirrored = ({ m00, m01, m10, m11 }: Matrix): boolean => m00 * m11 < m01 * m10

/**
 * Returns the rotation of a transform in degrees, counterclockwise, as the panel shows it. It is usually measured on
 * the layer's horizontal axis. For a mirrored layer it is measured on the vertical axis, so that flipping a layer
 * horizontally doesn't show a rotation of 180°. Variables, plugins and agents always measure the horizontal axis, as
 * stored designs do.
 */
export function rotationDegreesOf(m: Matrix): number {
  const turn = isMirrored(m) ? Math.atan2(m.m01, m.m11) : Math.atan2(-m.m10, m.m00)
  return normalizeDegrees((turn * 180) / Math.PI) + 0
}

export const rotationOf = (ed: Reader, node: NodeRecord): number =>
  rotationDegreesOf(transformInFrame(ed, node))

/**
 * Converts an angle to the range above -180° and up to 180°. Half a turn is always 180°, even with a rounding error.
 */
export const normalizeDegrees = (degrees: number): number =>
  degrees - 360 * Math.ceil(degrees / 360 - 0.5 - 1e-9)

export const transformAfterMoveTo = (
  ed: Reader,
  node: NodeRecord,
  axis: Axis,
  newPosition: number,
): { transform: Matrix } =>
  transformAfterMoveBy(
    node,
    enclosingGroupsTransform(ed, node),
    axis,
    newPosition - positionInFrame(ed, node, axis),
  )

/**
 * Returns a layer's transform after moving it by `delta` along an axis. The axis can be that of the page or of a frame
 * around the layer: `parentTransform` converts the coordinates of the layer's parent to those of this page or frame.
 */
export function transformAfterMoveBy(
  node: NodeRecord,
  parentTransform: Matrix,
  axis: Axis,
  delta: number,
): { transform: Matrix } {
  const transform = node.transform ?? IDENTITY_MATRIX
  const { m00, m01, m10, m11 } = invert(parentTransform)
  const x = delta * (axis === 'x' ? m00 : m01)
  const y = delta * (axis === 'x' ? m10 : m11)
  return { transform: { ...transform, m02: transform.m02 + x, m12: transform.m12 + y } }
}

/** Returns the transform that rotates a layer to `newDegrees` around its centre. */
export function transformAfterRotation(
  ed: Reader,
  node: NodeRecord,
  newDegrees: number,
): { transform: Matrix } {
  const transform = node.transform ?? IDENTITY_MATRIX
  const { x = 0, y = 0 } = node.size ?? {}
  const chain = enclosingGroupsTransform(ed, node)
  const centre = transformPoint(multiply(chain, transform), x / 2, y / 2)
  const by = (-(newDegrees - rotationOf(ed, node)) * Math.PI) / 180
  const turned = multiply(rotation(by, centre.x, centre.y), multiply(chain, transform))
  return { transform: roundRotation(multiply(invert(chain), turned)) }
}
