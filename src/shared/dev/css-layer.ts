import { BORDER_FIELDS, effectiveSideWeight, valueOrDefault } from '../document/default-values.ts'
import { hasCorners, isAutoLayoutMode, isDesign, isGroup, isText } from '../document/layer-kinds.ts'
import { addsRowsAutomatically, type GridAxis, tracksOf } from '../geometry/grid-tracks.ts'
import { isTransparentImage } from '../look/image-placement.ts'
import type { EngineNodeChange, Vector } from '../schema/index.ts'
import {
  aspectRatioFraction,
  boundingSizeOf,
  cornerRadiiOf,
  cssGridAutoRows,
  cssGridTemplate,
  rotationAndMirror,
  sizingModesOf,
} from './box.ts'
import { createCssVariableWriter } from './code-variables.ts'
import { backgroundCss, blendCss, paintAsCssColor } from './css-paints.ts'
import {
  cssShorthand,
  maskCss,
  needsPseudoElementBorder,
  pseudoElementBorderPaint,
  pseudoElementFillIndex,
} from './css-pseudo-elements.ts'
import { addTextBoxDeclarations, addTypographyDeclarations } from './css-typography.ts'
import { type CssDecl, type InspectInput, layerSize, type VariableWriter } from './inspection.ts'
import { layerPaddingOf } from './notes.ts'
import { formatPercent, formatPixels, formatShortNumber } from './numbers.ts'
import { formatCssColor, visibleEffects, visiblePaints } from './paints.ts'

const DRAWN = new Set<string | undefined>([
  'VECTOR',
  'STAR',
  'LINE',
  'REGULAR_POLYGON',
  'BOOLEAN_OPERATION',
  'TRANSFORM',
])
/** Whether CSS can't draw a layer's shape. Developers get an SVG instead. */
export const isVectorClass = (node: Pick<EngineNodeChange, 'type' | 'arcData'>): boolean =>
  DRAWN.has(node.type) || isPartialEllipse(node)

/** Whether an ellipse has a hole or is only a part of the full circle. */
function isPartialEllipse({ type, arcData }: Pick<EngineNodeChange, 'type' | 'arcData'>): boolean {
  if (type !== 'ELLIPSE' || !arcData) return false
  const { startingAngle = 0, endingAngle = 2 * Math.PI, innerRadius = 0 } = arcData
  return innerRadius > 0 || Math.abs(endingAngle - startingAngle) < 2 * Math.PI - 0.001
}

type SetDeclaration = (property: string, value: string | null | undefined, more?: Partial<CssDecl>) => void

/** Returns all CSS declarations of a layer. A property that is set twice keeps its first position. */
export function layerCssDeclarations(input: InspectInput): CssDecl[] {
  const decls = new Map<string, CssDecl>()
  const set: SetDeclaration = (property, value, more) => {
    if (value) decls.set(property, { property, value, ...more })
  }
  const v = createCssVariableWriter(input)
  const { node } = input
  addSizeDeclarations(input, set, v)
  addPositionDeclarations(input, set)
  if (isAutoLayoutMode(node.stackMode)) addAutoLayoutDeclarations(input, set, v)
  if (isText(node.type)) {
    addTypographyDeclarations(node, input, (decl) => decls.set(decl.property, decl), v)
    addTextBoxDeclarations(node, sizingModesOf(input).height !== 'Hug', set)
  } else if (!isVectorClass(node)) addFillAndCornerDeclarations(input, set, v)
  addEffectDeclarations(node, set, addStrokesAndGetShadows(input, set, v))
  // A mask isn't visible, but still takes up space in auto layout.
  if (node.mask) set('visibility', 'hidden', { hint: { id: 'mask' } })
  else if (input.mask) set(...maskCss(node, input.mask))
  const { opacity = 1 } = node
  if (opacity !== 1) set('opacity', v('OPACITY', formatShortNumber(opacity)))
  if (blendCss(node) !== 'normal') set('mix-blend-mode', blendCss(node))
  return [...decls.values()]
}

