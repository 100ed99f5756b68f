import { createContext, type ReactNode, useContext, useState } from 'react'
import { createPortal } from 'react-dom'
import type { Theme } from '../../../shared/design/tokens.ts'
import { themeOf } from '../theme.ts'

const WindowContext = createContext<Window | null>(null)

/** Shows the menus, popovers and other overlays of its children in another browser window. */
export function OverlayWindow({ window: win, children }: { window: Window; children: ReactNode }) {
  return <WindowContext value={win}>{children}</WindowContext>
}

export const useOverlayWindow = (): Window => useContext(WindowContext) ?? window

/** Returns the element that contains all overlays of a page, and creates it when it is first needed. */
export function getOrCreateOverlayRoot(doc: Document = document): HTMLElement {
  const found = doc.getElementById('ds-overlays')
  if (found) return found
  const root = Object.assign(doc.createElement('div'), { id: 'ds-overlays' })
  doc.body.append(root)
  return root
}

interface PortalProps {
  children: ReactNode
  /** The overlay's theme. By default, it is that of the page around `anchor`, or around the focused element. */
  theme?: Theme
  anchor?: Element | null
}

const FORCED_THEME = '[data-theme-forced]'

/**
 * Renders its children as an overlay, outside their parent element but with the theme of the element that opened them.
 */
export function Portal({ children, theme, anchor }: PortalProps) {
  const doc = useOverlayWindow().document
  // Determined once: an open overlay keeps the theme of its opener even when the focus moves into the overlay.
  const [opener] = useState(() => anchor ?? doc.activeElement)
  // Menus and toasts have a theme of their own, which the overlays that they open must not inherit.
  let around = opener
  for (let forced = around?.closest(FORCED_THEME); forced; forced = around?.closest(FORCED_THEME))
    around = forced.parentElement
  const inherited = themeOf(around) ?? themeOf(doc.documentElement)
  return createPortal(
    <div
      style={{ display: 'contents' }}
      data-theme={theme ?? inherited}
      data-theme-forced={theme ? '' : undefined}
    >
      {children}
    </div>,
    getOrCreateOverlayRoot(doc),
  )
}
