import { documentByChance, stepsByChance } from '../../engine/paint/chance/actions.ts'
import type { Dice } from '../../engine/paint/chance/layers.ts'
import { act, type Call, open, type Play } from '../../engine/paint/chance/play.ts'
import type { Stage } from '../../engine/paint/chance/stage.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import { Fault, type Law } from './law.ts'

/** What somebody does alone: no colleagues, and no undo but the law's own. */
const WRITES = new Set(['setProps', 'runCommand', 'moveNodes', 'applyChanges'])
const ALONE = new Set([
  ...['ids', 'setProps', 'runCommand', 'moveNodes', 'pointer', 'setTool', 'setSelection', 'setCurrentPage'],
  ...['txnBegin', 'txnCommit', 'txnCancel', 'setCamera'],
])

function caseOf(d: Dice): Play {
  const play: Play = { layers: documentByChance(d), steps: [] }
  const stage = open(play)
  try {
    while (play.steps.length < 12)
      for (const calls of stepsByChance(d, stage)) {
        const own = calls.filter(
          ([name, , by]) => ALONE.has(name) || (name === 'applyChanges' && by === 'user'),
        )
        if (!own.length) continue
        const step: Call[] = [['ids', 1000 + play.steps.length], ...own]
        play.steps.push(step)
        act(stage, step)
      }
  } finally {
    stage.end()
  }
  return play
}

/** The whole document, and what somebody has before them. */
interface State {
  records: Map<string, string>
  shown: Map<string, string>
  view: string
}

function stateOf(stage: Stage): State {
  const { it } = stage
  it.settle()
  const records = it
    .encode()
    .nodeChanges!.map(
      ({ editInfo, ...record }) => [guidKey(record.guid!), JSON.stringify(record, inOrder)] as const,
    )
  return {
    records: new Map(records),
    shown: stage.read(),
    view: `page ${it.pageKey}, selected ${[...it.selection].sort().join(' ')}`,
  }
}

const inOrder = (_: string, value: unknown) =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !ArrayBuffer.isView(value)
    ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
    : value

function expectState(what: string, was: State, is: State, inAnyView: boolean) {
  for (const field of ['records', 'shown'] as const)
    for (const key of new Set([...was[field].keys(), ...is[field].keys()])) {
      const [before, after] = [was[field].get(key), is[field].get(key)]
      if (before === after) continue
      throw new Fault(`${what}: ${field} of ${key}: ${unlike(before, after)}`)
    }
  if (!inAnyView && was.view !== is.view) throw new Fault(`${what}: ${was.view} became ${is.view}`)
}

function unlike(before: string | undefined, after: string | undefined): string {
  if (!before || !after) return before ? 'it is gone' : 'it is still there'
  const [a, b] = [JSON.parse(before), JSON.parse(after)]
  const fields = Object.keys({ ...a, ...b }).filter(
    (each) => JSON.stringify(a[each]) !== JSON.stringify(b[each]),
  )
  return fields
    .map((each) => `${each} ${JSON.stringify(a[each])} became ${JSON.stringify(b[each])}`.slice(0, 400))
    .join(', ')
}

/** Undo and redo lead back to the same document, selection and page, step by step and over all of them. */
export const undo: Law<Play> = {
  caseOf,
  play(each) {
    const stage = open(each)
    const { it } = stage
    const depth = () => it.steps.history().length
    try {
      const first = stateOf(stage)
      let [before, from] = [first, 0]
      for (const call of each.steps.flat()) {
        act(stage, [call])
        // a hand or a write is still at work
        if (it.steps.open || it.mode || call[0] === 'ids') continue
        const after = stateOf(stage)
        // nothing came of it, or it continues the step before
        if (depth() === from + 1) {
          const what = String(call[0] === 'runCommand' ? call[1] : call[0])
          stage.call('undo')
          // others select by themselves, before the step or after it
          const selects = !WRITES.has(String(call[0]))
          expectState(`undo of ${what}`, before, stateOf(stage), selects)
          stage.call('redo')
          expectState(`redo of ${what}`, after, stateOf(stage), selects)
        }
        before = after
        from = depth()
      }
      if (it.steps.open || it.mode) return
      const last = stateOf(stage)
      while (depth()) stage.call('undo')
      expectState('all undone', first, stateOf(stage), true)
      while (it.steps.history(true).length) stage.call('redo')
      expectState('all redone', last, stateOf(stage), true)
    } finally {
      stage.end()
    }
  },
}
