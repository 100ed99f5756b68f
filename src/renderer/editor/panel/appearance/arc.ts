import type { NodeRecord } from '../../../../../engine/index.ts'

/** An ellipse's arc as people think of it: where it starts, how much of the way round, how wide the hole. */
export interface Arc {
  /** In degrees. */
  start: number
  /** In percent of the whole way round. */
  sweep: number
  /** In percent of the radius. */
  ratio: number
}
const TURN = Math.PI * 2

export function arcFields(node: NodeRecord): Arc {
  const { startingAngle = 0, endingAngle = TURN, innerRadius = 0 } = node.arcData ?? {}
  return {
    start: (startingAngle * 360) / TURN,
    sweep: ((endingAngle - startingAngle) * 100) / TURN,
    ratio: innerRadius * 100,
  }
}

export function arcFromFields({ start, sweep, ratio }: Arc) {
  const startingAngle = (start * TURN) / 360
  return { startingAngle, endingAngle: startingAngle + (sweep * TURN) / 100, innerRadius: ratio / 100 }
}
