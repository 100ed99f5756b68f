/*
 * Puts an asset from the panel on the canvas, by a click or by a drag. startDrag follows the
 * pointer with listeners on the window, reports the drag to show, and leaves the insertion to
 * placeAsset, which takes a library's component or one of the file. The element stored by dropInto
 * decides where a drop counts; until it is stored, a drag inserts nothing, while a click still
 * can.
 */
import type { PointerEvent as ReactPointerEvent } from 'react'
import { t } from '../../../../shared/i18n/index.ts'
import { showToast } from '../../../design/index.ts'
import { insertInstance } from '../../components/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { zoomTo } from '../../controller/zoom.ts'
import { insertLibraryComponent } from '../../libraries/copies.ts'
import { addRecentComponent } from '../../menus/recent-components.ts'
import type { PanelAsset } from './items.ts'

interface Point {
  x: number
  y: number
}

/** `at`: a point of the canvas; without it the instance comes to the middle of the view. */
export async function placeAsset(ed: EditorController, asset: PanelAsset, at?: Point): Promise<void> {
  // Recorded before the insertion, so an asset counts as recent even if inserting it fails.
  if (ed.source.fileKey) addRecentComponent(ed.source.fileKey, asset.id)
  let placed: string | null
  try {
    // Awaited inside the try because startDrag drops the promise: a rejection past the catch would
    // show no message.
    placed = asset.remote
      ? await insertLibraryComponent(ed, asset.library!, asset.remote, at)
      : insertInstance(ed, asset.target, at)
  } catch (error) {
    console.error('editor: no instance of a library’s component', error)
    showToast({ kind: 'error', message: t("The library component couldn't be loaded") })
    return
  }
  if (placed) ed.focusCanvas()
  else showToast({ message: t("The instance couldn't be inserted") })
}

/** Moves below this many px are a click. */
const DRAG_PX = 4

const views = new WeakMap<EditorController, HTMLElement>()
/** The part of the canvas that no panel covers: where assets can be dropped. */
export const dropInto = (ed: EditorController, view: HTMLElement) => void views.set(ed, view)

export interface Dragged extends Point {
  asset: PanelAsset
}

/** From the press on an asset to its release: a click inserts it in the middle, a drag where it ends. */
export function startDrag(
  ed: EditorController,
  asset: PanelAsset,
  press: ReactPointerEvent,
  show: (drag: Dragged | null) => void,
): void {
  if (press.button !== 0 || press.ctrlKey) return
  const start = { x: press.clientX, y: press.clientY }
  let dragging = false
  let fitted = false
  const over = ({ clientX, clientY }: PointerEvent) => {
    const box = views.get(ed)?.getBoundingClientRect()
    return !!box && clientX >= box.left && clientX < box.right && clientY >= box.top && clientY < box.bottom
  }
  const move = (event: PointerEvent) => {
    const { clientX: x, clientY: y } = event
    // Stays true once reached, even if the pointer returns: 3 px across and 2 px down (about 3.6)
    // is still a click, 4 px straight down is a drag.
    dragging ||= Math.hypot(x - start.x, y - start.y) >= DRAG_PX
    if (!dragging) return
    if (!fitted && over(event)) {
      fitted = true
      fitZoom(ed, asset)
    }
    show({ asset, x, y })
  }
  const up = (event: PointerEvent) => {
    end()
    if (!dragging) return void placeAsset(ed, asset)
    // The drop is tested against the uncovered view but measured from the canvas's corner: a
    // release at (500, 300) over a canvas at (240, 40) gives (260, 260).
    const canvas = ed.canvas?.getBoundingClientRect()
    if (canvas && over(event))
      void placeAsset(ed, asset, { x: event.clientX - canvas.left, y: event.clientY - canvas.top })
  }
  const key = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !dragging) return
    event.preventDefault()
    event.stopPropagation()
    end()
  }
  const end = () => {
    window.removeEventListener('pointermove', move)
    window.removeEventListener('pointerup', up)
    window.removeEventListener('pointercancel', end)
    window.removeEventListener('keydown', key, true)
    show(null)
  }
  window.addEventListener('pointermove', move)
  window.addEventListener('pointerup', up)
  window.addEventListener('pointercancel', end)
  // The capture flag must match the one in end, or the listener would stay; capturing lets Escape
  // end a drag before handlers inside the page get it.
  window.addEventListener('keydown', key, true)
}

/** One that would overflow the view is shown at half the view's size. */
function fitZoom(ed: EditorController, { remote, target }: PanelAsset): void {
  const view = views.get(ed)?.getBoundingClientRect()
  // False for a library's asset, so dragging one leaves the zoom alone.
  const size = !remote && ed.engine.readNode(target, { fields: ['size'] })?.size
  if (!view || !size || size.x <= 0 || size.y <= 0) return
  const { zoom } = ed.engine.getCamera()
  if (size.x * zoom <= view.width && size.y * zoom <= view.height) return
  // A component of 2000 × 500 in a view of 1000 × 800 gives min(0.25, 0.8), so it becomes 500 px
  // wide on the screen.
  const wanted = Math.min(view.width / 2 / size.x, view.height / 2 / size.y)
  if (wanted < zoom) zoomTo(ed, wanted)
}
