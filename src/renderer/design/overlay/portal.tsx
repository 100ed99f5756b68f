import { createContext, type ReactNode, useContext, useState } from 'react'
import { createPortal } from 'react-dom'
import type { Theme } from '../../../shared/design/tokens.ts'
import { themeOf } from '../theme.ts'

const WindowContext = createContext<Window | null>(null)

/** Sends the overlays of its children to another window than the page's own. */
export function OverlayWindow({ window: win, children }: { window: Window; children: ReactNode }) {
  return <WindowContext value={win}>{children}</WindowContext>
}

export const useOverlayWindow = (): Window => useContext(WindowContext) ?? window

/** The element that holds everything that floats, made when it is first needed. */
export function overlayRoot(doc: Document = document): HTMLElement {
  const found = doc.getElementById('ds-overlays')
  if (found) return found
  const root = Object.assign(doc.createElement('div'), { id: 'ds-overlays' })
  doc.body.append(root)
  return root
}

interface PortalProps {
  children: ReactNode
  /** Forces a theme; without it the theme around `anchor`, or around the focus, is inherited. */
  theme?: Theme
  anchor?: Element | null
}

const FORCED = '[data-theme-forced]'

/** Renders into the overlay root, in the theme of whatever opened it. */
export function Portal({ children, theme, anchor }: PortalProps) {
  const doc = useOverlayWindow().document
  // read once: an open overlay keeps its opener's theme, also when the focus moves into it
  const [opener] = useState(() => anchor ?? doc.activeElement)
  // menus and toasts are dark on every page, but not what they open
  let around = opener
  for (let forced = around?.closest(FORCED); forced; forced = around?.closest(FORCED))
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
    overlayRoot(doc),
  )
}
