import { BORDER_FIELDS, effectiveSideWeight, valueOrDefault } from '../document/default-values.ts'
import { hasCorners, isDesign } from '../document/layer-kinds.ts'
import { boundsOfLayer, IDENTITY_MATRIX, invert, multiply } from '../geometry/matrix.ts'
import { isGradient } from '../look/gradient.ts'
import type { EngineNodeChange, EnginePaint } from '../schema/index.ts'
import { cornerRadiiOf } from './box.ts'
import { createCssVariableWriter } from './code-variables.ts'
import { backgroundCss, blendCss, paintAsCssColor } from './css-paints.ts'
import { type CssDecl, type CssPseudoElement, type InspectInput, layerSize } from './inspection.ts'
import { formatPixels, formatShortNumber } from './numbers.ts'
import { visiblePaints } from './paints.ts'

/**
 * Joins the CSS values for the sides of a box (top, right, bottom, left) or for rows and columns. Values that CSS
 * derives from the others are left out, so "4px 8px 4px 8px" becomes "4px 8px".
 */
export function cssShorthand(values: readonly string[]): string {
  const short = [...values]
  if (short.length === 4 && short[3] === short[1]) short.pop()
  if (short.length === 3 && short[2] === short[0]) short.pop()
  if (short.length === 2 && short[1] === short[0]) short.pop()
  return short.join(' ')
}

const turnOf = ({ rotation = 0 }: EnginePaint) => ((rotation % 360) + 360) % 360

/**
 * Returns the index of the topmost fill if it is a rotated or transparent image, and otherwise -1. CSS backgrounds
 * can't be rotated or transparent, so such an image is shown by a pseudo-element.
 */
export function pseudoElementFillIndex({ fillPaints = [] }: EngineNodeChange): number {
  const at = fillPaints.findLastIndex(({ visible }) => visible !== false)
  const paint = fillPaints[at]
  if (paint?.type !== 'IMAGE' || blendCss(paint) !== 'normal') return -1
  const turn = turnOf(paint)
  const keepsItsMiddle = (paint.imageScaleMode ?? 'FILL') === 'FILL' || paint.imageScaleMode === 'FIT'
  if (turn % 90 || (turn && !keepsItsMiddle)) return -1
  return turn || (paint.opacity ?? 1) !== 1 ? at : -1
}

/**
 * Returns the gradient of a layer's border if a pseudo-element can show it, and otherwise null. A pseudo-element can't
 * show a border outside a layer that clips its contents.
 */
export function pseudoElementBorderPaint(node: EngineNodeChange, clipsContent: boolean): EnginePaint | null {
  const paint = visiblePaints(node.strokePaints)[0]
  if (!paint || !isGradient(paint) || !paint.stops?.length || node.dashPattern?.length) return null
  return clipsContent && valueOrDefault(node, 'strokeAlign') !== 'INSIDE' ? null : paint
}

/**
 * Whether a frame's border must be drawn by a pseudo-element. As an outline of the frame itself, it would be covered by
 * absolutely positioned children.
 */
export const needsPseudoElementBorder = ({ node, holdsPlaced }: InspectInput): boolean =>
  !!holdsPlaced &&
  isDesign(node) &&
  !node.bordersTakeSpace &&
  !node.borderStrokeWeightsIndependent &&
  valueOrDefault(node, 'strokeAlign') === 'INSIDE'

