import { CATEGORY_COLORS, categoriesOf } from '../../src/shared/dev/categories.ts'
import { htmlToText, markdownLines } from '../../src/shared/dev/markdown.ts'
import { annotationProperty } from '../../src/shared/dev/notes.ts'
import { tx } from '../../src/shared/i18n/index.ts'
import {
  type Annotation,
  type EngineAnnotationCategories,
  type EngineNodeChange,
  guidKey,
} from '../../src/shared/schema/index.ts'
import { layerBox } from '../doc/layers.ts'
import { hooks } from '../hooks.ts'
import { isInFocus } from '../input/pick.ts'
import type { EngineInstance } from '../instance.ts'
import type { PointerInput, Press } from '../kernel.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import { notedLayers } from './noted.ts'
import type { CanvasPen } from './pen.ts'

interface AnnotationView {
  shown: boolean
  /** In Dev Mode notes stand beside their layers; elsewhere dots mark them. */
  dev: boolean
  /** Only notes of this category. */
  category: string | null
}

const HIDDEN: AnnotationView = { shown: false, dev: false, category: null }
const views = new WeakMap<EngineInstance, AnnotationView>()

export const annotationView = (it: EngineInstance): AnnotationView => views.get(it) ?? HIDDEN

export function setAnnotationView(it: EngineInstance, change: Partial<AnnotationView>) {
  views.set(it, { ...annotationView(it), ...change })
  it.redraw()
}

interface Line {
  text: string
  strong: boolean
  /** Of a pinned property: what stands behind its name. */
  value?: string
}
export interface AnnotationHit {
  ref: string
  index: number
  dot: boolean
  /** On the canvas. */
  box: Box
  color: string
  lines: readonly Line[]
}

const DOT = 12
const CARD = { width: 200, most: 160, gap: 24, between: 4, pad: 8, line: 16, size: 11 }
/** Smaller layers have no room for notes beside them. */
const LEAST_ZOOM = 0.4

// ---------------------------------------------------------------- what a card says

const written = new WeakMap<Layer, { rev: number; cards: readonly (readonly Line[])[] }>()

function cardsOf(it: EngineInstance, layer: Layer): readonly (readonly Line[])[] {
  const before = written.get(layer)
  if (before?.rev === layer.rev) return before.cards
  const record = hooks.record(layer) as EngineNodeChange
  const cards = layer.get('annotations')!.map((note) => linesOf(it, note, record))
  written.set(layer, { rev: layer.rev, cards })
  return cards
}

function linesOf(it: EngineInstance, note: Annotation, record: EngineNodeChange): Line[] {
  const { label = '', labelV2, properties = [] } = note
  const lines = markdownLines(labelV2 || htmlToText(label)).flatMap(({ text, heading, bullet, number }) => {
    const sign = bullet ? '• ' : number ? `${number}. ` : ''
    return wrapped(it, sign + text, heading).map((part): Line => ({ text: part, strong: heading }))
  })
  for (const { type } of properties) {
    if (!type) continue
    const { label, value } = annotationProperty(type, record)
    lines.push({ text: tx('paint', label), strong: false, value })
  }
  const most = Math.floor((CARD.most - 2 * CARD.pad) / CARD.line)
  return lines.length > most ? [...lines.slice(0, most - 1), { text: '…', strong: false }] : lines
}

/** As many words a line as fit; a longer word is cut. */
function wrapped(it: EngineInstance, text: string, strong: boolean): string[] {
  const pen = it.canvas?.pen as CanvasPen | undefined
  const room = CARD.width - 2 * CARD.pad
  if (!pen || pen.measure(text, CARD.size, strong) <= room) return [text]
  const lines: string[] = []
  for (const word of text.split(' ')) {
    const longer = lines.length ? `${lines.at(-1)} ${word}` : word
    if (lines.length && pen.measure(longer, CARD.size, strong) <= room) lines[lines.length - 1] = longer
    else lines.push(pen.fitted(word, room, CARD.size) || word)
  }
  return lines
}

function sizeOf(it: EngineInstance, lines: readonly Line[]) {
  const pen = it.canvas?.pen as CanvasPen | undefined
  const wide = lines.map(({ text, strong, value }) => {
    const width = pen?.measure(text, CARD.size, strong) ?? 0
    return value === undefined ? width : width + CARD.pad + (pen?.measure(value, CARD.size) ?? 0)
  })
  return {
    width: Math.min(CARD.width, Math.ceil(Math.max(0, ...wide)) + 2 * CARD.pad),
    height: Math.max(1, lines.length) * CARD.line + 2 * CARD.pad,
  }
}

// ---------------------------------------------------------------- where notes stand

interface Placed extends AnnotationHit {
  /** Where its line begins; places are those of a camera at 0, 0. */
  from: Vector
}
interface Placing {
  /** What it was made from. */
  of: readonly unknown[]
  notes: readonly Placed[]
}
const placings = new WeakMap<EngineInstance, Placing>()

/**
 * Placed for the whole page and not for the view: cards would turn into dots and back while one pans.
 */
function placed(it: EngineInstance): readonly Placed[] {
  const view = annotationView(it)
  const page = it.shownPage
  if (!view.shown || !page) return []
  const { zoom } = it.camera
  const selection = it.shownSelection
  const of = [page, it.doc.root?.rev, zoom, selection, view, it.focused, !!it.canvas]
  const before = placings.get(it)
  if (before?.of.every((each, i) => each === of[i])) return before.notes
  const notes = place(
    it,
    view,
    notedLayers(page).filter((layer) => layer.get('visible') && isInFocus(it, layer)),
  )
  placings.set(it, { of, notes })
  return notes
}

