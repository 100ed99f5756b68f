import type { PrototypeDevice, Vector } from '../schema/index.ts'

/**
 * The devices that a prototype can be presented on. Their sizes are those of the frame presets for the same devices.
 */

export type DevicePreset = readonly [id: string, label: string, width: number, height: number]

export const DEVICE_PRESETS: readonly { header: string; items: readonly DevicePreset[] }[] = [
  {
    header: 'Phone',
    items: [
      ['IPHONE_16', 'iPhone 16', 393, 852],
      ['IPHONE_16_PLUS', 'iPhone 16 Plus', 430, 932],
      ['IPHONE_16_PRO', 'iPhone 16 Pro', 402, 874],
      ['IPHONE_16_PRO_MAX', 'iPhone 16 Pro Max', 440, 956],
      ['IPHONE_15', 'iPhone 15', 393, 852],
      ['IPHONE_15_PRO', 'iPhone 15 Pro', 393, 852],
      ['IPHONE_15_PRO_MAX', 'iPhone 15 Pro Max', 430, 932],
      ['IPHONE_SE', 'iPhone SE', 375, 667],
      ['GOOGLE_PIXEL_8', 'Google Pixel 8', 412, 915],
      ['SAMSUNG_GALAXY_S24', 'Samsung Galaxy S24', 360, 780],
      ['ANDROID_COMPACT', 'Android Compact', 412, 917],
      ['ANDROID_MEDIUM', 'Android Medium', 700, 840],
    ],
  },
  {
    header: 'Tablet',
    items: [
      ['IPAD_MINI', 'iPad mini', 744, 1133],
      ['IPAD_PRO_11', 'iPad Pro 11"', 834, 1194],
      ['IPAD_PRO_13', 'iPad Pro 13"', 1024, 1366],
      ['SURFACE_PRO_8', 'Surface Pro 8', 1440, 960],
    ],
  },
  {
    header: 'Desktop',
    items: [
      ['MACBOOK_AIR', 'MacBook Air', 1280, 832],
      ['MACBOOK_PRO_14', 'MacBook Pro 14"', 1512, 982],
      ['MACBOOK_PRO_16', 'MacBook Pro 16"', 1728, 1117],
      ['DESKTOP', 'Desktop', 1440, 1024],
    ],
  },
  { header: 'Watch', items: [['APPLE_WATCH', 'Apple Watch', 208, 248]] },
]

export type DeviceColor = readonly [id: string, label: string]

/** Creates device colours from ids. For example, "BLACK_TITANIUM" gets the label "Black titanium". */
const deviceColors = (...ids: string[]): DeviceColor[] =>
  ids.map((id) => [id, id.charAt(0) + id.slice(1).toLowerCase().replaceAll('_', ' ')])

const IPHONE_16 = deviceColors('BLACK', 'WHITE', 'PINK', 'TEAL', 'ULTRAMARINE')
const IPHONE_16_PRO = deviceColors('BLACK_TITANIUM', 'WHITE_TITANIUM', 'NATURAL_TITANIUM', 'DESERT_TITANIUM')
const IPHONE_15_PRO = deviceColors('BLACK_TITANIUM', 'WHITE_TITANIUM', 'BLUE_TITANIUM', 'NATURAL_TITANIUM')
const IPAD_PRO = deviceColors('SPACE_BLACK', 'SILVER')
const MACBOOK_PRO = deviceColors('SPACE_BLACK', 'SILVER')

/** The available colours of each device. The first one is the default. */
export const DEVICE_MODELS: Readonly<Record<string, readonly DeviceColor[]>> = {
  IPHONE_16,
  IPHONE_16_PLUS: IPHONE_16,
  IPHONE_16_PRO,
  IPHONE_16_PRO_MAX: IPHONE_16_PRO,
  IPHONE_15: deviceColors('BLACK', 'BLUE', 'GREEN', 'YELLOW', 'PINK'),
  IPHONE_15_PRO,
  IPHONE_15_PRO_MAX: IPHONE_15_PRO,
  IPHONE_SE: deviceColors('MIDNIGHT', 'STARLIGHT', 'PRODUCT_RED'),
  ANDROID_COMPACT: deviceColors('BLACK'),
  ANDROID_MEDIUM: deviceColors('BLACK'),
  IPAD_MINI: deviceColors('SPACE_GRAY', 'MIDNIGHT', 'STARLIGHT'),
  IPAD_PRO_11: IPAD_PRO,
  IPAD_PRO_13: IPAD_PRO,
  SURFACE_PRO_8: deviceColors('PLATINUM', 'GRAPHITE'),
  MACBOOK_AIR: deviceColors('MIDNIGHT', 'STARLIGHT', 'SPACE_GRAY', 'SILVER'),
  MACBOOK_PRO_14: MACBOOK_PRO,
  MACBOOK_PRO_16: MACBOOK_PRO,
}

/** Returns the device and colour for a stored identifier such as "IPHONE_16_PRO_BLACK_TITANIUM". */
export function findDevicePreset(
  identifier: string | undefined,
): { preset: DevicePreset; model: string } | null {
  if (!identifier) return null
  let best: { preset: DevicePreset; model: string } | null = null
  for (const preset of DEVICE_PRESETS.flatMap(({ items }) => items)) {
    const [id] = preset
    if (identifier !== id && !identifier.startsWith(`${id}_`)) continue
    const known = DEVICE_MODELS[id] ?? []
    const model = identifier.slice(id.length + 1)
    if (model && !known.some(([each]) => each === model)) continue
    if (!best || id.length > best.preset[0].length) best = { preset, model: model || (known[0]?.[0] ?? '') }
  }
  return best
}

/**
 * Returns the size of the device's screen in its current orientation. Null if the prototype has no device. The size
 * then depends on the prototype's frames.
 */
export function deviceScreenSize(device: PrototypeDevice | null | undefined): Vector | null {
  if (device?.type !== 'PRESET' && device?.type !== 'CUSTOM') return null
  const preset = findDevicePreset(device.presetIdentifier)?.preset
  const size = device.size ?? (preset && { x: preset[2], y: preset[3] })
  if (!size) return null
  return device.rotation === 'CCW_90' ? { x: size.y, y: size.x } : size
}
