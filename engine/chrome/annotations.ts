import { CATEGORY_COLORS } from '../../src/shared/dev/categories.ts'
import type { Annotation } from '../../src/shared/schema/index.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import { layerBox } from '../doc/layers.ts'
import type { EngineInstance } from '../instance.ts'
import type { PointerInput } from '../kernel.ts'
import type { Box } from '../layer.ts'
import { sceneOf } from '../scene/scenes.ts'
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

export interface AnnotationHit {
  ref: string
  index: number
  dot: boolean
  box: Box
  text: string
  color: string
}

const COLORS: Partial<Record<string, string>> = CATEGORY_COLORS
const DOT = 12
const CARD = { width: 200, height: 24, gap: 24, pad: 8 }
/** Smaller layers have no room for notes beside them. */
const LEAST_ZOOM = 0.4
const MOST_LOOKED_AT = 5000

/** The notes in view with their places on the canvas, back to front. */
export function annotationHits(it: EngineInstance): AnnotationHit[] {
  const { shown, dev, category } = annotationView(it)
  const page = it.shownPage
  if (!shown || !page) return []
  const colors = new Map<string, string>()
  for (const { id, custom } of it.doc.root?.rec.annotationCategories?.items ?? [])
    if (id) colors.set(guidKey(id), COLORS[custom?.color ?? 'GRAY'] ?? COLORS.GRAY!)
  const scene = sceneOf(it, page)
  const { x, y, zoom } = it.camera
  const { width, height } = it.viewport
  const dot = !dev || zoom < LEAST_ZOOM
  const found: AnnotationHit[] = []
  let seen = 0
  scene.walk({ x: -x / zoom, y: -y / zoom, width: width / zoom, height: height / zoom }, (i) => {
    if (++seen > MOST_LOOKED_AT) return 'stop'
    const layer = scene.layers[i]!
    let place = 0
    layer.rec.annotations?.forEach((note, index) => {
      const id = note.categoryId && guidKey(note.categoryId)
      if (category && id !== category) return
      const box = layerBox(layer)
      const at = it.toScreen(box.x + box.width, box.y)
      found.push({
        ref: layer.key,
        index,
        dot,
        color: (id && colors.get(id)) || COLORS.GRAY!,
        text: textOf(note),
        box: dot
          ? { x: at.x - DOT / 2 + place * (DOT + 2), y: at.y - DOT / 2, width: DOT, height: DOT }
          : {
              x: at.x + CARD.gap,
              y: at.y + place * (CARD.height + 4),
              width: CARD.width,
              height: CARD.height,
            },
      })
      place++
    })
    return 'into'
  })
  return found
}

/** The first line, without the signs of its markdown. */
function textOf({ labelV2, label = '' }: Annotation): string {
  const [line = ''] = (labelV2 || label).trim().split('\n')
  return line.replace(/^[#>\-\s]+/, '').replace(/[*_`~]|\]\([^)]*\)|\[/g, '') || '…'
}

export function drawAnnotations(pen: CanvasPen) {
  for (const { dot, box, text, color } of annotationHits(pen.instance)) {
    if (dot) {
      pen.dot(box.x + DOT / 2, box.y + DOT / 2, DOT / 2, color, 'handleFill')
      continue
    }
    const fitted = pen.fitted(text, CARD.width - 2 * CARD.pad)
    const width = pen.measure(fitted) + 2 * CARD.pad
    const middle = box.y + CARD.height / 2
    pen.line(box.x - CARD.gap, middle, box.x, middle, color)
    pen.dot(box.x - CARD.gap, middle, 3, color)
    pen.rect({ ...box, width }, color, null, 4)
    pen.text(fitted, box.x + CARD.pad, Math.round(box.y) + 16, 'measureText')
  }
}

/** A press on a note opens it in the page. */
export function pressAnnotation({ x, y }: PointerInput, it: EngineInstance): boolean {
  const hit = annotationHits(it).findLast(
    ({ box }) => x >= box.x && y >= box.y && x <= box.x + box.width && y <= box.y + box.height,
  )
  if (hit) it.raise({ type: 'ANNOTATION_OPEN', ref: hit.ref, index: hit.index, ...hit.box })
  return hit !== undefined
}
