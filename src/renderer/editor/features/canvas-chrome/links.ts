import type { EngineToolName } from '../../../../../engine/index.ts'
import {
  boundsOfLayer,
  invert,
  type Matrix,
  multiply,
  type Point,
  transformPoint,
} from '../../../../shared/geometry/matrix.ts'
import { type LinkTarget, readStoredLink, type StoredLink } from '../../../../shared/links.ts'
import type { EditorController } from '../../controller/controller.ts'
import { layerToPageTransform } from '../../controller/geometry.ts'
import { linkKeysOf, linkTargetLabel } from '../../links/follow-link.ts'
import { attachButtonClickHandlers, findPressableButton } from './buttons.ts'
import './ui.ts'

interface LinkBox extends StoredLink {
  bounds: { x: number; y: number; w: number; h: number }
}
interface LinkAtPoint {
  target: LinkTarget
  box: LinkBox['bounds']
  /** Transform from the text layer's coordinates to the page's. */
  m: Matrix
}

/** Returns the text link at a point of the page, or null. `hitLayerIds` are the layers at this point, topmost first. */
function findTextLinkAt(
  ed: EditorController,
  hitLayerIds: readonly string[],
  pagePoint: Point,
): LinkAtPoint | null {
  for (const ref of hitLayerIds) {
    if (ed.store.readNode(ref)?.type !== 'TEXT') continue
    const boxes = (ed.engine.textLayout(ref)?.hyperlinkBoxes ?? []) as unknown as LinkBox[]
    if (boxes.length === 0) continue
    const m = layerToPageTransform(ed, ref)
    if (m.m00 * m.m11 === m.m01 * m.m10) continue
    const { x, y } = transformPoint(invert(m), pagePoint.x, pagePoint.y)
    for (const link of boxes) {
      const { bounds: box } = link
      if (x < box.x || x > box.x + box.w || y < box.y || y > box.y + box.h) continue
      const target = readStoredLink(link, linkKeysOf(ed))
      if (target) return { target, box, m }
    }
  }
  return null
}

const MOVE: EngineToolName = 'MOVE'

/** Shows the target of a text link while the pointer is over it, and makes buttons on the canvas clickable. */
export function attachCanvasLinksAndButtons(ed: EditorController): () => void {
  const { engine, ui } = ed
  let at: Point | null = null
  let frame = 0

  const isActive = () =>
    !engine.destroyed && ed.store.tool === MOVE && !engine.textEdit && ui.get().mode !== 'dev'
  // Buttons only react while the canvas shows the default cursor. Another cursor means, for example, that the user is
  // panning or that the pointer is over a handle.
  let cursor = 'DEFAULT'
  const buttonIn = (hits: readonly string[]) =>
    cursor === 'DEFAULT' && !ui.get().placingImages ? findPressableButton(ed, hits) : null
  const pointOf = ({ clientX, clientY }: PointerEvent): Point => {
    const { left = 0, top = 0 } = ed.canvas?.getBoundingClientRect() ?? {}
    return { x: clientX - left, y: clientY - top }
  }
  // Show the hand cursor with an attribute. This leaves the engine's own cursor unchanged, so it returns as soon as the
  // pointer leaves the button.
  const showHand = (on: boolean) => ed.canvas?.toggleAttribute('data-button', on)

  const look = () => {
    frame = 0
    const { canvas } = ed
    if (!at || !canvas || !isActive()) return showHand(false)
    const hits = engine.hitTest(at.x, at.y)
    const button = buttonIn(hits)
    showHand(button !== null)
    if (button) {
      // Highlight the whole button, not the text or icon inside it.
      engine.setHover([button])
      if (ui.get().canvasLink) ui.set({ canvasLink: null })
      return
    }
    const found = findTextLinkAt(ed, hits, engine.screenToWorld(at.x, at.y))
    if (!found) return
    const { left, top } = canvas.getBoundingClientRect()
    const { x, y, zoom } = ed.store.camera
    const toPage = { m00: zoom, m01: 0, m02: left + x, m10: 0, m11: zoom, m12: top + y }
    const { box, target, m } = found
    const corner = { m00: 1, m01: 0, m02: box.x, m10: 0, m11: 1, m12: box.y }
    const seen = boundsOfLayer(multiply(toPage, multiply(m, corner)), { x: box.w, y: box.h })
    const label = linkTargetLabel(ed, target)
    const shown = ui.get().canvasLink
    if (shown?.label === label && Math.abs(shown.x - seen.x) <= 1 && Math.abs(shown.y - seen.y) <= 1) return
    ui.set({ canvasLink: { target, label, x: seen.x, y: seen.y, width: seen.width, height: seen.height } })
  }
  const move = (event: PointerEvent) => {
    const over = event.target === ed.canvas
    if (event.buttons || (!over && !at)) return
    at = over ? pointOf(event) : null
    frame ||= requestAnimationFrame(look)
  }
  const leave = () => {
    at = null
    showHand(false)
  }
  const buttons = attachButtonClickHandlers(ed, (event) => {
    const { x, y } = pointOf(event)
    return isActive() ? buttonIn(engine.hitTest(x, y)) : null
  })
  window.addEventListener('pointermove', move)
  document.documentElement.addEventListener('pointerleave', leave)
  const offCursor = engine.onCursor((kind) => {
    cursor = kind
    if (kind !== 'DEFAULT') showHand(false)
  })
  const off = engine.on('TEXT_EDIT', () => ui.get().canvasLink && ui.set({ canvasLink: null }))
  return () => {
    off()
    offCursor()
    buttons()
    showHand(false)
    cancelAnimationFrame(frame)
    window.removeEventListener('pointermove', move)
    document.documentElement.removeEventListener('pointerleave', leave)
  }
}
