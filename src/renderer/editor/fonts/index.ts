/*
 * Chooses where fonts come from and creates the page's font manager with that source as soon as
 * the module is imported. The desktop bridge is tried first, then the web source, which needs both
 * the web app and a known server; in other cases only bundled fonts are used.
 */
import { currentWebSession, onWebSession, webServer } from '../../account/web-session.ts'
import { isWebApp } from '../../boot/web-version.ts'
import { bundledFontSource, createDesktopFontSource } from './desktop-source.ts'
import { FontManager, type FontSource } from './font-manager.ts'
import { WebFontSource } from './web-source.ts'

function createFontSource(): FontSource {
  const bridge = typeof window === 'undefined' ? undefined : window.quorix
  if (bridge?.role === 'editor') return createDesktopFontSource(bridge.fonts)
  if (typeof window === 'undefined' || !isWebApp() || !webServer()) return bundledFontSource
  return new WebFontSource({
    server: webServer,
    session() {
      const session = currentWebSession()
      return session && { token: session.token, userId: session.user.id }
    },
    onSessionChange: onWebSession,
    caches: window.caches,
  })
}

/** The page's only font manager, which all its engines share. */
export const fonts = new FontManager(createFontSource())

export type { FontName } from './font-manager.ts'
