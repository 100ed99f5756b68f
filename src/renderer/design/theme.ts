import { useEffect, useLayoutEffect, useSyncExternalStore } from 'react'
import type { CommonBridge, ThemeState } from '../../shared/bridge.ts'
import type { Theme } from '../../shared/design/tokens.ts'
import { keep, kept } from '../kept.ts'

const THEME_STORAGE_KEY = 'quorix-theme'
const CONTRAST_STORAGE_KEY = 'quorix-contrast'
const UNDERLINE_LINKS_STORAGE_KEY = 'quorix-underline-links'
/** Dispatched on the window after each change that this page makes. */
const THEME_EVENT = 'mirelo-theme'

const KEYS = [THEME_STORAGE_KEY, CONTRAST_STORAGE_KEY, UNDERLINE_LINKS_STORAGE_KEY]

/** What the main process answered or pushed last; it wins over everything the page knows. */
let desktopState: ThemeState | null = null

const bridge = () => (window as { quorix?: Partial<CommonBridge> }).quorix
const system = (media: string) => matchMedia(media)
const wantsDark = () => system('(prefers-color-scheme: dark)')
const wantsContrast = () => system('(prefers-contrast: more)')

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
  const preference = parsePreference(kept(THEME_STORAGE_KEY))
  return {
    preference,
    resolved: resolveTheme(preference, wantsDark().matches),
    contrast: resolveContrast(kept(CONTRAST_STORAGE_KEY), wantsContrast().matches),
    underlineLinks: kept(UNDERLINE_LINKS_STORAGE_KEY) === 'true',
  }
}

const announce = () => window.dispatchEvent(new Event(THEME_EVENT))

/** Takes the main process's answer when it comes; a refusal leaves the state as it is. */
function adopt(answer: Promise<ThemeState> | undefined): void {
  answer?.then(
    (state) => {
      desktopState = state
      announce()
    },
    (reason) => console.warn('theme:', reason),
  )
}

export function setThemePreference(next: ThemeState['preference']): void {
  keep(THEME_STORAGE_KEY, next === 'system' ? null : next)
  adopt(bridge()?.setTheme?.(next))
  announce()
}

export function setContrast(on: boolean): void {
  keep(CONTRAST_STORAGE_KEY, on ? 'more' : 'off')
  const set = bridge()?.setContrast
  if (set) adopt(set(on))
  else if (desktopState) desktopState = { ...desktopState, contrast: on }
  announce()
}

export function setUnderlineLinks(on: boolean): void {
  keep(UNDERLINE_LINKS_STORAGE_KEY, on ? 'true' : null)
  const set = bridge()?.setUnderlineLinks
  if (set) adopt(set(on))
  else if (desktopState) desktopState = { ...desktopState, underlineLinks: on }
  announce()
}

/** Calls back after every change, wherever it was made; returns the remover. */
function onThemeChange(callback: (state: ThemeState) => void): () => void {
  const changed = () => callback(currentTheme())
  const stored = (event: StorageEvent) => {
    if (event.key === null || KEYS.includes(event.key)) changed()
  }
  const dark = wantsDark()
  const contrast = wantsContrast()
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

/** Puts a theme on an element. Transitions rest for two frames, so that a switch is one cut. */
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

/** The theme around an element. */
export function themeOf(element: Element | null): Theme | undefined {
  const value = element?.closest('[data-theme]')?.getAttribute('data-theme')
  return value === 'light' || value === 'dark' ? value : undefined
}

// one object for one state, as React compares by identity
let shown: ThemeState | undefined
function snapshot(): ThemeState {
  const next = currentTheme()
  const same =
    shown && (Object.keys(next) as (keyof ThemeState)[]).every((field) => shown?.[field] === next[field])
  if (!same) shown = next
  return shown as ThemeState
}

export const useTheme = (): ThemeState => useSyncExternalStore(onThemeChange, snapshot)

/** As `useTheme`, and keeps the root element in step. Every page calls it once, near its top. */
export function useThemeRoot(): ThemeState {
  const state = useTheme()
  useLayoutEffect(() => applyTheme(state.resolved), [state.resolved])
  useEffect(() => applyContrast(state.contrast), [state.contrast])
  useEffect(() => applyUnderlineLinks(state.underlineLinks), [state.underlineLinks])
  return state
}

export const prefersReducedMotion = (): boolean => matchMedia('(prefers-reduced-motion: reduce)').matches
/** The length of a movement in ms: none for people who asked for less motion. */
export const glideMs = (ms: number): number => (prefersReducedMotion() ? 0 : ms)
