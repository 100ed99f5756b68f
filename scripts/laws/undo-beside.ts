import type { TestEngine } from '../../engine/fixture.ts'
import { isAutoLayoutMode } from '../../src/shared/document/layer-kinds.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { SimulatedRoom, SimulatedUser } from '../../src/store/cloud/people/fixture.ts'
import { describeDifferences } from './compare-records.ts'
import { Fault, type PropertyTest } from './law.ts'
import { INDEPENDENT_EDITS, openPage, RESTRUCTURING_EDITS, randomPage } from './random-edits.ts'

const PAGE = '0:1'
const DEEDS = { ...INDEPENDENT_EDITS, ...RESTRUCTURING_EDITS }

interface Step {
  /**
   * Whether the step is by the user who undoes all own steps in the end. This user is called "me", the other one
   * "colleague".
   */
  isMine: boolean
  deed: string
  refs: string[]
  /** Id of the first layer's parent when the step was generated. */
  around: string
  value: number
  /**
   * Session number for the ids of layers that this step creates. It is fixed, so that the layers have the same ids with
   * and without the other user's steps.
   */
  makes: number
}

interface Case {
  layers: EngineNodeChange[]
  steps: Step[]
}

/** Whether the user "me" created a layer. The ids of these layers start with an odd session number from 1001 on. */
const isCreatedByMe = (ref: string) => Number.parseInt(ref, 10) >= 1000 && Number.parseInt(ref, 10) % 2 === 1

