import { type Browser, chromium, type Page } from 'playwright-core'
import type { Dice } from '../../engine/paint/chance/layers.ts'
import { type Rgba, rgbToHex } from '../../src/shared/design/color.ts'
import { NAMED } from '../../src/shared/design/named-colors.ts'
import { parseColor, parseCssColor, parseHexInput, rgbaToCss } from '../../src/shared/design/parse-color.ts'
import { findBrowser } from '../setup.mjs'
import { Fault, type Law } from './law.ts'

interface Written {
  text: string
  /** An equivalent colour for the browser, if it would read `text` differently. */
  css?: string
  /** Whether colour fields may reject this notation. */
  isRare?: boolean
}
interface Case {
  colors: Written[]
}

// ---------------------------------------------------------------- random colours in CSS notations

const digits = (d: Dice, count: number) =>
  Array.from({ length: count }, () => d.of([...'0123456789abcdefABCDEF'])).join('')
const number = (d: Dice, most: number, places = 0, least = 0) =>
  (least + d.next() * (most - least)).toFixed(places)
const percent = (d: Dice, most = 100) => `${number(d, most, d.of([0, 0, 1]))}%`
const alpha = (d: Dice, sign: string) => (d.is(0.5) ? '' : `${sign}${d.of([number(d, 1, 2), percent(d)])}`)
const angle = (d: Dice) =>
  d.of([
    number(d, 360),
    number(d, 900, 1, -300),
    `${number(d, 360)}deg`,
    `${number(d, 1, 2)}turn`,
    `${number(d, 6, 2, -6)}rad`,
    `${number(d, 400)}grad`,
  ])

/** Writes a colour function with its arguments separated by commas (older CSS) or by spaces (newer CSS). */
function args(d: Dice, name: string, list: readonly string[]): string {
  const isOld = d.is(0.5)
  const text = list.join(isOld ? d.of([',', ', ']) : ' ')
  return `${d.is(0.1) ? name.toUpperCase() : name}(${text}${alpha(d, isOld ? ', ' : d.of(['/', ' / ']))})`
}
const modern = (d: Dice, name: string, list: readonly string[]) =>
  `${name}(${list.map((each) => (d.is(0.03) ? 'none' : each)).join(' ')}${alpha(d, ' / ')})`

/**
 * Returns a `lab()` colour. Colour fields convert it with the white point D65 of screens, browsers with D50 of print,
 * so the browser gets it as XYZ.
 */
function lab(d: Dice): Written {
  const [L, a, b] = [d.next() * 100, d.next() * 120 - 60, d.next() * 120 - 60].map((each) =>
    Number(each.toFixed(1)),
  )
  const y = (L! + 16) / 116
  const light = (f: number) => (f > 6 / 29 ? f ** 3 : 3 * (6 / 29) ** 2 * (f - 4 / 29))
  const xyz = [0.95047 * light(y + a! / 500), light(y), 1.08883 * light(y - b! / 200)]
  return { text: `lab(${L}% ${a} ${b})`, css: `color(xyz-d65 ${xyz.join(' ')})` }
}

const FORMS: readonly ((d: Dice) => Written)[] = [
  (d) => ({ text: `#${digits(d, d.of([3, 4, 6, 6, 8]))}` }),
  (d) => ({
    text: args(
      d,
      d.of(['rgb', 'rgba']),
      [0, 0, 0].map(() => number(d, 300, d.of([0, 0, 1]), -10)),
    ),
  }),
  (d) => ({
    text: args(
      d,
      'rgb',
      [0, 0, 0].map(() => percent(d)),
    ),
  }),
  (d) => ({ text: args(d, d.of(['hsl', 'hsla']), [angle(d), percent(d), percent(d)]) }),
  (d) => ({ text: modern(d, 'hsl', [angle(d), number(d, 100), number(d, 100)]) }),
  (d) => ({
    text: d.of([(s: string) => s, (s: string) => s.toUpperCase()])(
      d.of([...Object.keys(NAMED), 'transparent']),
    ),
  }),
  (d) => ({
    text: modern(d, 'color', [
      d.of(['srgb', 'display-p3']),
      ...[0, 0, 0].map(() => d.of([number(d, 1, 3), percent(d)])),
    ]),
  }),
  (d) => ({
    text: modern(d, 'oklch', [
      d.of([number(d, 1, 2), percent(d)]),
      d.of([number(d, 0.4, 3), percent(d)]),
      angle(d),
    ]),
  }),
  (d) => ({
    text: modern(d, 'oklab', [
      d.of([number(d, 1, 2), percent(d)]),
      number(d, 0.3, 3, -0.3),
      `${number(d, 90, 0, -90)}%`,
    ]),
  }),
  lab,
  (d) => ({ text: modern(d, 'hwb', [angle(d), percent(d, 60), percent(d, 60)]), isRare: true }),
  (d) => ({ text: modern(d, 'lch', [percent(d), number(d, 130), angle(d)]), isRare: true }),
  (d) => ({
    text: modern(d, 'color', [d.of(['srgb-linear', 'a98-rgb', 'rec2020']), '0.2', '0.5', '0.7']),
    isRare: true,
  }),
]

// ---------------------------------------------------------------- the same colours, read by a browser

let browser: Browser | null = null
let page: Page | null = null

async function seenBy(texts: readonly string[]): Promise<(Rgba | null)[]> {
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
  }, texts)
}

const isNear = (a: Rgba, b: Rgba) =>
  (['r', 'g', 'b'] as const).every((channel) => Math.abs(a[channel] - b[channel]) < 1.5 / 255) &&
  Math.abs(a.a - b.a) < 0.0071

/**
 * Parses random CSS colours as a colour field and as a CSS field do. The result must be the colour that a browser
 * shows.
 */
export const colors: Law<Case> = {
  caseOf: (d) => ({ colors: Array.from({ length: 60 }, () => d.of(FORMS)(d)) }),
  async play({ colors }) {
    const seen = await seenBy(colors.map(({ text, css }) => css ?? text))
    for (const [i, { text, isRare }] of colors.entries()) {
      const wanted = seen[i]
      if (!wanted) continue
      const typed = parseHexInput(text)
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
