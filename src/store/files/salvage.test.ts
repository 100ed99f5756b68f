/*
 * Checks how a document is rebuilt when changes in its middle are lost. Each case hands
 * `acrossGap` a new document, the changes before the gap and those after it; the lost ones are
 * simply left out. The table of cases compares which layers survive and under which parent, the
 * last test where a recreated frame lies and how large it is.
 */
import { expect, test } from 'vitest'
import { newDocumentMessage } from '../../shared/document/index.ts'
import { type GUID, type Message, type NodeChange, parseGuid } from '../../shared/schema/index.ts'
import { acrossGap } from './salvage.ts'

const id = (localID: number): GUID => ({ sessionID: 7, localID })
const PAGE = parseGuid('0:1')
const changes = (...nodeChanges: NodeChange[]): Message => ({ nodeChanges })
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

/** Each layer's parent, of the layers that sessions made. */
function tree(sound: Message[], later: Message[]) {
  const { nodes } = acrossGap(newDocumentMessage(), sound, later)
  const places = [...nodes].filter(([key]) => key.startsWith('7:'))
  // Only `localID` is kept, so a parent of 1 can be the page 0:1 or the layer 7:1. Where two
  // layers lie in each other, 7:1 moves to the page and 7:2 stays in 7:1, yet both show 1.
  return Object.fromEntries(places.map(([key, { parentIndex: at }]) => [key, at && at.guid.localID]))
}

// In the undo case one message deleted 7:1 and 7:2, so a change to 7:2 restores both, while 7:3
// went in a message of its own and stays deleted.
test.each<[string, Message[], Message[], Record<string, number>]>([
  ['a frame that others were drawn into', [], [changes(made(2, id(1)))], { '7:1': 1, '7:2': 1 }],
  ['a text that was typed on', [], [changes({ guid: id(1), ...text('Hi') })], { '7:1': 1 }],
  ['nothing that is left empty', [], [changes(made(2, id(1))), removed(2)], {}],
  [
    'what an undo had brought back',
    [changes(made(1, PAGE), made(2, id(1)), made(3, PAGE)), removed(3), removed(1, 2)],
    [changes({ guid: id(2), opacity: 0.5 })],
    { '7:1': 1, '7:2': 1 },
  ],
  [
    'a layer whose way out of a deleted frame is lost',
    [changes(made(1, PAGE), made(2, id(1)))],
    [removed(1)],
    { '7:2': 1 },
  ],
  [
    'layers that lie in each other without the lost move',
    [changes(made(1, PAGE), made(2, id(1)))],
    [changes(moved(1, id(2)))],
    { '7:1': 1, '7:2': 1 },
  ],
])('%s is found again behind a lost change', (_name, sound, later, expected) => {
  expect(tree(sound, later)).toEqual(expected)
})

test('a frame found again lies beside the page’s other layers, as large as what is in it', () => {
  const far = made(9, PAGE, { transform: { m00: 1, m01: 0, m02: 500, m10: 0, m11: 1, m12: 40 } })
  const { nodes } = acrossGap(newDocumentMessage(), [changes(far)], [changes(made(2, id(1)))])
  // The far layer ends at 500 + 10, and 100 more gives 610.
  expect(nodes.get('7:1')).toMatchObject({
    type: 'FRAME',
    transform: { m02: 610, m12: 40 },
    size: { x: 10, y: 10 },
  })
})
