/*
 * Records an outline drawn with the pointer and shows it as a closed SVG path. The points are in
 * the layer's coordinates and are converted to screen positions on each render, so the outline
 * stays on the image when the view moves. Unfinished points are in local state, and releasing the
 * pointer moves them to `tools.state.lasso`, which enables the buttons of the area tools.
 */
import { useEffect, useState } from 'react'
import { type Point, transformPoint } from '../../../../shared/geometry/matrix.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useStoreSlice } from '../../controller/hooks.ts'
import type { ImageTools } from '../../image-tools/tools.ts'
import { layerToScreenTransform, screenToLayer, useLayerPositionVersion } from './layer-position.ts'

/** Minimum distance between two points of the lasso, in px on the screen. */
const MIN_POINT_DISTANCE = 2

/** Lets the user draw around the area to which "Erase", "Isolate" and "Blur" apply. */
export function LassoOverlay({ tools, target }: { tools: ImageTools; target: string }) {
  const ed = useEditor()
  useLayerPositionVersion()
  const lasso = useStoreSlice(tools.state, (state) => state.lasso)
  const [drawing, setDrawing] = useState<Point[] | null>(null)
  useEffect(() => attachLassoDrawing(ed, tools, target, setDrawing), [ed, tools, target])
  const place = layerToScreenTransform(ed, target)
  // A line being drawn hides the finished one. Without points the path is an empty string, and
  // nothing is drawn.
  const path = (drawing ?? lasso)
    .map((point, i) => {
      const { x, y } = transformPoint(place, point.x, point.y)
      return `${i === 0 ? 'M' : 'L'}${x.toFixed(1)} ${y.toFixed(1)}`
    })
    .join('')
  return (
    <svg className="image-tools-layer image-tools-lasso" data-image-lasso={target} aria-hidden>
      {path && (
        <>
          <path d={`${path}Z`} className="image-tools-lasso-rim" />
          <path d={`${path}Z`} />
        </>
      )}
    </svg>
  )
}

/**
 * Draws the lasso with the pointer. Intercepts only the events that are needed for drawing, so the wheel, pinching,
 * Space and the middle button still move the view.
 */
function attachLassoDrawing(
  ed: EditorController,
  tools: ImageTools,
  layerId: string,
  onPointsChange: (points: Point[] | null) => void,
): (() => void) | undefined {
  const { canvas } = ed
  // Capturing listeners on the parent run before those on the canvas, so stopping an event here
  // keeps it from the canvas.
  const area = canvas?.parentElement
  if (!canvas || !area) return undefined
  const stop = new AbortController()
  const options = { capture: true, signal: stop.signal }
  // The listeners need the newest points at once, without waiting for React to render, so they
  // keep their own reference next to the state.
  let points: Point[] | null = null
  let panning = false
  const tell = (next: Point[] | null) => {
    points = next
    onPointsChange(next)
  }
  const pointOf = ({ clientX, clientY }: PointerEvent) => {
    const { left, top } = canvas.getBoundingClientRect()
    return screenToLayer(ed, layerId, { x: clientX - left, y: clientY - top })
  }
  const isHere = ({ target: hit }: Event) => hit === canvas

  area.addEventListener(
    'pointerdown',
    (event) => {
      if (!isHere(event) || event.button !== 0 || panning) return
      event.stopPropagation()
      event.preventDefault()
      canvas.setPointerCapture(event.pointerId)
      tell([pointOf(event)])
    },
    options,
  )
  area.addEventListener(
    'pointermove',
    (event) => {
      // `& ~1` ignores the primary button. Hovering (0) and drawing (1) go on, while a held middle
      // button (4) leaves the event to the canvas.
      if (!isHere(event) || panning || (event.buttons & ~1) !== 0) return
      // Otherwise, the canvas would highlight the layer under the pointer.
      event.stopPropagation()
      if (!points) return
      const [last, next] = [points.at(-1)!, pointOf(event)]
      // The distance is multiplied by the zoom to compare it in screen pixels. At a zoom of 0.5, a
      // point 3 units away counts as 1.5 px and is skipped.
      if (Math.hypot(next.x - last.x, next.y - last.y) * ed.store.camera.zoom >= MIN_POINT_DISTANCE)
        tell([...points, next])
    },
    options,
  )
  const end = (event: PointerEvent) => {
    if (!points) return
    event.stopPropagation()
    // Fewer than three points enclose no area, so a simple click clears the previous lasso.
    tools.state.set({ lasso: points.length >= 3 ? points : [] })
    tell(null)
  }
  area.addEventListener('pointerup', end, options)
  area.addEventListener('pointercancel', end, options)
  const keys = (event: KeyboardEvent) => {
    if (event.code === 'Space' && !(event.target as Element)?.closest?.('input, textarea')) {
      panning = event.type === 'keydown'
      canvas.toggleAttribute('data-lasso', !panning)
    }
    // Escape during a stroke discards only that stroke, and the finished lasso in the store stays.
    // When nothing is being drawn, the key is left to other listeners.
    if (event.type !== 'keydown' || event.key !== 'Escape' || !points) return
    event.preventDefault()
    event.stopImmediatePropagation()
    tell(null)
  }
  window.addEventListener('keydown', keys, options)
  window.addEventListener('keyup', keys, options)
  canvas.toggleAttribute('data-lasso', true)
  return () => {
    stop.abort()
    canvas.removeAttribute('data-lasso')
  }
}
