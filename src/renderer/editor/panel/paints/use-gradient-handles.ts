import { useEffect, useRef, useState } from 'react'
import { startGradientEdit } from '../../controller/canvas-facades.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { PaintField } from '../variables/bind.ts'

/** Handles on the canvas for the gradient that the picker shows: a stop selected on either side is on both. */
export function useGradientHandles(
  ed: EditorController,
  refs: readonly string[],
  field: PaintField | null,
  index: number,
  gradient: boolean,
): [stop: number, select: (stop: number) => void] {
  const [stop, setStop] = useState(0)
  const edit = useRef<ReturnType<typeof startGradientEdit>>(null)
  const only = refs.length === 1 ? refs[0] : undefined
  useEffect(() => {
    if (!only || !field || !gradient) return
    const started = startGradientEdit(ed.engine, only, field, index)
    edit.current = started
    if (!started) return
    const off = ed.engine.on('PAINT_EDIT', (event) => {
      if (event.active && typeof event.stop === 'number') setStop(event.stop)
    })
    return () => {
      off()
      edit.current = null
      if (!ed.engine.destroyed) started.end()
    }
  }, [ed, only, field, index, gradient])
  return [
    stop,
    (next) => {
      setStop(next)
      edit.current?.setStop(next)
    },
  ]
}
