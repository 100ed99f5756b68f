/** Reads the design tokens from the page's style sheets, and adapts them to another brand colour. */
import type { Theme } from '../../../shared/design/tokens.ts'

export type Tokens = Record<Theme, Record<string, string>>
type Color = [r: number, g: number, b: number, a: number]

const BRAND_TOKEN = '--vuzir-color-bg-brand'
/** Names of colours with a meaning of their own, such as errors. They don't change with the brand colour. */
const COLORS_WITH_MEANING =
  /danger|success|warning|component|slot|folder|tabgroup|file-|ig-|ai-|devmode|code-|expression/
/** Maximum difference in hue between the brand colour and a colour that changes with it, in degrees. */
const MAX_HUE_DISTANCE = 28

function* styleRules(rules: CSSRuleList): Generator<CSSStyleRule> {
  for (const rule of rules) {
    if (rule instanceof CSSStyleRule) yield rule
    else if ('cssRules' in rule) yield* styleRules(rule.cssRules as CSSRuleList)
  }
}

function* pageStyleRules(): Generator<CSSStyleRule> {
  for (const sheet of document.styleSheets) {
    if ((sheet.ownerNode as Element | null)?.hasAttribute('data-dev-panel')) continue
    try {
      yield* styleRules(sheet.cssRules)
    } catch {
      // the browser doesn't let a page read style sheets from another origin
    }
  }
}

const customProperties = (rule: CSSStyleRule) => [...rule.style].filter((name) => name.startsWith('--'))

/**
 * Returns the custom properties of each theme. If a property is declared more than once, the first declaration counts.
 */
export function readDeclaredTokens(): Tokens {
  const tokens: Tokens = { light: {}, dark: {} }
  for (const rule of pageStyleRules()) {
    const selector = rule.selectorText
    if (selector.includes('data-contrast')) continue
    const named = (theme: Theme) => new RegExp(`data-theme=["']?${theme}`).test(selector)
    const themes: Theme[] = named('dark')
      ? ['dark']
      : named('light')
        ? ['light']
        : selector.includes(':root')
          ? ['light', 'dark']
          : []
    for (const name of customProperties(rule))
      for (const theme of themes) tokens[theme][name] ??= rule.style.getPropertyValue(name).trim()
  }
  return tokens
}

/** Returns the names of all design tokens in alphabetical order, in which "size-2" comes before "size-10". */
export function listTokenNames(): string[] {
  const names = new Set<string>()
  for (const rule of pageStyleRules())
    if (/:root|\[data-theme/.test(rule.selectorText))
      for (const name of customProperties(rule)) if (/^--(ds|vuzir-color)-/.test(name)) names.add(name)
  return [...names].sort((a, b) => a.localeCompare(b, 'en', { numeric: true }))
}

/**
 * Parses a hex colour or `rgb()`. Returns red, green and blue from 0 to 255 and alpha from 0 to 1, or null for any
 * other text.
 */
export function parseHexOrRgba(text: string): Color | null {
  const [, digits] = /^#([0-9a-f]{3,8})$/i.exec(text.trim()) ?? []
  if (digits && [3, 4, 6, 8].includes(digits.length)) {
    const full = digits.length < 6 ? [...digits].map((digit) => digit + digit).join('') : digits
    const pair = (at: number) => Number.parseInt(full.slice(at, at + 2), 16)
    return [pair(0), pair(2), pair(4), full.length === 8 ? pair(6) / 255 : 1]
  }
  const [, list] = /^rgba?\((.*)\)$/i.exec(text.trim()) ?? []
  const parts = list?.split(/[\s,/]+/).filter(Boolean) ?? []
  if (parts.length < 3 || parts.length > 4) return null
  const alpha = parts[3] ?? '1'
  const color = [
    ...parts.slice(0, 3).map(Number),
    alpha.endsWith('%') ? Number.parseFloat(alpha) / 100 : Number(alpha),
  ] as Color
  return color.some(Number.isNaN) ? null : color
}

type Hsl = [h: number, s: number, l: number]

function rgbToHsl([red, green, blue]: readonly number[]): Hsl {
  const [r, g, b] = [(red ?? 0) / 255, (green ?? 0) / 255, (blue ?? 0) / 255]
  const [max, min] = [Math.max(r, g, b), Math.min(r, g, b)]
  const l = (max + min) / 2
  const d = max - min
  if (d === 0) return [0, 0, l]
  const s = l > 0.5 ? d / (2 - max - min) : d / (max + min)
  const sector = max === r ? ((g - b) / d + 6) % 6 : max === g ? (b - r) / d + 2 : (r - g) / d + 4
  return [sector * 60, s, l]
}

function hslToHex(h: number, s: number, l: number, a = 1): string {
  const c = (1 - Math.abs(2 * l - 1)) * s
  const sector = (((h % 360) + 360) % 360) / 60
  const x = c * (1 - Math.abs((sector % 2) - 1))
  const [r = 0, g = 0, b = 0] =
    [
      [c, x, 0],
      [x, c, 0],
      [0, c, x],
      [0, x, c],
      [x, 0, c],
      [c, 0, x],
    ][Math.floor(sector) % 6] ?? []
  const pair = (value: number) =>
    Math.round(Math.min(1, Math.max(0, value)) * 255)
      .toString(16)
      .padStart(2, '0')
  const low = l - c / 2
  return `#${pair(r + low)}${pair(g + low)}${pair(b + low)}${a < 1 ? pair(a) : ''}`
}

const clamp01 = (value: number) => Math.min(1, Math.max(0, value))

/** Returns new values for the tokens that change with the brand colour. */
export function deriveBrandTokens(
  brandColor: string,
  theme: Theme,
  baseTokens: Tokens = readDeclaredTokens(),
): Record<string, string> {
  const next = parseHexOrRgba(brandColor)
  const old = parseHexOrRgba(baseTokens[theme][BRAND_TOKEN] ?? '')
  if (!next || !old) return {}
  const [h0, s0, l0] = rgbToHsl(old)
  const [h1, s1, l1] = rgbToHsl(next)
  const moved: Record<string, string> = {}
  for (const [name, value] of Object.entries(baseTokens[theme])) {
    if (!name.includes('color') || COLORS_WITH_MEANING.test(name)) continue
    const color = parseHexOrRgba(value)
    if (!color) continue
    const [h, s, l] = rgbToHsl(color)
    const apart = Math.abs(((h - h0 + 540) % 360) - 180)
    if (s < 0.25 || apart > MAX_HUE_DISTANCE) continue
    // very light and very dark colours keep their lightness, so that texts on them stay readable
    const lightness = l > 0.85 || l < 0.15 ? l : clamp01(l1 + (l - l0))
    moved[name] = hslToHex(h1 + (h - h0), clamp01(s1 + (s - s0)), lightness, color[3])
  }
  return { ...moved, [BRAND_TOKEN]: hslToHex(h1, s1, l1) }
}
