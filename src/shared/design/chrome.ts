import type { Themed } from './theme-colors.ts'
import type { Theme } from './tokens.ts'

/**
 * The colours the engine draws its chrome with. The order is a format: a name's position is its number in
 * the engine and its slot in the palette.
 */
export const CHROME_COLORS = [
  'selection',
  'handleFill',
  'handleStroke',
  'hover',
  'component',
  'sizeBadgeFill',
  'sizeBadgeText',
  'frameTitleOnLight',
  'frameTitleOnDark',
  'measure',
  'measureText',
  'snapGuide',
  'spacingGuide',
  'layoutGapFill',
  'layoutGapStroke',
  'marqueeFill',
  'marqueeStroke',
  'rulerBg',
  'rulerTick',
  'rulerText',
  'rulerSelectionBand',
  'rulerSelectionText',
  'textCaret',
  'textSelection',
  'prototypeNoodle',
  'slotFill',
  'slotStroke',
  'canvasDefault',
  'pixelGrid',
  'frameTitleSelectedOnLight',
  'frameTitleSelectedOnDark',
  'frameTitleComponentOnLight',
  'frameTitleComponentOnDark',
  'radiusHandleFill',
  'radiusHandleStroke',
  'canvasTooltipFill',
  'canvasTooltipText',
  'readyForDev',
  'prototypeNoodleQuiet',
  'canvasScrollbarFill',
  'canvasScrollbarFillHover',
  'canvasScrollbarRim',
  'prototypeLabelText',
  'prototypeNoodleChangeTo',
  'prototypeChangeToLabelText',
  'statusDone',
  'statusRToMerge',
  'statusToBeDone',
  'statusProcess',
  'statusRevised',
  'statusCancelled',
  'assetCard',
] as const

export type ChromeColor = (typeof CHROME_COLORS)[number]

/**
 * Chrome stays close to the pages' accents. Fills that carry white text are a shade deeper than the
 * selection's blue, so that 11 px figures read; titles name the canvas they stand on, not the theme.
 */
export const canvasChrome: Record<ChromeColor, Themed> = {
  selection: ['#0d99ff', '#0c8ce9'],
  handleFill: ['#ffffff', '#ffffff'],
  handleStroke: ['#0d99ff', '#0c8ce9'],
  hover: ['#0d99ff', '#0c8ce9'],
  component: ['#9747ff', '#8a38f5'],
  sizeBadgeFill: ['#0a73df', '#0a73df'],
  sizeBadgeText: ['#ffffff', '#ffffff'],
  frameTitleOnLight: ['#00000099', '#00000099'],
  frameTitleOnDark: ['#ffffffb2', '#ffffffb2'],
  measure: ['#f24822', '#f24822'],
  measureText: ['#ffffff', '#ffffff'],
  snapGuide: ['#f24822', '#f24822'],
  spacingGuide: ['#ff24bd', '#ff24bd'],
  layoutGapFill: ['#ff24bd33', '#ff24bd33'],
  layoutGapStroke: ['#ff24bd', '#ff24bd'],
  marqueeFill: ['#0d99ff1a', '#0c8ce926'],
  marqueeStroke: ['#0d99ff', '#0c8ce9'],
  rulerBg: ['#ffffff', '#2c2c2c'],
  rulerTick: ['#00000033', '#ffffff33'],
  rulerText: ['#00000099', '#ffffffb2'],
  rulerSelectionBand: ['#e5f4ff', '#394360'],
  rulerSelectionText: ['#0769d1', '#7cc4f8'],
  textCaret: ['#0d99ff', '#0c8ce9'],
  textSelection: ['#0d99ff4d', '#0d99ff4d'],
  prototypeNoodle: ['#0d99ff', '#0c8ce9'],
  slotFill: ['#ff24bd40', '#f316b040'],
  slotStroke: ['#ff24bd', '#f316b0'],
  canvasDefault: ['#f5f5f5', '#242424'],
  // it crosses light frames on dark pages, and dark ones on light pages; letters must stay easy to read under it
  pixelGrid: ['#8080801f', '#8080801f'],
  frameTitleSelectedOnLight: ['#0769d1', '#0769d1'],
  frameTitleSelectedOnDark: ['#7cc4f8', '#7cc4f8'],
  frameTitleComponentOnLight: ['#8638e5', '#8638e5'],
  frameTitleComponentOnDark: ['#d1a8ff', '#d1a8ff'],
  radiusHandleFill: ['#ffffff', '#ffffff'],
  radiusHandleStroke: ['#0d99ff', '#0c8ce9'],
  canvasTooltipFill: ['#1e1e1e', '#1e1e1e'],
  canvasTooltipText: ['#ffffff', '#ffffff'],
  readyForDev: ['#14ae5c', '#198f51'],
  prototypeNoodleQuiet: ['#0d99ff66', '#0c8ce966'],
  canvasScrollbarFill: ['#00000033', '#ffffff33'],
  canvasScrollbarFillHover: ['#00000059', '#ffffff59'],
  canvasScrollbarRim: ['#ffffff66', '#00000066'],
  prototypeLabelText: ['#ffffff', '#ffffff'],
  prototypeNoodleChangeTo: ['#9747ff', '#8a38f5'],
  prototypeChangeToLabelText: ['#ffffff', '#ffffff'],
  statusDone: ['#14ae5c', '#198f51'],
  statusRToMerge: ['#9747ff', '#8a38f5'],
  statusToBeDone: ['#8c8c8c', '#a6a6a6'],
  statusProcess: ['#0d99ff', '#0c8ce9'],
  statusRevised: ['#ffa629', '#f0941d'],
  statusCancelled: ['#f24822', '#e03e1a'],
  assetCard: ['#ffffff', '#383838'],
}

