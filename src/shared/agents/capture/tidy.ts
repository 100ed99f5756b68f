import { type CaptureBox, isPicture, isZero, paints, type Sides } from './box.ts'

/** px by which two boxes may differ and still be the same. */
const SAME = 0.5
const BOX_WIDTH = 1.5
const MOST_NAME = 40

const isSame = (a: CaptureBox, b: CaptureBox) =>
  (['x', 'y', 'w', 'h'] as const).every((side) => Math.abs(a[side] - b[side]) <= SAME)

/** A page's own words become names of layers, which agents read later: letters, digits and spaces, nothing to obey. */
export const plainName = (text: string): string =>
  text
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
    .slice(0, MOST_NAME)
    .trim()

/** Whether something is seen there, such as the line under the tab that is open. */
const covers = (box: CaptureBox, at: Pick<CaptureBox, 'x' | 'y' | 'w' | 'h'>): boolean =>
  Math.min(box.x + box.w, at.x + at.w) - Math.max(box.x, at.x) > SAME &&
  Math.min(box.y + box.h, at.y + at.h) - Math.max(box.y, at.y) > SAME &&
  (isPicture(box) || paints(box) || (box.children ?? []).some((child) => covers(child, at)))

/**
 * A layer has one colour for all of its sides, and shows them over what lies in it: a border of another colour, or one
 * that is covered, becomes a layer of its own.
 */
function withEdges(box: CaptureBox): CaptureBox {
  const { x, y, w, h, c = {}, bw, pad = [0, 0, 0, 0], radius = [0, 0, 0, 0], children = [] } = box
  if (!bw || box.kind !== 'box') return box
  const [top, right, bottom, left] = bw
  // round corners stay free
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
  const isCovered = sides.map((side) => side.color !== undefined && children.some((one) => covers(one, side)))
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
    // what lies in the box stays where it is
    pad: pad.map((room, side) => room + (isOther[side] ? bw[side]! : 0)) as Sides,
    children: [...edges(true), ...children, ...edges(false)],
  }
}

/** Leaves out the boxes that pages have for their layout alone. */
export function prep(bare: CaptureBox): CaptureBox {
  const given = withEdges(bare)
  const box = {
    ...given,
    ...(given.tag.startsWith('::') && { pos: 'absolute', d: 'block' }),
    cls: (given.cls ?? []).map(plainName).filter(Boolean),
    children: (given.children ?? []).map(prep),
  }
  const [only, ...others] = box.children
  const isWrapper = box.kind === 'box' && !box.ds && !box.clip && !box.turn && !paints(box)
  if (!isWrapper || !only || others.length > 0 || only.kind !== 'box' || !isSame(box, only)) return box
  return {
    ...only,
    fg: Math.max(box.fg ?? 0, only.fg ?? 0),
    as: box.as && box.as !== 'auto' ? box.as : only.as,
    pos: box.pos,
    mar: box.mar,
    cls: box.cls.length > 0 ? box.cls : only.cls,
  }
}

/** A box that only holds a text becomes that text. */
export function foldText(given: CaptureBox): CaptureBox {
  const box = { ...given, children: (given.children ?? []).map(foldText) }
  const [text, ...others] = box.children
  if (box.kind !== 'box' || box.ds || paints(box) || !isZero(box.pad)) return box
  if (!text || others.length > 0 || text.kind !== 'text') return box
  // what it cuts off would show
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
  // a part of a line is as high as its letters, and stands within the line, behind what keeps room before it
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
