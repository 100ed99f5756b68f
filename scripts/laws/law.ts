import { random } from '../../engine/fixture.ts'
import { Dice } from '../../engine/paint/random-tests/layers.ts'

/** A property that must hold for every document and every sequence of edits. It is tested with random cases. */
export interface PropertyTest<Case extends object> {
  /**
   * Returns a random case, usually a document and steps to run on it. It must be plain data, so that it can be printed
   * and reduced.
   */
  generateCase(d: Dice): Case
  /** Runs a case and throws a `Fault` if the property doesn't hold. */
  checkCase(testCase: Case): void | Promise<void>
  /** How many cases may run at the same time; one by default. */
  atOnce?: number
  /** Loads slow dependencies in the background, while other properties are being tested. */
  load?(): Promise<unknown>
  /** Closes resources that all cases share, for example a browser. */
  end?(): Promise<void>
}

export interface ReducedFailure {
  what: string
  /** The smallest case found that still shows the fault. */
  least: object
}

async function findFailure<Case extends object>(
  property: PropertyTest<Case>,
  testCase: Case,
): Promise<string | null> {
  try {
    await property.checkCase(testCase)
    return null
  } catch (error) {
    return error instanceof Fault ? error.message : ((error as Error).stack ?? String(error))
  }
}

/** Thrown when a property doesn't hold. Any other error is a crash. */
export class Fault extends Error {}

/** Returns the message without ids, numbers and details, so that equal faults in different cases can be recognised. */
export const kindOf = (what: string): string =>
  what.split(/[\n{[]/)[0]!.replace(/[A-Z]+ \d+:\d+|[-\d.:\s]+/g, ' ')

/**
 * Runs the random case that belongs to a seed. If it fails, searches for a smaller case: removes steps, layers and
 * fields as long as the same fault remains. Returns null if there is no fault or if its kind is in `ignoredKinds`.
 */
export async function playSeed<Case extends object>(
  property: PropertyTest<Case>,
  seed: number,
  ignoredKinds: ReadonlySet<string> = new Set(),
): Promise<ReducedFailure | null> {
  let least = property.generateCase(new Dice(random(seed)))
  let what = await findFailure(property, least)
  if (!what || ignoredKinds.has(kindOf(what))) return null
  const attempt = async (smaller: Case) => {
    const still = await findFailure(property, smaller)
    const isSame = !!still && kindOf(still) === kindOf(what!)
    if (isSame) [least, what] = [smaller, still]
    return isSame
  }
  for (let before = ''; before !== (before = JSON.stringify(least)); )
    for (const field of Object.keys(least) as (keyof Case)[]) {
      const list = () => least[field] as unknown[]
      if (!Array.isArray(list())) continue
      const keep = (from: number, to?: number) => attempt({ ...least, [field]: list().slice(from, to) })
      // Try to drop half of the pages at a time, because each has many layers.
      for (let half = list().length; field === 'pages' && half > 1; ) {
        half = Math.ceil(half / 2)
        if (!(await keep(0, half)) && !(await keep(half))) break
      }
      for (let i = list().length - 1; i >= 0; i--) {
        // Keep the page itself: all layers are on it.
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
        // Remove single fields only from layers. A step needs all its fields.
        if (field !== 'layers') continue
        for (const name of Object.keys(list()[i] as object).filter((each) => !REQUIRED_FIELDS.has(each))) {
          const { [name]: _, ...thinner } = list()[i] as Record<string, unknown>
          await attempt({ ...least, [field]: list().with(i, thinner) })
        }
      }
    }
  return { what, least }
}

const REQUIRED_FIELDS = new Set([
  'guid',
  'phase',
  'type',
  'name',
  'parentIndex',
  'size',
  'transform',
  'textData',
])
