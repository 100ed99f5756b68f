/*
 * Draws a frame around the target layer's box, widened by the margins in the tool state, and lets
 * eight handles change those margins. A drag runs from `begin` through `move` to `end`. Each move
 * writes new margins to the store, which renders the frame again, so the only thing kept here is
 * where the drag started.
 */
import { type PointerEvent, useRef } from 'react'
import { layerToPageTransform } from '../../controller/geometry.ts'
import { useEditor, useStoreSlice } from '../../controller/hooks.ts'
import type { Margins } from '../../image-tools/pixels/pixel-image.ts'
import type { ImageTools } from '../../image-tools/tools.ts'
import { overlayStyleForLayer, useLayerPositionVersion } from './layer-position.ts'

type Side = keyof Margins
interface Handle {
  /** The handle's direction, as in CSS cursors such as "ne-resize". */
  key: string
  /** Position on the frame, where 0 is the left or top edge and 1 the right or bottom edge. */
  x: number
  y: number
  sides: readonly Side[]
}

const HANDLES: readonly Handle[] = [
  { key: 'nw', x: 0, y: 0, sides: ['left', 'top'] },
  { key: 'n', x: 0.5, y: 0, sides: ['top'] },
  { key: 'ne', x: 1, y: 0, sides: ['right', 'top'] },
  { key: 'e', x: 1, y: 0.5, sides: ['right'] },
  { key: 'se', x: 1, y: 1, sides: ['right', 'bottom'] },
  { key: 's', x: 0.5, y: 1, sides: ['bottom'] },
  { key: 'sw', x: 0, y: 1, sides: ['left', 'bottom'] },
  { key: 'w', x: 0, y: 0.5, sides: ['left'] },
]

/** The frame with handles that determines how far an image is expanded. */
export function ExpandImageHandles({ tools, target }: { tools: ImageTools; target: string }) {
  const ed = useEditor()
  useLayerPositionVersion()
  const pad = useStoreSlice(tools.state, (state) => state.pad)
  // Holds the pointer position and the margins from the start of the drag. Each move computes from
  // these rather than from the previous move, so rounding errors don't add up.
  const drag = useRef<{ x: number; y: number; pad: Margins; sides: readonly Side[] } | null>(null)
  const size = ed.store.readNode(target)?.size
  if (!size) return null
  const { zoom } = ed.store.camera

  const begin = (event: PointerEvent<HTMLElement>, sides: readonly Side[]) => {
    event.stopPropagation()
    event.preventDefault()
    // With the pointer captured, the small handle keeps getting moves and the release after the
    // pointer has left it.
    event.currentTarget.setPointerCapture(event.pointerId)
    drag.current = { x: event.clientX, y: event.clientY, pad, sides }
  }
  const move = (event: PointerEvent<HTMLElement>) => {
    const from = drag.current
    if (!from) return
    const [dx, dy] = [(event.clientX - from.x) / zoom, (event.clientY - from.y) / zoom]
    // Measure the drag along the layer's own sides, because the layer may be rotated.
    const { m00, m10, m01, m11 } = layerToPageTransform(ed, target)
    // Projects the drag onto one axis of the layer. If the axis is (0, 1), a drag of (5, 20) gives
    // 20. `|| 1` avoids dividing by zero when an axis has no length.
    const along = (x: number, y: number) => (dx * x + dy * y) / (Math.hypot(x, y) || 1)
    const [lx, ly] = [along(m00, m10), along(m01, m11)]
    // The left and top margins grow against the direction of the axes, hence the minus signs.
    const grown = { left: -lx, right: lx, top: -ly, bottom: ly }
    const next = { ...from.pad }
    // With a left margin of 10, dragging 24.6 to the left gives 35. Dragging 30 to the right would
    // give -20, which becomes 0, so the frame never cuts into the image.
    for (const side of from.sides) next[side] = Math.max(0, Math.round(from.pad[side] + grown[side]))
    tools.state.set({ pad: next, aspect: 'freeform' })
  }
  const end = () => {
    drag.current = null
  }
  return (
    <div className="image-tools-layer">
      <div className="image-tools-expand" data-image-expand style={overlayStyleForLayer(ed, target, size)}>
        <div
          className="image-tools-frame"
          style={{
            left: -pad.left * zoom,
            top: -pad.top * zoom,
            width: (size.x + pad.left + pad.right) * zoom,
            height: (size.y + pad.top + pad.bottom) * zoom,
          }}
        >
          {HANDLES.map(({ key, x, y, sides }) => (
            <i
              key={key}
              data-expand-handle={key}
              style={{ left: `${x * 100}%`, top: `${y * 100}%`, cursor: `${key}-resize` }}
              onPointerDown={(event) => begin(event, sides)}
              onPointerMove={move}
              onPointerUp={end}
              onPointerCancel={end}
            />
          ))}
        </div>
      </div>
    </div>
  )
}
