/*
 * Turns pointer and focus events on panel fields into a spacing highlight on the canvas: the
 * handlers set two masks, and an effect gives the engine the one that counts, then 0 when it ends.
 */
import { useEffect, useMemo, useState } from 'react'
import { useEditor } from '../../controller/hooks.ts'

export interface HighlightHandlers {
  onPointerEnter: () => void
  onPointerLeave: () => void
  onFocusChange: (on: boolean) => void
}
export type Highlight = (mask: number) => HighlightHandlers

/** Shows on the canvas which room a field means, while the pointer or the focus is on it. */
export function useSpacingHighlight(): Highlight {
  const { engine } = useEditor()
  const [hover, setHover] = useState(0)
  const [focus, setFocus] = useState(0)
  // Hover wins over focus, and 0 means none: hover 0 with focus 4 gives 4.
  const mask = hover || focus
  useEffect(() => {
    if (mask === 0) return
    engine.setSpacingHighlight(mask)
    return () => {
      if (!engine.destroyed) engine.setSpacingHighlight(0)
    }
  }, [engine, mask])
  return useMemo(
    () => (mask: number) => ({
      onPointerEnter: () => setHover(mask),
      // A late leave must not clear a newer field's mask: if 2 is hovered by now, leaving 1 keeps
      // 2.
      onPointerLeave: () => setHover((now) => (now === mask ? 0 : now)),
      onFocusChange: (on) => setFocus((now) => (on ? mask : now === mask ? 0 : now)),
    }),
    [],
  )
}
