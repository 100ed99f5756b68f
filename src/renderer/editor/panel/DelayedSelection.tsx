import { type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { ShownSelection, useEditor, useEngineSelection } from '../controller/hooks.ts'

/**
 * Shows a new selection in the panel a little later than on the canvas, because rendering the whole panel takes longer
 * than a frame allows. Until its turn in the editor's frame queue, the panel shows the previous selection. It then
 * switches completely: if it showed parts of both, users could change the wrong layer. Changes to the selected layers
 * appear at once.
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
