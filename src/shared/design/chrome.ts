import type { ThemedValue } from './theme-colors.ts'
import type { Theme } from './tokens.ts'

/**
 * Colours of the elements that the engine draws over the canvas, such as selections, rulers and guides. The engine
 * refers to a colour by its index in this list, so the order must not change.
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
 * The colours for the light and the dark theme. Most match the accent colours of the user interface. Backgrounds of
 * white text are slightly darker than the selection's blue, to keep small text readable. The colours of frame titles
 * depend on whether the canvas is light or dark, not on the theme.
 */
export const canvasChrome: Record<ChromeColor, ThemedValue> = {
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
  // The grid must be visible on light and dark frames without making text on them harder to read.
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

/** Sizes of the elements drawn over the canvas, in CSS pixels. They don't change with the zoom. */
export const canvasChromeMetrics = {
  selectionStroke: 1,
  hoverStroke: 2,
  /** Width and height of a resize handle. */
  handle: 8,
  /** The label below a selection that shows its size. `gap` is the distance between them. */
  sizeBadge: { height: 18, padX: 6, radius: 3, gap: 8 },
  /** Distance from a frame's top edge up to the baseline of its title. */
  titleBaseline: 7,
  ruler: { thickness: 20, tick: 6, fontSize: 10 },
  titleSize: 11,
  sectionPill: { height: 24, padX: 8, fontSize: 12, gap: 8 },
  /** The handle for changing a corner's radius: its diameter, and its distance from the corner. */
  radiusHandle: { size: 8, inset: 12 },
} as const

/**
 * Converts the colour of a design token to red, green, blue and alpha from 0 to 1. Returns null if the text isn't a
 * valid colour.
 */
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

/**
 * Returns the colours of a theme for the engine: four numbers (red, green, blue, alpha) for each colour in
 * `CHROME_COLORS`.
 */
export function canvasChromePalette(theme: Theme): Float32Array {
  const palette = new Float32Array(CHROME_COLORS.length * 4)
  CHROME_COLORS.forEach((name, at) => {
    const colour = parseTokenColor(canvasChrome[name][theme === 'dark' ? 1 : 0])
    if (!colour) throw new Error(`Bad chrome colour ${name}`)
    palette.set(colour, at * 4)
  })
  return palette
}
