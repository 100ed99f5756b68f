import { type Browser, chromium, type Page } from 'playwright-core'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { type Rgba, rgbToHex } from '../../src/shared/design/color.ts'
import { NAMED } from '../../src/shared/design/named-colors.ts'
import { parseColor, parseCssColor, parseTypedColor, rgbaToCss } from '../../src/shared/design/parse-color.ts'
import { findBrowser } from '../setup.mjs'
import { Fault, type PropertyTest } from './law.ts'

interface ColorNotation {
  text: string
  /**
   * The same colour in a notation that the browser understands as we do. Only set if the browser would read `text` as
   * another colour.
   */
  css?: string
  /** Whether colour fields may reject this notation. */
  isRare?: boolean
}
interface Case {
  colors: ColorNotation[]
}

// ---------------------------------------------------------------- random colours in CSS notations

const randomHexDigits = (d: Dice, count: number) =>
  Array.from({ length: count }, () => d.of([...'0123456789abcdefABCDEF'])).join('')
const randomNumber = (d: Dice, most: number, places = 0, least = 0) =>
  (least + d.next() * (most - least)).toFixed(places)
const randomPercentage = (d: Dice, most = 100) => `${randomNumber(d, most, d.of([0, 0, 1]))}%`
const randomAlphaSuffix = (d: Dice, sign: string) =>
  d.is(0.5) ? '' : `${sign}${d.of([randomNumber(d, 1, 2), randomPercentage(d)])}`
const randomAngle = (d: Dice) =>
  d.of([
    randomNumber(d, 360),
    randomNumber(d, 900, 1, -300),
    `${randomNumber(d, 360)}deg`,
    `${randomNumber(d, 1, 2)}turn`,
    `${randomNumber(d, 6, 2, -6)}rad`,
    `${randomNumber(d, 400)}grad`,
  ])

/** Writes a colour function with its arguments separated by commas (older CSS) or by spaces (newer CSS). */
function randomColorFunction(d: Dice, name: string, channels: readonly string[]): string {
  const isOld = d.is(0.5)
  const text = channels.join(isOld ? d.of([',', ', ']) : ' ')
  return `${d.is(0.1) ? name.toUpperCase() : name}(${text}${randomAlphaSuffix(d, isOld ? ', ' : d.of(['/', ' / ']))})`
}
const modernColorFunction = (d: Dice, name: string, list: readonly string[]) =>
  `${name}(${list.map((each) => (d.is(0.03) ? 'none' : each)).join(' ')}${randomAlphaSuffix(d, ' / ')})`

/**
 * Returns a random colour in the `lab()` notation. Colour fields convert it with the white point of screens (D65), but
 * browsers with that of print (D50). The browser therefore gets the colour as XYZ.
 */
function randomLabColor(d: Dice): ColorNotation {
  const [L, a, b] = [d.next() * 100, d.next() * 120 - 60, d.next() * 120 - 60].map((each) =>
    Number(each.toFixed(1)),
  )
  const y = (L! + 16) / 116
  const light = (f: number) => (f > 6 / 29 ? f ** 3 : 3 * (6 / 29) ** 2 * (f - 4 / 29))
  const xyz = [0.95047 * light(y + a! / 500), light(y), 1.08883 * light(y - b! / 200)]
  return { text: `lab(${L}% ${a} ${b})`, css: `color(xyz-d65 ${xyz.join(' ')})` }
}

