/*
 * Builds the primitives of an SVG filter by walking the effects in order. Blurs chain onto the
 * running source picture, while shadows start from the shape's alpha and are collected in two
 * lists, one below and one above it. A final merge stacks these around the source.
 */
import type { Effect } from '../../src/shared/schema/index.ts'
import { sigma } from '../look/effects.ts'

/**
 * Three decimals at most; NaN becomes 0, so no attribute holds an invalid number.
 */
const n = (v: number): string => String(Math.round(v * 1000) / 1000 || 0)

/**
 * The parts of an SVG filter for shadows and even blurs; `scale` turns layer units into file units. Offsets are
 * given in the layer's own axes, which are the file's for all but turned layers.
 */
export function filterParts(
  effects: readonly Effect[],
  scale: number,
  turn: number,
  /** The shape throws its shadow whole, however thin its fill */
  whole: boolean,
): string[] {
  const shape = whole ? 'shape' : 'SourceAlpha'
  // Alpha is multiplied by 127 and clamped to 1: a fill at 0.02 gives 2.54, hence a solid shape.
  const hard =
    '<feColorMatrix in="SourceAlpha" type="matrix" values="0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 127 0" result="shape"/>'
  const parts: string[] = whole ? [hard] : []
  const below: string[] = []
  const above: string[] = []
  let source = 'SourceGraphic'
  effects.forEach((e, i) => {
    const deviation = n(sigma(e.radius) * scale)
    if (e.type === 'FOREGROUND_BLUR') {
      parts.push(`<feGaussianBlur in="${source}" stdDeviation="${deviation}" result="blur${i}"/>`)
      source = `blur${i}`
      return
    }
    const inner = e.type === 'INNER_SHADOW'
    const { r = 0, g = 0, b = 0, a = 0.25 } = e.color ?? {}
    const x = e.offset?.x ?? 0
    const y = e.offset?.y ?? 0
    const dx = n((x * Math.cos(turn) - y * Math.sin(turn)) * scale)
    const dy = n((x * Math.sin(turn) + y * Math.cos(turn)) * scale)
    // An inner shadow grows as the shape shrinks: spread 4 at scale 2 becomes -8, an erosion by 8.
    const spread = (e.spread ?? 0) * scale * (inner ? -1 : 1)
    let last = shape
    if (spread) {
      const operator = spread > 0 ? 'dilate' : 'erode'
      parts.push(
        `<feMorphology in="${last}" operator="${operator}" radius="${n(Math.abs(spread))}" result="spread${i}"/>`,
      )
      last = `spread${i}`
    }
    // Inner shadows invert the alpha, a - a × alpha: opaque pixels turn to 0, empty ones to a.
    const alpha = inner ? `0 0 0 ${n(-a)} ${n(a)}` : `0 0 0 ${n(a)} 0`
    parts.push(
      `<feOffset in="${last}" dx="${dx}" dy="${dy}"/>`,
      `<feColorMatrix type="matrix" values="0 0 0 0 ${n(r)} 0 0 0 0 ${n(g)} 0 0 0 0 ${n(b)} ${alpha}"/>`,
      `<feGaussianBlur stdDeviation="${deviation}" result="soft${i}"/>`,
    )
    // 'in' keeps an inner shadow within the shape; 'out' removes a drop shadow beneath it, which a
    // see-through fill would reveal.
    if (inner || !e.showShadowBehindNode) {
      const operator = inner ? 'in' : 'out'
      parts.push(`<feComposite in="soft${i}" in2="${shape}" operator="${operator}" result="shadow${i}"/>`)
    } else parts.push(`<feOffset in="soft${i}" result="shadow${i}"/>`)
    ;(inner ? above : below).push(`shadow${i}`)
  })
  const nodes = [...below, source, ...above].map((name) => `<feMergeNode in="${name}"/>`)
  return [...parts, `<feMerge>${nodes.join('')}</feMerge>`]
}