const parentAutoLayoutMode = ({ parentStackMode, parent, node }: InspectInput): string | null => {
  const mode = parentStackMode ?? parent?.stackMode
  return mode && isAutoLayoutMode(mode) && node.stackPositioning !== 'ABSOLUTE' ? mode : null
}

export const clipsContents = (node: EngineNodeChange): boolean =>
  isDesign(node) && !isGroup(node) && node.type !== 'SECTION' && !node.frameMaskDisabled

function addSizeDeclarations(input: InspectInput, set: SetDeclaration, variableOrLiteral: VariableWriter) {
  const { node } = input
  const size = layerSize(node)
  const flow = parentAutoLayoutMode(input)
  const sizing = cssSizingModes(input)
  const ties = constraintsToCss(input)
  const width = ties ? ties.x.size : formatPixels(size.x)
  const height = ties ? ties.y.size : formatPixels(size.y)
  if (sizing.width === 'Fixed') set('width', width && variableOrLiteral('WIDTH', width))
  else if (sizing.width === 'Hug' && !flow) set('width', 'fit-content')
  if (sizing.height === 'Fixed') set('height', height && variableOrLiteral('HEIGHT', height))
  if (flow === 'HORIZONTAL' || flow === 'VERTICAL') {
    const [along, across] =
      flow === 'HORIZONTAL' ? [sizing.width, sizing.height] : [sizing.height, sizing.width]
    // On the canvas, layers only shrink if they fill their parent. In CSS, an element that hides its overflow could
    // shrink to nothing, so it gets `flex: none`.
    const still = along === 'Fixed' || clipsContents(node) || node.textTruncation === 'ENDING'
    set(
      'flex',
      along === 'Fill' ? `1 0 ${input.fillFrom ? formatPixels(input.fillFrom) : 0}` : still ? 'none' : null,
    )
    if (across === 'Fill') set('align-self', 'stretch')
  } else if (flow === 'GRID') {
    if (sizing.width === 'Fill') set('justify-self', 'stretch')
    if (sizing.height === 'Fill') set('align-self', 'stretch')
  }
  const limit = (property: string, target: string, value: number | undefined) =>
    set(property, value ? variableOrLiteral(target, formatPixels(value)) : null)
  limit('min-width', 'MIN_WIDTH', node.minSize?.value?.x)
  limit('max-width', 'MAX_WIDTH', node.maxSize?.value?.x)
  limit('min-height', 'MIN_HEIGHT', node.minSize?.value?.y)
  limit('max-height', 'MAX_HEIGHT', node.maxSize?.value?.y)
  if (input.holdsRow && !node.minSize?.value?.y) set('min-height', formatPixels(size.y))
  if (input.holdsColumn && !node.minSize?.value?.x) set('min-width', formatPixels(size.x))
  if (node.proportionsConstrained && size.x > 0 && size.y > 0)
    set('aspect-ratio', aspectRatioFraction(size.x, size.y))
}

/**
 * Returns how the layer's width and height are determined in CSS. Usually this is the same as on the canvas, but two
 * sizes are written as fixed, because browsers would compute others: that of an empty frame that hugs its contents, and
 * that of a rotated layer that fills its parent.
 */
function cssSizingModes(input: InspectInput): ReturnType<typeof sizingModesOf> {
  const { width, height } = sizingModesOf(input)
  const isTurned = rotationAndMirror(input.node).rotate !== 0
  const kept = (side: typeof width) =>
    (side === 'Hug' && input.isEmpty) || (side === 'Fill' && isTurned) ? 'Fixed' : side
  return { width: kept(width), height: kept(height) }
}

interface AxisPlacement {
  /** Distance from the left or top edge of the parent. Null if the layer doesn't follow that edge. */
  near: string | null
  /** Distance from the right or bottom edge of the parent. Null if the layer doesn't follow that edge. */
  far: string | null
  /** Width or height. Null if it results from the distances to both edges. */
  size: string | null
}

