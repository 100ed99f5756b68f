import { CATEGORY_COLORS, decodeCategories } from '../../src/shared/dev/categories.ts'
import { htmlToMarkdown, parseMarkdownLines } from '../../src/shared/dev/markdown.ts'
import { formatAnnotationProperty } from '../../src/shared/dev/notes.ts'
import { boxesOverlap } from '../../src/shared/geometry/matrix.ts'
import { tx } from '../../src/shared/i18n/index.ts'
import {
  type Annotation,
  type EngineAnnotationCategories,
  type EngineNodeChange,
  guidKey,
} from '../../src/shared/schema/index.ts'
import type { PointerInput, Press } from '../core-interfaces.ts'
import { boundingBoxOnPage } from '../doc/layer-tree.ts'
import { hooks } from '../hooks.ts'
import { isVisibleInFocus } from '../input/pick-layers.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import { annotatedLayersOf } from './annotated-layers.ts'
import type { CanvasPen } from './pen.ts'

interface AnnotationView {
  shown: boolean
  /** Whether Dev Mode is on. Annotations then show as cards next to their designs; otherwise as dots. */
  dev: boolean
  /** Shows only annotations with this category; null shows all. */
  category: string | null
}

const HIDDEN_ANNOTATIONS: AnnotationView = { shown: false, dev: false, category: null }
const viewsByEngine = new WeakMap<EngineInstance, AnnotationView>()

export const annotationViewOf = (it: EngineInstance): AnnotationView =>
  viewsByEngine.get(it) ?? HIDDEN_ANNOTATIONS

export function setAnnotationView(it: EngineInstance, change: Partial<AnnotationView>) {
  viewsByEngine.set(it, { ...annotationViewOf(it), ...change })
  it.redraw()
}

interface CardLine {
  text: string
  strong: boolean
  /** The value of a pinned property, which follows the property's name. */
  value?: string
}
export interface AnnotationHit {
  ref: string
  index: number
  dot: boolean
  /** Position and size on the canvas, in CSS pixels. */
  box: Box
  color: string
  lines: readonly CardLine[]
}

const DOT = 12
const CARD = { width: 200, most: 160, gap: 24, between: 4, pad: 8, line: 16, size: 11 }
/** How often a card may be moved down to avoid other cards. After that, the annotation shows as a dot. */
const MAX_CARD_SHIFTS = 8
/** Below this zoom, annotations show as dots, because there is no room for cards. */
const MIN_CARD_ZOOM = 0.4

// ---------------------------------------------------------------- text of the cards

const cachedCards = new WeakMap<Layer, { rev: number; cards: readonly (readonly CardLine[])[] }>()

function annotationCardsOf(engine: EngineInstance, layer: Layer): readonly (readonly CardLine[])[] {
  const before = cachedCards.get(layer)
  if (before?.rev === layer.rev) return before.cards
  const record = hooks.visibleRecordOf(layer) as EngineNodeChange
  const cards = layer.get('annotations')!.map((note) => cardLinesOf(engine, note, record))
  cachedCards.set(layer, { rev: layer.rev, cards })
  return cards
}

function cardLinesOf(engine: EngineInstance, note: Annotation, layerRecord: EngineNodeChange): CardLine[] {
  const { label = '', labelV2, properties = [] } = note
  const lines = parseMarkdownLines(labelV2 || htmlToMarkdown(label)).flatMap(
    ({ text, heading, bullet, number }) => {
      const sign = bullet ? '• ' : number ? `${number}. ` : ''
      return wrapCardText(engine, sign + text, heading).map(
        (part): CardLine => ({ text: part, strong: heading }),
      )
    },
  )
  for (const { type } of properties) {
    if (!type) continue
    const { label, value } = formatAnnotationProperty(type, layerRecord)
    lines.push({ text: tx('paint', label), strong: false, value })
  }
  const most = Math.floor((CARD.most - 2 * CARD.pad) / CARD.line)
  return lines.length > most ? [...lines.slice(0, most - 1), { text: '…', strong: false }] : lines
}

/** Breaks a text into lines that fit into a card. Words that are too long are shortened. */
function wrapCardText(engine: EngineInstance, text: string, isBold: boolean): string[] {
  const pen = engine.canvas?.pen as CanvasPen | undefined
  const room = CARD.width - 2 * CARD.pad
  if (!pen || pen.measure(text, CARD.size, isBold) <= room) return [text]
  const lines: string[] = []
  for (const word of text.split(' ')) {
    const longer = lines.length ? `${lines.at(-1)} ${word}` : word
    if (lines.length && pen.measure(longer, CARD.size, isBold) <= room) lines[lines.length - 1] = longer
    else lines.push(pen.truncateToWidth(word, room, CARD.size) || word)
  }
  return lines
}

