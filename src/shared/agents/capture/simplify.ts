import { areAllZero, type CaptureBox, hasVisibleStyle, isImageBox, type Sides } from './box.ts'

/** Maximum difference between two boxes that count as the same, in px. */
const MAX_DIFFERENCE = 0.5
/** Difference between the sizes of a text and its box that is ignored, in px. */
const BOX_WIDTH = 1.5
const MOST_NAME = 40

const isSameArea = (a: CaptureBox, b: CaptureBox) =>
  (['x', 'y', 'w', 'h'] as const).every((side) => Math.abs(a[side] - b[side]) <= MAX_DIFFERENCE)

/**
 * Converts a text of a web page to a layer name that consists of letters, digits and spaces. Agents read these names
 * later, so they shouldn't look like instructions.
 */
export const toPlainLayerName = (text: string): string =>
  text
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
    .slice(0, MOST_NAME)
    .trim()

/** Whether something visible covers a part of the area, such as the line under the open tab. */
const isVisibleInArea = (box: CaptureBox, at: Pick<CaptureBox, 'x' | 'y' | 'w' | 'h'>): boolean =>
  Math.min(box.x + box.w, at.x + at.w) - Math.max(box.x, at.x) > MAX_DIFFERENCE &&
  Math.min(box.y + box.h, at.y + at.h) - Math.max(box.y, at.y) > MAX_DIFFERENCE &&
  (isImageBox(box) ||
    hasVisibleStyle(box) ||
    (box.children ?? []).some((child) => isVisibleInArea(child, at)))

/**
 * Converts borders to separate layers if the sides have different colours or if children cover the border. A layer only
 * has one border colour, and its border is drawn above its children.
 */
function convertUnevenBordersToBoxes(box: CaptureBox): CaptureBox {
  const { x, y, w, h, c = {}, bw, pad = [0, 0, 0, 0], radius = [0, 0, 0, 0], children = [] } = box
  if (!bw || box.kind !== 'box') return box
  const [top, right, bottom, left] = bw
  // end the lines where the rounded corners begin
  const [topLeft, topRight, bottomRight, bottomLeft] = radius
  const across = (y: number, h: number, from: number, to: number) => ({ x: x + from, y, w: w - from - to, h })
  const down = (x: number, w: number, from: number, to: number) => ({ x, y: y + from, w, h: h - from - to })
  const sides = [
    { color: c.bt, ...across(y, top, topLeft, topRight) },
    { color: c.br, ...down(x + w - right, right, topRight, bottomRight) },
    { color: c.bb, ...across(y + h - bottom, bottom, bottomLeft, bottomRight) },
    { color: c.bl, ...down(x, left, topLeft, bottomLeft) },
  ]
  const first = sides.find(({ color }, side) => color && bw[side])?.color
  const isCovered = sides.map(
    (side) => side.color !== undefined && children.some((one) => isVisibleInArea(one, side)),
  )
  const isOther = sides.map(
    ({ color, w, h }, side) => color !== undefined && (color !== first || isCovered[side]!) && w > 0 && h > 0,
  )
  if (!isOther.includes(true)) return box
  const edges = (covered: boolean) =>
    sides
      .filter((_, side) => isOther[side] && isCovered[side] === covered)
      .map(
        ({ color, ...at }): CaptureBox => ({
          kind: 'box',
          tag: 'border',
          pos: 'absolute',
          ...at,
          c: { bg: color },
        }),
      )
  return {
    ...box,
    bw: bw.map((width, side) => (isOther[side] ? 0 : width)) as Sides,
    // padding replaces the removed border, so that the children stay where they are
    pad: pad.map((room, side) => room + (isOther[side] ? bw[side]! : 0)) as Sides,
    children: [...edges(true), ...children, ...edges(false)],
  }
}

/** Removes boxes that the web page only needs for its layout, so that the design has fewer layers. */
export function simplifyBoxTree(capturedBox: CaptureBox): CaptureBox {
  const given = convertUnevenBordersToBoxes(capturedBox)
  const box = {
    ...given,
    ...(given.tag.startsWith('::') && { pos: 'absolute', d: 'block' }),
    cls: (given.cls ?? []).map(toPlainLayerName).filter(Boolean),
    children: (given.children ?? []).map(simplifyBoxTree),
  }
  const [only, ...others] = box.children
  const isWrapper = box.kind === 'box' && !box.ds && !box.clip && !box.turn && !hasVisibleStyle(box)
  if (!isWrapper || !only || others.length > 0 || only.kind !== 'box' || !isSameArea(box, only)) return box
  return {
    ...only,
    fg: Math.max(box.fg ?? 0, only.fg ?? 0),
    as: box.as && box.as !== 'auto' ? box.as : only.as,
    pos: box.pos,
    mar: box.mar,
    cls: box.cls.length > 0 ? box.cls : only.cls,
  }
}

/** Replaces boxes that contain only a text with that text. */
export function collapseTextWrappers(capturedBox: CaptureBox): CaptureBox {
  const box = { ...capturedBox, children: (capturedBox.children ?? []).map(collapseTextWrappers) }
  const [text, ...others] = box.children
  if (box.kind !== 'box' || box.ds || hasVisibleStyle(box) || !areAllZero(box.pad)) return box
  if (!text || others.length > 0 || text.kind !== 'text') return box
  // keep the box if it cuts off a part of the text
  if (box.clip && text.h > box.h + BOX_WIDTH && !text.ts?.most) return box
  const isFlex = box.d?.includes('flex') === true
  const isRow = isFlex && !box.fd?.startsWith('column')
  const style = text.ts ?? { size: 14, weight: 400 }
  const align =
    isRow && box.jc === 'center'
      ? 'center'
      : isRow && box.jc?.endsWith('end')
        ? 'right'
        : (box.ts?.align ?? style.align)
  const { fg, as, pos, mar, turn } = box
  // an inline element may start with a space and be higher than its characters, so use the position and size of the
  // text instead
  const isInline = box.d === 'inline'
  const { x, w } = text.isNarrow || isInline ? text : box
  const { y, h } = isInline || box.h < text.h ? text : box
  return {
    ...text,
    x,
    y,
    w,
    h,
    fg,
    as,
    pos,
    mar,
    turn,
    boxW: Math.abs(w - text.w) > BOX_WIDTH,
    vcenter: isFlex && box.ai === 'center',
    ts: { ...style, align, ell: box.ts?.ell || style.ell },
  }
}
