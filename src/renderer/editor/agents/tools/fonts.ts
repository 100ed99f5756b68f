import { isObject } from '../../../../shared/json.ts'
import { fonts } from '../../fonts/index.ts'

/** ms that a text waits for its font: it measures otherwise without it, and jumps later. */
const PATIENCE = 5000

function* texts(specs: unknown, depth = 0): Generator<Record<string, unknown>> {
  if (!Array.isArray(specs) || depth > 24) return
  for (const spec of specs) {
    if (!isObject(spec)) continue
    if (spec.type === 'TEXT' || 'fontFamily' in spec || 'fontStyle' in spec) yield spec
    yield* texts(spec.children, depth + 1)
  }
}

/** Asks for the fonts of layers that are about to be written; answers those that nobody has. */
export async function fontsReady(specs: unknown): Promise<string[]> {
  const wanted = new Map<string, { family: string; style: string }>()
  for (const { fontFamily, fontStyle } of texts(specs)) {
    const family = typeof fontFamily === 'string' ? fontFamily.trim() : 'Inter'
    const style = typeof fontStyle === 'string' ? fontStyle.trim() : 'Regular'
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
  return fonts
    .missing()
    .map(({ family, style }) => `${family} ${style}`)
    .filter((name) => wanted.has(name))
}
