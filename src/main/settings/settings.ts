import { isAbsolute } from 'node:path'
import type { ShortcutSettings } from '../../shared/bridge.ts'
import { sanitizeShortcutSettings } from '../../shared/shortcuts/settings.ts'
import type { DataFolder } from '../files.ts'

/** The sizes of the whole interface, in percent. */
export const ZOOM_STOPS = [50, 67, 75, 80, 90, 100, 110, 125, 150, 175, 200]
export const DEFAULT_ZOOM_STOP = 100
export const isZoomStop = (value: unknown): value is number => ZOOM_STOPS.includes(value as number)

export type GraphicsBackend = 'default' | 'webgl2' | 'webgpu'

/** What differs from the defaults; an absent key has its default. */
export interface ShellSettings {
  /** As the file has it; anything unknown counts as "system". */
  theme?: unknown
  shortcuts?: ShortcutSettings
  contrast?: boolean
  locale?: 'tr'
  underlineLinks?: true
  zoomStop?: number
  disableHardwareAcceleration?: true
  graphicsBackend?: Exclude<GraphicsBackend, 'default'>
  /** The address of the cloud service that people here sign in to. */
  server?: string
  /** The one before, for who comes back to it. */
  lastServer?: string
  /** Whose files are in reach while nobody is signed in: who was here last and didn't log out. Empty once they did. */
  person?: string
  /** Whose accounts were deleted, until the store has made their files this computer's own. */
  deleted?: string[]
  /** The service of each account that was logged in here, by the account's id: it alone knows whether that was deleted. */
  homes?: Record<string, string>
  /** Where exported files went last. */
  exportFolder?: string
  /** The addresses of services that somebody runs in another's place, and this build's id at GitHub: only ever read. */
  vuzirServer?: string
  googleFontsServer?: string
  githubServer?: string
  githubApp?: string
}

const KEPT = ['vuzirServer', 'googleFontsServer', 'githubServer', 'githubApp'] as const

const isAddress = (given: unknown): given is string =>
  typeof given === 'string' && /^https?:\/\/[^/\s]/.test(given)

export function sanitizeSettings(saved: unknown): ShellSettings {
  const given = (typeof saved === 'object' && saved !== null ? saved : {}) as Record<string, unknown>
  const clean: ShellSettings = {}
  if (given.theme !== undefined) clean.theme = given.theme
  if (given.shortcuts != null) clean.shortcuts = sanitizeShortcutSettings(given.shortcuts)
  if (typeof given.contrast === 'boolean') clean.contrast = given.contrast
  if (given.locale === 'tr') clean.locale = 'tr'
  if (given.underlineLinks === true) clean.underlineLinks = true
  if (isZoomStop(given.zoomStop) && given.zoomStop !== DEFAULT_ZOOM_STOP) clean.zoomStop = given.zoomStop
  if (given.disableHardwareAcceleration === true) clean.disableHardwareAcceleration = true
  if (given.graphicsBackend === 'webgl2' || given.graphicsBackend === 'webgpu') {
    clean.graphicsBackend = given.graphicsBackend
  }
  for (const name of ['server', 'lastServer'] as const) {
    const address = given[name]
    if (isAddress(address)) clean[name] = address
  }
  if (typeof given.person === 'string') clean.person = given.person
  const deleted = (Array.isArray(given.deleted) ? given.deleted : []).filter((id) => typeof id === 'string')
  if (deleted.length > 0) clean.deleted = deleted
  const homes = Object.entries(given.homes ?? {}).filter(([, address]) => isAddress(address))
  if (homes.length > 0) clean.homes = Object.fromEntries(homes)
  const { exportFolder } = given
  if (typeof exportFolder === 'string' && isAbsolute(exportFolder)) clean.exportFolder = exportFolder
  for (const name of KEPT) {
    const value = given[name]
    if (typeof value === 'string') clean[name] = value
  }
  return clean
}

export class Settings {
  #folder: DataFolder
  constructor(folder: DataFolder) {
    this.#folder = folder
  }

  read(): ShellSettings {
    return sanitizeSettings(this.#folder.readJson('settings.json'))
  }

  shortcuts(): ShortcutSettings {
    return this.read().shortcuts ?? sanitizeShortcutSettings({})
  }

  /** Rewrites the whole record; `undefined` takes a key back to its default. */
  change(changes: { [K in keyof ShellSettings]: ShellSettings[K] | undefined }) {
    this.#folder.writeAtomic('settings.json', sanitizeSettings({ ...this.read(), ...changes }))
  }
}
