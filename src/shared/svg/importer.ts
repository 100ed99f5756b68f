import {
  IDENTITY_MATRIX,
  type Matrix,
  multiply,
  type Point,
  scaling,
  translation,
  unitSquareToBox,
} from '../geometry/matrix.ts'
import type { Subpath } from '../look/paths-to-network.ts'
import type { Declarations } from './css.ts'
import { layerNameOf, type SvgDocument, transformOf } from './document.ts'
import { boundsOfPaths, makeClockwise, transformPaths } from './geometry.ts'
import { groupItems, type ShapeItem, type SvgItem } from './items.ts'
import { findPatternMotif, mergeMotifCopies } from './repeats.ts'
import { convertShape, createMask, parseGeometryWithinBudget } from './shapes.ts'
import { computeStyle, INITIAL_STYLE, type Style } from './style.ts'
import {
  fitViewBoxMatrix,
  parseFraction,
  parseLength,
  parseTransform,
  parseUrlReference,
  parseViewBox,
  type Size,
} from './values.ts'
import type { XmlElement } from './xml.ts'

/**
 * The parts of a drawing that couldn't be imported: the number of texts and images, and whether layers look different.
 */
export interface Skipped {
  text: number
  images: number
  /**
   * Set if some layers look different, because a mask, a filter, a pattern, markers or a blend mode was ignored, or a
   * fill or stroke was simplified.
   */
  looks?: true
}

/** Properties that refer to masks, filters or markers, which aren't imported. */
const UNSUPPORTED_REFERENCES = ['mask', 'filter', 'marker', 'marker-start', 'marker-mid', 'marker-end']

/** Maximum length of a chain of references, in which each element refers to the next. */
const MAX_REFERENCE_DEPTH = 16

/**
 * The elements that are imported. All others draw nothing by themselves, for example definitions, descriptions and
 * scripts.
 */
const IMPORTED_ELEMENTS = new Set(
  'g a switch svg use text image path rect circle ellipse line polyline polygon'.split(' '),
)

/** Converts the elements of an SVG file to layers. All transforms are applied to the layers' geometry. */
export class SvgImporter {
  /** The number of texts and images that were left out. */
  readonly skipped: Skipped = { text: 0, images: 0 }
  #useDepth = 0

  constructor(private readonly document: SvgDocument) {}