function cardSizeOf(engine: EngineInstance, lines: readonly CardLine[]) {
  const pen = engine.canvas?.pen as CanvasPen | undefined
  const wide = lines.map(({ text, strong, value }) => {
    const width = pen?.measure(text, CARD.size, strong) ?? 0
    return value === undefined ? width : width + CARD.pad + (pen?.measure(value, CARD.size) ?? 0)
  })
  return {
    width: Math.min(CARD.width, Math.ceil(Math.max(0, ...wide)) + 2 * CARD.pad),
    height: Math.max(1, lines.length) * CARD.line + 2 * CARD.pad,
  }
}

// ---------------------------------------------------------------- positions of cards and dots

interface PositionedAnnotation extends AnnotationHit {
  /**
   * The start of the line that connects the card with its layer. Like `box`, it is relative to the page's origin on the
   * canvas, so that panning doesn't change it.
   */
  from: Vector
}
interface CachedPositions {
  /** The values that the cached positions depend on. If any of them changes, the positions are computed again. */
  of: readonly unknown[]
  notes: readonly PositionedAnnotation[]
}
const cachedPositions = new WeakMap<EngineInstance, CachedPositions>()

/**
 * Returns the cards and dots of all annotations on the page. Those outside the view are included, as cards would
 * otherwise turn into dots and back while panning.
 */
function positionedAnnotations(engine: EngineInstance): readonly PositionedAnnotation[] {
  const view = annotationViewOf(engine)
  const page = engine.shownPage
  if (!view.shown || !page) return []
  const { zoom } = engine.camera
  const selection = engine.shownSelection
  const of = [page, engine.doc.root?.rev, zoom, selection, view, engine.focused, !!engine.canvas]
  const before = cachedPositions.get(engine)
  if (before?.of.every((each, i) => each === of[i])) return before.notes
  const notes = computeAnnotationPositions(
    engine,
    view,
    annotatedLayersOf(page).filter((layer) => layer.get('visible') && isVisibleInFocus(engine, layer)),
  )
  cachedPositions.set(engine, { of, notes })
  return notes
}

function computeAnnotationPositions(
  engine: EngineInstance,
  view: AnnotationView,
  layers: readonly Layer[],
): PositionedAnnotation[] {
  const { zoom } = engine.camera
  const colors = categoryColors(engine)
  const cards = view.dev && zoom >= MIN_CARD_ZOOM
  const boxes = new Map(layers.map((layer) => [layer, boundingBoxOnPage(layer)]))
  const first = new Set(engine.shownSelection)
  const order = layers.toSorted((a, b) => {
    const [one, other] = [boxes.get(a)!, boxes.get(b)!]
    return Number(first.has(b.id)) - Number(first.has(a.id)) || one.y - other.y || one.x - other.x
  })
  const taken: Box[] = []
  const isFree = (box: Box) => !taken.some((other) => boxesOverlap(box, other))
  const found: PositionedAnnotation[] = []
  const designs = (engine.shownPage?.children ?? [])
    .flatMap((each) => (each.get('type') === 'SECTION' ? each.children : [each]))
    .filter((each) => each.get('visible'))
    .map(onCanvas)
  function onCanvas(layer: Layer): Box {
    const { x, y, width, height } = boundingBoxOnPage(layer)
    return { x: x * zoom, y: y * zoom, width: width * zoom, height: height * zoom }
  }
  /**
   * Finds a free position for a card next to the design, at the height of the layer: on the right, or on the left if
   * something else is there. Null if both are taken.
   */
  const besides = (layer: Layer, y: number, size: { width: number; height: number }): Box | null => {
    const design = onCanvas(topLevelLayerIgnoringSections(layer))
    const sides = [design.x + design.width + CARD.gap, design.x - CARD.gap - size.width]
    for (const x of sides) {
      const box = { x, y, ...size }
      // move below the cards of neighbouring layers, within limits
      for (let tries = 0; tries < MAX_CARD_SHIFTS; tries++) {
        const other = taken.find((each) => boxesOverlap(box, each))
        if (!other) break
        box.y = other.y + other.height + CARD.between
      }
      if (isFree(box) && !designs.some((each) => boxesOverlap(box, each))) return box
    }
    return null
  }
  for (const layer of order) {
    const { x, y, width } = boxes.get(layer)!
    const texts = annotationCardsOf(engine, layer)
    let [below, dots] = [y * zoom, 0]
    layer.get('annotations')!.forEach((note, index) => {
      const id = note.categoryId && guidKey(note.categoryId)
      if (view.category && id !== view.category) return
      const lines = texts[index]!
      const common = {
        ref: layer.id,
        index,
        lines,
        color: (id && colors.get(id)) || CATEGORY_COLORS.GRAY,
      }
      const box = cards ? besides(layer, below, cardSizeOf(engine, lines)) : null
      if (box) {
        taken.push(box)
        below = box.y + box.height + CARD.between
        const isLeft = box.x < x * zoom
        found.push({ ...common, from: { x: (isLeft ? x : x + width) * zoom, y: y * zoom }, dot: false, box })
        return
      }
      const corner = { x: (x + width) * zoom, y: y * zoom }
      const at = { x: corner.x - DOT / 2 + dots++ * (DOT + 2), y: corner.y - DOT / 2 }
      found.push({ ...common, from: corner, dot: true, box: { ...at, width: DOT, height: DOT } })
    })
  }
  return found
}

