import {
  BUNDLED_FAMILY,
  closestStyleName,
  normalizeStyleName,
  parseStyleName,
} from '../../../../shared/fonts/match.ts'
import { isObject } from '../../../../shared/json.ts'
import { type FontName, fonts } from '../../fonts/index.ts'
import { normalizeLayerId, type ToolEnv } from '../calls/tool-env.ts'

/**
 * How long to wait for fonts before writing a text, in ms. Without its font, the text would be measured wrongly and
 * would move later.
 */
const FONT_TIMEOUT_MS = 5000

type Spec = Record<string, unknown>
type FontOf = (spec: Spec) => FontName

const NEW_TEXT: FontName = { family: BUNDLED_FAMILY, style: 'Regular' }

/**
 * Returns those descriptions of layers that name a font or create a text, at any depth, each with the layer's current
 * font.
 */
function* textSpecs(specs: unknown, fontOf: FontOf, depth = 0): Generator<[spec: Spec, now: FontName]> {
  if (!Array.isArray(specs) || depth > 24) return
  for (const spec of specs) {
    if (!isObject(spec)) continue
    const { type, fontFamily, styledRanges, children } = spec
    if (type === 'TEXT' || 'fontFamily' in spec || 'fontStyle' in spec) yield [spec, fontOf(spec)]
    for (const range of Array.isArray(styledRanges) ? styledRanges : []) {
      if (!isObject(range) || typeof range.fontStyle !== 'string') continue
      const now = fontOf(spec)
      yield [range, typeof fontFamily === 'string' ? { ...now, family: fontFamily.trim() } : now]
    }
    yield* textSpecs(children, fontOf, depth + 1)
  }
}

/** Returns the current font of a text layer, so that an agent can change only the style or only the family. */
export function readFontOf({ ed }: ToolEnv, id: unknown): FontName {
  const node = ed.engine.readNode(normalizeLayerId(id), { fields: ['fontName'] })
  const { family, style } = node?.fontName ?? {}
  return { family: family || NEW_TEXT.family, style: style || NEW_TEXT.style }
}

/**
 * Returns a font family's own name for the style that an agent has requested: "Semi Bold", for example, if the agent
 * has written "SemiBold" or "600". Returns null if the family has no such style.
 */
function matchFontStyle(styles: readonly string[], wanted: string): string | null {
  const style = closestStyleName(styles, wanted)
  if (normalizeStyleName(style) === normalizeStyleName(wanted)) return style
  const [is, asked] = [parseStyleName(style), parseStyleName(wanted)]
  const saysWeight = /^[1-9]00|thin|light|medium|bold|heavy|black|italic|oblique/i.test(wanted)
  return saysWeight && is.weight === asked.weight && is.italic === asked.italic ? style : null
}

/**
 * Loads the fonts that new or changed layers need, and returns the fonts that aren't available. Corrects the names of
 * font styles in `specs`. If the description of a layer names no font, `currentFontOf` provides it.
 */
export async function loadFontsForSpecs(
  specs: unknown,
  currentFontOf: FontOf = () => NEW_TEXT,
): Promise<string[]> {
  const wanted = new Map<string, FontName>()
  const unknown = new Set<string>()
  const all = [...textSpecs(specs, currentFontOf)]
  const families = new Map(
    all.length > 0
      ? (await fonts.listFamilies()).map((each) => [each.family.toLowerCase(), each.styles])
      : [],
  )
  for (const [spec, now] of all) {
    const family = typeof spec.fontFamily === 'string' ? spec.fontFamily.trim() : now.family
    const asked = typeof spec.fontStyle === 'string' ? spec.fontStyle.trim() : null
    const styles = families.get(family.toLowerCase())
    const own = asked && styles ? matchFontStyle(styles, asked) : asked
    if (own) spec.fontStyle = own
    else if (asked) unknown.add(`${family} ${asked}`)
    const style = own ?? asked ?? now.style
    wanted.set(`${family} ${style}`, { family, style })
  }
  if (wanted.size === 0) return []
  for (const { family, style } of wanted.values()) fonts.request(family, style)
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise((done) => {
    timer = setTimeout(done, FONT_TIMEOUT_MS)
  })
  await Promise.race([fonts.whenSettled(), late])
  clearTimeout(timer)
  const missing = fonts.missing().map(({ family, style }) => `${family} ${style}`)
  return [...missing.filter((name) => wanted.has(name)), ...unknown]
}
