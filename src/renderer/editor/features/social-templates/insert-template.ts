import type { PointerEvent as ReactPointerEvent } from 'react'
import type { Brand } from '../../../../shared/brands/records.ts'
import type { Point } from '../../../../shared/geometry/matrix.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { findFormat, type PostData, type SocialFormat } from '../../../../shared/social/index.ts'
import { errorText } from '../../../brands/brands-repository.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { canvasToPagePoint } from '../../controller/place-layers.ts'
import { selectOnTheirPage } from '../../controller/select.ts'
import { trackPointer } from '../../layers/track-pointer.ts'
import { canWritePosts, selectedPosts } from '../../social/board.ts'
import { boardBrandId } from '../../social/board-brand.ts'
import { newStepRunner, readPost } from '../../social/post-data.ts'
import { addPostFromTemplate } from '../../social/templates/posts-from-templates.ts'
import type { TemplateEntry } from '../../social/templates/template-list.ts'

interface Placing {
  brand: Brand | null
  formatId: string | null
  /** Position of the post's upper left corner on the page. Without it, the board's layout determines the position. */
  at?: Point | null
}

/**
 * Returns the product of the selected post, because a new post is usually about the same one. Null if the brand doesn't
 * have this product.
 */
function productIdOfSelectedPost(ed: EditorController, brand: Brand | null): string | null {
  for (const id of selectedPosts(ed)) {
    const [product] = readPost(ed, id)?.productIds ?? []
    if (product) return brand?.products.some((each) => each.id === product) ? product : null
  }
  return null
}

/**
 * Returns the selected post if it's a slide of a carousel in the given format. The new post then becomes the next
 * slide, so users can add several by clicking a template repeatedly.
 */
function selectedCarouselSlide(ed: EditorController, formatId: string | null): PostData | null {
  const [id, ...more] = selectedPosts(ed)
  const post = id && more.length === 0 ? readPost(ed, id) : null
  return post?.group && post.formatId === formatId ? post : null
}

/** Creates a post from a template and selects it. Errors are shown in a toast. */
export async function insertTemplateAsPost(
  ed: EditorController,
  { key }: Pick<TemplateEntry, 'key'>,
  { brand, formatId, at }: Placing,
): Promise<string | null> {
  if (!canWritePosts(ed)) return null
  try {
    const productId = productIdOfSelectedPost(ed, brand)
    const slide = at ? null : selectedCarouselSlide(ed, formatId)
    const adding = addPostFromTemplate(ed, newStepRunner(ed), {
      key,
      formatId,
      at,
      productId,
      brandId: brand?.id ?? boardBrandId(ed),
      behind: slide?.group,
      campaignId: slide?.campaignId ?? null,
    })
    const id = await ed.trackLoading(adding)
    if (id) selectOnTheirPage(ed, [id], true)
    ed.focusCanvas()
    return id
  } catch (error) {
    showToast({ kind: 'error', message: errorText(error) })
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
export interface DraggedTemplate extends Point {
  name: string
  /** The area that the post would cover, in px on the screen. Null if it can't be dropped there. */
  box: DropBox | null
}

/** Whether a point on the screen is in the part of the canvas that isn't covered by panels. */
const isOverCanvas = (x: number, y: number): boolean => {
  const box = document.querySelector('[data-canvas-view]')?.getBoundingClientRect()
  return !!box && x >= box.left && x <= box.right && y >= box.top && y <= box.bottom
}

function dropPreviewBoxAt(
  { engine }: Pick<EditorController, 'engine'>,
  format: SocialFormat | null,
  clientX: number,
  clientY: number,
): DropBox | null {
  if (!format || !isOverCanvas(clientX, clientY)) return null
  const { zoom } = engine.getCamera()
  const [width, height] = [format.width * zoom, format.height * zoom]
  const label = `${t(format.name)} · ${format.width} × ${format.height}`
  return { left: clientX - width / 2, top: clientY - height / 2, width, height, label }
}

/** Minimum distance in px for a drag. Shorter movements count as a click. */
const DRAG_PX = 4

/**
 * Handles a press on a template. A drag places the post where the template is dropped. After a click, the board's
 * layout determines the position.
 */
export function handleTemplatePress(
  ed: EditorController,
  entry: TemplateEntry,
  press: ReactPointerEvent,
  options: Pick<Placing, 'brand' | 'formatId'>,
  showDrag: (drag: DraggedTemplate | null) => void,
): void {
  if (press.button !== 0) return
  const start = { x: press.clientX, y: press.clientY }
  const format = findFormat(options.formatId ?? Object.values(entry.data.formats)[0])
  let dragging = false
  trackPointer(press, {
    takesEscape: () => dragging,
    cancel: () => showDrag(null),
    move({ clientX: x, clientY: y }) {
      dragging ||= Math.hypot(x - start.x, y - start.y) >= DRAG_PX
      if (dragging) showDrag({ name: entry.name, x, y, box: dropPreviewBoxAt(ed, format, x, y) })
    },
    release({ clientX: x, clientY: y }) {
      showDrag(null)
      if (!dragging) return void insertTemplateAsPost(ed, entry, options)
      const canvas = ed.canvas?.getBoundingClientRect()
      if (!canvas || !isOverCanvas(x, y)) return
      const point = canvasToPagePoint(ed, x - canvas.left, y - canvas.top)
      const at = {
        x: Math.round(point.x - (format?.width ?? 0) / 2),
        y: Math.round(point.y - (format?.height ?? 0) / 2),
      }
      void insertTemplateAsPost(ed, entry, { ...options, at })
    },
  })
}
