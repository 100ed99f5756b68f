import type { TestEngine } from '../../engine/fixture.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { Meeting, Person } from '../../src/store/cloud/people/fixture.ts'
import { begin, ORGANISING, PLAIN, pageByChance } from './deeds.ts'
import { Fault, type Law } from './law.ts'
import { unlikeIn } from './records.ts'

const PAGE = '0:1'
const DEEDS = { ...PLAIN, ...ORGANISING }

interface Step {
  /** Of the one who undoes it all in the end; otherwise a colleague's. */
  isMine: boolean
  deed: string
  refs: string[]
  /** What the first of them lies in. */
  around: string
  value: number
  /** The session in the ids of what it makes, so that they are the same in each day. */
  makes: number
}

interface Case {
  layers: EngineNodeChange[]
  steps: Step[]
}

/** Whether I made a layer: the sessions of my steps are odd. */
const isMine = (ref: string) => Number.parseInt(ref, 10) >= 1000 && Number.parseInt(ref, 10) % 2 === 1

/** Does a step; false where what it needs isn't there. */
function take(engine: TestEngine, { deed, refs, around, value, makes }: Step): boolean {
  const { isFor, isInside, does } = DEEDS[deed]!
  const layers = refs.map((ref) => engine.readNode(ref))
  if (!layers.every(Boolean) || isFor?.(engine, layers[0]!) === false) return false
  if (isInside && String(layers[0]!.parentIndex!.guid) !== around) return false
  let made = 0
  engine.it.doc.newGuid = () => ({ sessionID: makes, localID: ++made })
  does(engine, refs, value)
  return true
}

/** Two people in a file, each of whom sees what the other did before they go on. */
class Day {
  readonly me: Person
  readonly colleague: Person
  readonly #meeting: Meeting

  constructor(layers: readonly EngineNodeChange[]) {
    const begun = begin(layers).encodeDocumentKiwi()!
    this.me = new Person(50, begun)
    this.colleague = new Person(51, begun)
    this.#meeting = new Meeting([this.me, this.colleague])
  }

  /** Answers the steps that couldn't be done. */
  async spend(steps: readonly Step[]): Promise<Step[]> {
    const skipped: Step[] = []
    for (const step of steps) {
      if (!take((step.isMine ? this.me : this.colleague).engine, step)) skipped.push(step)
      await this.#meet()
    }
    return skipped
  }

  async #meet() {
    for (const person of this.#meeting.people) await person.save()
    await this.#meeting.show()
  }

  async undoAll() {
    const { engine } = this.me
    while (engine.undoState().canUndo) engine.undo()
    await this.#meet()
  }
}

interface Seen {
  parent: string
  /** As text, for `unlikeIn`. */
  look: string
}

/** Each layer as it shows on the page. */
function seenBy({ engine }: Person): Map<string, Seen> {
  engine.it.settle()
  const rows = engine.readNodes([PAGE], { subtree: true }).slice(1)
  return new Map(
    rows.map(({ guid, parentIndex, type, opacity, fillPaints, fontSize, textData, visible, stackMode }) => {
      const { x, y, width, height } = engine.pageBox([guid])!
      const look = { x, y, width, height, type, opacity, fillPaints, fontSize, visible, stackMode }
      const parent = parentIndex!.guid as unknown as string
      return [guid, { parent, look: JSON.stringify({ ...look, words: textData?.characters }) }]
    }),
  )
}

/** What is otherwise than in the day without me. */
function unlikeAlone(alone: ReadonlyMap<string, Seen>, day: ReadonlyMap<string, Seen>): Set<string> {
  const found = new Set<string>()
  for (const [ref, { parent, look }] of alone) {
    const now = day.get(ref)
    const unlike = unlikeIn(look, now?.look)
    if (unlike) for (const each of unlike.split(', ')) found.add(`${each}: ${ref}`)
    if (now && now.parent !== parent) found.add(`it lies in ${now.parent}: ${ref}`)
  }
  // what I made stays around what my colleague has in it
  const holdsTheirs = (ref: string): boolean =>
    [...day].some(([key, { parent }]) => parent === ref && (!isMine(key) || holdsTheirs(key)))
  for (const ref of day.keys()) if (isMine(ref) && !holdsTheirs(ref)) found.add(`it is still there: ${ref}`)
  return found
}

/**
 * Who undoes all that they did leaves the file as if only their colleague had worked in it. Left out is what is known not to
 * hold: layers that a colleague groups, or moves in a group, may end elsewhere once I take back what I did to that group. What
 * two do at the very same moment isn't played either.
 */
export const undoBeside: Law<Case> = {
  caseOf(d) {
    const each: Case = { layers: pageByChance(d), steps: [] }
    const engine = begin(each.layers)
    for (let i = 0; i < 10; i++) {
      const byMe = d.is(0.5)
      const deed = d.of(Object.keys(byMe && d.is(0.6) ? ORGANISING : PLAIN))
      const { isFor, second } = DEEDS[deed]!
      // what a colleague makes of my layers has no like in a day without those
      const layers = engine
        .readNodes([PAGE], { subtree: true })
        .filter(({ guid }) => guid !== PAGE && !guid.startsWith('I') && (byMe || !isMine(guid)))
      const first = d.of(layers.filter((layer) => !isFor || isFor(engine, layer)))
      const others = layers.filter(({ guid, type, parentIndex }) =>
        second === 'around'
          ? type === 'FRAME'
          : parentIndex!.guid === first?.parentIndex!.guid && guid !== first.guid,
      )
      const other = second && d.of(others)
      if (!first || (second && !other)) continue
      const refs = [first.guid, ...(other ? [other.guid] : [])]
      const step: Step = {
        isMine: byMe,
        deed,
        refs,
        around: String(first.parentIndex!.guid),
        // never the same as the other's: giving what is there already changes nothing
        value: 2 * d.int(0, 10) + (byMe ? 1 : 0),
        makes: 1000 + 2 * i + (byMe ? 1 : 0),
      }
      each.steps.push(step)
      take(engine, step)
    }
    return each
  },
  async play({ layers, steps }) {
    const [day, alone] = [new Day(layers), new Day(layers)]
    const theirs = steps.filter((step) => !step.isMine)
    const skipped = [...(await day.spend(steps)), ...(await alone.spend(theirs))]
    // what my colleague can do in only one of the days makes them two different ones
    if (skipped.some((step) => !step.isMine))
      return this.play({ layers, steps: steps.filter((step) => !skipped.includes(step)) })
    const expected = seenBy(alone.colleague)
    // what my colleague did differently because of mine is theirs: they saw it so
    const before = unlikeAlone(expected, seenBy(day.me))
    await day.undoAll()
    for (const unlike of unlikeAlone(expected, seenBy(day.me)))
      if (!before.has(unlike)) throw new Fault(unlike)
  },
}
