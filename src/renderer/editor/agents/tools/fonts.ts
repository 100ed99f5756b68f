import { BUNDLED_FAMILY, closestStyle, styleKey, styleWeight } from '../../../../shared/fonts/match.ts'
import { isObject } from '../../../../shared/json.ts'
import { type FontName, fonts } from '../../fonts/index.ts'
import { normId, type ToolEnv } from '../calls/env.ts'

/** ms that a text waits for its font: it measures otherwise without it, and jumps later. */
const PATIENCE = 5000

type Spec = Record<string, unknown>
type FontOf = (spec: Spec) => FontName

const NEW_TEXT: FontName = { family: BUNDLED_FAMILY, style: 'Regular' }

/** Specs that say a font, or will have one, each with what it is without that. */
function* texts(specs: unknown, fontOf: FontOf, depth = 0): Generator<[spec: Spec, now: FontName]> {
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
    yield* texts(children, fontOf, depth + 1)
  }
}

/** What a text is set in, so that a new style of the same family can be asked for. */
export function fontOf({ ed }: ToolEnv, id: unknown): FontName {
  const node = ed.engine.readNode(normId(id), { fields: ['fontName'] })
  const { family, style } = node?.fontName ?? {}
  return { family: family || NEW_TEXT.family, style: style || NEW_TEXT.style }
}

/** A style as its family calls it: agents write "SemiBold" and "600" for "Semi Bold". Null when it has nothing like it. */
function ownStyle(styles: readonly string[], wanted: string): string | null {
  const style = closestStyle(styles, wanted)
  if (styleKey(style) === styleKey(wanted)) return style
  const [is, asked] = [styleWeight(style), styleWeight(wanted)]
  const saysWeight = /^[1-9]00|thin|light|medium|bold|heavy|black|italic|oblique/i.test(wanted)
  return saysWeight && is.weight === asked.weight && is.italic === asked.italic ? style : null
}

/**
 * Asks for the fonts of layers that are about to be written, and writes their styles into the specs as the families
 * call them. Answers the fonts that nobody has. `fontOf`: what a layer has without being asked to.
 */
export async function fontsReady(specs: unknown, fontOf: FontOf = () => NEW_TEXT): Promise<string[]> {
  const wanted = new Map<string, FontName>()
  const unknown = new Set<string>()
  const all = [...texts(specs, fontOf)]
  const families = new Map(
    all.length > 0 ? (await fonts.families()).map((each) => [each.family.toLowerCase(), each.styles]) : [],
  )
  for (const [spec, now] of all) {
    const family = typeof spec.fontFamily === 'string' ? spec.fontFamily.trim() : now.family
    const asked = typeof spec.fontStyle === 'string' ? spec.fontStyle.trim() : null
    const styles = families.get(family.toLowerCase())
    const own = asked && styles ? ownStyle(styles, asked) : asked
    if (own) spec.fontStyle = own
    else if (asked) unknown.add(`${family} ${asked}`)
    const style = own ?? asked ?? now.style
    wanted.set(`${family} ${style}`, { family, style })
  }
  if (wanted.size === 0) return []
  for (const { family, style } of wanted.values()) fonts.request(family, style)
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise((done) => {
    timer = setTimeout(done, PATIENCE)
  })
  await Promise.race([fonts.settled(), late])
  clearTimeout(timer)
  const missing = fonts.missing().map(({ family, style }) => `${family} ${style}`)
  return [...missing.filter((name) => wanted.has(name)), ...unknown]
}
