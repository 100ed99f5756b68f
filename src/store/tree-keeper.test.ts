/*
 * Sends a move and a deletion of the same nested layer through one repairer, in either order. The
 * entries returned for each message join the history used to check the next one. Replaying that
 * history must remove the frame, but keep the inner layer unless the deleting editor knew of the
 * move.
 */
import { expect, test } from 'vitest'
import { NodeTable, newDocumentMessage } from '../shared/document/index.ts'
import {
  decodeMessage,
  encodeMessage,
  FIRST_PAGE_GUID,
  type GUID,
  type Message,
  type NodeChange,
} from '../shared/schema/index.ts'
import { type JournalEntryInput, TreeRepairer } from './tree-keeper.ts'

const [FRAME, INNER] = [1, 2].map((localID): GUID => ({ sessionID: 1, localID })) as [GUID, GUID]
const change = (sessionID: number, ...nodeChanges: NodeChange[]): Message => ({
  type: 'NODE_CHANGES',
  sessionID,
  ackID: 0,
  nodeChanges,
})
const under = (guid: GUID) => ({ parentIndex: { guid, position: '!' } })
const start = newDocumentMessage()
start.nodeChanges!.push(
  { guid: FRAME, phase: 'CREATED', type: 'FRAME', ...under(FIRST_PAGE_GUID) },
  { guid: INNER, phase: 'CREATED', type: 'FRAME', name: 'Inner', ...under(FRAME) },
)
const move = change(20, { guid: INNER, ...under(FIRST_PAGE_GUID) })
const deletion = change(21, { guid: INNER, phase: 'REMOVED' }, { guid: FRAME, phase: 'REMOVED' })

// The number counts the latest entries that the second editor lacked. Even with 0, moving a
// deleted layer shows that its deletion wasn't received, so the layer stays.
test.each([
  ['the move', [move, deletion], 1, true],
  ['the deletion', [deletion, move], 1, true],
  ['the deletion', [deletion, move], 0, true],
  ['the move, which is known,', [move, deletion], 0, false],
] as const)(
  'a layer that somebody takes out of a frame while another deletes that stays, %s first (%#)',
  async (_, both, unseen, stays) => {
    // Without a `sessionStarted` call, neither session skips the check.
    const keeper = new TreeRepairer()
    const changes: Message[] = []
    for (const [i, message] of both.entries()) {
      const entry = { sessionID: message.sessionID!, message: encodeMessage(message) } as JournalEntryInput
      // Read before the current message is added to `changes`, so it holds only earlier entries.
      const kept = async () => ({
        start: encodeMessage(start),
        changes: changes.map((each) => encodeMessage(each)),
      })
      // `withRepairs` would otherwise return the unrepaired entry and hide the error.
      const fail = (error: unknown) => {
        throw error
      }
      const entries = await keeper.withRepairs(entry, message, kept, fail, i === 0 ? 0 : unseen)
      changes.push(...entries.map((each) => decodeMessage(each.message)))
    }
    const table = NodeTable.fromMessage(start)
    for (const each of changes) table.apply(each)
    expect(table.get(FRAME)).toBeUndefined()
    expect(table.get(INNER)?.parentIndex?.guid).toEqual(stays ? FIRST_PAGE_GUID : undefined)
  },
)
