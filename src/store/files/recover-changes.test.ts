/*
 * Checks how a document is put together when a stretch of its change history is missing. Each case
 * starts from a new document and passes two lists of messages, those from before the gap and those
 * from after it. The later ones refer to layers or moves that neither list contains, and the
 * expected result shows what has to be inferred from them.
 */
import { expect, test } from 'vitest'
import { newDocumentMessage } from '../../shared/document/index.ts'
import { type GUID, type Message, type NodeChange, parseGuid } from '../../shared/schema/index.ts'
import { applyChangesAcrossGap } from './recover-changes.ts'

const id = (localID: number): GUID => ({ sessionID: 7, localID })
const PAGE = parseGuid('0:1')
const changes = (...nodeChanges: NodeChange[]): Message => ({ nodeChanges })
/**
 * `more` is spread last, so it can replace any default. The size of 10 by 10 matters to the last
 * test, which calculates with it.
 */
const made = (localID: number, parent: GUID, more: NodeChange = {}): NodeChange => ({
  guid: id(localID),
  phase: 'CREATED',
  type: 'RECTANGLE',
  parentIndex: { guid: parent, position: '!' },
  size: { x: 10, y: 10 },
  ...more,
})
const moved = (localID: number, parent: GUID): NodeChange => ({
  guid: id(localID),
  parentIndex: { guid: parent, position: '!' },
})
const removed = (...localIDs: number[]) =>
  changes(...localIDs.map((localID): NodeChange => ({ guid: id(localID), phase: 'REMOVED' })))
const text = (characters: string): NodeChange => ({ textData: { characters } })

/** Returns the parent of each layer that the edit session with the number 7 created. */
function tree(sound: Message[], later: Message[]) {
  const { nodes } = applyChangesAcrossGap(newDocumentMessage(), sound, later)
  // Keys that start with `7:` leave out the nodes that the new document brings along. Only the
  // local half of the parent's id is kept, so 1 stands for the page `0:1` as well as for layer
  // `7:1`.
  const places = [...nodes].filter(([key]) => key.startsWith('7:'))
  return Object.fromEntries(places.map(([key, { parentIndex: at }]) => [key, at && at.guid.localID]))
}

// The columns are the name, the changes before the gap, those after it, and the expected parents.
// In the undo case, the later edit of `7:2` shows that it exists again, so `7:1`, removed in the
// same message, returns too, while `7:3`, removed separately, stays away.
test.each<[string, Message[], Message[], Record<string, number>]>([
  ['a frame into which layers were drawn later', [], [changes(made(2, id(1)))], { '7:1': 1, '7:2': 1 }],
  ['a text that was edited later', [], [changes({ guid: id(1), ...text('Hi') })], { '7:1': 1 }],
  ['no frame that ends up empty', [], [changes(made(2, id(1))), removed(2)], {}],
  [
    'a layer that undo had restored',
    [changes(made(1, PAGE), made(2, id(1)), made(3, PAGE)), removed(3), removed(1, 2)],
    [changes({ guid: id(2), opacity: 0.5 })],
    { '7:1': 1, '7:2': 1 },
  ],
  [
    'a layer that was moved out of a deleted frame by the lost change',
    [changes(made(1, PAGE), made(2, id(1)))],
    [removed(1)],
    { '7:2': 1 },
  ],
  [
    'layers that would be inside each other without the lost move',
    [changes(made(1, PAGE), made(2, id(1)))],
    [changes(moved(1, id(2)))],
    { '7:1': 1, '7:2': 1 },
  ],
])('%s: recovered after a lost change', (_name, sound, later, expected) => {
  expect(tree(sound, later)).toEqual(expected)
})

test('a recovered frame is next to the page’s other layers, and as large as its contents', () => {
  // The layer spans x from 500 to 510, and the recovered frame is expected at 610, which is 100
  // further right with the same top of 40.
  const far = made(9, PAGE, { transform: { m00: 1, m01: 0, m02: 500, m10: 0, m11: 1, m12: 40 } })
  const { nodes } = applyChangesAcrossGap(newDocumentMessage(), [changes(far)], [changes(made(2, id(1)))])
  expect(nodes.get('7:1')).toMatchObject({
    type: 'FRAME',
    transform: { m02: 610, m12: 40 },
    size: { x: 10, y: 10 },
  })
})
