import { documentByChance, stepsByChance } from '../../engine/paint/chance/actions.ts'
import type { Dice } from '../../engine/paint/chance/layers.ts'
import { act, type Call, open, type Play } from '../../engine/paint/chance/play.ts'
import type { Stage } from '../../engine/paint/chance/stage.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import { commandByChance } from './any-command.ts'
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
      for (const calls of d.is(0.4) ? [[commandByChance(d, stage)]] : stepsByChance(d, stage)) {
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
  const isOuter = (ref: string) => {
    for (let up = it.doc.layer(ref)?.parent; up; up = up.parent)
      if (it.selection.includes(up.id)) return false
    return true
  }
  const records = it
    .encode()
    .nodeChanges!.map(
      ({ editInfo, ...record }) => [guidKey(record.guid!), JSON.stringify(record, inOrder)] as const,
    )
  return {
    records: new Map(records),
    shown: stage.read(),
    view: `page ${it.pageKey}, selected ${it.selection.filter(isOuter).sort().join(' ')}`,
  }
}

const inOrder = (_: string, value: unknown) => {
  if (typeof value === 'bigint') return `${value}`
  if (typeof value !== 'object' || value === null || Array.isArray(value) || ArrayBuffer.isView(value))
    return value
  return Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
}

function expectState(what: string, was: State, is: State, inAnyView: boolean) {
  for (const field of ['records', 'shown'] as const)
    for (const key of new Set([...was[field].keys(), ...is[field].keys()])) {
      const [before, after] = [was[field].get(key), is[field].get(key)]
      const unlike = before !== after && unlikeIn(before, after)
      if (unlike) throw new Fault(`${what}: ${field} of ${key}: ${unlike}`)
    }
  if (!inAnyView && was.view !== is.view) throw new Fault(`${what}: ${was.view} became ${is.view}`)
}

function unlikeIn(before: string | undefined, after: string | undefined): string {
  if (!before || !after) return before ? 'it is gone' : 'it is still there'
  const [a, b] = [JSON.parse(before), JSON.parse(after)]
  return Object.keys({ ...a, ...b })
    .filter((each) => !isLike(a[each], b[each]))
    .map((each) => `${each} ${JSON.stringify(a[each])} became ${JSON.stringify(b[each])}`.slice(0, 400))
    .join(', ')
}

/** Layout counts more exactly than records: its last digits may be others. */
function isLike(a: unknown, b: unknown): boolean {
  if (typeof a === 'number' && typeof b === 'number') return Math.abs(a - b) < 0.06
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return a === b
  return Object.keys({ ...a, ...b }).every((key) => isLike(a[key as never], b[key as never]))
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
        if (stage.failures.length) throw new Fault(`crashed: ${stage.failures[0]}`)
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
          const redone = stateOf(stage)
          expectState(`redo of ${what}`, after, redone, selects)
          after.view = redone.view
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