function place(it: EngineInstance, view: AnnotationView, layers: readonly Layer[]): Placed[] {
  const { zoom } = it.camera
  const colors = colorsOf(it)
  const cards = view.dev && zoom >= LEAST_ZOOM
  const boxes = new Map(layers.map((layer) => [layer, layerBox(layer)]))
  const first = new Set(it.shownSelection)
  const order = layers.toSorted((a, b) => {
    const [one, other] = [boxes.get(a)!, boxes.get(b)!]
    return Number(first.has(b.id)) - Number(first.has(a.id)) || one.y - other.y || one.x - other.x
  })
  const taken: Box[] = []
  const isFree = (box: Box) =>
    !taken.some(
      (other) =>
        box.x < other.x + other.width &&
        other.x < box.x + box.width &&
        box.y < other.y + other.height &&
        other.y < box.y + box.height,
    )
  const found: Placed[] = []
  for (const layer of order) {
    const { x, y, width } = boxes.get(layer)!
    const from = { x: (x + width) * zoom, y: y * zoom }
    const texts = cardsOf(it, layer)
    let [below, dots] = [from.y, 0]
    layer.get('annotations')!.forEach((note, index) => {
      const id = note.categoryId && guidKey(note.categoryId)
      if (view.category && id !== view.category) return
      const lines = texts[index]!
      const common = {
        ref: layer.id,
        index,
        lines,
        from,
        color: (id && colors.get(id)) || CATEGORY_COLORS.GRAY,
      }
      const box = { x: from.x + CARD.gap, y: below, ...sizeOf(it, lines) }
      if (cards && isFree(box)) {
        taken.push(box)
        below += box.height + CARD.between
        found.push({ ...common, dot: false, box })
        return
      }
      const at = { x: from.x - DOT / 2 + dots++ * (DOT + 2), y: from.y - DOT / 2 }
      found.push({ ...common, dot: true, box: { ...at, width: DOT, height: DOT } })
    })
  }
  return found
}

function colorsOf(it: EngineInstance): Map<string, string> {
  const stored = it.doc.root?.rec.annotationCategories
  const items = stored?.items?.map((item) => ({ ...item, id: item.id && guidKey(item.id) }))
  const categories = categoriesOf(stored && ({ ...stored, items } as EngineAnnotationCategories))
  return new Map(categories.flatMap(({ id, color }) => (id ? [[id, CATEGORY_COLORS[color]]] : [])))
}

/** The page's notes with their places on the canvas. */
export function annotationHits(it: EngineInstance): AnnotationHit[] {
  const { x, y } = it.camera
  return placed(it).map(({ from: _, box, ...note }) => ({
    ...note,
    box: { ...box, x: box.x + x, y: box.y + y },
  }))
}

// ---------------------------------------------------------------- on the canvas

const PAPER = {
  LIGHT: { fill: '#ffffff', edge: '#0000001f', text: '#000000e6', quiet: '#00000080' },
  DARK: { fill: '#2c2c2c', edge: '#ffffff1f', text: '#ffffffff', quiet: '#ffffffb3' },
}

export function drawAnnotations(pen: CanvasPen) {
  const it = pen.instance
  const { camera, viewport } = it
  for (const { dot, box, color, lines, from } of placed(it)) {
    const [x, y] = [box.x + camera.x, box.y + camera.y]
    const left = x - (dot ? 0 : CARD.gap)
    if (left > viewport.width || y > viewport.height || x + box.width < 0 || y + box.height < 0) continue
    if (dot) {
      pen.dot(x + DOT / 2, y + DOT / 2, DOT / 2, color, 'handleFill')
      continue
    }
    const paper = PAPER[it.theme]
    const joint = y + CARD.pad + CARD.line / 2
    pen.line(from.x + camera.x, joint, x, joint, color)
    pen.dot(from.x + camera.x, joint, 3, color)
    pen.rect({ x, y, width: box.width, height: box.height }, paper.fill, paper.edge, 4)
    pen.rect({ x, y: y + 4, width: 3, height: box.height - 8 }, color, null, 1)
    lines.forEach(({ text, strong, value }, i) => {
      const baseline = Math.round(y) + CARD.pad + i * CARD.line + 12
      const start = x + CARD.pad
      pen.text(text, start, baseline, value === undefined ? paper.text : paper.quiet, CARD.size, strong)
      if (value === undefined) return
      const after = pen.measure(text, CARD.size) + CARD.pad
      const room = box.width - 2 * CARD.pad - after
      pen.text(pen.fitted(value, room, CARD.size), start + after, baseline, paper.text, CARD.size)
    })
  }
}

/** A press on a note opens it in the page. A dot's layer is selected in Dev Mode: its cards have the first places then. */
export function pressAnnotation({ x, y }: PointerInput, it: EngineInstance): Partial<Press> | false {
  const hit = annotationHits(it).findLast(
    ({ box }) => x >= box.x && y >= box.y && x <= box.x + box.width && y <= box.y + box.height,
  )
  return (
    !!hit && {
      drag: () => null,
      click() {
        if (hit.dot && annotationView(it).dev) it.choose([hit.ref])
        it.raise({ type: 'ANNOTATION_OPEN', ref: hit.ref, index: hit.index, dot: hit.dot, ...hit.box })
      },
    }
  )
}
