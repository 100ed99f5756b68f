import { useEffect, useLayoutEffect, useSyncExternalStore } from 'react'
import type { CommonBridge, ThemeState } from '../../shared/bridge.ts'
import type { Theme } from '../../shared/design/tokens.ts'
import { readDeviceValue, writeDeviceValue } from '../device-storage.ts'

const THEME_STORAGE_KEY = 'quorix-theme'
const CONTRAST_STORAGE_KEY = 'quorix-contrast'
const UNDERLINE_LINKS_STORAGE_KEY = 'quorix-underline-links'
/** Name of the event that this page dispatches on its window when it changes the theme. */
const THEME_EVENT = 'mirelo-theme'

const KEYS = [THEME_STORAGE_KEY, CONTRAST_STORAGE_KEY, UNDERLINE_LINKS_STORAGE_KEY]

/** The theme that the main process sent last. It takes precedence over the values that the page has stored. */
let desktopState: ThemeState | null = null

const bridge = () => (window as { quorix?: Partial<CommonBridge> }).quorix
const mediaQuery = (media: string) => matchMedia(media)
const darkModeQuery = () => mediaQuery('(prefers-color-scheme: dark)')
const contrastQuery = () => mediaQuery('(prefers-contrast: more)')

const parsePreference = (value: unknown): ThemeState['preference'] =>
  value === 'light' || value === 'dark' ? value : 'system'

const resolveTheme = (preference: ThemeState['preference'], systemIsDark: boolean): Theme =>
  preference === 'dark' || (preference === 'system' && systemIsDark) ? 'dark' : 'light'

const resolveContrast = (stored: string | null, systemWantsMore: boolean): boolean =>
  stored === 'more' || (stored !== 'off' && systemWantsMore)

export function currentTheme(): ThemeState {
  const state = desktopState ?? bridge()?.theme
  if (state && (state.resolved === 'light' || state.resolved === 'dark')) {
    return {
      preference: parsePreference(state.preference),
      resolved: state.resolved,
      contrast: state.contrast === true,
      underlineLinks: state.underlineLinks === true,
    }
  }
  const preference = parsePreference(readDeviceValue(THEME_STORAGE_KEY))
  return {
    preference,
    resolved: resolveTheme(preference, darkModeQuery().matches),
    contrast: resolveContrast(readDeviceValue(CONTRAST_STORAGE_KEY), contrastQuery().matches),
    underlineLinks: readDeviceValue(UNDERLINE_LINKS_STORAGE_KEY) === 'true',
  }
}

const dispatchThemeEvent = () => window.dispatchEvent(new Event(THEME_EVENT))

/** Adopts the theme that the main process returns. If the request fails, the theme stays as it is. */
function adoptMainProcessTheme(statePromise: Promise<ThemeState> | undefined): void {
  statePromise?.then(
    (state) => {
      desktopState = state
      dispatchThemeEvent()
    },
    (reason) => console.warn('theme:', reason),
  )
}

export function setThemePreference(next: ThemeState['preference']): void {
  writeDeviceValue(THEME_STORAGE_KEY, next === 'system' ? null : next)
  adoptMainProcessTheme(bridge()?.setTheme?.(next))
  dispatchThemeEvent()
}

export function setHighContrast(enabled: boolean): void {
  writeDeviceValue(CONTRAST_STORAGE_KEY, enabled ? 'more' : 'off')
  const set = bridge()?.setContrast
  if (set) adoptMainProcessTheme(set(enabled))
  else if (desktopState) desktopState = { ...desktopState, contrast: enabled }
  dispatchThemeEvent()
}

export function setUnderlineLinks(enabled: boolean): void {
  writeDeviceValue(UNDERLINE_LINKS_STORAGE_KEY, enabled ? 'true' : null)
  const set = bridge()?.setUnderlineLinks
  if (set) adoptMainProcessTheme(set(enabled))
  else if (desktopState) desktopState = { ...desktopState, underlineLinks: enabled }
  dispatchThemeEvent()
}

/**
 * Calls `callback` after every change of the theme, even if another page or the operating system has changed it.
 * Returns a function that removes the listener.
 */
function onThemeChange(callback: (state: ThemeState) => void): () => void {
  const changed = () => callback(currentTheme())
  const stored = (event: StorageEvent) => {
    if (event.key === null || KEYS.includes(event.key)) changed()
  }
  const dark = darkModeQuery()
  const contrast = contrastQuery()
  window.addEventListener(THEME_EVENT, changed)
  window.addEventListener('storage', stored)
  dark.addEventListener('change', changed)
  contrast.addEventListener('change', changed)
  const unpush = bridge()?.onThemeChanged?.((state) => {
    desktopState = state
    changed()
  })
  return () => {
    window.removeEventListener(THEME_EVENT, changed)
    window.removeEventListener('storage', stored)
    dark.removeEventListener('change', changed)
    contrast.removeEventListener('change', changed)
    unpush?.()
  }
}

/**
 * Applies a theme to an element. Transitions are turned off for two frames, so that all colours change at the same
 * moment.
 */
function applyTheme(resolved: Theme, element: HTMLElement = document.documentElement): void {
  if (element.dataset.theme === resolved) return
  element.dataset.themeSwitching = ''
  element.dataset.theme = resolved
  element.style.colorScheme = resolved
  element.style.backgroundColor = ''
  requestAnimationFrame(() => requestAnimationFrame(() => delete element.dataset.themeSwitching))
}

function applyContrast(on: boolean): void {
  if (on) document.documentElement.dataset.contrast = 'more'
  else delete document.documentElement.dataset.contrast
}

function applyUnderlineLinks(on: boolean): void {
  document.documentElement.toggleAttribute('data-underline-links', on)
}

/** Returns the theme in which an element is shown. */
export function themeOf(element: Element | null): Theme | undefined {
  const value = element?.closest('[data-theme]')?.getAttribute('data-theme')
  return value === 'light' || value === 'dark' ? value : undefined
}

// the last result: React needs the same object as long as nothing has changed
let lastSnapshot: ThemeState | undefined
function getThemeSnapshot(): ThemeState {
  const next = currentTheme()
  const same =
    lastSnapshot &&
    (Object.keys(next) as (keyof ThemeState)[]).every((field) => lastSnapshot?.[field] === next[field])
  if (!same) lastSnapshot = next
  return lastSnapshot as ThemeState
}

export const useTheme = (): ThemeState => useSyncExternalStore(onThemeChange, getThemeSnapshot)

/**
 * Like `useTheme`, but also applies the theme to the page. Every page calls this once, near the top of its component.
 */
export function useApplyTheme(): ThemeState {
  const state = useTheme()
  useLayoutEffect(() => applyTheme(state.resolved), [state.resolved])
  useEffect(() => applyContrast(state.contrast), [state.contrast])
  useEffect(() => applyUnderlineLinks(state.underlineLinks), [state.underlineLinks])
  return state
}

export const prefersReducedMotion = (): boolean => matchMedia('(prefers-reduced-motion: reduce)').matches
/** Returns the duration of an animation in ms, which is 0 if the user prefers reduced motion. */
export const motionDuration = (ms: number): number => (prefersReducedMotion() ? 0 : ms)
