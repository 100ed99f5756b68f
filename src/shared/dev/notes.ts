/*
 * Decides which properties of a layer can accompany a note, converts edited notes to their stored
 * form, and formats stored ones for reading. encodeNotes and formatAnnotations are the two
 * directions: the first writes Markdown plus a plain-text label, the second turns either into
 * plain text. Property values aren't stored with a note; formatAnnotationProperty reads them from
 * the layer through the ROWS table when the note is shown. A value that a layer lacks appears as a
 * dash.
 */
import { valueOrDefault } from '../document/default-values.ts'
import { isAutoLayoutMode, isFrame, isGroup, isText } from '../document/layer-kinds.ts'
import type {
  AnnotationPropertyType,
  EngineAnnotation,
  EngineNodeChange,
  EnginePaint,
  GuidText,
} from '../schema/index.ts'
import { htmlToPlainText, markdownToPlainText } from './markdown.ts'
import { formatPixels, formatShortNumber } from './numbers.ts'
import { firstSolidPaint, formatCssColor, visibleEffects } from './paints.ts'
import { typographyOf } from './type-info.ts'

/** A designer's note on a layer, in the form for editing. */
export interface Note {
  markdown: string
  /** Properties of the layer that are shown together with the note. */
  properties: AnnotationPropertyType[]
  /**
   * With null the stored annotation has no categoryId key at all.
   */
  categoryId: GuidText | null
}
/** A note in the form in which developers read it. */
export interface ShownNote {
  /**
   * Empty if the note consists of properties only.
   */
  text: string
  properties: { label: string; value: string }[]
}

const TEXT_PROPERTIES: readonly AnnotationPropertyType[] = [
  'TEXT_STYLE',
  'FONT_FAMILY',
  'FONT_STYLE',
  'FONT_SIZE',
  'FONT_WEIGHT',
  'LINE_HEIGHT',
  'LETTER_SPACING',
  'TEXT_ALIGN_HORIZONTAL',
]
/**
 * undefined is allowed as an element type so that a layer without a type can be looked up; it
 * isn't in the set and keeps the corner radius.
 */
const WITHOUT_CORNERS = new Set<string | undefined>(['TEXT', 'TEXT_PATH', 'LINE', 'TRANSFORM'])

/**
 * The parent's layout mode is passed in separately, because it decides about size limits and grid
 * position but isn't a field picked from the layer.
 */
export type NoteTarget = Pick<EngineNodeChange, 'type' | 'stackMode' | 'resizeToFit'> & {
  parentStackMode?: string | null
}

/** Returns the properties of a layer that can be shown together with a note. */
export function annotatablePropertiesOf(layer: NoteTarget): AnnotationPropertyType[] {
  const { type, stackMode, parentStackMode } = layer
  const framed = type === 'FRAME' || isFrame(layer)
  // Stays null unless the layer is a frame with auto layout, so a stackMode left on another kind
  // of layer adds nothing to the list.
  const flow = framed && isAutoLayoutMode(stackMode) ? stackMode : null
  const inGrid = parentStackMode === 'GRID'
  const list: AnnotationPropertyType[] = ['WIDTH', 'HEIGHT']
  // Minimum and maximum sizes are offered if the layer has auto layout itself or lies directly in
  // a parent that has it.
  if (flow || isAutoLayoutMode(parentStackMode ?? undefined))
    list.push('MIN_WIDTH', 'MAX_WIDTH', 'MIN_HEIGHT', 'MAX_HEIGHT')
  // Other kinds of text than TEXT itself are offered the same list without the line height.
  if (isText(type)) list.push(...TEXT_PROPERTIES.filter((each) => type === 'TEXT' || each !== 'LINE_HEIGHT'))
  // A grid has separate gaps for rows and columns, so the single spacing and the alignment are
  // only offered for the other auto layout modes.
  if (flow === 'GRID')
    list.push(
      'STACK_MODE',
      'STACK_PADDING',
      'GRID_ROW_COUNT',
      'GRID_COLUMN_COUNT',
      'GRID_ROW_GAP',
      'GRID_COLUMN_GAP',
    )
  else if (flow) list.push('STACK_MODE', 'STACK_SPACING', 'STACK_PADDING', 'STACK_ALIGNMENT')
  // Concerns the place in the parent's grid, so it applies whatever layout the layer itself has.
  if (inGrid)
    list.push('GRID_ROW_ANCHOR_INDEX', 'GRID_COLUMN_ANCHOR_INDEX', 'GRID_ROW_SPAN', 'GRID_COLUMN_SPAN')
  if (type === 'INSTANCE') list.push('COMPONENT')
  list.push('FILL', 'STROKE', 'STROKE_WIDTH')
  if (!WITHOUT_CORNERS.has(type) && !isGroup(layer)) list.push('CORNER_RADIUS')
  return [...list, 'EFFECT', 'OPACITY']
}

