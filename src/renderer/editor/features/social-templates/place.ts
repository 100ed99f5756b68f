import type { PointerEvent as ReactPointerEvent } from 'react'
import type { Brand } from '../../../../shared/brands/records.ts'
import type { Point } from '../../../../shared/geometry/matrix.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { formatById, type PostData, type SocialFormat } from '../../../../shared/social/index.ts'
import { problemText } from '../../../brands/repo.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { toPage } from '../../controller/placing.ts'
import { applySelection } from '../../controller/select.ts'
import { followPointer } from '../../layers/follow-pointer.ts'
import { canWritePosts, selectedPosts } from '../../social/board.ts'
import { boardBrandId } from '../../social/board-brand.ts'
import { editorWriter, readPost } from '../../social/records.ts'
import { insertTemplate } from '../../social/templates/apply.ts'
import type { TemplateEntry } from '../../social/templates/list.ts'

interface Placing {
  brand: Brand | null
  formatId: string | null
  /** The post's upper left corner on the page; without it the board says. */
  at?: Point | null
}

/** A post that is selected says which product the next is about, too. */
function productFor(ed: EditorController, brand: Brand | null): string | null {
  for (const id of selectedPosts(ed)) {
    const [product] = readPost(ed, id)?.productIds ?? []
    if (product) return brand?.products.some((each) => each.id === product) ? product : null
  }
  return null
}

/** Slide after slide of one carousel is made by pressing its template again: each comes behind the selected one. */
function selectedSlide(ed: EditorController, formatId: string | null): PostData | null {
  const [id, ...more] = selectedPosts(ed)
  const post = id && more.length === 0 ? readPost(ed, id) : null
  return post?.group && post.formatId === formatId ? post : null
}

/** Makes a post of a template and selects it; what goes wrong is told. */
export async function placeTemplate(
  ed: EditorController,
  { key }: Pick<TemplateEntry, 'key'>,
  { brand, formatId, at }: Placing,
): Promise<string | null> {
  if (!canWritePosts(ed)) return null
  try {
    const productId = productFor(ed, brand)
    const slide = at ? null : selectedSlide(ed, formatId)
    const adding = insertTemplate(ed, editorWriter(ed), {
      key,
      formatId,
      at,
      productId,
      brandId: brand?.id ?? boardBrandId(ed),
      behind: slide?.group,
      campaignId: slide?.campaignId ?? null,
    })
    const id = await ed.arriving(adding)
    if (id) applySelection(ed, [id], true)
    ed.focusCanvas()
    return id
  } catch (error) {
    showToast({ kind: 'error', message: problemText(error) })
    return null
  }
}

export interface DropBox {
  left: number
  top: number
  width: number
  height: number
  label: string
}
export interface Dragged extends Point {
  name: string
  /** Where the post would come, on the screen. */
  box: DropBox | null
}

/** The part of the canvas that no panel covers. */
const viewAt = (x: number, y: number): boolean => {
  const box = document.querySelector('[data-canvas-view]')?.getBoundingClientRect()
  return !!box && x >= box.left && x <= box.right && y >= box.top && y <= box.bottom
}

function dropPreview(
  { engine }: Pick<EditorController, 'engine'>,
  format: SocialFormat | null,
  x: number,
  y: number,
): DropBox | null {
  if (!format || !viewAt(x, y)) return null
  const { zoom } = engine.getCamera()
  const [width, height] = [format.width * zoom, format.height * zoom]
  const label = `${t(format.name)} · ${format.width} × ${format.height}`
  return { left: x - width / 2, top: y - height / 2, width, height, label }
}

/** Moves below this many px are a click. */
const DRAG_PX = 4

/** From the press on a template to its release: a click leaves the place to the board. */
export function dragTemplate(
  ed: EditorController,
  entry: TemplateEntry,
  press: ReactPointerEvent,
  options: Pick<Placing, 'brand' | 'formatId'>,
  show: (drag: Dragged | null) => void,
): void {
  if (press.button !== 0) return
  const start = { x: press.clientX, y: press.clientY }
  const format = formatById(options.formatId ?? Object.values(entry.data.formats)[0])
  let dragging = false
  followPointer(press, {
    takesEscape: () => dragging,
    cancel: () => show(null),
    move({ clientX: x, clientY: y }) {
      dragging ||= Math.hypot(x - start.x, y - start.y) >= DRAG_PX
      if (dragging) show({ name: entry.name, x, y, box: dropPreview(ed, format, x, y) })
    },
    release({ clientX: x, clientY: y }) {
      show(null)
      if (!dragging) return void placeTemplate(ed, entry, options)
      const canvas = ed.canvas?.getBoundingClientRect()
      if (!canvas || !viewAt(x, y)) return
      const point = toPage(ed, x - canvas.left, y - canvas.top)
      const at = {
        x: Math.round(point.x - (format?.width ?? 0) / 2),
        y: Math.round(point.y - (format?.height ?? 0) / 2),
      }
      void placeTemplate(ed, entry, { ...options, at })
    },
  })
}
