/*
 * Shows rulers along the top and left of the canvas while `rulers` is set in the UI state. Both
 * are drawn in one pass of `drawRulers`, which reads the camera, the selection and its bounds
 * afresh, so nothing about the drawing is kept in React state. Changes in the store, the engine or
 * the UI state share one redraw per animation frame, while a change of size redraws immediately. A
 * press on a ruler goes to `startGuideDrag`, which forwards the gesture to the engine until the
 * pointer is released or cancelled.
 */
import { type PointerEvent as ReactPointerEvent, useEffect, useRef } from 'react'
import { OK, PointerType } from '../../../../../engine/index.ts'
import { isPlainFrame } from '../../../../shared/document/layer-kinds.ts'
import { useTheme } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { boundsOnPage, nodeToPageTransform, topLevelLayerOf } from '../../controller/geometry.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { modifierFlagsOf } from '../../input/keys.ts'
import {
  drawLeftRuler,
  drawTopRuler,
  RULER_THICKNESS,
  resizeCanvasAndGetContext,
  rulerColors,
} from './draw.ts'
import './rulers.css'

const PAGE_ORIGIN = { x: 0, y: 0 }

/**
 * Returns the point at which the rulers show 0. This is the corner of a top-level frame if all selected layers are in
 * it, otherwise the origin of the page.
 */
function rulerOriginOf(ed: EditorController, selectedLayerIds: readonly string[]): { x: number; y: number } {
  const [first, ...others] = selectedLayerIds
  const top = first === undefined ? null : topLevelLayerOf(ed, first)
  if (!top || !isPlainFrame(top)) return PAGE_ORIGIN
  if (others.some((ref) => topLevelLayerOf(ed, ref)?.guid !== top.guid)) return PAGE_ORIGIN
  // The translation of the transform is where the frame's own (0, 0) lands on the page, also if
  // the frame is rotated.
  const { m02, m12 } = nodeToPageTransform(ed, top)
  return { x: m02, y: m12 }
}

function drawRulers(
  ed: EditorController,
  topCanvas: HTMLCanvasElement,
  leftCanvas: HTMLCanvasElement,
  theme: 'light' | 'dark',
) {
  const area = topCanvas.parentElement
  if (ed.engine.destroyed || !area) return
  const { clientWidth: width, clientHeight: height } = area
  const own = area.getBoundingClientRect()
  const canvas = ed.canvas?.getBoundingClientRect() ?? own
  const colors = rulerColors(theme, area, ed.ui.get().mode === 'dev')
  const { refs } = ed.store.selection
  const box = refs.length > 0 ? boundsOnPage(ed, refs) : null
  const origin = rulerOriginOf(ed, refs)
  const { x, y, zoom } = ed.store.camera
  // The camera is relative to the canvas, but the rulers' area can start elsewhere. If the area
  // begins 240 px to the right of the canvas's left edge and the camera's x is 300, the top ruler
  // gets the offset 60.
  const [dx, dy] = [own.left - canvas.left, own.top - canvas.top]
  const across = resizeCanvasAndGetContext(topCanvas, width, RULER_THICKNESS)
  const span = (from: number, long: number) => ({ from, to: from + long })
  if (across)
    drawTopRuler(
      across,
      width,
      { offset: x - dx, zoom, origin: origin.x },
      box && span(box.x, box.width),
      colors,
      RULER_THICKNESS,
    )
  const down = resizeCanvasAndGetContext(leftCanvas, RULER_THICKNESS, height)
  if (down)
    drawLeftRuler(
      down,
      height,
      { offset: y - dy, zoom, origin: origin.y },
      box && span(box.y, box.height),
      colors,
    )
}

