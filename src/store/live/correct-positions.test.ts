/*
 * Plays simultaneous changes of two clients to a small document and checks which corrections this
 * client sends. The small builders below produce the messages. In the table, this client's changes
 * wait in UnacknowledgedChanges while ChangeMerger receives the other client's, and the node
 * changes in its merge entries are compared with the expected answer. One further test carries
 * saved positions over to a second merger, and the last one calls correctSimultaneousChanges
 * directly with a documented example.
 */
import { expect, test } from 'vitest'
import {
  ackIdForRepeat,
  createComputedFieldsEntry,
  KEEPS_PAGE_POSITIONS,
  MOVES_NOTHING_ON_PAGE,
  newDocumentMessage,
} from '../../shared/document/index.ts'
import { translation } from '../../shared/geometry/matrix.ts'
import {
  decodeMessage,
  encodeMessage,
  FIRST_PAGE_GUID,
  type Message,
  type NodeChange,
} from '../../shared/schema/index.ts'
import { correctSimultaneousChanges } from './correct-tree.ts'
import { ChangeMerger } from './merge.ts'
import { buildTree } from './room-tree.ts'
import { ownPositionsIn, UnacknowledgedChanges } from './unacknowledged-changes.ts'

const PAGE = 0
/**
 * Local IDs of the layers. START contains only FRAME and LAYER; NEW and INNER are created by the
 * cases that need them.
 */
const [LAYER, FRAME, NEW, INNER] = [1, 2, 3, 4]
const id = (localID: number) => (localID === PAGE ? FIRST_PAGE_GUID : { sessionID: 1, localID })
/**
 * The position orders siblings. The cases use '!', '"', '#' and '$', which follow each other in
 * character order, so a later one puts the layer further to the front. Without a transform next to
 * it, the stored coordinates stay the same and are now read relative to the new parent.
 */
const into = (parent: number, position = '!') => ({ parentIndex: { guid: id(parent), position } })
const at = (x: number, y: number) => ({ transform: translation(x, y) })
const change = (layer: number, fields: NodeChange): NodeChange => ({ guid: id(layer), ...fields })
/**
 * The given fields come last, so they can replace the default size of 50 by 50, as START does for
 * FRAME.
 */
const made = (layer: number, fields: NodeChange): NodeChange =>
  change(layer, { phase: 'CREATED', type: 'FRAME', size: { x: 50, y: 50 }, ...fields })
/**
 * Has no ackID, so it can count as a user's move of the layer.
 */
const moving = (...nodeChanges: NodeChange[]): Message => ({ nodeChanges })
/**
 * The ackID says that the layers stay where they are on the page, so the change doesn't count as a
 * move although it sets parents and transforms.
 */
const still = (...nodeChanges: NodeChange[]): Message => ({ ackID: MOVES_NOTHING_ON_PAGE, nodeChanges })

/**
 * FRAME is at 800 on the page and LAYER at 10, 10 inside it, so LAYER starts at 810, 10 on the
 * page. Most expected numbers follow from this.
 */
const START: Message = {
  nodeChanges: [
    ...newDocumentMessage().nodeChanges!,
    made(FRAME, { ...into(PAGE), ...at(800, 0), size: { x: 300, y: 300 } }),
    made(LAYER, { ...into(FRAME), ...at(10, 10) }),
  ],
}
/**
 * Wraps LAYER in NEW, which is 50 by 50 and at x, 10 in FRAME. LAYER gets 0, 0, so its sender must
 * have seen it at x, 10.
 */
const framed = (x: number) =>
  still(made(NEW, { ...into(FRAME, '"'), ...at(x, 10) }), change(LAYER, { ...into(NEW), ...at(0, 0) }))

/** Simultaneous changes by two clients, and the correction that must follow. */
interface Case {
  /** Earlier changes. All clients have received them by now, but some changes were made without knowing them. */
  before: Message[]
  /**
   * Still unacknowledged, so the service orders these after the other client's change.
   */
  mine: Message[]
  theirs: Message
  /**
   * The fields of the one correction expected for LAYER, with the transform relative to the parent
   * given here.
   */
  answer: NodeChange
}