/**
 * Returns the CSS lengths with which an absolutely positioned layer follows the size of its parent, as its constraints
 * require. Returns null for layers in auto layout.
 */
function constraintsToCss(input: InspectInput): { x: AxisPlacement; y: AxisPlacement } | null {
  const { node, parent } = input
  if (!parent || parentAutoLayoutMode(input)) return null
  const sizing = cssSizingModes(input)
  const size = layerSize(node)
  const m = node.transform
  // CSS rotates a layer around its centre, whereas documents store a rotation around its corner.
  const middle = m && {
    x: (m.m00 * size.x + m.m01 * size.y) / 2 + m.m02,
    y: (m.m10 * size.x + m.m11 * size.y) / 2 + m.m12,
  }
  const isTurned = !!m && (Math.abs(m.m01) > 1e-6 || Math.abs(m.m10) > 1e-6)
  const tie = (axis: 'x' | 'y', isFixed: boolean, constraint = 'MIN'): AxisPlacement => {
    const own = size[axis]
    const near = middle ? middle[axis] - own / 2 : 0
    const room = parent.size?.[axis]
    const placed: AxisPlacement = { near: formatPixels(near), far: null, size: formatPixels(own) }
    // The size of a group depends on its children. So the positions of the children can't depend on the size of the
    // group.
    if (!room || isGroup(parent)) return placed
    const far = formatPixels(room - near - own)
    if (constraint === 'MAX') return { ...placed, near: null, far }
    if (constraint === 'CENTER') {
      const off = near - room / 2
      return { ...placed, near: `calc(50% ${off < 0 ? '-' : '+'} ${formatPixels(Math.abs(off))})` }
    }
    // The sides of a rotated layer aren't parallel to those of its parent, so the layer can't stretch with the parent.
    if (isTurned || !isFixed) return placed
    if (constraint === 'STRETCH') return { near: formatPixels(near), far, size: null }
    if (constraint === 'SCALE')
      return { near: formatPercent((near / room) * 100), far: null, size: formatPercent((own / room) * 100) }
    return placed
  }
  return {
    x: tie('x', sizing.width === 'Fixed', node.horizontalConstraint),
    y: tie('y', sizing.height === 'Fixed', node.verticalConstraint),
  }
}

function addPositionDeclarations(input: InspectInput, set: SetDeclaration) {
  const { node, parent } = input
  set('transform', transformCss(node))
  const flow = parentAutoLayoutMode(input)
  if (flow === 'GRID') addGridPosition(input, set)
  if (flow) addMarginDeclarations(input, flow, set)
  if (flow && parent && childrenOverlap(parent) && parent.stackReverseZIndex)
    set('z-index', String(input.after ?? 0))
  const ties = constraintsToCss(input)
  if (!ties) return
  set('position', 'absolute', input.parentInFlow ? { hint: { id: 'parent_not_positioned' } } : {})
  set('left', ties.x.near)
  set('right', ties.x.far)
  set('top', ties.y.near)
  set('bottom', ties.y.far)
}

function transformCss(node: EngineNodeChange): string {
  const m = node.transform
  if (m && Math.abs(m.m00 * m.m01 + m.m10 * m.m11) > 1e-4)
    return `matrix(${[m.m00, m.m10, m.m01, m.m11, 0, 0].map((each) => formatShortNumber(each)).join(', ')})`
  const { rotate, mirror } = rotationAndMirror(node)
  return [
    ...(rotate ? [`rotate(${formatShortNumber(rotate)}deg)`] : []),
    ...(mirror ? [`scale${mirror}(-1)`] : []),
  ].join(' ')
}

/**
 * Adds margins to a layer in auto layout. A rotated layer needs them because browsers ignore the rotation when they
 * reserve space for it. Overlapping layers need negative margins because CSS doesn't allow negative gaps.
 */
