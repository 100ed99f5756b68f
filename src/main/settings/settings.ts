import { isAbsolute } from 'node:path'
import type { ShortcutSettings } from '../../shared/bridge.ts'
import { type Locale, parseLocale } from '../../shared/i18n/index.ts'
import { sanitizeShortcutSettings } from '../../shared/shortcuts/shortcut-settings.ts'
import type { DataFolder } from '../data-folder.ts'

/** The available scales of the interface, in percent. */
export const ZOOM_STOPS = [50, 67, 75, 80, 90, 100, 110, 125, 150, 175, 200]
export const DEFAULT_ZOOM_STOP = 100
export const isZoomStop = (value: unknown): value is number => ZOOM_STOPS.includes(value as number)

export type GraphicsBackend = 'default' | 'webgl2' | 'webgpu'

/** The stored settings. A missing one has its default value. */
export interface ShellSettings {
  /** The stored theme: "light" or "dark". Any other value means that the system's theme is used. */
  theme?: unknown
  shortcuts?: ShortcutSettings
  contrast?: boolean
  locale?: Exclude<Locale, 'en'>
  underlineLinks?: true
  zoomStop?: number
  disableHardwareAcceleration?: true
  graphicsBackend?: Exclude<GraphicsBackend, 'default'>
  /** URL of the cloud service that users of this device sign in to */
  server?: string
  /** URL of the previous cloud service, for users who return to it */
  lastServer?: string
  /** ID of the last signed-in user, whose files can be opened even if no user is signed in. Empty after logging out. */
  person?: string
  /**
   * IDs of deleted accounts whose files still belong to them. The store has to release these files, so that they can be
   * opened without an account.
   */
  deleted?: string[]
  /**
   * URL of each account's cloud service, by account ID. Used to ask the service whether the account has been deleted.
   */
  homes?: Record<string, string>
  /** The folder to which files were last exported */
  exportFolder?: string
  /**
   * URL of a server to use instead of the Vuzir service. The application never changes this setting or the three below.
   */
  vuzirServer?: string
  /** URL of a server to use instead of Google Fonts */
  googleFontsServer?: string
  /** URL of a server to use instead of GitHub */
  githubServer?: string
  /** Client ID under which this build is registered at GitHub */
  githubApp?: string
}

const READ_ONLY_KEYS = ['vuzirServer', 'googleFontsServer', 'githubServer', 'githubApp'] as const

const isHttpUrl = (given: unknown): given is string =>
  typeof given === 'string' && /^https?:\/\/[^/\s]/.test(given)

export function sanitizeSettings(saved: unknown): ShellSettings {
  const given = (typeof saved === 'object' && saved !== null ? saved : {}) as Record<string, unknown>
  const clean: ShellSettings = {}
  if (given.theme !== undefined) clean.theme = given.theme
  if (given.shortcuts != null) clean.shortcuts = sanitizeShortcutSettings(given.shortcuts)
  if (typeof given.contrast === 'boolean') clean.contrast = given.contrast
  const locale = parseLocale(given.locale)
  if (locale !== 'en') clean.locale = locale
  if (given.underlineLinks === true) clean.underlineLinks = true
  if (isZoomStop(given.zoomStop) && given.zoomStop !== DEFAULT_ZOOM_STOP) clean.zoomStop = given.zoomStop
  if (given.disableHardwareAcceleration === true) clean.disableHardwareAcceleration = true
  if (given.graphicsBackend === 'webgl2' || given.graphicsBackend === 'webgpu') {
    clean.graphicsBackend = given.graphicsBackend
  }
  for (const name of ['server', 'lastServer'] as const) {
    const address = given[name]
    if (isHttpUrl(address)) clean[name] = address
  }
  if (typeof given.person === 'string') clean.person = given.person
  const deleted = (Array.isArray(given.deleted) ? given.deleted : []).filter((id) => typeof id === 'string')
  if (deleted.length > 0) clean.deleted = deleted
  const homes = Object.entries(given.homes ?? {}).filter(([, address]) => isHttpUrl(address))
  if (homes.length > 0) clean.homes = Object.fromEntries(homes)
  const { exportFolder } = given
  if (typeof exportFolder === 'string' && isAbsolute(exportFolder)) clean.exportFolder = exportFolder
  for (const name of READ_ONLY_KEYS) {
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

  /** Saves changed settings. The value `undefined` resets a setting to its default. */
  update(changes: { [K in keyof ShellSettings]: ShellSettings[K] | undefined }) {
    this.#folder.tryWriteJson('settings.json', sanitizeSettings({ ...this.read(), ...changes }))
  }
}