// In the first case LAYER was moved to 30, 20 and NEW is at 10, 10, so the answer in NEW is 20,
// 10. In the second, 100, 20 would be 90, 10 in NEW, outside its 50 by 50, so LAYER returns to
// FRAME. Several cases put FRAME into NEW at 400, which keeps it at 800 on the page, and then back
// on the page without a transform. Its stored 400 is then 400 too small, which is why a LAYER
// taken out at 410 belongs at 810.
test.each<[string, Case]>([
  [
    'moved, and then framed by a user who hadn’t received the move',
    {
      before: [moving(change(LAYER, at(30, 20)))],
      mine: [moving(change(LAYER, into(FRAME, '#')))],
      theirs: framed(10),
      answer: { ...into(NEW), ...at(20, 10) },
    },
  ],
  [
    'moved outside of the new frame',
    {
      before: [moving(change(LAYER, at(100, 20)))],
      mine: [moving(change(LAYER, into(FRAME, '#')))],
      theirs: framed(10),
      answer: { ...into(FRAME, '#'), ...at(100, 20) },
    },
  ],
  [
    'moved out of a frame by a user who hadn’t received that the frame was moved',
    {
      before: [moving(change(LAYER, at(100, 20))), moving(change(FRAME, at(1000, 0)))],
      mine: [moving(change(LAYER, into(FRAME, '#')))],
      theirs: still(change(LAYER, { ...into(PAGE, '#'), ...at(900, 20) })),
      answer: { ...into(PAGE, '#'), ...at(900, 20) },
    },
  ],
  [
    'put into a frame that a user brought to the front without knowing that it had been framed',
    {
      before: [
        still(made(NEW, { ...into(PAGE), ...at(400, 0) }), change(FRAME, { ...into(NEW), ...at(400, 0) })),
        moving(change(FRAME, into(PAGE, '#'))),
      ],
      mine: [
        still(change(LAYER, { ...into(PAGE, '$'), ...at(810, 10) }), change(FRAME, { phase: 'REMOVED' })),
      ],
      theirs: moving(change(LAYER, { ...into(FRAME), ...at(40, 50) })),
      answer: { ...into(PAGE, '$'), ...at(840, 50) },
    },
  ],
  [
    'moved while another user framed it inside a deleted frame, which had been brought to the front',
    {
      before: [
        still(made(NEW, { ...into(PAGE), ...at(400, 0) }), change(FRAME, { ...into(NEW), ...at(400, 0) })),
        still(change(LAYER, { ...into(PAGE, '$'), ...at(810, 10) }), change(FRAME, { phase: 'REMOVED' })),
        moving(change(FRAME, into(PAGE, '#'))),
      ],
      mine: [moving(change(LAYER, at(850, 50)))],
      theirs: still(
        made(INNER, { ...into(FRAME), ...at(10, 10) }),
        change(LAYER, { ...into(INNER), ...at(0, 0) }),
      ),
      answer: { ...into(INNER), ...at(40, 40) },
    },
  ],
  [
    'moved and then brought to the front, while another user framed it',
    {
      before: [],
      mine: [moving(change(LAYER, at(30, 20))), moving(change(LAYER, into(FRAME, '#')))],
      theirs: framed(10),
      answer: { ...into(FRAME, '#'), ...at(30, 20) },
    },
  ],
  [
    'moved twice, and the first move is repeated by a client that framed the layer before',
    {
      before: [10, 30, 50].map((x) => moving(change(LAYER, at(x, 20)))),
      mine: [moving(change(LAYER, into(FRAME, '#')))],
      theirs: { ...framed(10), ackID: ackIdForRepeat(2) },
      answer: { ...into(FRAME, '#'), ...at(50, 20) },
    },
  ],
  [
    'moved out of a frame that was at a wrong position until this client corrected it',
    {
      before: [
        still(made(NEW, { ...into(PAGE), ...at(400, 0) }), change(FRAME, { ...into(NEW), ...at(400, 0) })),
        moving(change(FRAME, into(PAGE, '#'))),
      ],
      mine: [{ ackID: KEEPS_PAGE_POSITIONS, nodeChanges: [change(FRAME, { ...into(NEW), ...at(400, 0) })] }],
      theirs: still(change(LAYER, { ...into(PAGE, '$'), ...at(410, 10) })),
      answer: { ...into(PAGE, '$'), ...at(810, 10) },
    },
  ],
  [
    'moved out of a frame that was at a wrong position until another client corrected it',
    {
      before: [
        still(made(NEW, { ...into(PAGE), ...at(400, 0) }), change(FRAME, { ...into(NEW), ...at(400, 0) })),
        moving(change(FRAME, into(PAGE, '#'))),
      ],
      mine: [still(change(LAYER, { ...into(PAGE, '$'), ...at(410, 10) }))],
      theirs: { ackID: KEEPS_PAGE_POSITIONS, nodeChanges: [change(FRAME, { ...into(NEW), ...at(400, 0) })] },
      answer: { ...into(PAGE, '$'), ...at(810, 10) },
    },
  ],
  [
    'put into a frame that another user had put into the layer, and that is deleted here',
    {
      before: [
        still(change(LAYER, { ...into(PAGE), ...at(810, 10) })),
        still(change(FRAME, { ...into(LAYER), ...at(-10, -10) })),
      ],
      mine: [still(change(FRAME, { phase: 'REMOVED' }))],
      theirs: still(change(LAYER, { ...into(FRAME), ...at(10, 10) })),
      answer: { ...into(PAGE), ...at(810, 10) },
    },
  ],
  [
    'moved in a frame that another user deleted and restored, and that was brought to the front here',
    {
      before: [
        still(made(NEW, { ...into(PAGE), ...at(400, 0) }), change(FRAME, { ...into(NEW), ...at(400, 0) })),
        still(change(LAYER, { ...into(PAGE, '$'), ...at(810, 10) }), change(FRAME, { phase: 'REMOVED' })),
      ],
      mine: [
        moving(change(LAYER, at(30, 20))),
        moving(change(FRAME, into(NEW, '#'))),
        { ackID: KEEPS_PAGE_POSITIONS, nodeChanges: [change(LAYER, { ...into(PAGE, '$'), ...at(830, 20) })] },
      ],
      theirs: still(
        made(FRAME, { ...into(PAGE), ...at(800, 0), size: { x: 300, y: 300 } }),
        change(LAYER, { ...into(FRAME), ...at(10, 10) }),
      ),
      answer: { ...into(FRAME), ...at(30, 20) },
    },
  ],
  [
    'moved in a frame that was put into another one, while this client undoes the opposite move',
    {
      before: [
        still(made(NEW, { ...into(PAGE), ...at(400, 0) })),
        moving(change(FRAME, { ...into(NEW), ...at(400, 0) })),
        moving(change(NEW, { ...into(FRAME), ...at(-400, 0) })),
      ],
      mine: [
        { ackID: KEEPS_PAGE_POSITIONS, nodeChanges: [change(NEW, { ...into(PAGE), ...at(400, 0) })] },
        still(change(LAYER, { ...into(PAGE, '$'), ...at(810, 10) })),
      ],
      theirs: moving(change(LAYER, at(30, 20))),
      answer: { ...into(PAGE, '$'), ...at(830, 20) },
    },
  ],
])('a layer stays where the last user to move it saw it: %s', async (_, { before, mine, theirs, answer }) => {
  // This client's changes are numbered from 1 in the order in which they were made. The order
  // matters, because a later change can replace the position from an earlier one.
  const waiting = new UnacknowledgedChanges()
  for (const [i, message] of mine.entries()) waiting.add(i + 1, [encodeMessage(message)])
  // The history holds START and the earlier changes, but not the change being merged. That one
  // gets the next number, with START counting as 0. The case with ackIdForRepeat(2) relies on
  // this: it repeats the move to 30, not the latest one to 50.
  const entries = await new ChangeMerger(waiting, () => {}).mergeChange(
    encodeMessage(theirs),
    async () => [START, ...before],
    true,
    undefined,
    before.length + 1,
  )
  // Entries of other kinds are ignored, since only merge entries carry corrections.
  const answers = entries.flatMap(({ kind, message }) =>
    kind === 'merge' ? (decodeMessage(message).nodeChanges ?? []) : [],
  )
  // Comparing the whole list also proves that no other layer is corrected and that LAYER is
  // corrected once.
  expect(answers).toEqual([change(LAYER, answer)])
})