/** Starts to drag a new guide from a ruler. The engine receives the pointer events and places the guide. */
function startGuideDrag(ed: EditorController, axis: 'X' | 'Y', pressEvent: ReactPointerEvent<HTMLElement>) {
  const { canvas, engine } = ed
  const ruler = pressEvent.currentTarget
  if (!canvas || pressEvent.button !== 0) return
  // Converts to positions relative to the canvas. The rectangle is read for each event, so the
  // result stays right if the layout changes during the drag.
  const at = (event: { clientX: number; clientY: number }) => {
    const { left, top } = canvas.getBoundingClientRect()
    return { x: event.clientX - left, y: event.clientY - top }
  }
  const from = at(pressEvent)
  // the ruler may be some distance from the canvas's edge, because panels can be in between
  const box = ruler.getBoundingClientRect()
  const inner = at({ clientX: box.left + RULER_THICKNESS, clientY: box.top + RULER_THICKNESS })
  // The last argument is the ruler's inner edge: the right edge of the left ruler for 'X', the
  // bottom edge of the top one for 'Y'. If the engine doesn't accept the drag, the press keeps its
  // default behaviour and no listeners are added.
  if (engine.startGuide(axis, from.x, from.y, axis === 'X' ? inner.x : inner.y) !== OK) return
  pressEvent.preventDefault()
  // With the pointer captured, moves and the release still reach the ruler after the pointer has
  // left it, so listeners on the ruler are enough.
  ruler.setPointerCapture(pressEvent.pointerId)
  const end = new AbortController()
  const send = (type: PointerType) => (event: PointerEvent) => {
    const { x, y } = at(event)
    const { buttons, pressure, timeStamp } = event
    engine.pointer(type, x, y, 0, buttons, modifierFlagsOf(event), pressure, 1, 0, timeStamp)
    if (type === PointerType.MOVE) return
    // Release and cancel both end the drag. Aborting removes the three listeners together.
    end.abort()
    ed.focusCanvas()
  }
  const options = { signal: end.signal }
  ruler.addEventListener('pointermove', send(PointerType.MOVE), options)
  ruler.addEventListener('pointerup', send(PointerType.UP), options)
  ruler.addEventListener('pointercancel', send(PointerType.CANCEL), options)
}

export function Rulers() {
  const shown = useUi((ui) => ui.rulers)
  return shown ? <RulerCanvases /> : null
}

/**
 * A separate component, so that hidden rulers have no observer, subscriptions or listeners.
 */
function RulerCanvases() {
  const ed = useEditor()
  const { resolved: theme } = useTheme()
  const top = useRef<HTMLCanvasElement>(null)
  const left = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    const [topSurface, leftSurface] = [top.current, left.current]
    const area = topSurface?.parentElement
    if (!topSurface || !leftSurface || !area) return
    let frame = 0
    const now = () => {
      frame = 0
      drawRulers(ed, topSurface, leftSurface, theme)
    }
    const soon = () => {
      // A pending frame has an id other than 0, so further changes before it runs don't request
      // another. `now` resets the id to let the next change in.
      frame ||= requestAnimationFrame(now)
    }
    // draw at once, so that a ruler that was resized never appears as a stretched image
    const sizes = new ResizeObserver(now)
    sizes.observe(area)
    // the wheel moves or zooms the canvas, even if the pointer is over a ruler
    const wheel = (event: WheelEvent) => {
      event.preventDefault()
      // An event can't be dispatched again while it's still being handled, so the canvas gets a
      // copy with the same deltas, position and modifier keys.
      ed.canvas?.dispatchEvent(new WheelEvent('wheel', event))
    }
    // `preventDefault` has no effect in a passive listener, and React's `onWheel` gives no control
    // over that, so the listeners are added by hand.
    for (const surface of [topSurface, leftSurface])
      surface.addEventListener('wheel', wheel, { passive: false })
    // The UI state is included because dev mode changes the rulers' colors.
    const offs = [
      ...(['camera', 'selection', 'page'] as const).map((topic) => ed.store.subscribe(topic, soon)),
      ed.engine.on('NODES_CHANGED', soon),
      ed.ui.subscribe(soon),
    ]
    soon()
    // The effect runs again when the theme changes. A frame left pending would still draw with the
    // old theme, so it's cancelled along with the rest.
    return () => {
      for (const off of offs) off()
      sizes.disconnect()
      cancelAnimationFrame(frame)
      for (const surface of [topSurface, leftSurface]) surface.removeEventListener('wheel', wheel)
    }
  }, [ed, theme])

  // The axis is that of the guide: the top ruler creates 'Y' guides and the left one 'X' guides.
  const strip = (axis: 'X' | 'Y') => ({
    onPointerDown: (event: ReactPointerEvent<HTMLElement>) => startGuideDrag(ed, axis, event),
    onContextMenu: (event: React.MouseEvent) => {
      event.preventDefault()
      const { clientX: x, clientY: y } = event
      ed.ui.set({ contextMenu: { x, y, ruler: axis, canvas: { x, y } } })
    },
  })
  return (
    <div className="rulers" aria-hidden>
      <canvas ref={top} className="ruler-top" {...strip('Y')} />
      <canvas ref={left} className="ruler-left" {...strip('X')} />
      <span className="ruler-corner" />
    </div>
  )
}
