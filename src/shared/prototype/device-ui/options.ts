import type { ChromeKind, DeviceBrowser, DeviceUiSettings } from './layout.ts'

/** The choices about a device's bars: as they are kept, and as a menu offers them. */

/** With "none" as what is chosen at first, an absent browser and a choice of none are kept alike. */
const DEFAULT_DEVICE_UI: Readonly<DeviceUiSettings> = { statusBar: true, browser: 'none' }

/** Kept settings; what can't be read is as at first. */
export function deviceUiFrom(kept: unknown): DeviceUiSettings {
  const { statusBar, browser } = (kept ?? {}) as Partial<Record<keyof DeviceUiSettings, unknown>>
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

/** Browsers keep their names in every language. */
export function deviceUiEntries(
  kind: ChromeKind,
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

/** The settings after a choice; null for entries that aren't about the bars. */
export function withDeviceUiOption(settings: DeviceUiSettings, id: string): DeviceUiSettings | null {
  if (id === STATUS) return { ...settings, statusBar: !settings.statusBar }
  const chosen = BROWSERS.find(([browser]) => id === `${BROWSER}:${browser}`)
  return chosen ? { ...settings, browser: chosen[0] } : null
}
