import { type ReactNode, useContext, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { ShownSelection, useEditor, useEngineSelection } from '../controller/hooks.ts'

/**
 * Another selection draws every section anew, which is more than a frame has room for beside the canvas. So the
 * panel follows in the editor's frame queue, section by section from the top. Changes of the selected layers
 * themselves show at once.
 */
export function FollowSelection({ children }: { children: ReactNode }) {
  const { store } = useEditor()
  const selection = useEngineSelection(store)
  const shown = useMemo(() => ({ isPast: () => store.selection !== selection }), [store, selection])
  return (
    <ShownSelection value={shown}>
      <InTurn>{children}</InTurn>
    </ShownSelection>
  )
}

/** Goes on showing what it had for the selection before, until its turn comes. */
export function InTurn({ children }: { children: ReactNode }) {
  const { frameQueue } = useEditor()
  const wanted = useContext(ShownSelection)
  // what the new selection brings along waits like the others
  const [shown, show] = useState(frameQueue.working ? null : wanted)
  const held = useRef<ReactNode>(null)
  if (shown === wanted) held.current = children
  useLayoutEffect(() => {
    if (shown !== wanted) return frameQueue.add(() => flushSync(() => show(wanted)))
  }, [frameQueue, shown, wanted])
  return <ShownSelection value={shown}>{held.current}</ShownSelection>
}
