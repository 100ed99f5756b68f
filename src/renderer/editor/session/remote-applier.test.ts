/*
 * Drives the applier with a fake engine whose busy state, answers and layer tree the tests set by
 * hand. The first test follows the queue through waiting, refusal, pause and stop; the second
 * follows parts that are held back until the tree allows them. Fake timers decide when the applier
 * tries again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { E_BUSY, E_INVALID, type NodeRecord, OK } from '../../../../engine/index.ts'
import { decodeMessage, encodeMessage, type NodeChange } from '../../../shared/schema/index.ts'
import { RemoteChangeApplier } from './remote-applier.ts'

const id = (localID: number) => ({ sessionID: 1, localID })
const under = (n: number) => ({ parentIndex: { guid: id(n), position: '!' } })
const change = (seq: number, ...nodeChanges: NodeChange[]) => ({
  seq,
  kind: 'remote',
  bytes: encodeMessage({ type: 'NODE_CHANGES', nodeChanges }),
})

/** Creates a fake engine. `parents` is its layer tree, as the parent of each layer. */
const engineWith = (parents: Record<string, string> = {}) => {
  const applied: NodeChange[][] = []
  const engine = {
    destroyed: false,
    busy: false,
    answers: [] as number[],
    idle: () => !engine.busy,
    applyChangesKiwi(bytes: Uint8Array) {
      // Scripted answers are used up one per call, and an empty list means OK. Only accepted
      // changes are recorded.
      const status = engine.answers.shift() ?? OK
      if (status === OK) applied.push(decodeMessage(bytes).nodeChanges ?? [])
      return status
    },
    readNodes: (keys: readonly string[]) =>
      keys.map((key): NodeRecord => {
        const guid = parents[key]
        const childIds = Object.keys(parents).filter((child) => parents[child] === key)
        // Each requested key yields a node, and one without an entry in `parents` counts as lying
        // at the root. Applied changes don't alter `parents`, so a test has to update it itself.
        return { guid: key, type: 'FRAME', childIds, ...(guid && { parentIndex: { guid, position: '!' } }) }
      }),
  }
  return { engine, applied }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('applies changes in order after the user’s current action, and reports one that the engine refuses', async () => {
  const { engine, applied } = engineWith()
  const noteApplied = vi.fn()
  const refused = vi.fn()
  const pending = new Set([3])
  const local = {
    noteApplied,
    withoutLocal: (bytes: Uint8Array, seq: number) => (pending.has(seq) ? undefined : bytes),
  }
  const applier = new RemoteChangeApplier(engine, local, refused)
  engine.busy = true
  for (const seq of [1, 2, 3, 4, 5]) applier.push(change(seq, { guid: id(seq), name: `${seq}` }))
  vi.runOnlyPendingTimers()
  expect(applier.waiting).toBe(5)
  engine.busy = false
  // The first timer run ends at E_BUSY with change 1 still queued. The second applies 1, then gets
  // E_INVALID for 2, which is reported but not noted as applied. Change 3 never reaches the engine
  // because `withoutLocal` leaves nothing of it, yet it is noted. Changes 4 and 5 find the list
  // empty and get OK.
  engine.answers = [E_BUSY, OK, E_INVALID]
  vi.runOnlyPendingTimers()
  vi.runOnlyPendingTimers()
  expect(applied.flat().map((node) => node.name)).toEqual(['1', '4', '5'])
  expect(noteApplied.mock.calls.flat()).toEqual([1, 3, 4, 5])
  expect(refused).toHaveBeenCalledOnce()
  // nothing is applied while the document is being reloaded; the new document already has changes 6 and 7
  applier.pause()
  for (const seq of [6, 7, 8]) applier.push(change(seq, { guid: id(seq), name: `${seq}` }))
  vi.runOnlyPendingTimers()
  expect(applied).toHaveLength(3)
  applier.resumeAfter(7)
  expect(applied.flat().map((node) => node.name)).toEqual(['1', '4', '5', '8'])
  applier.stop()
  applier.push(change(9, { guid: id(9) }))
  expect([applier.waiting, applied.length]).toEqual([0, 4])
})

test('holds back changes that would break the layer tree until they are valid', () => {
  const parents: Record<string, string> = { '1:2': '1:1', '1:3': '1:2', '1:6': '1:5' }
  const { engine, applied } = engineWith(parents)
  const noteApplied = vi.fn()
  const applier = new RemoteChangeApplier(engine, { noteApplied }, () => {})
  // 1:3 lies in 1:2, which lies in 1:1, so this move would close a loop. Only the name gets
  // through.
  applier.push(change(1, { guid: id(1), name: 'A', ...under(3) }))
  // 1:5 still contains 1:6, so its removal waits while the unrelated 1:7 passes.
  applier.push(change(2, { guid: id(5), phase: 'REMOVED' }, { guid: id(7), name: 'G' }))
  expect(applied.splice(0)).toEqual([[{ guid: id(1), name: 'A' }], [{ guid: id(7), name: 'G' }]])
  // a change doesn't count as applied while a part of it is held back
  expect(noteApplied).not.toHaveBeenCalled()
  // With 1:3 and 1:6 both under 1:9, the loop is gone and 1:5 is empty, so both held parts come
  // out together in one change.
  parents['1:3'] = '1:9'
  parents['1:6'] = '1:9'
  vi.runOnlyPendingTimers()
  expect(applied.splice(0)).toEqual([
    [
      { guid: id(1), ...under(3) },
      { guid: id(5), phase: 'REMOVED' },
    ],
  ])
  expect(noteApplied.mock.calls).toEqual([[1], [2]])
  // one move in a change can make another one valid
  applier.push(change(3, { guid: id(9), ...under(3) }, { guid: id(3), ...under(8) }))
  // 1:3 is still under 1:9, so the first move fails until the second has put 1:3 under 1:8. It is
  // therefore written last.
  expect(applied).toEqual([
    [
      { guid: id(3), ...under(8) },
      { guid: id(9), ...under(3) },
    ],
  ])
})
