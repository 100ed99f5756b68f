import { MOD_ALT, MOD_PRIMARY, MOD_SHIFT, PointerType } from '../../engine/engine.ts'
import { documentOf, testEngine } from '../../engine/fixture.ts'
import { createRandomSteps } from '../../engine/paint/random-tests/actions.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import {
  type Call,
  describePixelDifference,
  openStage,
  performCalls,
} from '../../engine/paint/random-tests/play.ts'
import { HEIGHT, type TestStage, WIDTH } from '../../engine/paint/random-tests/stage.ts'
import { isSizedByContent } from '../../src/shared/document/layer-kinds.ts'
import { type Box, multiply, translateMatrix, translation } from '../../src/shared/geometry/matrix.ts'
import type { EngineNodeChange, Vector } from '../../src/shared/schema/index.ts'
import { describeFirstDifference } from './compare-records.ts'
import { Fault, type PropertyTest } from './law.ts'
import { randomCommand } from './random-command.ts'
import { randomDesign } from './random-designs.ts'

interface Case {
  layers: readonly EngineNodeChange[]
  /** For each group, the offset between its stored position and the position that its children give it. */
  behind: { guid: string; by: Vector }[]
  steps: Call[][]
}

/**
 * Calls for the user's own actions. Changes from other users are left out, because they contain positions relative to
 * the group's stored origin.
 */
const OWN = new Set([
  ...['setProps', 'runCommand', 'moveNodes', 'pointer', 'setTool', 'setSelection', 'setCamera'],
  ...['txnBegin', 'txnCommit', 'txnCancel', 'undo', 'redo', 'paste'],
])

const keyOf = ({ guid }: EngineNodeChange) => guid as unknown as string

/**
 * Returns the document with the positions that layout computes. Groups in `groupOffsets` get another origin, and their
 * children are moved back by the same distance, so that the document looks the same.
 */
function withComputedPositions(
  layers: readonly EngineNodeChange[],
  groupOffsets: Case['behind'],
): EngineNodeChange[] {
  const known = new Set(['0:1'])
  const placed = layers.filter((each) => {
    const isPlaced = known.has(each.parentIndex!.guid as unknown as string)
    if (isPlaced) known.add(keyOf(each))
    return isPlaced
  })
  const { it } = testEngine(documentOf(...placed))
  it.updateDerivedState()
  const byGroup = new Map(groupOffsets.map(({ guid, by }) => [guid, by]))
  const told = placed.map((each) => {
    const node = it.doc.node(keyOf(each))!
    const [own, around] = [byGroup.get(node.key), byGroup.get(node.parent!.key)]
    let { transform } = node
    if (own) transform = multiply(transform, translation(-own.x, -own.y))
    if (around) transform = translateMatrix(transform, around.x, around.y)
    return { ...each, transform, size: node.size }
  })
  return documentOf(...(told as EngineNodeChange[])).nodeChanges!
}

/** Returns the steps to drag layers by their middle or by a corner. */
function randomDragSteps(d: Dice, stage: TestStage, refs: readonly string[]): Call[][] {
  const box = stage.call('pageBox', refs) as Box | null
  if (!box) return []
  // Avoid the exact middle, which is often on the edge of a layer.
  const held = d.is(0.5) ? { x: 0.47, y: 0.47 } : { x: d.int(0, 1), y: d.int(0, 1) }
  const [x, y] = [WIDTH / 2, HEIGHT / 2]
  const camera = { x: x - box.x - box.width * held.x, y: y - box.y - box.height * held.y, zoom: 1 }
  const modifiers = d.of([0, 0, MOD_SHIFT, MOD_ALT, MOD_PRIMARY])
  const by = { x: d.int(-60, 60), y: d.int(-60, 60) }
  const pointer = (kind: PointerType, way: number): Call => {
    const buttons = kind === PointerType.UP ? 0 : 1
    return ['pointer', kind, x + by.x * way, y + by.y * way, 0, buttons, modifiers, 0.5, 1, 0, 0]
  }
  return [
    [
      ['setSelection', refs],
      ['setTool', d.of(['MOVE', 'MOVE', 'SCALE'])],
      ['setCamera', camera],
    ],
    [pointer(PointerType.MOVE, 0), pointer(PointerType.DOWN, 0)],
    [pointer(PointerType.MOVE, 0.5)],
    [pointer(PointerType.MOVE, 1)],
    [pointer(PointerType.UP, 1), ['setTool', 'MOVE']],
  ]
}