/** Sizes of the canvas chrome in CSS pixels, the same at every zoom. */
export const canvasChromeMetrics = {
  selectionStroke: 1,
  hoverStroke: 2,
  /** A resize handle's side. */
  handle: 8,
  /** The size under a selection: `gap` is the room between the selection and the badge. */
  sizeBadge: { height: 18, padX: 6, radius: 3, gap: 8 },
  /** From a frame's top edge up to its title's baseline. */
  titleBaseline: 7,
  ruler: { thickness: 20, tick: 6, fontSize: 10 },
  titleSize: 11,
  sectionPill: { height: 24, padX: 8, fontSize: 12, gap: 8 },
  /** A corner radius handle's diameter, and how far inside the corner it rests. */
  radiusHandle: { size: 8, inset: 12 },
} as const

/** A token's colour as red, green, blue and alpha from 0 to 1; null when it is none of the token forms. */
export function parseTokenColor(value: string): [number, number, number, number] | null {
  const colour = value.trim().toLowerCase()
  const short = /^#([0-9a-f])([0-9a-f])([0-9a-f])$/.exec(colour)
  const hex = short
    ? `#${short
        .slice(1)
        .map((digit) => digit + digit)
        .join('')}`
    : colour
  const long = /^#([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})?$/.exec(hex)
  if (long) {
    const channel = (at: number) => Number.parseInt(long[at] ?? 'ff', 16) / 255
    return [channel(1), channel(2), channel(3), channel(4)]
  }
  const list = /^rgba?\(\s*([\d.]+)\s*,\s*([\d.]+)\s*,\s*([\d.]+)\s*(?:,\s*([\d.]+)\s*)?\)$/.exec(colour)
  if (!list) return null
  const numbers = list.slice(1).map((part) => (part === undefined ? 1 : Number(part)))
  if (numbers.some(Number.isNaN)) return null
  const [red = 0, green = 0, blue = 0, alpha = 1] = numbers
  return [red / 255, green / 255, blue / 255, alpha]
}

/** Four floats for every chrome colour, in the order of `CHROME_COLORS`, as the engine takes them. */
export function chromePalette(theme: Theme): Float32Array {
  const palette = new Float32Array(CHROME_COLORS.length * 4)
  CHROME_COLORS.forEach((name, at) => {
    const colour = parseTokenColor(canvasChrome[name][theme === 'dark' ? 1 : 0])
    if (!colour) throw new Error(`Bad chrome colour ${name}`)
    palette.set(colour, at * 4)
  })
  return palette
}