function addMarginDeclarations(
  { node, parent, first }: InspectInput,
  autoLayoutMode: string,
  set: SetDeclaration,
) {
  const [own, taken] = [layerSize(node), boundingSizeOf(node)]
  const [y, x] = [(taken.y - own.y) / 2, (taken.x - own.x) / 2]
  const over = !first && parent && childrenOverlap(parent) ? valueOrDefault(parent, 'stackSpacing') : 0
  const sides = [
    y + (autoLayoutMode === 'VERTICAL' ? over : 0),
    x,
    y,
    x + (autoLayoutMode === 'HORIZONTAL' ? over : 0),
  ]
  const used = sides.flatMap((side, i) => (formatPixels(side) === formatPixels(0) ? [] : [i]))
  if (used.length === 1) set(`margin-${SIDES[used[0]]}`, formatPixels(sides[used[0]]))
  else if (used.length) set('margin', cssShorthand(sides.map(formatPixels)))
}

/**
 * Whether each layer of a row or column overlaps the previous one, because the gap is negative. Layouts that wrap don't
 * support this.
 */
const childrenOverlap = (node: NonNullable<InspectInput['parent']>): boolean =>
  (node.stackMode === 'HORIZONTAL' || node.stackMode === 'VERTICAL') &&
  node.stackWrap !== 'WRAP' &&
  valueOrDefault(node, 'stackSpacing') < 0 &&
  !ALIGN[node.stackPrimaryAlignItems ?? 'MIN']?.startsWith('space')

function addGridPosition({ node, parent }: InspectInput, set: SetDeclaration) {
  const line = (
    axis: 'columns' | 'rows',
    anchor: string | undefined,
    { span = 1 }: { span: number | undefined },
  ) => {
    const at = parent?.gridReflowEnabled
      ? -1
      : tracksOf(parent ?? {}, axis).findIndex(({ id }) => id === anchor)
    if (at < 0) return span > 1 ? `span ${span}` : null
    return span > 1 ? `${at + 1} / span ${span}` : String(at + 1)
  }
  set('grid-row', line('rows', node.gridRowAnchor, { span: node.gridRowSpan }))
  set('grid-column', line('columns', node.gridColumnAnchor, { span: node.gridColumnSpan }))
}

const ALIGN: Partial<Record<string, string>> = {
  MIN: 'flex-start',
  CENTER: 'center',
  MAX: 'flex-end',
  BASELINE: 'baseline',
  SPACE_BETWEEN: 'space-between',
  SPACE_EVENLY_CSS: 'space-evenly',
  SPACE_AROUND: 'space-around',
}

const cssCellAlignment = (align: string | undefined) =>
  align === 'CENTER' || align === 'BASELINE' ? align.toLowerCase() : align === 'MAX' ? 'end' : 'start'

const SIDES = ['top', 'right', 'bottom', 'left']

interface EffectiveTracks {
  tracks: { sizing: { type: string; value: number } }[]
  /**
   * Whether all tracks must be written in the code, because some of them are empty. Otherwise, browsers would only
   * create tracks that contain a layer.
   */
  isWhole: boolean
  /** Whether free space remains after the last track. */
  rests: boolean
}

/** Returns the columns or rows of a grid with the sizes that they have on the canvas. */
function effectiveGridTracks(input: InspectInput, axis: GridAxis): EffectiveTracks {
  const { node, tracks: held } = input
  const tracks: EffectiveTracks['tracks'] = tracksOf(node, axis).map(({ sizing }) => ({ sizing }))
  const as = (type: string, wanted: (at: number, type: string) => boolean) =>
    tracks.map((track, at) => (wanted(at, track.sizing.type) ? { sizing: { type, value: 1 } } : track))
  const used = axis === 'rows' ? (held?.usedRows ?? tracks.length) : tracks.length
  if (cssSizingModes(input)[axis === 'columns' ? 'width' : 'height'] === 'Hug') {
    while (tracks.length > Math.max(1, used) && tracks.at(-1)?.sizing.type !== 'FIXED') tracks.pop()
    // The grid is only as large as its tracks, so there is no remaining space that tracks could share.
    return { tracks: as('HUG', (_, type) => type === 'FLEX'), isWhole: tracks.length > used, rests: false }
  }
  const open = held?.open[axis] ?? []
  for (let more = tracks.length; more < open.length; more++)
    tracks.push({ sizing: { type: 'HUG', value: 1 } })
  const has = (type: string) => tracks.some(({ sizing }) => sizing.type === type)
  if (has('FLEX') || !has('HUG'))
    return { tracks, isWhole: has('FLEX') && tracks.length > used, rests: false }
  // Tracks without a layer that determines their size share the remaining space.
  const isWhole = tracks.some(({ sizing }, at) => sizing.type === 'HUG' && open[at])
  return { tracks: as('FLEX', (at, type) => type === 'HUG' && !!open[at]), isWhole, rests: !isWhole }
}

