/** Devices that can be shown around a prototype. All lengths are in pixels of the device's screen. */

/** Colours of the device's visible edge and, for a watch, of its strap. */
type Paint = readonly [edge: string, strap?: string]

export interface FramedDevice {
  /** The device's name in the list of presets. */
  key: string
  /** Name of the image file, with "C" in place of the colour. */
  file: string
  body: 'phone' | 'tablet' | 'laptop' | 'watch'
  screen: readonly [width: number, height: number]
  radius: number
  /** Width of the black border around the screen. */
  bezel: number
  /** Width of the case's visible edge, outside the black border. */
  edge: number
  /** The colours that users can choose. The first one is the default. */
  colors: Readonly<Record<string, Paint>>
}

const PLAIN_COLORS = {
  black: ['#2f3033'],
  white: ['#f1f1ee'],
  pink: ['#efb1cf'],
  teal: ['#a6cdca'],
  ultramarine: ['#8c9eee'],
} as const
const TITANIUM = {
  'black-titanium': ['#42413f'],
  'white-titanium': ['#e2dfd9'],
  'natural-titanium': ['#b5ada2'],
  'desert-titanium': ['#c0a58f'],
} as const
const METAL = { 'space-black': ['#343538'], silver: ['#d9dadd'] } as const
const MIDNIGHT = { midnight: ['#2b323b'], starlight: ['#e8e0d4'] } as const

const PHONE = { body: 'phone', bezel: 9, edge: 5 } as const
const TABLET = { body: 'tablet', edge: 5 } as const
const LAPTOP = { body: 'laptop', radius: 10, bezel: 14, edge: 3 } as const

export const FRAMED_DEVICES: readonly FramedDevice[] = [
  {
    key: 'IPHONE_16',
    file: 'iphone-16-C-portrait',
    screen: [393, 852],
    radius: 55,
    colors: PLAIN_COLORS,
    ...PHONE,
  },
  {
    key: 'IPHONE_16_PLUS',
    file: 'iphone-16-plus-C-portrait',
    screen: [430, 932],
    radius: 55,
    colors: PLAIN_COLORS,
    ...PHONE,
  },
  {
    key: 'IPHONE_16_PRO',
    file: 'iphone-16-pro-C-portrait',
    screen: [402, 874],
    radius: 62,
    colors: TITANIUM,
    ...PHONE,
    bezel: 7,
  },
  {
    key: 'IPHONE_16_PRO_MAX',
    file: 'iphone-16-pro-max-C-portrait',
    screen: [440, 956],
    radius: 62,
    colors: TITANIUM,
    ...PHONE,
    bezel: 7,
  },
  {
    key: 'IPAD_MINI',
    file: 'ipad-mini-a20-pro-C-portrait',
    screen: [744, 1133],
    radius: 21,
    bezel: 36,
    colors: MIDNIGHT,
    ...TABLET,
  },
  {
    key: 'IPAD_PRO_11',
    file: 'ipad-pro-m5-11-C-portrait',
    screen: [834, 1194],
    radius: 18,
    bezel: 32,
    colors: METAL,
    ...TABLET,
  },
  {
    key: 'IPAD_PRO_13',
    file: 'ipad-pro-m5-13-C-portrait',
    screen: [1024, 1366],
    radius: 18,
    bezel: 32,
    colors: METAL,
    ...TABLET,
  },
  {
    key: 'MACBOOK_AIR',
    file: 'macbook-air-m5-13-inch-C',
    screen: [1280, 832],
    colors: { ...MIDNIGHT, silver: METAL.silver },
    ...LAPTOP,
  },
  {
    key: 'MACBOOK_PRO_14',
    file: 'macbook-pro-m5-14-inch-C',
    screen: [1512, 982],
    colors: METAL,
    ...LAPTOP,
  },
  {
    key: 'MACBOOK_PRO_16',
    file: 'macbook-pro-m5-16-inch-C',
    screen: [1728, 1117],
    colors: METAL,
    ...LAPTOP,
  },
  {
    key: 'APPLE_WATCH',
    file: 'apple-watch-s11-46mm-aluminum-C',
    body: 'watch',
    screen: [208, 248],
    radius: 52,
    bezel: 9,
    edge: 7,
    colors: {
      'jet-black-sport-band-black': ['#303134', '#212225'],
      'rose-gold-sport-band-light-blush': ['#e3bba9', '#edd6cd'],
      'silver-sport-band-purple-fog': ['#d5d6da', '#8f8aa9'],
    },
  },
]