/** Returns pseudo-elements for images and borders that the CSS of the layer itself can't express. */
export function createPseudoElements(
  input: InspectInput,
  clipsContent: boolean,
  isPositioned: boolean,
): CssPseudoElement[] {
  const { node } = input
  const found: CssPseudoElement[] = []
  const add = (name: string, selector: string, decls: Record<string, string | null>) => {
    const all = { content: '""', position: 'absolute', ...decls }
    found.push({
      name,
      selector,
      decls: Object.entries(all).flatMap(([property, value]): CssDecl[] => {
        const hint = property === 'position' && !isPositioned ? { id: 'parent_not_positioned' } : undefined
        return value ? [{ property, value, hint }] : []
      }),
    })
  }
  /**
   * Returns the layer's corner radii for a pseudo-element, which may be rotated by some quarter turns or extend beyond
   * the layer by `out` pixels.
   */
  const radius = (quarters: number, out: number): string | null => {
    if (node.type === 'ELLIPSE') return '50%'
    const corners = hasCorners(node) && cornerRadiiOf(node)
    if (!corners) return null
    const radii = [corners.tl, corners.tr, corners.br, corners.bl].map((each) => (each ? each + out : 0))
    return cssShorthand(radii.map((_, i) => formatPixels(radii[(i + quarters) % 4])))
  }

  const at = pseudoElementFillIndex(node)
  if (at >= 0) {
    const paint = node.fillPaints![at]
    const { x, y } = layerSize(node)
    const turn = turnOf(paint)
    const lies = turn % 180 !== 0
    add('Picture', '&::before', {
      'z-index': '-1',
      ...(lies
        ? {
            left: formatPixels((x - y) / 2),
            top: formatPixels((y - x) / 2),
            width: formatPixels(y),
            height: formatPixels(x),
          }
        : { inset: formatPixels(0) }),
      'border-radius': radius(turn / 90, 0),
      background: backgroundCss(paint, input, at, lies ? { x: y, y: x } : { x, y }, true),
      opacity: (paint.opacity ?? 1) === 1 ? null : formatShortNumber(paint.opacity!),
      transform: turn ? `rotate(${formatShortNumber(turn)}deg)` : null,
    })
  }

  const border = pseudoElementBorderPaint(node, clipsContent)
  const widths = BORDER_FIELDS.map((side) => effectiveSideWeight(node, side))
  if (border && widths.some((width) => width > 0)) {
    const align = valueOrDefault(node, 'strokeAlign')
    const out = widths.map((width) => (align === 'INSIDE' ? 0 : align === 'CENTER' ? width / 2 : width))
    add('Border', '&::after', {
      inset: cssShorthand(out.map((by) => formatPixels(-by))),
      padding: cssShorthand(widths.map(formatPixels)),
      'border-radius': radius(0, Math.max(...out)),
      background: backgroundCss(
        border,
        input,
        node.strokePaints!.indexOf(border),
        layerSize(node),
        true,
        'strokePaints',
      ),
      // Hides the area inside the padding, so that only the border is visible.
      mask: 'linear-gradient(#000 0 0) content-box exclude, linear-gradient(#000 0 0)',
      'pointer-events': 'none',
    })
  }
  const stroke = border ? undefined : visiblePaints(node.strokePaints)[0]
  if (stroke && needsPseudoElementBorder(input) && valueOrDefault(node, 'strokeWeight') > 0) {
    const write = createCssVariableWriter(input)
    const { value } = paintAsCssColor(stroke, input, 'strokePaints', node.strokePaints!.indexOf(stroke))
    const width = write('STROKE_WEIGHT', formatPixels(valueOrDefault(node, 'strokeWeight')))
    add('Border', '&::after', {
      inset: formatPixels(0),
      border: `${width} ${node.dashPattern?.length ? 'dashed' : 'solid'} ${value}`,
      'border-radius': radius(0, 0),
      'pointer-events': 'none',
    })
  }
  return found
}

/** Returns the CSS for the mask that applies to a layer, in the layer's own coordinates. */
export function maskCss(
  node: EngineNodeChange,
  mask: EngineNodeChange,
): ['clip-path' | 'mask', value: string] {
  const m = multiply(invert(node.transform ?? IDENTITY_MATRIX), mask.transform ?? IDENTITY_MATRIX)
  const size = layerSize(mask)
  const upright = [m.m00 - 1, m.m11 - 1, m.m01, m.m10].every((off) => Math.abs(off) < 1e-4)
  const [fill, more] = visiblePaints(mask.fillPaints)
  const isWhole =
    fill &&
    !more &&
    fill.type === 'SOLID' &&
    (fill.color?.a ?? 1) * (fill.opacity ?? 1) * (mask.opacity ?? 1) === 1
  const isPlain =
    upright &&
    isWhole &&
    mask.maskType !== 'LUMINANCE' &&
    !visiblePaints(mask.strokePaints).length &&
    !mask.effects?.length
  if (isPlain && mask.type === 'ELLIPSE' && !mask.arcData) {
    const [x, y] = [size.x / 2, size.y / 2]
    return [
      'clip-path',
      `ellipse(${formatPixels(x)} ${formatPixels(y)} at ${formatPixels(m.m02 + x)} ${formatPixels(m.m12 + y)})`,
    ]
  }
  if (isPlain && (mask.type === 'RECTANGLE' || mask.type === 'ROUNDED_RECTANGLE')) {
    const own = layerSize(node)
    const sides = [m.m12, own.x - m.m02 - size.x, own.y - m.m12 - size.y, m.m02]
    const corners = cornerRadiiOf(mask)
    const radii = corners && cssShorthand([corners.tl, corners.tr, corners.br, corners.bl].map(formatPixels))
    return ['clip-path', `inset(${cssShorthand(sides.map(formatPixels))}${radii ? ` round ${radii}` : ''})`]
  }
  const box = boundsOfLayer(m, size)
  const mode = mask.maskType === 'LUMINANCE' ? ' luminance' : ''
  const place = `${formatPixels(box.x)} ${formatPixels(box.y)} / ${formatPixels(box.width)} ${formatPixels(box.height)}`
  return ['mask', `url(<path-to-mask>) ${place} no-repeat${mode}`]
}
