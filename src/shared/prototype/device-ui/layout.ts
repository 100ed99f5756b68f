/**
 * Computes which system bars and browser bars a device shows over a prototype, and how much of the screen they take.
 */

/** The style of a device's system bars. Devices without any have the kind "none". */
export type DeviceBarsKind = 'iphone' | 'iphone-home' | 'ipad' | 'android' | 'mac' | 'desktop' | 'none'
export type DeviceBrowser = 'none' | 'safari' | 'chrome'

/** The user's choice of bars, which applies to all prototypes. */
export interface DeviceUiSettings {
  statusBar: boolean
  browser: DeviceBrowser
}

/** The bars that a device shows over a prototype. Lengths are in pixels of the device. */
export interface DeviceBarsLayout {
  kind: DeviceBarsKind
  /** The browser whose bars are shown. Differs from the user's choice on devices that don't have that browser. */
  browser: DeviceBrowser
  landscape: boolean
  /** Heights of the bars, or 0 for a bar that isn't shown. */
  status: number
  toolbar: number
  bottomBar: number
  /** Whether a phone browser's bar floats over the page, at the bottom of the screen. */
  floatingBar: boolean
  homeIndicator: boolean
  /** Height that the bars take at the top of the screen. */
  top: number
  /** Height that the bars take at the bottom of the screen. */
  bottom: number
  /** Whether the prototype continues under the bars. Otherwise it only gets the space between them. */
  under: boolean
}

/** Removes the manufacturer's name from a device's stored identifier. Only some identifiers begin with it. */
export const removeManufacturer = (identifier: string): string => identifier.replace(/^APPLE_/, '')

const KINDS: readonly (readonly [beginnings: RegExp, kind: DeviceBarsKind])[] = [
  [/^IPHONE_SE/, 'iphone-home'],
  [/^IPHONE/, 'iphone'],
  [/^IPAD/, 'ipad'],
  [/^(ANDROID|GOOGLE|SAMSUNG)/, 'android'],
  [/^(MACBOOK|IMAC)/, 'mac'],
  [/^(DESKTOP|SURFACE)/, 'desktop'],
]

export function deviceBarsKind(presetIdentifier: string | null | undefined): DeviceBarsKind {
  const device = removeManufacturer(presetIdentifier ?? '')
  return KINDS.find(([beginnings]) => beginnings.test(device))?.[1] ?? 'none'
}

export function layOutDeviceBars(
  kind: DeviceBarsKind,
  presetIdentifier: string | null | undefined,
  settings: DeviceUiSettings,
  landscape: boolean,
): DeviceBarsLayout {
  const device = removeManufacturer(presetIdentifier ?? '')
  const layout: DeviceBarsLayout = {
    kind,
    browser: kind === 'none' ? 'none' : settings.browser,
    landscape,
    status: 0,
    toolbar: 0,
    bottomBar: 0,
    floatingBar: false,
    homeIndicator: false,
    top: 0,
    bottom: 0,
    under: false,
  }
  if (kind === 'android' && layout.browser === 'safari') layout.browser = 'chrome'
  switch (kind) {
    case 'none':
      return layout
    case 'iphone':
    case 'iphone-home':
      return layOutPhoneBars(layout, device, settings.statusBar)
    case 'ipad':
      return layOutTabletBars(layout, settings.statusBar, { status: 24, home: 20, safari: 50, chrome: 56 })
    case 'android':
      return layOutTabletBars(layout, settings.statusBar, { status: 36, home: 24, safari: 56, chrome: 56 })
    default:
      return layOutComputerBars(layout, device, settings.statusBar)
  }
}

/**
 * Height of the strip for a phone's home indicator in portrait orientation. A browser's bottom bar is placed above it.
 */
const HOME_AREA = 34

function layOutPhoneBars(layout: DeviceBarsLayout, device: string, showStatusBar: boolean): DeviceBarsLayout {
  const { landscape, browser } = layout
  const island = layout.kind === 'iphone'
  const status = !showStatusBar || landscape ? 0 : !island ? 20 : device.includes('PRO') ? 62 : 59
  if (browser === 'chrome') {
    const toolbar = landscape ? 44 : 52
    const bottomBar = landscape ? 0 : island ? 50 + HOME_AREA : 44
    const top = status + toolbar
    return { ...layout, status, toolbar, bottomBar, homeIndicator: island, top, bottom: bottomBar }
  }
  const homeIndicator = island && showStatusBar
  const floatingBar = browser === 'safari'
  const bottom = floatingBar ? (landscape ? 66 : 82) : homeIndicator ? (landscape ? 21 : HOME_AREA) : 0
  return {
    ...layout,
    status,
    floatingBar,
    homeIndicator,
    top: status,
    bottom,
    under: status > 0 || bottom > 0,
  }
}

function layOutTabletBars(
  layout: DeviceBarsLayout,
  showStatusBar: boolean,
  heights: { status: number; home: number; safari: number; chrome: number },
): DeviceBarsLayout {
  const status = showStatusBar ? heights.status : 0
  const shown = { ...layout, status, homeIndicator: showStatusBar }
  if (layout.browser === 'none')
    return { ...shown, top: status, bottom: showStatusBar ? heights.home : 0, under: showStatusBar }
  const toolbar = heights[layout.browser]
  return { ...shown, toolbar, top: status + toolbar }
}

/** Height of each browser's toolbar on a computer. The highest one includes a row of tabs. */
const COMPUTER_TOOLBARS: Readonly<Record<DeviceBrowser, number>> = { none: 0, safari: 52, chrome: 80 }

function layOutComputerBars(
  layout: DeviceBarsLayout,
  device: string,
  showStatusBar: boolean,
): DeviceBarsLayout {
  const status = layout.kind !== 'mac' || !showStatusBar ? 0 : device.startsWith('MACBOOK') ? 37 : 24
  const toolbar = COMPUTER_TOOLBARS[layout.browser]
  return { ...layout, status, toolbar, top: status + toolbar }
}