function addAutoLayoutDeclarations(
  input: InspectInput,
  set: SetDeclaration,
  variableOrLiteral: VariableWriter,
) {
  const { node, childrenFill } = input
  const padding = layerPaddingOf(node)
  const lengths = padding.map((side, i) =>
    variableOrLiteral(`STACK_PADDING_${SIDES[i].toUpperCase()}`, formatPixels(side)),
  )
  const used = SIDES.filter((_, i) => padding[i] !== 0)
  if (used.length === 1) set(`padding-${used[0]}`, lengths[SIDES.indexOf(used[0])])
  else if (used.length || lengths.some((length) => length !== formatPixels(0)))
    set('padding', cssShorthand(lengths))
  if (used.length) set('box-sizing', 'border-box')

  if (node.stackMode === 'GRID') {
    set('display', 'grid')
    const [columns, rows] = [effectiveGridTracks(input, 'columns'), effectiveGridTracks(input, 'rows')]
    // The canvas adds rows when layers need them, and so do browsers with `grid-auto-rows`. With `grid-template-rows`,
    // they would also create stored rows that are empty.
    if (addsRowsAutomatically(node) && !rows.isWhole) set('grid-auto-rows', cssGridAutoRows(rows.tracks))
    else set('grid-template-rows', cssGridTemplate(rows.tracks))
    set('grid-template-columns', cssGridTemplate(columns.tracks))
    // Browsers would stretch tracks that should only be as large as their layers.
    if (columns.rests) set('justify-content', 'start')
    if (rows.rests) set('align-content', 'start')
    const gaps = [
      variableOrLiteral('GRID_ROW_GAP', formatPixels(node.gridRowGap ?? 0)),
      variableOrLiteral('GRID_COLUMN_GAP', formatPixels(node.gridColumnGap ?? 0)),
    ]
    if (gaps.some((gap) => gap !== formatPixels(0))) set('gap', cssShorthand(gaps))
    // By default, layers would be stretched to the size of their cells.
    set('justify-items', cssCellAlignment(node.stackPrimaryAlignItems))
    set('align-items', cssCellAlignment(node.stackCounterAlignItems))
    return
  }
  const { stackPrimaryAlignItems: along = 'MIN', stackCounterAlignItems: across = 'MIN' } = node
  // This keeps the `z-index` of the children from affecting layers outside this one.
  if (childrenOverlap(node) && node.stackReverseZIndex) set('isolation', 'isolate')
  const wraps = node.stackWrap === 'WRAP'
  set('display', 'flex')
  if (node.stackMode === 'VERTICAL') set('flex-direction', 'column')
  if (along !== 'MIN') set('justify-content', ALIGN[along])
  set('align-items', ALIGN[across])
  if (wraps) {
    set('flex-wrap', 'wrap')
    const spread = node.stackCounterAlignContent === 'SPACE_BETWEEN'
    if (spread || !childrenFill) set('align-content', spread ? 'space-between' : ALIGN[across])
  }
  // Distributed layers get their gaps from `justify-content`. Negative gaps are replaced by margins.
  const stackSpacing = valueOrDefault(node, 'stackSpacing')
  const gap = ALIGN[along]?.startsWith('space')
    ? formatPixels(0)
    : variableOrLiteral('STACK_SPACING', formatPixels(Math.max(0, stackSpacing)))
  const between = wraps
    ? variableOrLiteral(
        'STACK_COUNTER_SPACING',
        formatPixels(Math.max(0, valueOrDefault(node, 'stackCounterSpacing'))),
      )
    : gap
  const gaps = node.stackMode === 'VERTICAL' ? [gap, between] : [between, gap]
  const isOver = stackSpacing < 0 && !ALIGN[along]?.startsWith('space')
  if (isOver || gaps.some((each) => each !== formatPixels(0)))
    set('gap', cssShorthand(gaps), { ...(isOver && { hint: { id: 'negative_gap' } }) })
}

