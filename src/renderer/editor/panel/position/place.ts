import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  apply,
  IDENTITY,
  invert,
  type Matrix,
  multiply,
  placedBox,
  rotation,
  settleTurn,
} from '../../../../shared/geometry/matrix.ts'
import type { EditorController } from '../../controller/controller.ts'
import { groupChain } from '../../controller/geometry.ts'

/**
 * Place and turn of a layer as the panel shows them: within the frame that holds it, groups looked through.
 * Degrees count against the clock.
 */
type Axis = 'x' | 'y'
type Reader = Pick<EditorController, 'store'>

function placed(ed: Reader, node: NodeRecord): Matrix {
  const chain = groupChain(ed, node)
  const transform = node.transform ?? IDENTITY
  return chain === IDENTITY ? transform : multiply(chain, transform)
}

/** A mirrored layer begins at the edge where people see it begin, not at the one that was its first. */
export function positionOf(ed: Reader, node: NodeRecord, axis: Axis): number {
  const m = placed(ed, node)
  const size = node.size ?? { x: 0, y: 0 }
  const isUpright = Math.abs(m.m01) < 1e-6 && Math.abs(m.m10) < 1e-6
  const corner = isUpright ? placedBox(m, size) : apply(m, size.x, 0)
  return isMirrored(m) ? corner[axis] : axis === 'x' ? m.m02 : m.m12
}

export const isMirrored = ({ m00, m01, m10, m11 }: Matrix): boolean => m00 * m11 < m01 * m10

/**
 * How far a layer is turned, in degrees against the clock. What is mirrored sideways isn't turned: of such a layer it
 * counts where its lower edge points. Variables, plugins and agents go by its upper edge, as stored designs do.
 */
export function degreesOf(m: Matrix): number {
  const turn = isMirrored(m) ? Math.atan2(m.m01, m.m11) : Math.atan2(-m.m10, m.m00)
  return normalDegrees((turn * 180) / Math.PI) + 0
}

export const rotationOf = (ed: Reader, node: NodeRecord): number => degreesOf(placed(ed, node))

/** Above -180, up to 180: half a turn is 180, also where a matrix has it a hair past that. */
export const normalDegrees = (degrees: number): number =>
  degrees - 360 * Math.ceil(degrees / 360 - 0.5 - 1e-9)

export const moveTo = (ed: Reader, node: NodeRecord, axis: Axis, value: number): { transform: Matrix } =>
  moveBy(node, groupChain(ed, node), axis, value - positionOf(ed, node, axis))

/** `space`: from the layer's parent to where the axis lies. */
export function moveBy(node: NodeRecord, space: Matrix, axis: Axis, delta: number): { transform: Matrix } {
  const transform = node.transform ?? IDENTITY
  const { m00, m01, m10, m11 } = invert(space)
  const x = delta * (axis === 'x' ? m00 : m01)
  const y = delta * (axis === 'x' ? m10 : m11)
  return { transform: { ...transform, m02: transform.m02 + x, m12: transform.m12 + y } }
}

/** Turns about the layer's middle. */
export function turnTo(ed: Reader, node: NodeRecord, degrees: number): { transform: Matrix } {
  const transform = node.transform ?? IDENTITY
  const { x = 0, y = 0 } = node.size ?? {}
  const chain = groupChain(ed, node)
  const centre = apply(multiply(chain, transform), x / 2, y / 2)
  const by = (-(degrees - rotationOf(ed, node)) * Math.PI) / 180
  const turned = multiply(rotation(by, centre.x, centre.y), multiply(chain, transform))
  return { transform: settleTurn(multiply(invert(chain), turned)) }
}
