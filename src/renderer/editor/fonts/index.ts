import { bundledFontSource, desktopFontSource } from './desktop-source.ts'
import { FontManager, type FontSource } from './manager.ts'

function defaultSource(): FontSource {
  const bridge = typeof window === 'undefined' ? undefined : window.quorix
  return bridge?.role === 'editor' ? desktopFontSource(bridge.fonts) : bundledFontSource
}

/** The page's one font manager. */
export const fonts = new FontManager(defaultSource())

export type { FontName } from './manager.ts'
