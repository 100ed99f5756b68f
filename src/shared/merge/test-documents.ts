// Small documents and random edits like those of users, for tests of merging.
import { NodeTable, newDocumentMessage } from '../document/index.ts'
import { type GuidText, guidKey, keyAfter, type NodeChange, parseGuid } from '../schema/index.ts'
import { groupByParent, parentKeyOf } from './merged-document.ts'

export const id = parseGuid
/**
 * Spreads the overrides after the defaults but before `parentIndex`, so a caller can replace the
 * type or the name, while the parent and position always come from the arguments.
 */
export const createTestNode = (
  key: GuidText,
  parent: GuidText,
  position: string,
  overrides: NodeChange = {},
): NodeChange => ({
  guid: id(key),
  phase: 'CREATED',
  type: 'FRAME',
  name: key,
  ...overrides,
  parentIndex: { guid: id(parent), position },
})

export const cloneWithChanges = (table: NodeTable, ...nodeChanges: NodeChange[]): NodeTable => {
  const copy = table.clone()
  copy.apply({ nodeChanges })
  return copy
}
/**
 * Names just the given keys and does not look for children, so the caller has to list a whole
 * subtree itself.
 */
export const createRemovals = (...keys: GuidText[]): NodeChange[] =>
  keys.map((key) => ({ guid: id(key), phase: 'REMOVED' }))

/**
 * `createTestDocument` uses both ids as parents without creating them, so `newDocumentMessage()`
 * has to supply these nodes.
 */
const PAGE = '0:1'
const ASSETS = '0:2'

/**
 * Creates a document with two frames, which contain a group, a text and an instance, and a collection of two variables.
 */
export function createTestDocument(): NodeTable {
  const table = NodeTable.fromMessage(newDocumentMessage())
  const frames = ['1:10', '1:20'] as const
  // Both variables lie beside their collection under `ASSETS`, even at the same position, and
  // belong to it only through `variableSetID`.
  table.apply({
    nodeChanges: [
      createTestNode('1:1', PAGE, '!', { type: 'SYMBOL' }),
      createTestNode('1:2', '1:1', '!', { type: 'TEXT', textData: { characters: 'Button' } }),
      ...frames.flatMap((frame, i) => {
        // Child 1 of the first frame is 1:11 and child 5 of the second is 1:25. `n` has to stay
        // below 10, or the ids of the first frame would run into those of the second.
        const child = (n: number) => `1:${10 * (i + 1) + n}` as GuidText
        return [
          createTestNode(frame, PAGE, '#$'[i], { size: { x: 300, y: 300 } }),
          createTestNode(child(1), frame, '!', { resizeToFit: true, size: { x: 10, y: 10 } }),
          createTestNode(child(2), child(1), '!', { type: 'ELLIPSE' }),
          createTestNode(child(3), child(1), '"', { type: 'ROUNDED_RECTANGLE' }),
          createTestNode(child(4), frame, '"', { type: 'TEXT', textData: { characters: 'Hello' } }),
          createTestNode(child(5), frame, '#', { type: 'INSTANCE', symbolData: { symbolID: id('1:1') } }),
        ]
      }),
      createTestNode('1:30', ASSETS, '!', {
        type: 'VARIABLE_SET',
        variableSetModes: [{ id: id('1:39'), name: 'Light' }],
      }),
      ...(['1:31', '1:32'] as const).map((key) =>
        createTestNode(key, ASSETS, '"', { type: 'VARIABLE', variableSetID: { guid: id('1:30') } }),
      ),
    ],
  })
  return table
}

type Random = () => number

/** Types to which a layer can be converted while it remains the same layer. */
const CONVERTIBLE_TYPES: Readonly<Record<string, NodeChange['type']>> = {
  FRAME: 'SYMBOL',
  ROUNDED_RECTANGLE: 'VECTOR',
  ELLIPSE: 'VECTOR',
  INSTANCE: 'FRAME',
}

