import { multiply, rotation, transformPoint } from '../../src/shared/geometry/matrix.ts'
import type { NodeChange } from '../../src/shared/schema/index.ts'

type Fields = Partial<NodeChange>

/**
 * Returns the layer fields to change for a variable's value, for bindings whose result also depends on the layer's
 * current position or shape, such as its rotation. Returns null for other bindings and unsuitable values.
 */
export function geometryFieldsForValue(
  variableField: string,
  value: unknown,
  rec: Readonly<NodeChange>,
): Fields | null {
  if (variableField === 'HYPERLINK') return typeof value === 'string' ? { hyperlink: { url: value } } : null
  if (typeof value !== 'number' || !Number.isFinite(value)) return null
  const share = Math.min(1, Math.max(0, value))
  const matrix = rec.transform ?? { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 }
  switch (variableField) {
    case 'X_POSITION':
      return { transform: { ...matrix, m02: value } }
    case 'Y_POSITION':
      return { transform: { ...matrix, m12: value } }
    case 'ROTATION': {
      // Rotates about the layer's centre and keeps scaling and mirroring
      const { x, y } = rec.size ?? { x: 0, y: 0 }
      const middle = transformPoint(matrix, x / 2, y / 2)
      // Measure the angle at the layer's upper edge, even if the layer is mirrored, because stored designs use this
      // convention
      const now = Math.atan2(-matrix.m10, matrix.m00)
      const turn = rotation(now - (value * Math.PI) / 180, middle.x, middle.y)
      return { transform: multiply(turn, matrix) }
    }
    case 'POLYGON_COUNT':
      return { count: Math.min(60, Math.max(3, Math.round(value))) }
    case 'STAR_INNER_SCALE':
      return { starInnerScale: share }
    case 'ARC_DATA_STARTING_ANGLE':
      return { arcData: { ...rec.arcData, startingAngle: (value * Math.PI) / 180 } }
    case 'ARC_DATA_ENDING_ANGLE':
      return { arcData: { ...rec.arcData, endingAngle: (value * Math.PI) / 180 } }
    case 'ARC_DATA_INNER_RADIUS':
      return { arcData: { ...rec.arcData, innerRadius: share } }
    case 'PATH_TRIM_START':
      return { pathTrim: { value: { x: share, y: rec.pathTrim?.value?.y ?? 1 } } }
    case 'PATH_TRIM_END':
      return { pathTrim: { value: { x: rec.pathTrim?.value?.x ?? 0, y: share } } }
  }
  return null
}
