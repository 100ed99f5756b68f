import type { NodeRecord } from '../../../../../engine/index.ts'

/** The arc of an ellipse as the panel shows it. */
export interface Arc {
  /** The angle at which the arc starts, in degrees. */
  start: number
  /** The length of the arc, in percent of a full turn. */
  sweep: number
  /** The radius of the hole, in percent of the ellipse's radius. */
  ratio: number
}
const TURN = Math.PI * 2

export function readArc(node: NodeRecord): Arc {
  const { startingAngle = 0, endingAngle = TURN, innerRadius = 0 } = node.arcData ?? {}
  return {
    start: (startingAngle * 360) / TURN,
    sweep: ((endingAngle - startingAngle) * 100) / TURN,
    ratio: innerRadius * 100,
  }
}

export function toArcData({ start, sweep, ratio }: Arc) {
  const startingAngle = (start * TURN) / 360
  return { startingAngle, endingAngle: startingAngle + (sweep * TURN) / 100, innerRadius: ratio / 100 }
}
