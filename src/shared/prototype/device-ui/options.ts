import type { DeviceBarsKind, DeviceBrowser, DeviceUiSettings } from './layout.ts'

/** The user's settings for a device's bars: reads stored settings, and offers them as menu entries. */

/**
 * The default settings. As the default browser is "none", a missing value means the same as if the user had chosen
 * "none".
 */
const DEFAULT_DEVICE_UI: Readonly<DeviceUiSettings> = { statusBar: true, browser: 'none' }

/** Reads stored settings. Missing and invalid values are replaced by their defaults. */
export function readDeviceUiSettings(stored: unknown): DeviceUiSettings {
  const { statusBar, browser } = (stored ?? {}) as Partial<Record<keyof DeviceUiSettings, unknown>>
  return {
    statusBar: typeof statusBar === 'boolean' ? statusBar : DEFAULT_DEVICE_UI.statusBar,
    browser: browser === 'safari' || browser === 'chrome' ? browser : DEFAULT_DEVICE_UI.browser,
  }
}

export interface DeviceUiEntry {
  id: string
  label: string
  checked?: boolean
  items?: DeviceUiEntry[]
}

const STATUS = 'deviceui:status'
const BROWSER = 'deviceui:browser'
const BROWSERS: readonly (readonly [browser: DeviceBrowser, name: string])[] = [
  ['none', 'None'],
  ['safari', 'Safari'],
  ['chrome', 'Chrome'],
]

/** Returns the menu entries for a device's bars. Names of browsers aren't translated. */
export function deviceUiMenuEntries(
  kind: DeviceBarsKind,
  settings: DeviceUiSettings,
  t: (text: string) => string,
): DeviceUiEntry[] {
  if (kind === 'none') return []
  const items = BROWSERS.map(([browser, name]) => ({
    id: `${BROWSER}:${browser}`,
    label: browser === 'none' ? t(name) : name,
    checked: browser === settings.browser,
  }))
  return [
    { id: STATUS, label: t('Show status bar'), checked: settings.statusBar },
    { id: BROWSER, label: t('Browser'), items },
  ]
}

/** Returns the settings after a click on a menu entry, or null if the entry has nothing to do with the bars. */
export function applyDeviceUiMenuChoice(
  settings: DeviceUiSettings,
  menuEntryId: string,
): DeviceUiSettings | null {
  if (menuEntryId === STATUS) return { ...settings, statusBar: !settings.statusBar }
  const chosen = BROWSERS.find(([browser]) => menuEntryId === `${BROWSER}:${browser}`)
  return chosen ? { ...settings, browser: chosen[0] } : null
}
