// Converts the devices on which prototypes are shown to the names that other programs use.
import type { PrototypeDevice } from '../schema/index.ts'

interface Device {
  preset: string
  theirs: string
  /** Our name of each colour, and the other programs' name. The first one is the default. */
  models: readonly (readonly [string, string])[]
}

const sameNames = (...names: string[]) => names.map((name) => [name, name] as const)
const titaniumColors = (...colors: string[]) =>
  colors.map((color) => [`${color}_TITANIUM`, `${color}TITANIUM`] as const)

const IPHONE_16 = sameNames('BLACK', 'WHITE', 'PINK', 'TEAL', 'ULTRAMARINE')
const IPHONE_16_PRO = titaniumColors('BLACK', 'WHITE', 'NATURAL', 'DESERT')
const IPHONE_15_PRO = titaniumColors('BLACK', 'WHITE', 'BLUE', 'NATURAL')
const IPAD_PRO = [['SPACE_BLACK', 'SILVER'] as const, ...sameNames('SILVER')]
const MACBOOK_PRO = [['SPACE_BLACK', 'SPACE_GREY'] as const, ...sameNames('SILVER')]

const DEVICES: readonly Device[] = [
  { preset: 'IPHONE_16', theirs: 'APPLE_IPHONE_16', models: IPHONE_16 },
  { preset: 'IPHONE_16_PLUS', theirs: 'APPLE_IPHONE_16_PLUS', models: IPHONE_16 },
  { preset: 'IPHONE_16_PRO', theirs: 'APPLE_IPHONE_16_PRO', models: IPHONE_16_PRO },
  { preset: 'IPHONE_16_PRO_MAX', theirs: 'APPLE_IPHONE_16_PRO_MAX', models: IPHONE_16_PRO },
  {
    preset: 'IPHONE_15',
    theirs: 'APPLE_IPHONE_15',
    models: sameNames('BLACK', 'BLUE', 'GREEN', 'YELLOW', 'PINK'),
  },
  { preset: 'IPHONE_15_PRO', theirs: 'APPLE_IPHONE_15_PRO', models: IPHONE_15_PRO },
  { preset: 'IPHONE_15_PRO_MAX', theirs: 'APPLE_IPHONE_15_PRO_MAX', models: IPHONE_15_PRO },
  {
    preset: 'IPHONE_SE',
    theirs: 'APPLE_IPHONE_SE',
    models: [
      ['MIDNIGHT', 'SPACE_GREY'],
      ['STARLIGHT', 'SILVER'],
      ['PRODUCT_RED', 'ROSE_GOLD'],
    ],
  },
  { preset: 'ANDROID_COMPACT', theirs: 'ANDROID_COMPACT', models: sameNames('BLACK') },
  { preset: 'ANDROID_MEDIUM', theirs: 'ANDROID_MEDIUM', models: sameNames('BLACK') },
  { preset: 'IPAD_MINI', theirs: 'APPLE_IPAD_MINI_83', models: [['SPACE_GRAY', 'SPACE_GREY']] },
  { preset: 'IPAD_PRO_11', theirs: 'APPLE_IPAD_PRO_11', models: IPAD_PRO },
  { preset: 'IPAD_PRO_13', theirs: 'APPLE_IPAD_PRO_129', models: IPAD_PRO },
  {
    preset: 'SURFACE_PRO_8',
    theirs: 'MICROSOFT_SURFACE_PRO_8',
    // the other programs' format misspells this name
    models: [['PLATINUM', 'PLATNUM'], ...sameNames('GRAPHITE')],
  },
  {
    preset: 'MACBOOK_AIR',
    theirs: 'APPLE_MACBOOK_AIR_M2',
    models: [...sameNames('MIDNIGHT', 'STARLIGHT'), ['SPACE_GRAY', 'SPACE_GREY'], ...sameNames('SILVER')],
  },
  { preset: 'MACBOOK_PRO_14', theirs: 'APPLE_MACBOOK_PRO_14IN', models: MACBOOK_PRO },
  { preset: 'MACBOOK_PRO_16', theirs: 'APPLE_MACBOOK_PRO_16IN', models: MACBOOK_PRO },
]

const FOREIGN_DEVICE_IDS: ReadonlySet<string> = new Set(
  DEVICES.flatMap(({ theirs, models }) => models.map(([, model]) => `${theirs}_${model}`)),
)

/** Returns the other programs' id for one of our devices, or undefined if they don't have it. */
export function convertDeviceIdForExport(id: string | undefined): string | undefined {
  if (!id || FOREIGN_DEVICE_IDS.has(id)) return id || undefined
  const [device] = DEVICES.filter(({ preset }) => id === preset || id.startsWith(`${preset}_`)).sort(
    (a, b) => b.preset.length - a.preset.length,
  )
  if (!device) return undefined
  const name = id.slice(device.preset.length + 1)
  const [, model] = device.models.find(([ours]) => ours === name) ?? device.models[0]!
  return `${device.theirs}_${model}`
}

/** Converts the device of a prototype. If other programs don't have it, it becomes a custom screen of the same size. */
export function convertDeviceForExport(device: PrototypeDevice): PrototypeDevice {
  const { presetIdentifier, ...rest } = device
  const theirs = convertDeviceIdForExport(presetIdentifier)
  if (theirs) return { ...rest, presetIdentifier: theirs }
  if (rest.type !== 'PRESET') return rest
  return { ...rest, type: rest.size ? 'CUSTOM' : 'NONE' }
}