/** Returns a copy of a document after random edits, each of which is valid. New nodes get ids of the given session. */
export function cloneWithRandomEdits(
  table: NodeTable,
  sessionID: number,
  random: Random,
  editCount: number,
): NodeTable {
  const copy = table.clone()
  // Numbers new nodes and new variable modes alike, so their ids don't collide within a call. Two
  // calls on the same document need different sessions, or both start again at 1.
  let made = 0
  // Needs a list that isn't empty and a `random` that stays below 1, otherwise the index falls
  // outside the list.
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]
  const create = (parent: GuidText, more: NodeChange) => {
    const key = `${sessionID}:${++made}` as GuidText
    copy.apply({ nodeChanges: [createTestNode(key, parent, lastIn(parent), more)] })
    return key
  }
  // Reads the copy as it is now, so nodes that are moved one after the other line up behind each
  // other. A parent without children starts from `keyAfter('')`.
  const lastIn = (parent: GuidText) => {
    const positions = [...copy.nodes.values()].filter((each) => parentKeyOf(each) === parent)
    return keyAfter(
      positions
        .map((each) => each.parentIndex!.position!)
        .sort()
        .at(-1) ?? '',
    )
  }
  const move = (key: GuidText, parent: GuidText) =>
    copy.apply({
      nodeChanges: [
        {
          guid: id(key),
          parentIndex: { guid: id(parent), position: lastIn(parent) },
          transform: { m00: 1, m01: 0, m02: Math.round(random() * 99), m10: 0, m11: 1, m12: 0 },
        },
      ],
    })
  for (let i = 0; i < editCount; i++) {
    // Grouped anew for each edit, because earlier ones may have moved, added or removed nodes.
    const children = groupByParent(copy.nodes)
    // A set also visits keys that are added while it is looped over, so this reaches all
    // descendants, parents first: 1:10 at the start gives itself, then 1:11, 1:14 and 1:15, then
    // 1:12 and 1:13.
    const below = (top: GuidText) => {
      const found = new Set([top])
      for (const key of found) for (const child of children.get(key) ?? []) found.add(child)
      return [...found]
    }
    const layers = [...copy.nodes.values()].filter(({ type }) => type !== 'DOCUMENT' && type !== 'CANVAS')
    if (layers.length === 0) break
    const layer = pick(layers)
    const key = guidKey(layer.guid!)
    const frames = layers.filter(({ type }) => type === 'FRAME').map(({ guid }) => guidKey(guid!))
    const homes = [PAGE, ...frames] as GuidText[]
    const isAsset = parentKeyOf(layer) === ASSETS
    // A move has two of the eleven cases and is thus twice as likely as any other edit. An edit
    // that doesn't suit the picked layer is skipped but still counts towards `editCount`.
    switch (Math.floor(random() * 11)) {
      case 0:
        copy.apply({ nodeChanges: [{ guid: layer.guid, opacity: Math.floor(random() * 4) / 4 }] })
        break
      case 1:
        copy.apply({ nodeChanges: [{ guid: layer.guid, name: `${sessionID} ${i}` }] })
        break
      case 2:
      case 3: {
        const home = pick(homes)
        // `below` includes the layer itself, so it can land neither in itself nor in a descendant,
        // which would close a loop of parents.
        if (!isAsset && !below(key).includes(home)) move(key, home)
        break
      }
      case 4:
        // Reversed, so that children are removed before the parents that hold them.
        copy.apply({ nodeChanges: createRemovals(...below(key).reverse()) })
        break
      case 5: {
        const parent = parentKeyOf(layer)!
        if (layer.type !== 'FRAME') break
        // The children have to leave before the frame is removed, or their parent would be gone.
        for (const child of children.get(key) ?? []) move(child, parent)
        copy.apply({ nodeChanges: createRemovals(key) })
        break
      }
      case 6:
        create(pick(homes), { type: 'ELLIPSE' })
        break
      case 7:
        // The argument is evaluated first, so the new frame exists before the layer moves into it.
        if (!isAsset) move(key, create(parentKeyOf(layer)!, { resizeToFit: true }))
        break
      case 8: {
        if (layer.type !== 'INSTANCE') break
        const override: NodeChange = { guidPath: { guids: [id('1:2')] } }
        override.opacity = Math.floor(random() * 4) / 4
        const symbolData = { ...layer.symbolData, symbolOverrides: [override] }
        copy.apply({ nodeChanges: [{ guid: layer.guid, symbolData }] })
        break
      }
      case 9: {
        const type = CONVERTIBLE_TYPES[layer.type ?? '']
        if (type) copy.apply({ nodeChanges: [{ guid: layer.guid, type }] })
        break
      }
      case 10: {
        const set = layers.find(({ type }) => type === 'VARIABLE_SET')
        const modes = set?.variableSetModes ?? []
        const mode = { id: id(`${sessionID}:${++made}`), name: `${sessionID} ${i}` }
        // Drops the first mode only if another remains: [A, B] may become [B, C], while [A] always
        // becomes [A, B].
        const left = modes.length > 1 && random() < 0.5 ? modes.slice(1) : modes
        if (set) copy.apply({ nodeChanges: [{ guid: set.guid, variableSetModes: [...left, mode] }] })
      }
    }
  }
  return copy
}

/**
 * The same seed gives the same sequence, so a run of random edits can be repeated exactly.
 */
export function createSeededRandom(seed: number): Random {
  let state = seed * 2654435761
  return () => {
    state = (Math.imul(state ^ (state >>> 15), 2246822519) + 0x9e3779b9) | 0
    const mixed = Math.imul(state ^ (state >>> 13), 3266489917)
    // `>>> 0` makes the number unsigned, so the result lies from 0 up to but not including 1: -1
    // becomes 4294967295, which divided by 2 ** 32 is just below 1.
    return ((mixed ^ (mixed >>> 16)) >>> 0) / 2 ** 32
  }
}
