import { type Box, type Point, translation, unionBoxes } from '../geometry/matrix.ts'
import type { ImportBudget } from './budget.ts'
import type { SvgDocument } from './document.ts'
import { boundsOfPaths, transformPaths } from './geometry.ts'
import type { ShapeItem, SvgItem } from './items.ts'
import type { SvgPaint } from './paints.ts'
import type { XmlElement } from './xml.ts'

/**
 * The only attributes that an exported reference to a pattern's motif has. A reference with further attributes was
 * changed by another program.
 */
const PLACING = new Set(['href', 'xlink:href', 'x', 'y'])

/**
 * Returns the motif that an element repeats, if the element is part of a pattern fill that this application exported.
 */
export function findPatternMotif(document: SvgDocument, element: XmlElement): XmlElement | undefined {
  if (element.name !== 'use') return
  const target = document.referencedElement(element)
  const isMotif =
    target?.attrs.has('data-vuzir-motif') && [...element.attrs.keys()].every((key) => PLACING.has(key))
  return isMotif ? target : undefined
}

/**
 * Repeats layers at other positions. The copies are added to the paths of the original layers, so that a pattern needs
 * only as many layers as its motif. Returns null if the result would look different.
 */
export function mergeMotifCopies(
  items: readonly SvgItem[],
  offsets: readonly Point[],
  budget: ImportBudget,
): SvgItem[] | null {
  const shapes = items.flatMap(shapesIn)
  const isPlain = shapes.every(
    ({ fills, strokes, dash, backgroundBlur }) =>
      // A gradient starts again in each copy, which a single path can't represent. Computing thousands of dashes in one
      // path would take minutes.
      [...fills, ...strokes].every(({ kind }) => kind === 'solid') && !dash.length && !backgroundBlur,
  )
  if (!isPlain || !(isSingleOpaqueColor(items, shapes) || areCopiesSeparate(items, shapes, offsets)))
    return null
  const repeat = (item: SvgItem): SvgItem => {
    if (item.kind === 'group') {
      const children = item.children.map(repeat)
      return { ...item, children, box: unionBoxes(children.map(({ box }) => box)) ?? item.box }
    }
    for (const { segs } of item.paths) budget.spend('segments', (segs.length + 1) * offsets.length)
    const paths = offsets.flatMap(({ x, y }) => transformPaths(item.paths, translation(x, y)))
    return { ...item, type: 'VECTOR', cornerRadius: undefined, paths, box: boundsOfPaths(paths) ?? item.box }
  }
  return items.map(repeat)
}

const shapesIn = (item: SvgItem): ShapeItem[] =>
  item.kind === 'shape' ? [item] : item.children.flatMap(shapesIn)

/**
 * Whether overlapping copies look the same in any order. They do if everything has a single opaque colour and nothing
 * is cut out.
 */
function isSingleOpaqueColor(items: readonly SvgItem[], shapes: readonly ShapeItem[]): boolean {
  const isOpaque = (item: SvgItem): boolean =>
    item.opacity === 1 && (item.kind === 'shape' || item.children.every(isOpaque))
  const colors = new Set(shapes.flatMap(({ fills, strokes }) => [...fills, ...strokes].map(colorText)))
  return (
    colors.size === 1 && !colors.has('') && items.every(isOpaque) && !shapes.some((s) => s.mask || s.evenOdd)
  )
}

/** Returns the colour of an opaque paint as text, or an empty text for any other paint. */
const colorText = (paint: SvgPaint): string =>
  paint.kind === 'solid' && paint.opacity === 1 ? Object.values(paint.color).join() : ''

/** Whether no copy overlaps another one. */
function areCopiesSeparate(
  items: readonly SvgItem[],
  shapes: readonly ShapeItem[],
  offsets: readonly Point[],
): boolean {
  const box = unionBoxes(items.map((item) => item.box))
  if (!box) return true
  const [width, height] = sizeWithStrokes(box, shapes)
  const copies = new Map<string, Point>()
  for (const move of offsets) {
    const [column, row] = [Math.floor(move.x / width), Math.floor(move.y / height)]
    for (let i = column - 1; i <= column + 1; i++)
      for (let j = row - 1; j <= row + 1; j++) {
        const near = copies.get(`${i},${j}`)
        if (near && Math.abs(near.x - move.x) < width && Math.abs(near.y - move.y) < height) return false
      }
    copies.set(`${column},${row}`, move)
  }
  return true
}

function sizeWithStrokes(
  { width, height }: Box,
  shapes: readonly ShapeItem[],
): [width: number, height: number] {
  const reach = shapes.map(({ strokes, strokeWidth, join, miter }) =>
    strokes.length ? strokeWidth * (join === 'MITER' ? miter : Math.SQRT2) : 0,
  )
  // rounding errors can make copies overlap slightly that only touch, so a small overlap is allowed
  return [width, height].map((side) => Math.max(1e-3, side + Math.max(0, ...reach) - 1e-2)) as [
    number,
    number,
  ]
}