const FORMS: readonly ((d: Dice) => ColorNotation)[] = [
  (d) => ({ text: `#${randomHexDigits(d, d.of([3, 4, 6, 6, 8]))}` }),
  (d) => ({
    text: randomColorFunction(
      d,
      d.of(['rgb', 'rgba']),
      [0, 0, 0].map(() => randomNumber(d, 300, d.of([0, 0, 1]), -10)),
    ),
  }),
  (d) => ({
    text: randomColorFunction(
      d,
      'rgb',
      [0, 0, 0].map(() => randomPercentage(d)),
    ),
  }),
  (d) => ({
    text: randomColorFunction(d, d.of(['hsl', 'hsla']), [
      randomAngle(d),
      randomPercentage(d),
      randomPercentage(d),
    ]),
  }),
  (d) => ({
    text: modernColorFunction(d, 'hsl', [randomAngle(d), randomNumber(d, 100), randomNumber(d, 100)]),
  }),
  (d) => ({
    text: d.of([(s: string) => s, (s: string) => s.toUpperCase()])(
      d.of([...Object.keys(NAMED), 'transparent']),
    ),
  }),
  (d) => ({
    text: modernColorFunction(d, 'color', [
      d.of(['srgb', 'display-p3']),
      ...[0, 0, 0].map(() => d.of([randomNumber(d, 1, 3), randomPercentage(d)])),
    ]),
  }),
  (d) => ({
    text: modernColorFunction(d, 'oklch', [
      d.of([randomNumber(d, 1, 2), randomPercentage(d)]),
      d.of([randomNumber(d, 0.4, 3), randomPercentage(d)]),
      randomAngle(d),
    ]),
  }),
  (d) => ({
    text: modernColorFunction(d, 'oklab', [
      d.of([randomNumber(d, 1, 2), randomPercentage(d)]),
      randomNumber(d, 0.3, 3, -0.3),
      `${randomNumber(d, 90, 0, -90)}%`,
    ]),
  }),
  randomLabColor,
  (d) => ({
    text: modernColorFunction(d, 'hwb', [randomAngle(d), randomPercentage(d, 60), randomPercentage(d, 60)]),
    isRare: true,
  }),
  (d) => ({
    text: modernColorFunction(d, 'lch', [randomPercentage(d), randomNumber(d, 130), randomAngle(d)]),
    isRare: true,
  }),
  (d) => ({
    text: modernColorFunction(d, 'color', [d.of(['srgb-linear', 'a98-rgb', 'rec2020']), '0.2', '0.5', '0.7']),
    isRare: true,
  }),
]

// ---------------------------------------------------------------- the same colours, read by a browser

let browser: Browser | null = null
let page: Page | null = null

async function parseColorsInBrowser(colorTexts: readonly string[]): Promise<(Rgba | null)[]> {
  browser ??= await chromium.launch({ executablePath: findBrowser() ?? undefined })
  page ??= await browser.newPage()
  return page.evaluate((list) => {
    const box = document.body
    return list.map((text) => {
      if (!CSS.supports('color', text)) return null
      box.style.color = `color(from ${text} srgb r g b / alpha)`
      const [r = 0, g = 0, b = 0, a = 1] = getComputedStyle(box)
        .color.match(/-?[\d.]+(e-?\d+)?/g)!
        .map((part) => Math.min(1, Math.max(0, Number(part))))
      return { r, g, b, a }
    })
  }, colorTexts)
}

const isNear = (a: Rgba, b: Rgba) =>
  (['r', 'g', 'b'] as const).every((channel) => Math.abs(a[channel] - b[channel]) < 1.5 / 255) &&
  Math.abs(a.a - b.a) < 0.0071

/**
 * Parses random CSS colours with the parser for colour fields and the parser for CSS. Both must return the colour that
 * a browser shows.
 */
export const colors: PropertyTest<Case> = {
  generateCase: (d) => ({ colors: Array.from({ length: 60 }, () => d.of(FORMS)(d)) }),
  async checkCase({ colors }) {
    const seen = await parseColorsInBrowser(colors.map(({ text, css }) => css ?? text))
    for (const [i, { text, isRare }] of colors.entries()) {
      const wanted = seen[i]
      if (!wanted) continue
      const typed = parseTypedColor(text)
      const typedColor = typed && { ...parseColor(typed.hex)!.color, a: (typed.opacity ?? 100) / 100 }
      const own = parseCssColor(text)
      const readers = {
        'A colour field': typedColor,
        'A CSS field': own,
        'What a field writes': own && parseCssColor(rgbaToCss(own)),
      }
      for (const [name, color] of Object.entries(readers)) {
        if (color ? isNear(color, wanted) : isRare) continue
        const form = text.split('(')[0]!.toLowerCase()
        throw new Fault(
          `${name} reads ${text.includes('(') ? form : 'a word'} wrong {${text}: ${color && `${rgbToHex(color)} ${color.a}`}, not ${rgbToHex(wanted)} ${wanted.a}`,
        )
      }
    }
  },
  async end() {
    await browser?.close()
    browser = page = null
  },
}