/** Returns the top-level design that contains a layer: its ancestor directly on the page or in a section. */
function topLevelLayerIgnoringSections(layer: Layer): Layer {
  let top = layer
  for (let up = layer.parent; up && up.get('type') !== 'CANVAS'; up = up.parent)
    if (up.get('type') !== 'SECTION') top = up
  return top
}

function categoryColors(engine: EngineInstance): Map<string, string> {
  const stored = engine.doc.root?.rec.annotationCategories
  const items = stored?.items?.map((item) => ({ ...item, id: item.id && guidKey(item.id) }))
  const categories = decodeCategories(stored && ({ ...stored, items } as EngineAnnotationCategories))
  return new Map(categories.flatMap(({ id, color }) => (id ? [[id, CATEGORY_COLORS[color]]] : [])))
}

/** Returns the page's annotations with their positions on the canvas. */
export function annotationHitBoxes(engine: EngineInstance): AnnotationHit[] {
  const { x, y } = engine.camera
  return positionedAnnotations(engine).map(({ from: _, box, ...note }) => ({
    ...note,
    box: { ...box, x: box.x + x, y: box.y + y },
  }))
}

// ---------------------------------------------------------------- drawing and clicks

const CARD_COLORS = {
  LIGHT: { fill: '#ffffff', edge: '#0000001f', text: '#000000e6', quiet: '#00000080' },
  DARK: { fill: '#2c2c2c', edge: '#ffffff1f', text: '#ffffffff', quiet: '#ffffffb3' },
}

export function drawAnnotations(pen: CanvasPen) {
  const it = pen.instance
  const { camera, viewport } = it
  for (const { dot, box, color, lines, from } of positionedAnnotations(it)) {
    const [x, y] = [box.x + camera.x, box.y + camera.y]
    const start = from.x + camera.x
    const isLeft = x < start
    const [left, right] = [Math.min(x, start), Math.max(x + box.width, start)]
    if (left > viewport.width || y > viewport.height || right < 0 || y + box.height < 0) continue
    if (dot) {
      pen.drawCircle(x + DOT / 2, y + DOT / 2, DOT / 2, color, 'handleFill')
      continue
    }
    const paper = CARD_COLORS[it.theme]
    const joint = y + CARD.pad + CARD.line / 2
    pen.drawLine(start, joint, isLeft ? x + box.width : x, joint, color)
    pen.drawCircle(start, joint, 3, color)
    pen.drawRect({ x, y, width: box.width, height: box.height }, paper.fill, paper.edge, 4)
    pen.drawRect({ x, y: y + 4, width: 3, height: box.height - 8 }, color, null, 1)
    lines.forEach(({ text, strong, value }, i) => {
      const baseline = Math.round(y) + CARD.pad + i * CARD.line + 12
      const inside = x + CARD.pad
      pen.drawText(text, inside, baseline, value === undefined ? paper.text : paper.quiet, CARD.size, strong)
      if (value === undefined) return
      const after = pen.measure(text, CARD.size) + CARD.pad
      const room = box.width - 2 * CARD.pad - after
      pen.drawText(
        pen.truncateToWidth(value, room, CARD.size),
        inside + after,
        baseline,
        paper.text,
        CARD.size,
      )
    })
  }
}

/**
 * Handles a click on an annotation by asking the user interface to open it. In Dev Mode, clicking a dot also selects
 * its layer, because the annotations of selected layers are the first to get cards.
 */
export function annotationPressHandlers(
  { x, y }: PointerInput,
  engine: EngineInstance,
): Partial<Press> | false {
  const hit = annotationHitBoxes(engine).findLast(
    ({ box }) => x >= box.x && y >= box.y && x <= box.x + box.width && y <= box.y + box.height,
  )
  return (
    !!hit && {
      drag: () => null,
      click() {
        if (hit.dot && annotationViewOf(engine).dev) engine.selectAsUser([hit.ref])
        engine.emit({ type: 'ANNOTATION_OPEN', ref: hit.ref, index: hit.index, dot: hit.dot, ...hit.box })
      },
    }
  )
}