test('a layer keeps the position a colleague gave it in its former frame, even after a restart', async () => {
  // This client takes LAYER out of FRAME and keeps it at 810, 10 on the page.
  const taken = encodeMessage(still(change(LAYER, { ...into(PAGE, '#'), ...at(810, 10) })))
  const waiting = new UnacknowledgedChanges()
  waiting.add(1, [taken])
  const first = new ChangeMerger(waiting, () => {})
  // The colleague still sees LAYER in FRAME and moves it to 30, 20 there, which is 830, 20 on the
  // page.
  const moved = encodeMessage(moving(change(LAYER, at(30, 20))))
  const [answer] = await first.mergeChange(moved, async () => [START], true, undefined, 1)
  // After the restart, the waiting changes are added again, now followed by the answer that the
  // first merger produced.
  const again = new UnacknowledgedChanges()
  again.add(1, [taken])
  again.add(2, [answer!.message])
  const second = new ChangeMerger(again, () => {})
  // The second merger hasn't seen the colleague's move. It gets the positions that the first one
  // saved, and the history loaded below doesn't contain that move either.
  second.restoreSaved({}, [], first.positionsToSave)
  second.acknowledge(1, 2)
  const entries = await second.mergeChange(
    encodeMessage(framed(30)),
    async () => [START, decodeMessage(taken)],
    true,
    undefined,
    3,
  )
  const answers = entries.flatMap(({ kind, message }) =>
    kind === 'merge' ? (decodeMessage(message).nodeChanges ?? []) : [],
  )
  // NEW is at 30, 10 in FRAME, so the colleague's 30, 20 becomes 0, 10 in it. The 0, 0 from the
  // framing change would lose the 10 that the layer was moved down.
  expect(answers).toEqual([change(LAYER, { ...into(NEW), ...at(0, 10) })])
})

