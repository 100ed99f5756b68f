/*
 * Builds two synthetic documents as messages with node changes. One extends a generated page with
 * two prototype screens, and the other creates a whole document with a grid of linked screens. In
 * both, a local `add` function collects the nodes and gives each one a position after the previous
 * one, so the order of the calls decides the order of siblings. The exported ids and button
 * positions describe the first document, and code that presents or clicks it relies on them.
 */
import {
  type GUID,
  keyAfter,
  type Message,
  type NodeChange,
  type PrototypeAction,
  type PrototypeInteraction,
  type TransitionType,
} from '../../src/shared/schema/index.ts'
import { generateDocument } from '../generate-document.ts'

/**
 * The layers added here have a session number of their own, so small local ids such as 1 and 2
 * can't clash with ids from other sessions.
 */
const SESSION = 2 ** 21
/**
 * The same ids in text form, such as 2097152:1 for the list. They must agree with the numbers that
 * are passed to `screen` below.
 */
export const [LIST, DETAILS, MENU] = [1, 2, 3].map((id) => `${SESSION}:${id}`) as [string, string, string]
/**
 * Horizontal positions of the buttons in the list's header. Each button starts the transition that it is named after.
 */
export const BUTTONS = { push: 30, dissolve: 90, smart: 150, slide: 210 } as const
const ROWS = 400
const WIDTH = 1000

const guid = (localID: number): GUID => ({ sessionID: SESSION, localID })

/**
 * Returns a large page with a prototype: a long list with 1,600 layers, and a second screen that contains some of the
 * same rows.
 */
export function createPrototypeDocument(layerCount: number): Message {
  const message = generateDocument({ layers: layerCount })
  const page = message.nodeChanges!.find(({ type, internalOnly }) => type === 'CANVAS' && !internalOnly)!
    .guid!
  const nodes: NodeChange[] = []
  // Automatic ids start at 100, which leaves the low numbers to the screens with fixed ids.
  let next = 100
  // Starts at the last printable ASCII character, so the new positions sort after keys that begin
  // with a lower one. All parents share this one sequence, which is enough because only the order
  // among siblings matters.
  let last = '~'
  const add = (parent: GUID, id: number | null, box: number[], fields: Partial<NodeChange>) => {
    last = keyAfter(last)
    const [x = 0, y = 0, width = 0, height = 0] = box
    const own = guid(id ?? next++)
    // `fields` can replace the defaults above it, but not the id and the parent, which are set
    // after it.
    nodes.push({
      phase: 'CREATED',
      type: 'ROUNDED_RECTANGLE',
      size: { x: width, y: height },
      transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
      ...fields,
      guid: own,
      parentIndex: { guid: parent, position: last },
    })
    return own
  }
  const fill = (r: number, g: number, b: number) => [{ type: 'SOLID' as const, color: { r, g, b, a: 1 } }]
  // A link leads either back or to the details screen. Its id comes from the same counter as the
  // layers' ids, so the two never coincide.
  const goes = (transitionType: TransitionType, back = false): PrototypeInteraction[] => {
    const action: PrototypeAction = { transitionType, transitionDuration: 0.4, easingType: 'INOUT_CUBIC' }
    const to: PrototypeAction = back
      ? { connectionType: 'BACK' }
      : { connectionType: 'INTERNAL_NODE', navigationType: 'NAVIGATE', transitionNodeID: guid(2) }
    return [{ id: guid(next++), event: { interactionType: 'ON_CLICK' }, actions: [{ ...action, ...to }] }]
  }
  // Row 3 of the list, with an indent of 20 and a gap of 30, is at y = 170 and measures 960 by 24.
  // On the details screen, with 60 and 16, it is at y = 128 and measures 880 by 10. Names and
  // texts depend only on `i`, so both screens have a matching row.
  const rows = (screen: GUID, count: number, indent: number, gap: number) => {
    for (let i = 0; i < count; i++) {
      const row = add(screen, null, [indent, 80 + i * gap, WIDTH - 2 * indent, gap - 6], {
        type: 'FRAME',
        name: `Row ${i}`,
        cornerRadius: 8,
        fillPaints: fill(1, 1, 1),
      })
      add(row, null, [8, 3, 24, 24], {
        type: 'ELLIPSE',
        name: 'Picture',
        fillPaints: fill((i % 7) / 7, 0.5, 0.8),
      })
      const word = { type: 'TEXT' as const, fontSize: 13, fillPaints: fill(0.1, 0.1, 0.1) }
      add(row, null, [44, 6, 300, 18], {
        ...word,
        name: 'Title',
        textData: { characters: `Coffee number ${i}` },
      })
      add(row, null, [400, 6, 200, 18], {
        ...word,
        name: 'Price',
        textData: { characters: `${i * 3} pounds` },
      })
    }
  }
  const screen = (id: number, height: number, more: Partial<NodeChange> = {}) =>
    add(page, id, [id * 2000, -20_000, WIDTH, height], {
      type: 'FRAME',
      name: `Screen ${id}`,
      fillPaints: fill(0.95, 0.95, 0.97),
      ...more,
    })
  // 80 + 400 * 30 makes the list 12,080 high, far more than the 900 of the view, so there is
  // enough to scroll.
  const list = screen(1, 80 + ROWS * 30)
  rows(list, ROWS, 20, 30)
  // Added after the rows, so that its position puts it in front of them when they scroll beneath
  // it.
  const header = add(list, null, [0, 0, WIDTH, 60], {
    type: 'FRAME',
    name: 'Header',
    fillPaints: fill(0.2, 0.3, 0.9),
    scrollBehavior: 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME',
  })
  const kinds: [number, TransitionType][] = [
    [BUTTONS.push, 'PUSH_FROM_RIGHT'],
    [BUTTONS.dissolve, 'DISSOLVE'],
    [BUTTONS.smart, 'SMART_ANIMATE'],
    [BUTTONS.slide, 'SLIDE_FROM_RIGHT'],
  ]
  // `x` is the middle of a button: the one at 30 reaches from 10 to 50. A click at exactly this
  // position therefore hits it.
  for (const [x, type] of kinds)
    add(header, null, [x - 20, 10, 40, 40], { fillPaints: fill(1, 1, 1), prototypeInteractions: goes(type) })
  // repeat the list's first 50 rows at other positions, so that the transition animates them. All are visible, with
  // four layers each
  const details = screen(2, 900, { prototypeInteractions: goes('INSTANT_TRANSITION', true) })
  // The last row ends at 80 + 49 * 16 + 10 = 874, just inside the screen's height of 900.
  rows(details, 50, 60, 16)
  return { ...message, nodeChanges: [...message.nodeChanges!, ...nodes] }
}