function addFillAndCornerDeclarations(
  { node, ...input }: InspectInput,
  set: SetDeclaration,
  variableOrLiteral: VariableWriter,
) {
  const size: Vector = layerSize(node)
  const inner = pseudoElementFillIndex(node)
  const fills = (node.fillPaints ?? []).map((paint, i) =>
    i === inner ? { ...paint, visible: false } : paint,
  )
  // Keeps the pseudo-element with the image above the other fills, but below the layer's children.
  if (inner >= 0) set('isolation', 'isolate')
  // CSS lists the topmost background first. Only the lowest one may be a plain colour.
  const lowest = fills.findIndex(
    (paint) => paint.visible !== false && backgroundCss(paint, input, 0, size, false),
  )
  const layers = fills
    .flatMap((paint, i) => {
      const value = paint.visible === false ? null : backgroundCss(paint, input, i, size, i !== lowest)
      return value ? { value, paint } : []
    })
    .reverse()
  // These settings get lost: a background image can't be rotated or transparent, and the lowest background can't be
  // blended with the layers behind it.
  const isLost = ({ paint }: (typeof layers)[number], i: number) =>
    (i === layers.length - 1 && blendCss(paint) !== 'normal') ||
    (paint.type === 'IMAGE' && ((paint.opacity ?? 1) !== 1 || (paint.rotation ?? 0) % 360 !== 0))
  set('background', layers.map(({ value }) => value).join(', '), {
    ...(layers.some(isLost) && { hint: { id: 'unsupported_fill_look' } }),
  })
  const blends = layers.slice(0, -1).map(({ paint }) => blendCss(paint))
  if (blends.some((mode) => mode !== 'normal')) set('background-blend-mode', [...blends, 'normal'].join(', '))
  const corners = cornerRadiiOf(node)
  if (node.type === 'ELLIPSE') set('border-radius', '50%')
  else if (corners && hasCorners(node)) {
    const { tl, tr, br, bl } = corners
    const radii = node.rectangleCornerRadiiIndependent
      ? [
          variableOrLiteral('RECTANGLE_TOP_LEFT_CORNER_RADIUS', formatPixels(tl)),
          variableOrLiteral('RECTANGLE_TOP_RIGHT_CORNER_RADIUS', formatPixels(tr)),
          variableOrLiteral('RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS', formatPixels(br)),
          variableOrLiteral('RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS', formatPixels(bl)),
        ]
      : [variableOrLiteral('CORNER_RADIUS', formatPixels(tl))]
    set('border-radius', cssShorthand(radii))
  }
  if (clipsContents(node)) set('overflow', 'hidden')
}

/**
 * Whether a layer's stroke can be written as a CSS border. This is only possible if the stroke reduces the space inside
 * the layer, as a border does.
 */
const isCssBorder = (node: EngineNodeChange): boolean =>
  valueOrDefault(node, 'strokeAlign') === 'INSIDE' &&
  (!isDesign(node) || !!node.bordersTakeSpace) &&
  !isSmallerThanBorders(node) &&
  pseudoElementFillIndex(node) < 0

/**
 * Whether a layer, such as a divider, is thinner than the strokes on its two sides together. If the strokes were
 * written as a CSS border, browsers would make the layer thicker.
 */
