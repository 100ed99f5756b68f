import { createRandomDocument, createRandomSteps } from '../../engine/paint/random-tests/actions.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { type Call, openStage, type Play, performCalls } from '../../engine/paint/random-tests/play.ts'
import type { TestStage } from '../../engine/paint/random-tests/stage.ts'
import { describeDifferences, recordsAsJson } from './compare-records.ts'
import { Fault, type PropertyTest } from './law.ts'
import { randomCommand } from './random-command.ts'

/** Engine calls that edit the document directly, without pointer input or tools. */
const DOCUMENT_CALLS = new Set(['setProps', 'runCommand', 'moveNodes', 'applyChanges'])
/** Engine calls that a single user causes. Undo and redo are missing, because the test itself calls them. */
const SINGLE_USER_CALLS = new Set([
  ...['ids', 'setProps', 'runCommand', 'moveNodes', 'pointer', 'setTool', 'setSelection', 'setCurrentPage'],
  ...['txnBegin', 'txnCommit', 'txnCancel', 'setCamera'],
])

function generateCase(d: Dice): Play {
  const play: Play = { layers: createRandomDocument(d), steps: [] }
  const stage = openStage(play)
  try {
    while (play.steps.length < 12)
      for (const calls of d.is(0.4) ? [[randomCommand(d, stage)]] : createRandomSteps(d, stage)) {
        const own = calls.filter(
          ([name, , by]) => SINGLE_USER_CALLS.has(name) || (name === 'applyChanges' && by === 'user'),
        )
        if (!own.length) continue
        const step: Call[] = [['ids', 1000 + play.steps.length], ...own]
        play.steps.push(step)
        performCalls(stage, step)
      }
  } finally {
    stage.end()
  }
  return play
}

/** The stored records, what layout computed from them, and the user's page and selection. */
interface State {
  records: Map<string, string>
  shown: Map<string, string>
  view: string
}

function captureState(stage: TestStage): State {
  const { it } = stage
  it.updateDerivedState()
  return {
    records: recordsAsJson(it.encode()),
    shown: stage.readAllLayers(),
    view: describeView(stage),
  }
}

function describeView({ it }: TestStage): string {
  const isOuter = (ref: string) => {
    for (let up = it.doc.layer(ref)?.parent; up; up = up.parent)
      if (it.selection.includes(up.id)) return false
    return true
  }
  return `page ${it.pageKey}, selected ${it.selection.filter(isOuter).sort().join(' ')}`
}

function expectSameState(faultPrefix: string, expected: State, actual: State, ignoreView: boolean) {
  for (const field of ['records', 'shown'] as const)
    for (const key of new Set([...expected[field].keys(), ...actual[field].keys()])) {
      const [before, after] = [expected[field].get(key), actual[field].get(key)]
      const unlike = before !== after && describeDifferences(before, after)
      if (unlike) throw new Fault(`${faultPrefix}: ${field} of ${key}: ${unlike}`)
    }
  if (!ignoreView && expected.view !== actual.view)
    throw new Fault(`${faultPrefix}: ${expected.view} became ${actual.view}`)
}

/**
 * Undoes and redoes every step of a random editing session, and then all of them. Document, page and selection must be
 * restored each time.
 */
export const undo: PropertyTest<Play> = {
  generateCase,
  checkCase(testCase) {
    const stage = openStage(testCase)
    const { it } = stage
    const depth = () => it.steps.history().length
    try {
      const first = captureState(stage)
      let [before, from] = [first, 0]
      for (const call of testCase.steps.flat()) {
        performCalls(stage, [call])
        if (stage.failures.length) throw new Fault(`crashed: ${stage.failures[0]}`)
        // Continue until the drag or transaction has ended.
        if (it.steps.open || it.mode || call[0] === 'ids') {
          // A click that starts text editing also selects the text, before the next step begins.
          if (!it.steps.open) before = { ...before, view: describeView(stage) }
          continue
        }
        const after = captureState(stage)
        // Undo can only be tested if this call added exactly one step. Some calls change nothing or extend the previous
        // step.
        if (depth() === from + 1) {
          const what = String(call[0] === 'runCommand' ? call[1] : call[0])
          stage.call('undo')
          // Don't compare the selection after calls like pointer input, because they may also change it before or after
          // their undo step.
          const selects = !DOCUMENT_CALLS.has(String(call[0]))
          expectSameState(`undo of ${what}`, before, captureState(stage), selects)
          stage.call('redo')
          const redone = captureState(stage)
          expectSameState(`redo of ${what}`, after, redone, selects)
          after.view = redone.view
        }
        before = after
        from = depth()
      }
      if (it.steps.open || it.mode) return
      const last = captureState(stage)
      while (depth()) stage.call('undo')
      expectSameState('all undone', first, captureState(stage), true)
      while (it.steps.history(true).length) stage.call('redo')
      expectSameState('all redone', last, captureState(stage), true)
    } finally {
      stage.end()
    }
  },
}