/** Returns a document with a map of an application: rows of screens, each with three buttons that lead to others. */
export function createLinkedDocument(linkCount: number): Message {
  const nodes: NodeChange[] = []
  const each = 3
  // `linkCount` must be a multiple of 3. This number is also the divisor for the targets below,
  // and a fraction would lead to ids that aren't whole numbers.
  const screens = linkCount / each
  const place = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
  const page = { sessionID: 0, localID: 1 }
  let last = ' '
  const add = (id: number, parent: GUID, fields: Partial<NodeChange>) => {
    last = keyAfter(last)
    nodes.push({ phase: 'CREATED', ...fields, guid: guid(id), parentIndex: { guid: parent, position: last } })
  }
  for (let i = 0; i < screens; i++) {
    // Each screen takes four ids in a row, its own and those of its three buttons. Screen 2 has 9,
    // and its buttons have 10 to 12.
    const home = 1 + i * (each + 1)
    const [x, y] = [(i % 10) * 140, Math.floor(i / 10) * 90]
    add(home, page, { type: 'FRAME', name: `Screen ${i}`, size: { x: 90, y: 60 }, transform: place(x, y) })
    for (let j = 0; j < each; j++) {
      // Spreads the targets over the map. With 30 screens, button 1 of screen 2 leads to (14 + 13
      // + 1) % 30 = 28, whose id is 113.
      const target = guid(1 + ((i * 7 + j * 13 + 1) % screens) * (each + 1))
      add(home + j + 1, guid(home), {
        type: 'ROUNDED_RECTANGLE',
        size: { x: 60, y: 12 },
        transform: place(15, 8 + j * 16),
        prototypeInteractions: [
          {
            id: guid(100_000 + i * each + j),
            event: { interactionType: 'ON_CLICK' },
            actions: [
              { connectionType: 'INTERNAL_NODE', navigationType: 'NAVIGATE', transitionNodeID: target },
            ],
          },
        ],
      })
    }
  }
  const document = { sessionID: 0, localID: 0 }
  return {
    type: 'NODE_CHANGES',
    sessionID: 0,
    ackID: 0,
    nodeChanges: [
      { phase: 'CREATED', guid: document, type: 'DOCUMENT', name: 'Document' },
      {
        phase: 'CREATED',
        guid: page,
        type: 'CANVAS',
        name: 'Page',
        parentIndex: { guid: document, position: '!' },
      },
      ...nodes,
    ],
  }
}