  importItems(): SvgItem[] {
    const { root, size, viewport, isViewBoxScaled, scale } = this.document
    const matrix = isViewBoxScaled
      ? fitViewBox(root, () => [size.width, size.height], scaling(scale, scale))
      : IDENTITY_MATRIX
    const items = this.#children(
      root,
      matrix,
      computeStyle(this.document.declaredPropertiesOf(root), INITIAL_STYLE, viewport),
    )
    if (this.document.hasSimplifiedPaint) this.skipped.looks = true
    return items
  }

  #children(parent: XmlElement, matrix: Matrix, style: Style): SvgItem[] {
    if (parent.name !== 'switch') return this.#convertElements(parent.children, matrix, style)
    // A `switch` element only shows its first child that can be drawn. Drawing programs put data before it that only
    // they can read.
    const leftOut = () => this.skipped.text + this.skipped.images
    const before = leftOut()
    for (const child of parent.children) {
      const items = this.#convertElement(child, matrix, style)
      if (items.length > 0 || leftOut() > before) return items
    }
    return []
  }

  #convertElements(elements: readonly XmlElement[], matrix: Matrix, style: Style): SvgItem[] {
    const items: SvgItem[] = []
    for (let i = 0; i < elements.length; ) {
      const motif = findPatternMotif(this.document, elements[i]!)
      let end = i + 1
      while (motif && end < elements.length && findPatternMotif(this.document, elements[end]!) === motif)
        end++
      items.push(...this.#convertRepeated(elements.slice(i, end), matrix, style))
      i = end
    }
    return items
  }

  /**
   * Converts an element, or several consecutive references to the same motif of a pattern. The copies of a motif are
   * combined into as few layers as possible.
   */
  #convertRepeated([first, ...others]: readonly XmlElement[], matrix: Matrix, style: Style): SvgItem[] {
    const items = this.#convertElement(first!, matrix, style)
    if (others.length === 0) return items
    const pattern = mergeMotifCopies(
      items,
      this.#offsetsOf([first!, ...others], matrix),
      this.document.budget,
    )
    return pattern ?? [...items, ...others.flatMap((each) => this.#convertElement(each, matrix, style))]
  }

  /** Returns the distance of each repetition of a motif from the first one. */
  #offsetsOf(motifs: readonly XmlElement[], matrix: Matrix): Point[] {
    const { document } = this
    const [first] = motifs as [XmlElement]
    const { m00, m01, m10, m11 } = multiply(matrix, transformOf(first, document.declaredPropertiesOf(first)))
    const start = this.#placement(first)
    return motifs.map((motif) => {
      document.budget.spend('work', 20)
      const { m02, m12 } = this.#placement(motif)
      const [x, y] = [m02 - start.m02, m12 - start.m12]
      return { x: m00 * x + m01 * y, y: m10 * x + m11 * y }
    })
  }

  #convertElement(element: XmlElement, parentMatrix: Matrix, parentStyle: Style): SvgItem[] {
    const { document } = this
    document.budget.spend('work', 20)
    if (!IMPORTED_ELEMENTS.has(element.name) || element.attrs.get('data-vuzir-skip-parse') === 'true')
      return []
    const declared = document.declaredPropertiesOf(element)
    if (declared.get('display') === 'none') return []
    if (element.name === 'text' || element.name === 'image') {
      this.skipped[element.name === 'text' ? 'text' : 'images']++
      return []
    }
    const matrix = multiply(multiply(parentMatrix, transformOf(element, declared)), this.#placement(element))
    const style = computeStyle(declared, parentStyle, document.viewport)
    const items = document.budget.runNested(() =>
      this.#content(element, matrix, style, parseFraction(declared.get('opacity'))),
    )
    if (items.length > 0 && this.#hasUnsupportedEffects(declared)) this.skipped.looks = true
    const mask = items.length > 0 && this.#createClipMask(element, declared, matrix)
    return mask ? groupItems([mask, ...items], 'Clip path group', 1) : items
  }

  #hasUnsupportedEffects(declared: Declarations): boolean {
    const target = (name: string) => this.document.byId(parseUrlReference(declared.get(name) ?? '')?.id)
    return (
      UNSUPPORTED_REFERENCES.some(target) ||
      ['fill', 'stroke'].some((name) => target(name)?.name === 'pattern') ||
      (declared.get('mix-blend-mode') ?? 'normal') !== 'normal'
    )
  }

  /** Returns the transform with which a `use` element or a nested `svg` element places its contents. */
  #placement(element: XmlElement): Matrix {
    const { name, attrs } = element
    if (name !== 'use' && name !== 'svg') return IDENTITY_MATRIX
    const { width, height } = this.document.viewport
    const moved = translation(parseLength(attrs.get('x'), 0, width), parseLength(attrs.get('y'), 0, height))
    return name === 'svg' ? multiply(moved, this.#viewBoxTransform(element, element)) : moved
  }

  /**
   * Returns the transform that scales the view box of `content` to its size. The size is given by `sizedBy`, which is
   * either a reference to `content` or `content` itself.
   */
  #viewBoxTransform(content: XmlElement, sizedBy: XmlElement): Matrix {
    return fitViewBox(content, (w, h) => this.#sizeOf(content, sizedBy, { width: w, height: h }))
  }

  #sizeOf(content: XmlElement, sizedBy: XmlElement, own: Size): [width: number, height: number] {
    const { viewport, asShown } = this.document
    const side = (name: 'width' | 'height') => {
      // if the drawing itself has no size, the size of this element's view box is used
      const around = viewport[name] || own[name]
      return asShown
        ? parseLength(sizedBy.attrs.get(name) ?? content.attrs.get(name), around, around)
        : parseLength(sizedBy.attrs.get(name), own[name], around)
    }
    return [side('width'), side('height')]
  }

  /** Converts the children of a nested `svg` element or a symbol. Percentages in them refer to its view box or size. */
  #convertInnerDrawing(content: XmlElement, sizedBy: XmlElement, matrix: Matrix, style: Style): SvgItem[] {
    const { document } = this
    const read = () => this.#children(content, matrix, style)
    if (!document.asShown) return read()
    const viewBox = parseViewBox(content.attrs.get('viewBox'))
    const [width, height] = viewBox?.slice(2) ?? this.#sizeOf(content, sizedBy, document.viewport)
    return document.withViewport({ width, height }, read)
  }

  #content(element: XmlElement, matrix: Matrix, style: Style, opacity: number): SvgItem[] {
    switch (element.name) {
      case 'g':
      case 'a':
      case 'switch':
        return groupItems(this.#children(element, matrix, style), layerNameOf(element), opacity)
      case 'svg':
        return groupItems(
          this.#convertInnerDrawing(element, element, matrix, style),
          layerNameOf(element),
          opacity,
        )
      case 'use':
        return this.#follow(element, (target) =>
          this.#convertReferenced(element, target, matrix, style, opacity),
        )
      default:
        return convertShape(this.document, element, matrix, style, opacity)
    }
  }

  #follow<T>(use: XmlElement, read: (target: XmlElement) => T[]): T[] {
    const target = this.document.referencedElement(use)
    if (!target || this.#useDepth > MAX_REFERENCE_DEPTH) return []
    this.#useDepth++
    try {
      return read(target)
    } finally {
      this.#useDepth--
    }
  }

  #convertReferenced(
    use: XmlElement,
    target: XmlElement,
    matrix: Matrix,
    style: Style,
    opacity: number,
  ): SvgItem[] {
    if (target.name === 'symbol') {
      // in icon sprites, the properties of the symbol itself define how its paths are painted
      const own = computeStyle(this.document.declaredPropertiesOf(target), style, this.document.viewport)
      const items = this.#convertInnerDrawing(
        target,
        use,
        multiply(matrix, this.#viewBoxTransform(target, use)),
        own,
      )
      return groupItems(items, layerNameOf(use) ?? layerNameOf(target), opacity)
    }
    const items = this.#convertElement(target, matrix, style)
    return opacity < 1 ? groupItems(items, layerNameOf(use), opacity, true) : items
  }

  #createClipMask(element: XmlElement, declared: Declarations, matrix: Matrix): ShapeItem | null {
    const { document } = this
    const clip = document.byId(parseUrlReference(declared.get('clip-path') ?? '')?.id)
    if (clip?.name !== 'clipPath') return null
    document.spendAttributeBudget(clip)
    let place = multiply(matrix, parseTransform(clip.attrs.get('transform')))
    if (clip.attrs.get('clipPathUnits') === 'objectBoundingBox') {
      const box = boundsOfPaths(parseGeometryWithinBudget(document, element)?.paths ?? [])
      if (!box) return null
      place = multiply(place, unitSquareToBox(box))
    }
    const parts = clip.children.flatMap((child) => this.#clipPathsOf(child, place))
    const paths = parts.flatMap((part) => makeClockwise(part.paths))
    return createMask(
      layerNameOf(clip) ?? 'Clip path',
      paths,
      parts.some((part) => part.evenOdd),
    )
  }

  #clipPathsOf(element: XmlElement, parentMatrix: Matrix): { paths: Subpath[]; evenOdd: boolean }[] {
    const { document } = this
    const declared = document.declaredPropertiesOf(element)
    if (declared.get('display') === 'none') return []
    const matrix = multiply(multiply(parentMatrix, transformOf(element, declared)), this.#placement(element))
    const inner = (child: XmlElement) => document.budget.runNested(() => this.#clipPathsOf(child, matrix))
    if (element.name === 'use') return this.#follow(element, inner)
    if (element.name === 'g') return element.children.flatMap(inner)
    const geometry = parseGeometryWithinBudget(document, element)
    const evenOdd = declared.get('clip-rule') === 'evenodd'
    return geometry ? [{ paths: transformPaths(geometry.paths, matrix), evenOdd }] : []
  }
}

/**
 * Returns the transform that scales an element's view box to a size. `targetSizeFor` receives the view box's own width
 * and height. Without a view box, returns `fallback`.
 */
function fitViewBox(
  { attrs }: XmlElement,
  targetSizeFor: (w: number, h: number) => [width: number, height: number],
  fallback = IDENTITY_MATRIX,
): Matrix {
  const viewBox = parseViewBox(attrs.get('viewBox'))
  if (!viewBox) return fallback
  return fitViewBoxMatrix(viewBox, ...targetSizeFor(viewBox[2], viewBox[3]), attrs.get('preserveAspectRatio'))
}
