import { DEFAULT_SERVER, isWebApp } from '../../boot/web.ts'
import { bundledFontSource, desktopFontSource } from './desktop-source.ts'
import { FontManager, type FontSource } from './manager.ts'
import { WebFonts } from './web-source.ts'

function defaultSource(): FontSource {
  const bridge = typeof window === 'undefined' ? undefined : window.quorix
  if (bridge?.role === 'editor') return desktopFontSource(bridge.fonts)
  if (typeof window === 'undefined' || !isWebApp() || !DEFAULT_SERVER) return bundledFontSource
  // nobody signs in to a web build yet: it has the server's catalogue and no shared fonts
  return new WebFonts({
    server: () => DEFAULT_SERVER,
    session: () => null,
    onSessionChange: () => () => {},
    caches: window.caches,
  })
}

/** The page's one font manager. */
export const fonts = new FontManager(defaultSource())

export type { FontName } from './manager.ts'