/**
 * Converts notes to the form in which the layer stores them. Empty notes are dropped. Returns null if none are left.
 */
export function encodeNotes(notes: readonly Note[]): EngineAnnotation[] | null {
  // Text or a property is enough to keep a note. Markdown of only spaces is trimmed to nothing and
  // doesn't count.
  const kept = notes.filter(({ markdown, properties }) => markdown.trim() || properties.length)
  if (!kept.length) return null
  // The Markdown source goes into labelV2 unchanged, so editing loses nothing; label holds the
  // same text without formatting. For "**Now**" the label is "Now".
  return kept.map(({ markdown, properties, categoryId }) => ({
    label: markdownToPlainText(markdown),
    labelV2: markdown,
    properties: properties.map((type) => ({ type })),
    ...(categoryId && { categoryId }),
  }))
}

/**
 * labelV2 wins if it isn't empty; otherwise label is read as HTML. Stored properties whose type
 * isn't a string are left out.
 */
export const formatAnnotations = (node: EngineNodeChange): ShownNote[] =>
  (node.annotations ?? []).map(({ label = '', labelV2, properties = [] }) => ({
    text: labelV2 ? markdownToPlainText(labelV2) : htmlToPlainText(label),
    properties: properties.flatMap(({ type }) =>
      typeof type === 'string' ? [formatAnnotationProperty(type, node)] : [],
    ),
  }))

const NONE = '—'
/**
 * Only null and undefined become a dash, so a real 0 is still shown as a length. That is why limit
 * turns 0 into null first.
 */
const length = (value: number | null | undefined) => (value == null ? NONE : formatPixels(value))
/** Formats a minimum or maximum size. 0 means that there is no limit. */
const limit = (value: number | undefined) => length(value || null)
const words = (name: string) => name.toLowerCase().replaceAll('_', ' ')
/**
 * Paints without a solid colour among them, such as a lone gradient, give a dash.
 */
const color = (paints: readonly EnginePaint[] | undefined) => {
  const solid = firstSolidPaint(paints)
  return solid?.color ? formatCssColor(solid.color, solid.opacity) : NONE
}

/** Returns the padding of a layer: top, right, bottom, left. */
export function layerPaddingOf(node: EngineNodeChange): [number, number, number, number] {
  // The vertical and horizontal fields hold only the top and left padding. If right or bottom is
  // unset, valueOrDefault supplies it: 4 vertical and 8 horizontal read as 4 8 4 8.
  return [
    valueOrDefault(node, 'stackVerticalPadding'),
    valueOrDefault(node, 'stackPaddingRight'),
    valueOrDefault(node, 'stackPaddingBottom'),
    valueOrDefault(node, 'stackHorizontalPadding'),
  ]
}

const LAYOUTS: Partial<Record<string, string>> = {
  HORIZONTAL: 'Horizontal',
  VERTICAL: 'Vertical',
  GRID: 'Grid',
}

type Row = [label: string, value: (node: EngineNodeChange) => string]
/**
 * Wraps a formatter so that typographyOf is only asked about text layers; any other layer gets a
 * dash. The font size of a frame is therefore "—".
 */
