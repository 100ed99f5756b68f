import { useEffect, useRef, useState } from 'react'
import type { GradientStopSelection } from '../../../design/color/use-paint-edit.ts'
import { startGradientEdit } from '../../controller/canvas-facades.ts'
import type { EditorController } from '../../controller/controller.ts'
import { modifierFlagsOf } from '../../input/keys.ts'
import type { PaintField } from '../variables/field-bindings.ts'

/**
 * Makes Escape cancel only the current drag on the canvas. Otherwise it would also close the popover that the dragged
 * handles belong to.
 */
export function useEscapeCancelsDrag(ed: EditorController, isEnabled: boolean): void {
  useEffect(() => {
    if (!isEnabled) return
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || !ed.gestureActive) return
      event.preventDefault()
      event.stopImmediatePropagation()
      ed.sendKeyToEngine('down', event, modifierFlagsOf(event))
    }
    const options = { capture: true }
    window.addEventListener('keydown', onKeyDown, options)
    return () => window.removeEventListener('keydown', onKeyDown, options)
  }, [ed, isEnabled])
}

/**
 * Shows handles on the canvas for the gradient that is open in the colour picker. Selecting a colour stop on the canvas
 * also selects it in the picker, and the other way round. If several layers are selected, there are no handles, and the
 * picker manages the selected stop itself.
 */
export function useGradientHandles(
  ed: EditorController,
  layerIds: readonly string[],
  field: PaintField | null,
  paintIndex: number,
  isGradient: boolean,
): GradientStopSelection {
  const [stop, setStop] = useState(0)
  const latest = useRef(stop)
  latest.current = stop
  const edit = useRef<ReturnType<typeof startGradientEdit>>(null)
  const only = layerIds.length === 1 ? layerIds[0] : undefined
  useEscapeCancelsDrag(ed, isGradient)
  useEffect(() => {
    if (!only || !field || !isGradient) return
    const started = startGradientEdit(ed.engine, only, field, paintIndex)
    edit.current = started
    if (!started) return
    // keep the selected stop if this runs again because another user has moved the paint in its list
    if (latest.current) started.setStop(latest.current)
    const off = ed.engine.on('PAINT_EDIT', (event) => {
      if (event.active && typeof event.stop === 'number') setStop(event.stop)
    })
    return () => {
      off()
      edit.current = null
      if (!ed.engine.destroyed) started.end()
    }
  }, [ed, only, field, paintIndex, isGradient])
  if (!only) return {}
  return {
    stop,
    onStopChange(next) {
      setStop(next)
      edit.current?.setStop(next)
    },
  }
}