function runStep(stage: TestStage, step: readonly Call[]) {
  for (const call of step) {
    if (call[0] !== 'paste') performCalls(stage, [call])
    else {
      const copied = stage.call('encodeSelectionKiwi')
      if (copied) stage.call('pasteKiwi', copied, { inPlace: true })
    }
  }
}

/** Returns random steps: edits of groups and their children, or of any layers. */
function randomGroupSteps(d: Dice, stage: TestStage): Call[][] {
  const { doc, shownPage } = stage.it
  const groups = [...doc.all()].filter((node) => node.page === shownPage && isSizedByContent(node))
  const some = d.some(groups.flatMap((group) => [group, ...group.nodes]))
  const refs = some.filter(({ parent }) => !some.includes(parent!)).map(({ key }) => key)
  return d.of<() => Call[][]>([
    () => randomDragSteps(d, stage, d.is(0.5) ? refs.slice(0, 1) : refs),
    () => [[['setSelection', refs], ['paste']]],
    () => {
      const [name, command, args] = randomCommand(d, stage)
      return [[[name, command, { ...(args as object), refs }]]]
    },
    () => [[['setSelection', refs]], ...createRandomSteps(d, stage)],
  ])()
}

const stateOf = (stage: TestStage) => {
  stage.it.updateDerivedState()
  return stage.readAllLayers()
}

/**
 * Runs the same actions on two documents that differ only in the stored origins of their groups. Both must stay alike
 * in layout and on the canvas.
 */
export const groupOrigins: PropertyTest<Case> = {
  generateCase(d) {
    const { layers } = randomDesign(d)
    const behind = layers
      .filter((each) => isSizedByContent(each))
      .map((each) => ({ guid: keyOf(each), by: { x: d.int(-40, 40), y: d.int(-40, 40) } }))
    const steps: Call[][] = []
    const stage = openStage({ layers: withComputedPositions(layers, []), steps: [] })
    try {
      for (let tries = 0; steps.length < 10 && tries < 50; tries++)
        for (const calls of randomGroupSteps(d, stage)) {
          const own = calls.filter(
            ([name, , by]) => OWN.has(name) || (name === 'applyChanges' && by === 'user'),
          )
          if (!own.length) continue
          const step: Call[] = [['ids', 1000 + steps.length], ...own]
          steps.push(step)
          runStep(stage, step)
        }
    } finally {
      stage.end()
    }
    return { layers, behind, steps }
  },
  checkCase({ layers, behind, steps }) {
    const [whole, other] = [[], behind].map((each) =>
      openStage({ layers: withComputedPositions(layers, each), steps: [] }),
    )
    try {
      if (describeFirstDifference(stateOf(whole!), stateOf(other!))) return
      for (const step of steps) {
        for (const stage of [whole!, other!]) runStep(stage, step)
        // Don't compare during a drag: the group is empty while its last layer is dragged out.
        const unlike = !whole!.it.steps.open && describeFirstDifference(stateOf(whole!), stateOf(other!))
        const done = step.map(([name, what]) => (name === 'runCommand' ? what : name)).join(' ')
        if (unlike) throw new Fault(`${done}\n${unlike}`)
      }
      const unlike = describePixelDifference(
        whole!.pixelsAtRest(),
        other!.pixelsAtRest(),
        whole!.it.visibleCanvasArea,
      )
      if (unlike) throw new Fault(`painted otherwise\n${unlike}`)
    } finally {
      for (const stage of [whole!, other!]) stage.end()
    }
  },
}
