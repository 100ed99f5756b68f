/*
 * Turns the gallery's URL parameters into options with defaults, and lists the sections that can
 * be chosen.
 */
import type { Theme } from '../../shared/design/tokens.ts'

export const SECTIONS = [
  { value: 'usages', label: 'Developer page' },
  { value: 'all', label: 'All sections' },
  { value: 'tokens', label: 'Tokens' },
  { value: 'icons', label: 'Icons' },
  { value: 'components', label: 'Components' },
  { value: 'screens', label: 'Screens' },
] as const

export interface GalleryOptions {
  /**
   * Anything but "light" or "dark" becomes "both".
   */
  themes: 'both' | Theme
  /**
   * Taken from the URL without a check against SECTIONS, hence string; defaults to "usages".
   */
  section: string
  query: string
  /**
   * True only for static=1; static=true gives false.
   */
  isStatic: boolean
}

/** Reads from the URL which section, component and themes the gallery should show. */
export function readUrlOptions(search: string): GalleryOptions {
  const query = new URLSearchParams(search)
  const theme = query.get('theme')
  return {
    themes: theme === 'light' || theme === 'dark' ? theme : 'both',
    section: query.get('section') ?? 'usages',
    query: query.get('component') ?? '',
    isStatic: query.get('static') === '1',
  }
}