function isSmallerThanBorders(node: EngineNodeChange): boolean {
  if (isDesign(node) || valueOrDefault(node, 'strokeAlign') !== 'INSIDE' || node.dashPattern?.length)
    return false
  const [top, right, bottom, left] = BORDER_FIELDS.map((side) => effectiveSideWeight(node, side))
  const { x, y } = layerSize(node)
  return x < left + right || y < top + bottom
}

/**
 * Returns the space that padding and border take on each side: top, right, bottom, left. Browsers never make an element
 * smaller than that.
 */
export function paddingPlusBorderOf(node: EngineNodeChange): number[] {
  const isBordered =
    !isVectorClass(node) &&
    !isText(node.type) &&
    visiblePaints(node.strokePaints).length > 0 &&
    !pseudoElementBorderPaint(node, clipsContents(node)) &&
    isCssBorder(node)
  const padding = isAutoLayoutMode(node.stackMode) ? layerPaddingOf(node) : [0, 0, 0, 0]
  return padding.map((side, i) => side + (isBordered ? effectiveSideWeight(node, BORDER_FIELDS[i]) : 0))
}

/**
 * Adds the declarations for a layer's strokes. Some strokes can only be written as shadows, such as a stroke on a
 * single side that takes up no space. Their shadows are returned, to be written together with the layer's other
 * shadows.
 */
function addStrokesAndGetShadows(
  input: InspectInput,
  set: SetDeclaration,
  variableOrLiteral: VariableWriter,
): string[] {
  const { node } = input
  if (isVectorClass(node)) {
    const fill = visiblePaints(node.fillPaints)[0]
    if (fill) {
      const { value, hint } = paintAsCssColor(fill, input, 'fillPaints', node.fillPaints!.indexOf(fill))
      set('fill', value, { hint })
    }
  }
  const paint = visiblePaints(node.strokePaints)[0]
  const strokeWeight = valueOrDefault(node, 'strokeWeight')
  const strokeAlign = valueOrDefault(node, 'strokeAlign')
  if (!paint || isGroup(node)) return []
  const isBox = !isVectorClass(node) && !isText(node.type)
  if (isBox && pseudoElementBorderPaint(node, clipsContents(node))) return []
  const { value: color, hint } = paintAsCssColor(
    paint,
    input,
    'strokePaints',
    node.strokePaints!.indexOf(paint),
  )
  const width = variableOrLiteral('STROKE_WEIGHT', formatPixels(strokeWeight))
  const line = node.dashPattern?.length ? 'dashed' : 'solid'
  const takesSpace = isCssBorder(node)
  const boxed = () => {
    set('box-sizing', 'border-box')
    // On the canvas, fills extend below the border. In CSS, images and gradients would start inside it.
    if (visiblePaints(node.fillPaints).some(({ type }) => type !== 'SOLID'))
      set('background-origin', 'border-box')
  }
  if (isVectorClass(node)) {
    set('stroke', color, { hint })
    set('stroke-width', width)
  } else if (isText(node.type)) {
    // Browsers centre the stroke on the outline of the characters. For a stroke outside, the width is doubled and the
    // fill is drawn on top.
    const isOutside = strokeAlign === 'OUTSIDE'
    const both = width.startsWith('var(') ? `calc(2 * ${width})` : formatPixels(2 * strokeWeight)
    set('-webkit-text-stroke', `${isOutside ? both : width} ${color}`, { hint })
    if (isOutside) set('paint-order', 'stroke fill')
  } else if (node.borderStrokeWeightsIndependent) {
    const sides = ['Top', 'Right', 'Bottom', 'Left'] as const
    const weights = sides.map((side) => effectiveSideWeight(node, `border${side}Weight`))
    const widths = weights.map((weight, i) =>
      variableOrLiteral(`BORDER_${sides[i].toUpperCase()}_WEIGHT`, formatPixels(weight)),
    )
    // Shadows can't be dashed, so dashed strokes are written as borders.
    if (!takesSpace && line === 'solid')
      return weights.flatMap((weight, i) =>
        weight > 0 ? boxShadowsForStrokeSide(i, weight, color, strokeAlign) : [],
      )
    set('border-width', cssShorthand(widths))
    set('border-style', line)
    set('border-color', color, { hint })
    boxed()
  } else if (strokeWeight > 0 && takesSpace) {
    set('border', `${width} ${line} ${color}`, { hint })
    boxed()
  } else if (strokeWeight > 0 && isSmallerThanBorders(node)) {
    return [`inset 0px 0px 0px ${width} ${color}`]
  } else if (strokeWeight > 0 && !needsPseudoElementBorder(input)) {
    set('outline', `${width} ${line} ${color}`, { hint })
    // A CSS border would move the frame's children. On the canvas, the stroke is drawn above them, as a CSS outline is.
    if (strokeAlign !== 'OUTSIDE')
      set('outline-offset', formatPixels(strokeAlign === 'CENTER' ? -strokeWeight / 2 : -strokeWeight))
  }
  return []
}