const typed =
  (value: (type: ReturnType<typeof typographyOf>) => string): Row[1] =>
  (node) =>
    isText(node.type) ? value(typographyOf(node)) : NONE

/**
 * Pairs a label with a function that reads the value from the layer. Defaults depend on the
 * property: a missing opacity counts as 1 and reads 100%, while the default stroke weight is used
 * only if the layer has a stroke paint. Types without a row are handled by
 * formatAnnotationProperty.
 */
const ROWS: Partial<Record<AnnotationPropertyType, Row>> = {
  WIDTH: ['Width', (node) => formatPixels(node.size?.x ?? 0)],
  HEIGHT: ['Height', (node) => formatPixels(node.size?.y ?? 0)],
  MIN_WIDTH: ['Min width', (node) => limit(node.minSize?.value?.x)],
  MIN_HEIGHT: ['Min height', (node) => limit(node.minSize?.value?.y)],
  MAX_WIDTH: ['Max width', (node) => limit(node.maxSize?.value?.x)],
  MAX_HEIGHT: ['Max height', (node) => limit(node.maxSize?.value?.y)],
  FILL: ['Fill', (node) => color(node.fillPaints)],
  STROKE: ['Stroke', (node) => color(node.strokePaints)],
  STROKE_WIDTH: [
    'Stroke weight',
    (node) => length(node.strokePaints?.length ? valueOrDefault(node, 'strokeWeight') : node.strokeWeight),
  ],
  CORNER_RADIUS: ['Corner radius', (node) => length(node.cornerRadius)],
  OPACITY: ['Opacity', (node) => `${formatShortNumber((node.opacity ?? 1) * 100)}%`],
  EFFECT: [
    'Effects',
    (node) =>
      visibleEffects(node)
        .map(({ type = '' }) => words(type))
        .join(', ') || NONE,
  ],
  TEXT_STYLE: [
    'Text style',
    typed(({ family, style, size }) => `${family} ${style} ${formatShortNumber(size)}`),
  ],
  TEXT_ALIGN_HORIZONTAL: ['Text align', typed(({ align }) => align.toLowerCase())],
  FONT_FAMILY: ['Font family', typed(({ family }) => family)],
  FONT_STYLE: ['Font style', typed(({ style }) => style)],
  FONT_SIZE: ['Font size', typed(({ size }) => formatPixels(size))],
  FONT_WEIGHT: ['Font weight', typed(({ weight }) => String(weight))],
  LINE_HEIGHT: [
    'Line height',
    typed(({ lineHeightPx }) => (lineHeightPx === null ? 'Auto' : formatPixels(lineHeightPx))),
  ],
  LETTER_SPACING: ['Letter spacing', typed(({ letterSpacingPx }) => formatPixels(letterSpacingPx))],
  STACK_SPACING: ['Gap', (node) => length(node.stackSpacing)],
  STACK_PADDING: [
    'Padding',
    (node) =>
      isAutoLayoutMode(node.stackMode) ? layerPaddingOf(node).map(formatShortNumber).join(' ') : NONE,
  ],
  STACK_MODE: ['Layout', (node) => LAYOUTS[node.stackMode ?? 'NONE'] ?? NONE],
  STACK_ALIGNMENT: [
    'Alignment',
    ({ stackPrimaryAlignItems: along, stackCounterAlignItems: across }) =>
      [along, across].filter(Boolean).join(' / ').toLowerCase() || NONE,
  ],
  COMPONENT: ['Main component', (node) => node.name || NONE],
}

export function formatAnnotationProperty(type: AnnotationPropertyType, node: EngineNodeChange) {
  const row = ROWS[type]
  if (row) return { label: row[0], value: row[1](node) }
  // Builds the label from the type itself, keeping its first letter as a capital: GRID_ROW_COUNT
  // becomes "Grid row count".
  return { label: type[0] + words(type.slice(1)), value: NONE }
}
