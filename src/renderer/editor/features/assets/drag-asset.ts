import type { PointerEvent as ReactPointerEvent } from 'react'
import { t } from '../../../../shared/i18n/index.ts'
import { showToast } from '../../../design/index.ts'
import { insertInstance } from '../../components/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { zoomTo } from '../../controller/zoom.ts'
import { insertLibraryComponent } from '../../libraries/import-assets.ts'
import { addRecentComponent } from '../../menus/recent-components.ts'
import type { PanelAsset } from './panel-assets.ts'

interface Point {
  x: number
  y: number
}

/**
 * Inserts an instance of a component at a point of the canvas, or in the middle of the view if `canvasPoint` is
 * missing. Shows a message if that isn't possible.
 */
export async function insertAsset(
  ed: EditorController,
  asset: PanelAsset,
  canvasPoint?: Point,
): Promise<void> {
  if (ed.source.fileKey) addRecentComponent(ed.source.fileKey, asset.id)
  let placed: string | null
  try {
    placed = asset.remote
      ? await insertLibraryComponent(ed, asset.library!, asset.remote, canvasPoint)
      : insertInstance(ed, asset.target, canvasPoint)
  } catch (error) {
    console.error('editor: no instance of a library’s component', error)
    showToast({ kind: 'error', message: t("The library component couldn't be loaded") })
    return
  }
  if (placed) ed.focusCanvas()
  else showToast({ message: t("The instance couldn't be inserted") })
}

/** How far the pointer has to move before a press becomes a drag, in px. */
const MIN_DRAG_PX = 4

const dropTargets = new WeakMap<EditorController, HTMLElement>()
/** Sets the element where components can be dropped. It covers the part of the canvas that no panel covers. */
export const setDropTarget = (ed: EditorController, view: HTMLElement) => void dropTargets.set(ed, view)

export interface Dragged extends Point {
  asset: PanelAsset
}

/**
 * Handles a press on a component. A click inserts the component in the middle of the view, and a drag inserts it where
 * the drag ends.
 */
export function handleAssetPress(
  ed: EditorController,
  asset: PanelAsset,
  pointerDown: ReactPointerEvent,
  onDragChange: (drag: Dragged | null) => void,
): void {
  if (pointerDown.button !== 0 || pointerDown.ctrlKey) return
  const start = { x: pointerDown.clientX, y: pointerDown.clientY }
  let dragging = false
  let fitted = false
  const over = ({ clientX, clientY }: PointerEvent) => {
    const box = dropTargets.get(ed)?.getBoundingClientRect()
    return !!box && clientX >= box.left && clientX < box.right && clientY >= box.top && clientY < box.bottom
  }
  const move = (event: PointerEvent) => {
    const { clientX: x, clientY: y } = event
    dragging ||= Math.hypot(x - start.x, y - start.y) >= MIN_DRAG_PX
    if (!dragging) return
    if (!fitted && over(event)) {
      fitted = true
      zoomOutForAsset(ed, asset)
    }
    onDragChange({ asset, x, y })
  }
  const up = (event: PointerEvent) => {
    end()
    if (!dragging) return void insertAsset(ed, asset)
    const canvas = ed.canvas?.getBoundingClientRect()
    if (canvas && over(event))
      void insertAsset(ed, asset, { x: event.clientX - canvas.left, y: event.clientY - canvas.top })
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
    onDragChange(null)
  }
  window.addEventListener('pointermove', move)
  window.addEventListener('pointerup', up)
  window.addEventListener('pointercancel', end)
  window.addEventListener('keydown', key, true)
}

/** Zooms out if a component is larger than the view. The dropped component then takes up half of the view. */
function zoomOutForAsset(ed: EditorController, { remote, target }: PanelAsset): void {
  const view = dropTargets.get(ed)?.getBoundingClientRect()
  const size = !remote && ed.engine.readNode(target, { fields: ['size'] })?.size
  if (!view || !size || size.x <= 0 || size.y <= 0) return
  const { zoom } = ed.engine.getCamera()
  if (size.x * zoom <= view.width && size.y * zoom <= view.height) return
  const wanted = Math.min(view.width / 2 / size.x, view.height / 2 / size.y)
  if (wanted < zoom) zoomTo(ed, wanted)
}
