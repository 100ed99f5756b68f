import { type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { ShownSelection, useEditor, useEngineSelection } from '../controller/hooks.ts'

/**
 * Shows a new selection in the panel a little later than on the canvas, because rendering the whole panel takes longer
 * than a frame. Until then, the panel shows the previous selection. It never shows parts of both selections, because
 * users could change the wrong layer. Changes to the layers that the panel already shows appear at once.
 */
export function DelayedSelection({ children }: { children: ReactNode }) {
  const { store, frameQueue } = useEditor()
  const selection = useEngineSelection(store)
  const wanted = useMemo(() => ({ isPast: () => store.selection !== selection }), [store, selection])
  const [shown, show] = useState(wanted)
  const held = useRef<ReactNode>(null)
  if (shown === wanted) held.current = children
  useLayoutEffect(() => {
    if (shown !== wanted) return frameQueue.add(() => flushSync(() => show(wanted)))
  }, [frameQueue, shown, wanted])
  return <ShownSelection value={shown}>{held.current}</ShownSelection>
}
