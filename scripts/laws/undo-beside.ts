import type { TestEngine } from '../../engine/fixture.ts'
import { isFlow } from '../../src/shared/document/kinds.ts'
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

/** Does a step; false where what it needs isn't there, or is so already. */
function take(engine: TestEngine, { deed, refs, around, value, makes }: Step): boolean {
  const { isFor, isInside, does } = DEEDS[deed]!
  const layers = refs.map((ref) => engine.readNode(ref))
  if (!layers.every(Boolean) || isFor?.(engine, layers[0]!) === false) return false
  if (isInside && String(layers[0]!.parentIndex!.guid) !== around) return false
  let made = 0
  engine.it.doc.newGuid = () => ({ sessionID: makes, localID: ++made })
  const { undoAt } = engine.it.steps
  does(engine, refs, value)
  return engine.it.steps.undoAt > undoAt
}

/** Two people in a file, each of whom sees what the other did before they go on. */
class Day {
  readonly me: Person
  readonly colleague: Person
  readonly #meeting: Meeting
  /** What my colleague's steps changed, as they saw it then. */
  readonly byColleague = new Set<string>()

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
      const before = step.isMine ? null : seenBy(this.colleague)
      if (!take((step.isMine ? this.me : this.colleague).engine, step)) skipped.push(step)
      await this.#meet()
      if (before) for (const each of changesIn(before, seenBy(this.colleague))) this.byColleague.add(each)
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
  /** What lies on the page itself of all that it lies in. */
  top: string
  isGroup: boolean
  /** As text, for `unlikeIn`. */
  look: string
}

/** Each layer as it shows on the page. */
function seenBy({ engine }: Person): Map<string, Seen> {
  engine.it.settle()
  const rows = engine.readNodes([PAGE], { subtree: true }).slice(1)
  const holders = new Set(rows.map(({ parentIndex }) => String(parentIndex!.guid)))
  const seen = new Map<string, Seen>()
  for (const { guid, parentIndex, stackMode, textData, ...row } of rows) {
    const { type, opacity, fillPaints, fontSize, visible, resizeToFit } = row
    const { x, y, width, height } = engine.pageBox([guid])!
    // a row that is empty by now is as large as it happened to be last
    const size = isFlow(stackMode) && !holders.has(guid) ? {} : { width, height }
    const look = { x, y, ...size, type, opacity, fillPaints, fontSize, visible, stackMode }
    const parent = String(parentIndex!.guid)
    const top = seen.get(parent)?.top ?? guid
    seen.set(guid, {
      parent,
      top,
      isGroup: !!resizeToFit,
      look: JSON.stringify({ ...look, words: textData?.characters }),
    })
  }
  return seen
}

/** Each value that differs, with the new one, and each layer that is gone. */
function changesIn(before: ReadonlyMap<string, Seen>, after: ReadonlyMap<string, Seen>): string[] {
  return [...before].flatMap(([ref, { look }]) =>
    unlikeIn(look, after.get(ref)?.look)
      .split(', ')
      .map((each) => outcome(`${each}: ${ref}`)),
  )
}

/** The same whatever was there before. */
const outcome = (unlike: string) => unlike.replace(/ .* became /, ' became ')

const BOX = ['x', 'y', 'width', 'height']

/**
 * What I had deleted, or taken elsewhere, outlives what it lay in when my colleague deletes that. Rows and groups make room
 * for it: these are the layers there.
 */
function besideSaved(alone: ReadonlyMap<string, Seen>, day: ReadonlyMap<string, Seen>): Set<string> {
  const tops = new Set([...day].flatMap(([ref, { top }]) => (isMine(ref) || alone.has(ref) ? [] : top)))
  return new Set([...day].flatMap(([ref, { top }]) => (tops.has(top) ? ref : [])))
}

/** What is otherwise than in the day without me. */
function unlikeAlone(alone: ReadonlyMap<string, Seen>, day: ReadonlyMap<string, Seen>): Set<string> {
  const found = new Set<string>()
  const movedOver = besideSaved(alone, day)
  for (const [ref, { parent, look, isGroup }] of alone) {
    const now = day.get(ref)
    // a group goes with its last layer, also where I take back what lay in it beside those that my colleague deletes
    if (!now && isGroup && [...alone].every(([key, each]) => each.parent !== ref || day.has(key))) continue
    const unlike = unlikeIn(look, now?.look)
    for (const each of unlike ? unlike.split(', ') : [])
      if (!movedOver.has(ref) || !BOX.includes(each.split(' ')[0]!)) found.add(`${each}: ${ref}`)
    // a group goes with the last layer that my colleague deletes in it: what I bring back lies where that did
    if (now && now.parent !== parent && day.has(parent)) found.add(`it lies in ${now.parent}: ${ref}`)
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
    await day.undoAll()
    // what my colleague did differently because of mine is theirs: they saw it so
    for (const unlike of unlikeAlone(seenBy(alone.colleague), seenBy(day.me)))
      if (!day.byColleague.has(outcome(unlike))) throw new Fault(unlike)
  },
}
