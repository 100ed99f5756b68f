import { type PointerEvent, useMemo } from 'react'
import type { EditorController } from '../../../controller/controller.ts'

/** px that a hand may slip between press and release. */
const SLIP = 4

/** For buttons over the canvas: the wheel, a drag and the other buttons of the mouse are the canvas's all the same. */
export function useThrough(ed: EditorController) {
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
      // the keyboard stays with the canvas, which would give its press up without it
      onMouseDown: (event: React.MouseEvent) => event.preventDefault(),
      onContextMenu: (event: React.MouseEvent) => event.preventDefault(),
      onPointerDown: ({ nativeEvent, currentTarget }: PointerEvent) => {
        if (nativeEvent.button !== 0) return toCanvas(nativeEvent)
        press = nativeEvent
        // a quick hand is out of a small button with its first step
        currentTarget.setPointerCapture(nativeEvent.pointerId)
      },
      onPointerMove: ({ clientX, clientY }: PointerEvent) => {
        if (!press || Math.hypot(clientX - press.clientX, clientY - press.clientY) <= SLIP) return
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