function boxShadowsForStrokeSide(
  sideIndex: number,
  weight: number,
  color: string,
  align: EngineNodeChange['strokeAlign'],
) {
  const [x, y] = [
    [0, 1],
    [-1, 0],
    [0, -1],
    [1, 0],
  ][sideIndex]
  const inner = align === 'OUTSIDE' ? 0 : align === 'CENTER' ? weight / 2 : weight
  const shadow = (by: number) => `${formatPixels(x * by)} ${formatPixels(y * by)} 0px 0px ${color}`
  return [
    ...(inner > 0 ? [`inset ${shadow(inner)}`] : []),
    ...(weight > inner ? [shadow(inner - weight)] : []),
  ]
}

function addEffectDeclarations(
  node: EngineNodeChange,
  set: SetDeclaration,
  strokeShadows: readonly string[],
) {
  const shadows: string[] = []
  const filters: string[] = []
  const text = isText(node.type)
  // If no fill covers the whole layer, the shadow has the shape of the visible contents. It can't be written as a
  // `box-shadow` then.
  const cast = text || isVectorClass(node) || visiblePaints(node.fillPaints).every(isTransparentImage)
  for (const { type, offset, radius = 0, spread = 0, color, blurOpType } of visibleEffects(node)) {
    const shade = formatCssColor(color ?? { r: 0, g: 0, b: 0, a: 0.25 })
    const place = [formatPixels(offset?.x ?? 0), formatPixels(offset?.y ?? 0)]
    const lengths = [...place, formatPixels(radius)]
    if (type === 'DROP_SHADOW' && text) shadows.push([...lengths, shade].join(' '))
    // For `drop-shadow`, CSS expects half of the blur radius that it expects for `box-shadow` and `text-shadow`.
    else if (type === 'DROP_SHADOW' && cast)
      filters.push(`drop-shadow(${[...place, formatPixels(radius / 2), shade].join(' ')})`)
    else if (type === 'DROP_SHADOW' || (type === 'INNER_SHADOW' && !cast))
      shadows.push(
        [...(type === 'INNER_SHADOW' ? ['inset'] : []), ...lengths, formatPixels(spread), shade].join(' '),
      )
    // The stored blur radius is twice that of CSS.
    if (blurOpType === 'PROGRESSIVE') continue
    if (type === 'FOREGROUND_BLUR') filters.push(`blur(${formatPixels(radius / 2)})`)
    if (type === 'BACKGROUND_BLUR')
      set('backdrop-filter', `blur(${formatPixels(radius / 2)})`, { part: 'effect' })
  }
  // Strokes come first, as they are drawn above the layer's shadows.
  set(text ? 'text-shadow' : 'box-shadow', [...strokeShadows, ...shadows.reverse()].join(', '), {
    ...(shadows.length > 0 && { part: 'shadow' }),
  })
  set('filter', filters.join(' '), { part: 'effect' })
}
