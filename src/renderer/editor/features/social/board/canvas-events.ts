import { type PointerEvent, useMemo } from 'react'
import type { EditorController } from '../../../controller/controller.ts'

/** How far the pointer may move between press and release to count as a click, in px. */
const CLICK_TOLERANCE_PX = 4

/**
 * Returns event handlers for a button over the canvas. The button only handles clicks. The wheel, drags and other mouse
 * buttons work on the canvas as if the button weren't there.
 */
export function useCanvasForwardingHandlers(ed: EditorController) {
  return useMemo(() => {
    let press: globalThis.PointerEvent | null = null
    const toCanvas = (event: globalThis.PointerEvent) => {
      const { canvas } = ed
      if (!canvas) return
      canvas.dispatchEvent(new window.PointerEvent(event.type, event as PointerEventInit))
      if (event.type === 'pointerdown' && !canvas.hasPointerCapture(event.pointerId))
        canvas.setPointerCapture(event.pointerId)
    }
    return {
      onWheel: (event: React.WheelEvent) =>
        void ed.canvas?.dispatchEvent(new WheelEvent('wheel', event.nativeEvent)),
      // keep the focus on the canvas, because the canvas cancels a press when it loses the focus
      onMouseDown: (event: React.MouseEvent) => event.preventDefault(),
      onContextMenu: (event: React.MouseEvent) => event.preventDefault(),
      onPointerDown: ({ nativeEvent, currentTarget }: PointerEvent) => {
        if (nativeEvent.button !== 0) return toCanvas(nativeEvent)
        press = nativeEvent
        // without capture, a fast movement would leave the small button before it receives an event
        currentTarget.setPointerCapture(nativeEvent.pointerId)
      },
      onPointerMove: ({ clientX, clientY }: PointerEvent) => {
        if (!press || Math.hypot(clientX - press.clientX, clientY - press.clientY) <= CLICK_TOLERANCE_PX)
          return
        const began = press
        press = null
        toCanvas(began)
      },
      onPointerUp: () => {
        press = null
      },
      onPointerCancel: () => {
        press = null
      },
    }
  }, [ed])
}
