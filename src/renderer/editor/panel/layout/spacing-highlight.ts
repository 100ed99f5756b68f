import { useEffect, useMemo } from 'react'
import { useEditor } from '../../controller/hooks.ts'

export interface HighlightHandlers {
  onPointerEnter: () => void
  onPointerLeave: () => void
  onFocusChange: (on: boolean) => void
}
export type Highlight = (mask: number) => HighlightHandlers

/**
 * Returns handlers for the fields of a frame's padding and gaps. While the pointer is over a field or the field has the
 * focus, the canvas highlights the corresponding space. No component renders again for this.
 */
export function useSpacingHighlightHandlers(): Highlight {
  const { engine } = useEditor()
  const { highlight, end } = useMemo(() => {
    let [hover, focus, shown] = [0, 0, 0]
    const show = () => {
      const mask = hover || focus
      if (mask === shown || engine.destroyed) return
      shown = mask
      engine.setSpacingHighlight(mask)
    }
    const highlight: Highlight = (mask) => ({
      onPointerEnter() {
        hover = mask
        show()
      },
      onPointerLeave() {
        if (hover === mask) hover = 0
        show()
      },
      onFocusChange(on) {
        if (on) focus = mask
        else if (focus === mask) focus = 0
        show()
      },
    })
    const end = () => {
      hover = focus = 0
      show()
    }
    return { highlight, end }
  }, [engine])
  useEffect(() => end, [end])
  return highlight
}
