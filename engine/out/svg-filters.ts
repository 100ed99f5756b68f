import type { Effect } from '../../src/shared/schema/index.ts'
import type { Layer, Matrix } from '../layer.ts'
import { sigma } from '../look/effects.ts'
import { outline } from '../look/outline.ts'
import { isOpaque } from '../look/paints.ts'
import { castsOutline } from '../look/shadows.ts'
import { num as n } from './svg-markup.ts'

/** The parts of an SVG filter for a layer's shadows and even blurs; `m` takes its space to the file's. */
export function filterParts(layer: Layer, effects: readonly Effect[], m: Matrix): string[] {
  const scale = Math.sqrt(Math.abs(m.m00 * m.m11 - m.m01 * m.m10))
  // As on the canvas: such a shape throws its shadow whole, however thin its fill, and only plain ones spread it.
  const whole = castsOutline(layer)
  const spreads = whole && (outline(layer).box !== null || outline(layer).oval)
  // Cutting the shadow out under an opaque fill would only leave a light seam.
  const covered = whole && layer.get('fillPaints').some(isOpaque)
  const thin = whole && !covered
  const shape = thin ? 'shape' : 'SourceAlpha'
  const hard =
    '<feColorMatrix in="SourceAlpha" type="matrix" values="0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 127 0" result="shape"/>'
  const parts: string[] = thin ? [hard] : []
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
    const dx = n(m.m00 * x + m.m01 * y)
    const dy = n(m.m10 * x + m.m11 * y)
    const spread = spreads ? (e.spread ?? 0) * scale * (inner ? -1 : 1) : 0
    let last = shape
    if (spread) {
      const operator = spread > 0 ? 'dilate' : 'erode'
      parts.push(
        `<feMorphology in="${last}" operator="${operator}" radius="${n(Math.abs(spread))}" result="spread${i}"/>`,
      )
      last = `spread${i}`
    }
    const alpha = inner ? `0 0 0 ${n(-a)} ${n(a)}` : `0 0 0 ${n(a)} 0`
    parts.push(
      `<feOffset in="${last}" dx="${dx}" dy="${dy}"/>`,
      `<feColorMatrix type="matrix" values="0 0 0 0 ${n(r)} 0 0 0 0 ${n(g)} 0 0 0 0 ${n(b)} ${alpha}"/>`,
      `<feGaussianBlur stdDeviation="${deviation}" result="soft${i}"/>`,
    )
    if (inner || !(e.showShadowBehindNode || covered)) {
      const operator = inner ? 'in' : 'out'
      parts.push(`<feComposite in="soft${i}" in2="${shape}" operator="${operator}" result="shadow${i}"/>`)
    } else parts.push(`<feOffset in="soft${i}" result="shadow${i}"/>`)
    ;(inner ? above : below).push(`shadow${i}`)
  })
  const nodes = [...below, source, ...above].map((name) => `<feMergeNode in="${name}"/>`)
  return [...parts, '<feMerge>', ...nodes, '</feMerge>']
}
