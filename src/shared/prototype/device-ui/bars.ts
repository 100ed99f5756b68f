import { hexToRgba } from '../../design/color.ts'
import { wcagLuminance } from '../../design/contrast.ts'
import type { BrowserIconName } from './bar-icons.ts'
import type { DeviceBarsKind, DeviceBarsLayout } from './layout.ts'

/**
 * The contents of a device's system bars and browser bars, from left to right. They imitate a real device, so their
 * texts aren't translated.
 */

export type BarSign =
  | BrowserIconName
  | 'WINDOW_BUTTONS'
  | 'TAB_COUNT'
  | 'AVATAR'
  | 'FAVICON'
  | 'SIGNAL'
  | 'SIGNAL_TRIANGLE'
  | 'WIFI'
  | 'BATTERY'
  | 'BATTERY_UPRIGHT'
  | 'CONTROL_CENTER'
/**
 * An address field or browser tab with the prototype's address. `before` and `after` are small icons next to the
 * address.
 */
export interface SiteField {
  site: 'address' | 'omnibox' | 'tab'
  before: readonly BarSign[]
  after: readonly BarSign[]
}
export type BarItem = BarSign | SiteField | { text: string; bold?: boolean }
type Row = readonly BarItem[]

/** A bar or a blur effect that is drawn over a prototype's screen. Heights are in pixels of the device. */
export type BarPart =
  | { part: 'edge'; side: 'top' | 'bottom'; height: number }
  | { part: 'status'; height: number }
  | { part: 'toolbar'; height: number }
  | { part: 'floating' }
  | { part: 'bottom'; height: number }
  | { part: 'home'; gesture: boolean }

/** Returns the bars and effects to draw over a screen, from back to front. */
export function listBarParts(layout: DeviceBarsLayout): BarPart[] {
  const { kind, status, toolbar, bottomBar, landscape } = layout
  const parts: BarPart[] = []
  const glassy = kind === 'iphone' || kind === 'iphone-home' || kind === 'ipad'
  if (glassy && status && !toolbar) parts.push({ part: 'edge', side: 'top', height: status + 12 })
  if (status) parts.push({ part: 'status', height: status })
  if (toolbar) parts.push({ part: 'toolbar', height: toolbar })
  if (layout.floatingBar)
    parts.push({ part: 'edge', side: 'bottom', height: landscape ? 70 : 110 }, { part: 'floating' })
  if (bottomBar) parts.push({ part: 'bottom', height: bottomBar })
  if (layout.homeIndicator) parts.push({ part: 'home', gesture: kind === 'android' })
  return parts
}

/**
 * Returns the blur layers behind a bar. They overlap, so that the blur gets stronger towards the edge of the screen.
 */
export const edgeBlurLayers = (side: 'top' | 'bottom') =>
  [0.5, 1, 2, 4, 8, 16].map((blur, i, { length }) => {
    const at = (step: number) => `${Math.round((step / length) * 10000) / 100}%`
    return { blur, mask: `linear-gradient(to ${side}, transparent ${at(i)}, #000 ${at(i + 1)})` }
  })

const PHONE = { left: [{ text: '9:41' }], right: ['SIGNAL', 'WIFI', 'BATTERY'] } as const
const DATE = 'Mon Jun 10'

export const STATUS_BAR_ITEMS: Readonly<Record<DeviceBarsKind, { left: Row; right: Row }>> = {
  iphone: PHONE,
  'iphone-home': PHONE,
  ipad: { left: [{ text: `9:41 ${DATE}` }], right: ['WIFI', { text: '100%' }, 'BATTERY'] },
  android: { left: [{ text: '9:30' }], right: ['WIFI', 'SIGNAL_TRIANGLE', 'BATTERY_UPRIGHT'] },
  mac: {
    left: ['File', 'Edit', 'View', 'History', 'Window', 'Help'].map((text) => ({ text })),
    right: ['WIFI', 'BATTERY', 'CONTROL_CENTER', { text: `${DATE} 9:41 AM` }],
  },
  desktop: { left: [], right: [] },
  none: { left: [], right: [] },
}
/** The name of the active application, which a desktop's menu bar shows in bold before the menus. */
export const activeAppName = ({ toolbar }: DeviceBarsLayout): string => (toolbar ? 'Safari' : 'Finder')

/**
 * Returns the width of the left and right part of a phone's status bar. The middle stays free for the camera cutout.
 */
export const statusBarSideWidth = (kind: DeviceBarsKind, width: number): number =>
  kind === 'iphone' ? (width - 125) / 2 : width / 3

const omnibox = { site: 'omnibox', before: ['TUNE'], after: [] } as const
const SAFARI_END = ['SHARE', 'PLUS', 'TABS'] as const

/** Returns the contents of a browser's toolbar, row by row. */
export function toolbarRows({ kind, browser, toolbar }: DeviceBarsLayout): readonly Row[] {
  if (!toolbar) return []
  if (kind === 'iphone' || kind === 'iphone-home') return [[omnibox]]
  if (kind === 'android') return [['HOME', omnibox, 'TAB_COUNT', 'MORE_V']]
  const safari = browser === 'safari'
  if (kind === 'ipad')
    return safari
      ? [
          [
            'SIDEBAR',
            'BACK',
            'FORWARD',
            { site: 'address', before: ['TEXT_SIZE'], after: ['RELOAD'] },
            ...SAFARI_END,
          ],
        ]
      : [['BACK', 'FORWARD', 'RELOAD', omnibox, 'PLUS', 'TAB_COUNT', 'MORE_V']]
  if (safari)
    return [
      [
        'WINDOW_BUTTONS',
        'SIDEBAR',
        'BACK',
        'FORWARD',
        { site: 'address', before: ['SHIELD'], after: ['RELOAD'] },
        ...SAFARI_END,
      ],
    ]
  return [
    ['WINDOW_BUTTONS', { site: 'tab', before: ['FAVICON'], after: ['CLOSE'] }, 'PLUS'],
    ['BACK', 'FORWARD', 'RELOAD', omnibox, 'AVATAR', 'MORE_V'],
  ]
}

export const BOTTOM_BAR_ITEMS: Row = ['BACK', 'FORWARD', 'PLUS', 'TAB_COUNT', 'MORE_H']
/**
 * The items of a phone browser's floating bar. Each item has a separate rounded background, and the middle item is
 * wide.
 */
export const FLOATING_BAR_ITEMS: Row = ['BACK', { site: 'address', before: [], after: ['RELOAD'] }, 'MORE_H']

/** The relative luminance of a background on which black and white text have the same contrast. */
const MIDDLE = 0.179

/**
 * Chooses the colours of the bars over a screen with this background colour. `dark` means light text on dark bars;
 * `tint` colours the bars.
 */
export function barColors(screenColor: string | null | undefined): { dark: boolean; tint: string } {
  const color = screenColor ? hexToRgba(screenColor) : null
  const dark = color !== null && wcagLuminance(color) < MIDDLE
  return { dark, tint: color ? screenColor! : '#ffffff' }
}
