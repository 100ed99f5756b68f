/*
 * Guards the design tokens in three ways: the generated or copied text in the renderer's files
 * must match what the tokens produce now, the engine's palette must keep its length and number
 * format, and text colours must stay readable in both themes. The contrast check parses token
 * colours and compares their luminance.
 */
import { readFileSync } from 'node:fs'
import { expect, it } from 'vitest'
import { canvasChromePalette, parseTokenColor } from './chrome.ts'
import { renderSurfaceColorsScript, renderTokensCss } from './render-tokens.ts'
import { appColor, vuzirColor, vuzirColorContrast } from './theme-colors.ts'
import { LAYER_ORDER } from './tokens.ts'

const pages = `${import.meta.dirname}/../../renderer`

it('the files written from the tokens are up to date (npx tsx scripts/write-tokens.ts)', () => {
  // The style sheet must match completely, while the other two files only have to contain the
  // generated part.
  expect(readFileSync(`${pages}/design/tokens.generated.css`, 'utf8')).toBe(renderTokensCss())
  expect(readFileSync(`${pages}/public/boot.js`, 'utf8')).toContain(renderSurfaceColorsScript())
  expect(readFileSync(`${pages}/index.html`, 'utf8')).toContain(LAYER_ORDER)
})

it('returns four numbers for each colour that the engine needs', () => {
  const dark = canvasChromePalette('dark')
  // 208 numbers are 52 colours with four channels each.
  expect(dark).toHaveLength(208)
  // The expected values are also stored as 32-bit floats, so both sides are rounded alike.
  expect(dark.slice(0, 3)).toEqual(new Float32Array([0x0c / 255, 0x8c / 255, 0xe9 / 255]))
  expect(parseTokenColor('#0d99')).toBeNull()
})

/** Returns the contrast ratio between a text and its background, given as colours of design tokens. */
function contrast(text: string, surface: string): number {
  const [fg, bg] = [parseTokenColor(text), parseTokenColor(surface)]
  // Names the pair, so that an unreadable colour is easy to find.
  if (!fg || !bg) throw new Error(`${text} on ${surface}`)
  // Relative luminance: channels from 0 to 1 are made linear, then weighted. The added 0.05 keeps
  // the ratio finite on black, so white on black gives 1.05 / 0.05 = 21.
  const light = (channels: readonly number[]) => {
    const [r = 0, g = 0, b = 0] = channels.map((c) =>
      c <= 0.04045 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4,
    )
    return 0.2126 * r + 0.7152 * g + 0.0722 * b + 0.05
  }
  // A translucent text is first blended with its background, since that mixture is what the reader
  // sees. The background's own alpha is ignored.
  const shown = [0, 1, 2].map((at) => (fg[at] ?? 0) * fg[3] + (bg[at] ?? 0) * (1 - fg[3]))
  const [a, b] = [light(shown), light(bg.slice(0, 3))]
  // Dividing the lighter by the darker value makes the ratio at least 1, whichever of the two is
  // the text.
  return Math.max(a, b) / Math.min(a, b)
}

// The numbers index the colour pairs: 0 is light and 1 is dark.
it.each([0, 1] as const)(
  'texts have a contrast of at least 4.5:1 on their background (theme %i)',
  (theme) => {
    const pairs: [keyof typeof vuzirColor, keyof typeof vuzirColor][] = [
      ['text', 'bg-tertiary'],
      ['text-onbrand', 'bg-brand-secondary'],
      ['text-onbrand', 'bg-brand-pressed'],
      ['text-ondanger', 'bg-danger-secondary'],
      ['text-onsuccess', 'bg-success-secondary'],
      ['text-oncomponent', 'bg-component-secondary'],
      ['text-onwarning', 'bg-warning-secondary'],
      ['text-selected', 'bg'],
      ['text-onselected', 'bg-selected'],
      ['text-onselected-strong', 'bg-selected'],
      ['text-oninverse', 'bg-inverse'],
      ['text-danger', 'bg'],
      // Colours for the results of the contrast check in the colour picker.
      ['icon-success-pressed', 'bg'],
      ['icon-danger-pressed', 'bg-hover'],
    ]
    // Collects the failing pairs instead of stopping at the first, so that one run names them all.
    const poor = pairs.filter(
      ([text, surface]) => contrast(vuzirColor[text][theme], vuzirColor[surface][theme]) < 4.5,
    )
    expect(poor).toEqual([])
    expect(
      contrast(vuzirColorContrast['text-secondary'][theme], vuzirColor['bg-secondary'][theme]),
    ).toBeGreaterThan(7)
    expect(contrast(appColor['menu-text-secondary'][theme], appColor['menu-bg'][theme])).toBeGreaterThan(4.5)
  },
)
