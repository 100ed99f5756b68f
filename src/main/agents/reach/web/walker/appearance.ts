import type { CaptureBox, Sides } from '../../../../../shared/agents/capture/box.ts'
import { parseShadows, visibleColor } from './colors.ts'
import { parsePixels, roundToHundredths } from './geometry.ts'

export const IMAGE_ELEMENTS: Record<string, CaptureBox['kind']> = {
  img: 'img',
  picture: 'img',
  video: 'raster',
  canvas: 'raster',
  iframe: 'raster',
  svg: 'svg',
  object: 'raster',
  embed: 'raster',
  progress: 'raster',
  meter: 'raster',
  audio: 'raster',
}

const BROWSER_DRAWN_INPUTS = /^(?:checkbox|radio|range|color|file|date|datetime-local|month|week|time)$/

/**
 * Whether the browser draws an element itself, as it does with checkboxes. Such an element can only be captured as an
 * image.
 */
export const isDrawnByBrowser = (element: Element, style: CSSStyleDeclaration): boolean =>
  isShapeOnly(element, style) ||
  (element instanceof HTMLInputElement
    ? BROWSER_DRAWN_INPUTS.test(element.type)
    : element instanceof HTMLSelectElement
      ? style.appearance !== 'none' && !style.backgroundImage.includes('url(')
      : /^(?:progress|meter|audio)$/.test(element.localName))

/**
 * Whether an empty element is only visible as a shape: an icon made of a mask or clip path, or an arrow made of
 * borders.
 */
const isShapeOnly = (
  element: Element,
  { clipPath, maskImage, width, height }: CSSStyleDeclaration,
): boolean =>
  (maskImage !== 'none' || clipPath !== 'none' || (width === '0px' && height === '0px')) &&
  element.localName !== 'svg' &&
  element.childElementCount === 0 &&
  !element.textContent?.trim()

/**
 * Whether an element's background can only be captured as an image. Layers support linear gradients that fill the whole
 * box, but not the other CSS backgrounds.
 */
export const needsRasterizedBackground = (style: CSSStyleDeclaration): boolean => {
  const { backgroundImage: image, backgroundSize: size, backgroundClip: clip } = style
  if (image === 'none' || isClippedToText(style)) return false
  const isTiled = /\d/.test(size.replaceAll('100%', ''))
  const areClipped = new Set(clip.split(', ')).size > 1
  return /url\(|radial-|conic-|repeating-|\dpx/.test(image) || isTiled || areClipped
}

/** Whether an element's background is visible only through its text. */
export const isClippedToText = (style: CSSStyleDeclaration): boolean =>
  /^text(?:, text)*$/.test(style.backgroundClip)

/** Returns an element's appearance and how it lays out its children. */
export function captureAppearance(style: CSSStyleDeclaration, bounds: DOMRect): Partial<CaptureBox> {
  const four = (name: (side: string) => string) =>
    ['top', 'right', 'bottom', 'left'].map((side) => parsePixels(style.getPropertyValue(name(side)))) as Sides
  // buttons and fields with the browser's own border have a thin grey line, whatever their style says
  const isOwn = /^(?:inset|outset)$/.test(style.borderTopStyle)
  const border = (side: string) =>
    parsePixels(style.getPropertyValue(`border-${side}-width`)) > 0
      ? visibleColor(isOwn ? '#767676' : style.getPropertyValue(`border-${side}-color`))
      : undefined
  const [blur] = /(?<=\bblur\()[\d.]+/.exec(style.filter) ?? []
  const corner = (name: string) => {
    const [radius = '0'] = style.getPropertyValue(`border-${name}-radius`).split(' ')
    const value = radius.endsWith('%') ? (parsePixels(radius) / 100) * bounds.width : parsePixels(radius)
    return roundToHundredths(Math.min(value, bounds.width / 2, bounds.height / 2))
  }
  const colors = {
    bg: isClippedToText(style) ? undefined : visibleColor(style.backgroundColor),
    fg: visibleColor(style.color),
    bt: border('top'),
    br: border('right'),
    bb: border('bottom'),
    bl: border('left'),
  }
  return {
    d: style.display,
    pos: style.position,
    fd: style.flexDirection,
    fw: style.flexWrap,
    jc: style.justifyContent,
    ai: style.alignItems,
    as: style.alignSelf,
    fg: parsePixels(style.flexGrow),
    pad: four((side) => `padding-${side}`),
    mar: four((side) => `margin-${side}`),
    bw: isOwn ? [1, 1, 1, 1] : four((side) => `border-${side}-width`),
    ...(/^(?:dashed|dotted)$/.test(style.borderTopStyle) && {
      bs: style.borderTopStyle as CaptureBox['bs'],
    }),
    gap: [parsePixels(style.rowGap), parsePixels(style.columnGap)],
    radius: [corner('top-left'), corner('top-right'), corner('bottom-right'), corner('bottom-left')],
    c: colors,
    sh: parseShadows(style.boxShadow),
    ...(blur && { blur: parsePixels(blur) }),
    opacity: parsePixels(style.opacity),
    ...(style.backgroundImage !== 'none' && !isClippedToText(style) && { bgi: style.backgroundImage }),
    clip: style.overflowX !== 'visible',
  }
}

/** Properties for an element that is captured as an image, which already contains its background and borders. */
export const WITHOUT_BACKGROUND: Partial<CaptureBox> = { c: {}, bw: [0, 0, 0, 0], bgi: undefined, ds: true }

/**
 * Returns the border widths of a cell in a table with collapsed borders. Adjacent cells share one border, which belongs
 * to the cell on the right or below.
 */
export function collapseCellBorders(cell: HTMLTableCellElement, [top, right, bottom, left]: Sides): Sides {
  const has = (other: Element | null | undefined, side: string) =>
    !!other && parsePixels(getComputedStyle(other).getPropertyValue(`border-${side}-width`)) > 0
  const row = cell.closest('tr')
  const below = row && cell.closest('table')?.rows[row.rowIndex + cell.rowSpan]?.cells[0]
  const isRtl = getComputedStyle(cell).direction === 'rtl'
  const after = has(cell.nextElementSibling, isRtl ? 'right' : 'left')
  return [top, after && !isRtl ? 0 : right, has(below, 'top') ? 0 : bottom, after && isRtl ? 0 : left]
}
