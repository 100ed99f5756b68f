import { random } from '../../engine/fixture.ts'
import { Dice } from '../../engine/paint/chance/layers.ts'

/** What must hold for every document and every way of working. */
export interface Law<Case extends object> {
  /** A document and what is done with it, by chance, as plain data. */
  caseOf(d: Dice): Case
  /** Throws what is wrong. */
  play(each: Case): void | Promise<void>
  /** How many cases may be played side by side: one unless told. */
  atOnce?: number
  /** Loads what takes long, while other laws play. */
  load?(): Promise<unknown>
  /** Ends what it has opened for all cases. */
  end?(): Promise<void>
}

export interface Found {
  what: string
  /** What is left of the case without everything that the fault doesn't need. */
  least: object
}

async function wrongIn<Case extends object>(law: Law<Case>, each: Case): Promise<string | null> {
  try {
    await law.play(each)
    return null
  } catch (error) {
    return error instanceof Fault ? error.message : ((error as Error).stack ?? String(error))
  }
}

/** What a law throws where it doesn't hold; anything else is a crash. */
export class Fault extends Error {}

/** Which fault it is, whatever layers and numbers show it. */
export const kindOf = (what: string): string =>
  what.split(/[\n{[]/)[0]!.replace(/[A-Z]+ \d+:\d+|[-\d.:\s]+/g, ' ')

/** `known`: kinds that nobody needs to see once more. */
export async function playSeed<Case extends object>(
  law: Law<Case>,
  seed: number,
  known: ReadonlySet<string> = new Set(),
): Promise<Found | null> {
  let least = law.caseOf(new Dice(random(seed)))
  let what = await wrongIn(law, least)
  if (!what || known.has(kindOf(what))) return null
  const attempt = async (smaller: Case) => {
    const still = await wrongIn(law, smaller)
    const isSame = !!still && kindOf(still) === kindOf(what!)
    if (isSame) [least, what] = [smaller, still]
    return isSame
  }
  for (let before = ''; before !== (before = JSON.stringify(least)); )
    for (const field of Object.keys(least) as (keyof Case)[]) {
      const list = () => least[field] as unknown[]
      if (!Array.isArray(list())) continue
      const keep = (from: number, to?: number) => attempt({ ...least, [field]: list().slice(from, to) })
      // whole pages are many layers each
      for (let half = list().length; field === 'pages' && half > 1; ) {
        half = Math.ceil(half / 2)
        if (!(await keep(0, half)) && !(await keep(half))) break
      }
      for (let i = list().length - 1; i >= 0; i--) {
        // nothing is without its page
        if ((list()[i] as { type?: string }).type === 'CANVAS') continue
        if (await attempt({ ...least, [field]: list().toSpliced(i, 1) })) continue
        if (field === 'pages') {
          const page = () => list()[i] as Record<string, unknown[]>
          for (const name of Object.keys(page()))
            for (let k = page()[name]!.length - 1; k >= 0; k--) {
              const thinner = { ...page(), [name]: page()[name]!.toSpliced(k, 1) }
              await attempt({ ...least, [field]: list().with(i, thinner) })
            }
        }
        // a layer may need less, a step is whole
        if (field !== 'layers') continue
        for (const name of Object.keys(list()[i] as object).filter((each) => !KEPT.has(each))) {
          const { [name]: _, ...thinner } = list()[i] as Record<string, unknown>
          await attempt({ ...least, [field]: list().with(i, thinner) })
        }
      }
    }
  return { what, least }
}

const KEPT = new Set(['guid', 'phase', 'type', 'name', 'parentIndex', 'size', 'transform', 'textData'])
