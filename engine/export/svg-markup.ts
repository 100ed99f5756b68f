import { formatSvgPath } from '../../src/shared/look/path-data.ts'
import type { Matrix } from '../layer.ts'
import { mixesWithBackground } from '../look/blend.ts'
import type { PaintedArea } from './visitor.ts'

export const formatNumber = (v: number): string => String(Math.round(v * 1000) / 1000 || 0)

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }

/**
 * Escapes text for XML. Control characters become spaces, because most are invalid in XML and a single one makes the
 * whole file unreadable.
 */
export const escapeXml = (text: string): string =>
  text.replace(/[&<>"\0-\x08\x0a-\x1f\ufffe\uffff]/g, (c) => ENTITIES[c] ?? ' ')

export const formatTransform = (m: Matrix): string =>
  `matrix(${[m.m00, m.m10, m.m01, m.m11, m.m02, m.m12].map((v) => Number(v.toPrecision(7))).join(' ')})`

/** Escaped attribute values by name. Attributes that are false, empty or missing aren't written. */
export type Attributes = Record<string, string | false | null | undefined>

export const formatTag = (name: string, attributes: Attributes, end: '>' | '/>' = '/>'): string =>
  `<${name}${Object.entries(attributes)
    .map(([key, value]) => (value ? ` ${key}="${value}"` : ''))
    .join('')}${end}`

export const blendStyle = (mode: string | undefined): string | false =>
  mixesWithBackground(mode) && `mix-blend-mode:${mode?.toLowerCase().replaceAll('_', '-')}`

/**
 * Returns the SVG element for an area. Rectangles and ellipses that aren't rotated have their own elements, so that
 * importing the file creates such layers again.
 */
export function svgElementOf({ plain, path, matrix: m }: PaintedArea): { tag: string; geometry: Attributes } {
  const upright = Math.abs(m.m01) < 1e-6 && Math.abs(m.m10) < 1e-6 && m.m00 > 0 && m.m11 > 0
  if (plain && upright && plain.width > 0 && plain.height > 0) {
    const [x, y] = [m.m02 + plain.x * m.m00, m.m12 + plain.y * m.m11]
    const [w, h] = [plain.width * m.m00, plain.height * m.m11]
    if (plain.oval)
      return {
        tag: 'ellipse',
        geometry: {
          cx: formatNumber(x + w / 2),
          cy: formatNumber(y + h / 2),
          rx: formatNumber(w / 2),
          ry: formatNumber(h / 2),
        },
      }
    if (plain.radius === 0 || Math.abs(m.m00 - m.m11) < 1e-4) {
      const rx = plain.radius > 0 && formatNumber(plain.radius * m.m00)
      return {
        tag: 'rect',
        geometry: {
          x: x !== 0 && formatNumber(x),
          y: y !== 0 && formatNumber(y),
          width: formatNumber(w),
          height: formatNumber(h),
          rx,
        },
      }
    }
  }
  return { tag: 'path', geometry: { d: formatSvgPath(path) } }
}
