import { canvasChromeMetrics } from '../../src/shared/design/chrome.ts'
import { shownPageColor } from '../../src/shared/design/page-color.ts'
import { DEFAULT_PAGE_COLOR } from '../../src/shared/document/index.ts'
import { isInstance, isMain } from '../../src/shared/document/kinds.ts'
import { layerBox } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer } from '../layer.ts'
import { sceneOf } from '../scene/scenes.ts'
import type { CanvasPen, PlacedText } from './pen.ts'

/** Narrower layers show no name. */
const LEAST = 16
/** How far below the canvas's edge, in its px, a layer may begin whose name is still seen. */
const BELOW = 40
/** Of a frame, for names that no frame has shown yet: a thousand of them take a fifth of a second. */
const NEW_MS = 8
/** So few never wait. */
const AT_ONCE = 32

interface Title {
  layer: DocNode
  /** On the canvas, as wide as its layer. */
  box: Box
  section: boolean
}

/** Names over top-level frames and on sections, back to front; those that may reach into a part of the canvas. */
function titles(it: EngineInstance, part: Box = it.seen): Title[] {
  const page = it.shownPage
  if (!page || it.focus) return []
  const found: Title[] = []
  const { zoom } = it.camera
  const { width, height } = it.viewport
  const seen = {
    ...it.toPage(part.x, part.y),
    width: part.width / zoom,
    height: (part.height + BELOW) / zoom,
  }
  const scene = sceneOf(it, page)
  for (const layer of scene.titled) {
    // most of a large page lies elsewhere
    if (layer.parent !== page) scene.reveal(layer.at)
    if (!scene.meets(layer.at, seen) || !layer.get('visible')) continue
    const section = layer.type === 'SECTION'
    const box = layerBox(layer)
    const at = it.toScreen(box.x, box.y)
    const wide = box.width * zoom
    const high = section ? canvasChromeMetrics.sectionPill.height : 18
    if (wide < LEAST || at.x > width || at.x + wide < 0 || at.y > height + high + 8 || at.y < 0) continue
    found.push({
      layer,
      section,
      box: { x: at.x, y: at.y - high - (section ? 8 : 2), width: wide, height: high },
    })
  }
  return found
}

export function titleAt(it: EngineInstance, x: number, y: number): Layer | null {
  if (!it.canvas) return null
  const pen = it.canvas.pen
  const list = titles(it, { x, y, width: 0, height: 0 })
  for (let i = list.length - 1; i >= 0; i--) {
    const { layer, box } = list[i]!
    if (y < box.y || y > box.y + box.height || x < box.x || x > box.x + box.width) continue
    if (x <= box.x + pen.measure(layer.get('name')) + 8) return layer
  }
  return null
}

/** A selection is replaced as a whole: the frames that show it need only one set. */
const sets = new WeakMap<readonly string[], ReadonlySet<string>>()

function selectedIn(refs: readonly string[]): ReadonlySet<string> {
  const known = sets.get(refs) ?? new Set(refs)
  sets.set(refs, known)
  return known
}

const ON_LIGHT = {
  other: 'frameTitleOnLight',
  selected: 'frameTitleSelectedOnLight',
  component: 'frameTitleComponentOnLight',
}
const ON_DARK = {
  other: 'frameTitleOnDark',
  selected: 'frameTitleSelectedOnDark',
  component: 'frameTitleComponentOnDark',
}

export function drawTitles(pen: CanvasPen) {
  const it = pen.instance
  const selected = selectedIn(it.shownSelection)
  const page = isLight(it)
  const { seen } = it
  const { sectionPill, titleSize, titleBaseline } = canvasChromeMetrics
  const fresh: NewName[] = []
  for (const { layer, box, section } of titles(it)) {
    if (section) {
      const text = pen.fitted(layer.get('name'), box.width - 2 * sectionPill.padX, sectionPill.fontSize)
      if (!text) continue
      const width = pen.measure(text, sectionPill.fontSize) + 2 * sectionPill.padX
      pen.rect({ ...box, width }, selected.has(layer.key) ? 'selection' : 'sizeBadgeText', null, 5)
      pen.text(
        text,
        box.x + sectionPill.padX,
        box.y + 16,
        selected.has(layer.key) ? 'sizeBadgeText' : '#1e1e1e',
        sectionPill.fontSize,
      )
      continue
    }
    const text = layer.get('name')
    // of a frame that begins under a panel, only the rest may be in view
    if (box.x < seen.x && box.x + pen.measure(text, titleSize) + titleSize < seen.x) continue
    const colors = (sectionLight(layer) ?? page) ? ON_LIGHT : ON_DARK
    const component = isMain(layer) || isInstance(layer)
    const marked = selected.has(layer.key) || it.hover === layer.key
    const color = component ? colors.component : marked ? colors.selected : colors.other
    const place = { text, x: box.x, y: box.y + box.height + 2 - titleBaseline }
    if (!pen.labelAgain(place, box.width, color, titleSize)) fresh.push({ place, width: box.width, color })
  }
  if (fresh.length) drawNew(pen, fresh)
}

interface NewName {
  place: PlacedText
  width: number
  color: string
}

/** Those in the middle first; what the time isn't enough for comes with the next frames. */
function drawNew(pen: CanvasPen, names: NewName[]) {
  const { seen, canvas } = pen.instance
  const until = performance.now() + NEW_MS
  const [x, y] = [seen.x + seen.width / 2, seen.y + seen.height / 2]
  const far = ({ place }: NewName) => Math.hypot(place.x - x, place.y - y)
  names.sort((a, b) => far(a) - far(b))
  for (const [i, { place, width, color }] of names.entries()) {
    if (i >= AT_ONCE && performance.now() > until) {
      if (canvas) canvas.unfinished = true
      return
    }
    pen.label(place, width, color, canvasChromeMetrics.titleSize)
  }
}

/** Whether the page under all this shows as a light one. */
export function isLight(it: EngineInstance): boolean {
  const stored = it.shownPage?.get('backgroundColor') ?? DEFAULT_PAGE_COLOR
  return isBright(shownPageColor(stored, it.theme === 'DARK' ? 'dark' : 'light'))
}

/** The same for the section that a frame lies in; null where the page shows through. */
function sectionLight({ parent }: DocNode): boolean | null {
  if (parent?.type !== 'SECTION') return null
  const paint = parent.get('fillPaints').findLast(({ visible }) => visible !== false)
  return paint?.color && (paint.opacity ?? 1) > 0.5 ? isBright(paint.color) : null
}

export const isBright = ({ r, g, b }: { r: number; g: number; b: number }) =>
  0.2126 * r + 0.7152 * g + 0.0722 * b > 0.5