/** Runs a step. Returns false if its layers don't exist, it isn't possible for them, or it changes nothing. */
function tryRunStep(engine: TestEngine, { deed, refs, around, value, makes }: Step): boolean {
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

/** Two users who edit a file at the same time. Each receives the other's changes before the next step. */
class SharedSession {
  readonly me: SimulatedUser
  readonly colleague: SimulatedUser
  readonly #meeting: SimulatedRoom
  /** All changes that the colleague's steps made, as the colleague saw them. */
  readonly byColleague = new Set<string>()

  constructor(layers: readonly EngineNodeChange[]) {
    const begun = openPage(layers).encodeDocumentKiwi()!
    this.me = new SimulatedUser(50, begun)
    this.colleague = new SimulatedUser(51, begun)
    this.#meeting = new SimulatedRoom([this.me, this.colleague])
  }

  /** Runs the steps. Returns the steps that had to be skipped, for example because their layers don't exist. */
  async runAndReturnSkipped(steps: readonly Step[]): Promise<Step[]> {
    const skipped: Step[] = []
    for (const step of steps) {
      const before = step.isMine ? null : snapshotLayers(this.colleague)
      if (!tryRunStep((step.isMine ? this.me : this.colleague).engine, step)) skipped.push(step)
      await this.#syncUsers()
      if (before)
        for (const each of listChanges(before, snapshotLayers(this.colleague))) this.byColleague.add(each)
    }
    return skipped
  }

  async #syncUsers() {
    for (const person of this.#meeting.people) await person.saveEngineChanges()
    await this.#meeting.syncAllPages()
  }

  async undoAllMySteps() {
    const { engine } = this.me
    while (engine.undoState().canUndo) engine.undo()
    await this.#syncUsers()
  }
}

interface LayerSnapshot {
  parent: string
  /** Id of the outermost ancestor, which is directly on the page. */
  top: string
  isGroup: boolean
  /** The layer's visible properties as JSON, for `describeDifferences`. */
  look: string
}

/** Returns each layer's position, size and appearance on the page. */
function snapshotLayers({ engine }: SimulatedUser): Map<string, LayerSnapshot> {
  engine.it.updateDerivedState()
  const rows = engine.readNodes([PAGE], { subtree: true }).slice(1)
  const holders = new Set(rows.map(({ parentIndex }) => String(parentIndex!.guid)))
  const seen = new Map<string, LayerSnapshot>()
  for (const { guid, parentIndex, stackMode, textData, ...row } of rows) {
    const { type, opacity, fillPaints, fontSize, visible, resizeToFit } = row
    const { x, y, width, height } = engine.pageBox([guid])!
    // An empty auto-layout frame keeps the size that it had with its last child, so don't compare that.
    const size = isAutoLayoutMode(stackMode) && !holders.has(guid) ? {} : { width, height }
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

/** Lists every value that differs, with its new value, and every removed layer. */
function listChanges(
  before: ReadonlyMap<string, LayerSnapshot>,
  after: ReadonlyMap<string, LayerSnapshot>,
): string[] {
  return [...before].flatMap(([ref, { look }]) =>
    describeDifferences(look, after.get(ref)?.look)
      .split(', ')
      .map((each) => withoutOldValue(`${each}: ${ref}`)),
  )
}

/** Drops the old value from a difference, so that changes to the same value are equal. */
const withoutOldValue = (unlike: string) => unlike.replace(/ .* became /, ' became ')

const BOX = ['x', 'y', 'width', 'height']

/**
 * Returns layers that may have another position or size than in the colleague's own run. This happens after the
 * colleague deleted a frame: layers that I had deleted or moved out of it come back with my undo, and auto layout and
 * groups make room for them.
 */
function layersNextToRestored(
  soloLayers: ReadonlyMap<string, LayerSnapshot>,
  sharedLayers: ReadonlyMap<string, LayerSnapshot>,
): Set<string> {
  const tops = new Set(
    [...sharedLayers].flatMap(([ref, { top }]) => (isCreatedByMe(ref) || soloLayers.has(ref) ? [] : top)),
  )
  return new Set([...sharedLayers].flatMap(([ref, { top }]) => (tops.has(top) ? ref : [])))
}

/**
 * Compares the shared file, after my undo, with the run in which only the colleague worked. Returns all unexpected
 * differences.
 */
function findLeftoverDifferences(
  soloLayers: ReadonlyMap<string, LayerSnapshot>,
  sharedLayers: ReadonlyMap<string, LayerSnapshot>,
): Set<string> {
  const found = new Set<string>()
  const movedOver = layersNextToRestored(soloLayers, sharedLayers)
  for (const [ref, { parent, look, isGroup }] of soloLayers) {
    const now = sharedLayers.get(ref)
    // Ignore a missing group if all its children exist. A group is removed when it loses its last child, and doesn't
    // come back when my undo restores other children.
    if (
      !now &&
      isGroup &&
      [...soloLayers].every(([key, each]) => each.parent !== ref || sharedLayers.has(key))
    )
      continue
    const unlike = describeDifferences(look, now?.look)
    for (const each of unlike ? unlike.split(', ') : [])
      if (!movedOver.has(ref) || !BOX.includes(each.split(' ')[0]!)) found.add(`${each}: ${ref}`)
    // Ignore another parent if the expected parent is gone. This happens if the colleague deletes the last child of a
    // group, which removes the group. Children that my undo restores are then added to the group's parent.
    if (now && now.parent !== parent && sharedLayers.has(parent))
      found.add(`it lies in ${now.parent}: ${ref}`)
  }
  // Frames that I created stay in the file if they contain layers of the colleague.
  const holdsTheirs = (ref: string): boolean =>
    [...sharedLayers].some(([key, { parent }]) => parent === ref && (!isCreatedByMe(key) || holdsTheirs(key)))
  for (const ref of sharedLayers.keys())
    if (isCreatedByMe(ref) && !holdsTheirs(ref)) found.add(`it is still there: ${ref}`)
  return found
}

/**
 * Two users edit a file, and one of them undoes all own steps. The file must then look as if only the other user had
 * edited it. Edits at the same moment aren't tested, and neither is a known exception: layers that the colleague
 * groups, or moves within a group, may end up elsewhere when my changes of that group are undone.
 */
export const concurrentUndo: PropertyTest<Case> = {
  generateCase(d) {
    const each: Case = { layers: randomPage(d), steps: [] }
    const engine = openPage(each.layers)
    for (let i = 0; i < 10; i++) {
      const byMe = d.is(0.5)
      const deed = d.of(Object.keys(byMe && d.is(0.6) ? RESTRUCTURING_EDITS : INDEPENDENT_EDITS))
      const { isFor, second } = DEEDS[deed]!
      // The colleague doesn't edit layers that I created, because they don't exist in the run without me.
      const layers = engine
        .readNodes([PAGE], { subtree: true })
        .filter(({ guid }) => guid !== PAGE && !guid.startsWith('I') && (byMe || !isCreatedByMe(guid)))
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
        // My values are odd, the colleague's even. Setting the value that a layer already has would change nothing.
        value: 2 * d.int(0, 10) + (byMe ? 1 : 0),
        makes: 1000 + 2 * i + (byMe ? 1 : 0),
      }
      each.steps.push(step)
      tryRunStep(engine, step)
    }
    return each
  },
  async checkCase({ layers, steps }) {
    const [day, alone] = [new SharedSession(layers), new SharedSession(layers)]
    const theirs = steps.filter((step) => !step.isMine)
    const skipped = [...(await day.runAndReturnSkipped(steps)), ...(await alone.runAndReturnSkipped(theirs))]
    // If the colleague couldn't do a step in one of the two runs, the runs can't be compared. Repeat both without the
    // skipped steps.
    if (skipped.some((step) => !step.isMine))
      return this.checkCase({ layers, steps: steps.filter((step) => !skipped.includes(step)) })
    await day.undoAllMySteps()
    // A step of the colleague may have had another effect because of my changes. Accept such differences, because the
    // colleague saw them at that time.
    for (const unlike of findLeftoverDifferences(snapshotLayers(alone.colleague), snapshotLayers(day.me)))
      if (!day.byColleague.has(withoutOldValue(unlike))) throw new Fault(unlike)
  },
}