test('the example in the comment of `correctPositions` is true', () => {
  const [card, photo, badge, corner] = [1, 2, 3, 4]
  // Sets the width only, as all layers resized here are 100 high.
  const wide = (x: number) => ({ size: { x, y: 100 } })
  const start: Message = {
    nodeChanges: [
      ...newDocumentMessage().nodeChanges!,
      made(card, { ...into(PAGE), ...at(500, 0), ...wide(200) }),
      made(photo, { ...into(card), ...at(10, 0), ...wide(180) }),
      made(badge, { ...into(card, '"'), ...at(20, 0) }),
    ],
  }
  // Corner is at 15 and the badge at 5 in it, so the badge stays at 20 in the card. The entry in
  // itemChanges marks the photo's new width as computed by layout. Without it, both widths would
  // count as chosen by users and there would be no size to correct.
  const ben = [
    still(
      made(corner, { ...into(card, '#'), ...at(15, 0) }),
      change(badge, { ...into(corner), ...at(5, 0) }),
    ),
    {
      nodeChanges: [change(card, wide(240)), change(photo, wide(220))],
      itemChanges: [createComputedFieldsEntry(id(photo), { fields: ['size'] })],
    },
  ]
  // Both changes are made without knowing about the corner frame or the wider card, so 30 is meant
  // relative to the card.
  const ada = [moving(change(badge, at(30, 0))), moving(change(photo, wide(150)))]
  // The two changes of the other side are numbered 1 and 2, so the last number is 2.
  const { messages } = correctSimultaneousChanges({
    treeAtService: buildTree([start]),
    otherChanges: ben,
    lastServiceSeq: 2,
    ownChanges: ada,
    ownPositions: ownPositionsIn(ada.map((positions) => ({ positions }))),
  })
  // The photo comes first because it has fewer ancestors than the badge, which is inside the
  // corner frame. Its correction has no parent or position, since only its size is wrong. The
  // ackID of the messages isn't compared.
  expect(messages.flatMap(({ nodeChanges }) => nodeChanges)).toEqual([
    change(photo, wide(190)),
    change(badge, { ...into(corner), ...at(15, 0) }),
  ])
})
