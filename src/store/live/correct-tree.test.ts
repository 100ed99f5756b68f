/*
 * Checks that correcting two users' simultaneous changes looks layers up by key and doesn't
 * iterate over the room's tree, which would take longer as the document grows.
 */
import { expect, test } from 'vitest'
import { newDocumentMessage } from '../../shared/document/index.ts'
import { FIRST_PAGE_GUID, type Message, type NodeChange } from '../../shared/schema/index.ts'
import { correctSimultaneousChanges } from './correct-tree.ts'
import { buildTree } from './room-tree.ts'
import { ownPositionsIn } from './unacknowledged-changes.ts'

const id = (localID: number) => ({ sessionID: 1, localID })
const at = (position: string): NodeChange => ({ parentIndex: { guid: FIRST_PAGE_GUID, position } })
/**
 * The local ID doubles as the position, so layers 1, 2 and 3 start in the order '1', '2', '3'.
 */
const made = (localID: number): NodeChange => ({
  guid: id(localID),
  phase: 'CREATED',
  type: 'FRAME',
  ...at(String(localID)),
})

test('a colleague’s change among reordered layers costs the same in a large document', () => {
  const start: Message = { nodeChanges: [...newDocumentMessage().nodeChanges!, made(1), made(2), made(3)] }
  const room = buildTree([start])
  // Replaced only after `buildTree` has returned. Spreading or looping over this map now fails the
  // test, while `get` still works.
  room.tree[Symbol.iterator] = () => {
    throw new Error('went through the whole document')
  }
  const mine: Message[] = [{ nodeChanges: [{ guid: id(1), ...at('9') }] }]
  const theirs: Message[] = [{ nodeChanges: [made(4), { guid: id(2), ...at('8') }] }]
  const places = ownPositionsIn(mine.map((each) => ({ positions: each })))
  const { messages, reasserts, tree } = correctSimultaneousChanges({
    treeAtService: room,
    otherChanges: theirs,
    lastServiceSeq: 1,
    ownChanges: mine,
    ownPositions: places,
  })
  // The sides place different layers at different positions, all on the existing page, so nothing
  // needs correcting.
  expect([messages, reasserts]).toEqual([[], []])
  expect(['1:1', '1:2', '1:4'].map((key) => tree.get(key)?.position)).toEqual(['9', '8', '4'])
})
