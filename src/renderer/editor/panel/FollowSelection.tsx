import { type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { ShownSelection, useEditor, useEngineSelection } from '../controller/hooks.ts'

/**
 * Another selection draws the whole panel anew, which is more than a frame has room for beside the canvas. So it shows
 * the one before until its turn in the editor's frame queue comes, and then all of the new one: half and half, somebody
 * would change the wrong layer. Changes of the selected layers themselves show at once.
 */
export function FollowSelection({ children }: { children: ReactNode }) {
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
