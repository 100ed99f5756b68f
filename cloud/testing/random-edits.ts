import type { NodeTable } from '../../src/shared/document/index.ts'
import {
  FIRST_PAGE_GUID,
  type GUID,
  type GuidText,
  guidKey,
  INTERNAL_CANVAS_GUID,
  type Message,
  type NodeChange,
} from '../../src/shared/schema/index.ts'

const change = (...nodeChanges: NodeChange[]): Message => ({
  type: 'NODE_CHANGES',
  sessionID: 0,
  ackID: 0,
  nodeChanges,
})

const randomElement = <T>(list: readonly T[]): T => list[Math.floor(Math.random() * list.length)]
const randomBoolean = (share: number) => Math.random() < share
const randomPosition = () => String.fromCharCode(33 + Math.random() * 90, 33 + Math.random() * 90)

/** Length of a large layer's name, in characters */
const LARGE_NAME_LENGTH = 100_000
const LAYERS_PER_MESSAGE = 10

/** Splits layers into messages of 10 layers, so that even the largest layers fit. */
const splitIntoMessages = (nodes: NodeChange[]): Message[] =>
  Array.from({ length: Math.ceil(nodes.length / LAYERS_PER_MESSAGE) }, (_, i) =>
    change(...nodes.slice(i * LAYERS_PER_MESSAGE, (i + 1) * LAYERS_PER_MESSAGE)),
  )

/** A simulated user who creates, changes, moves, deletes and restores random layers */
export class RandomEditor {
  #localID = 0
  #deleted: NodeChange[][] = []

  constructor(
    readonly sessionID: number,
    readonly table: NodeTable,
  ) {}

  /** Returns the next random change. A large change is split into several messages. */
  nextChange(): Message[] {
    const layers = this.#layers()
    if (randomBoolean(0.002)) return this.#large()
    if (layers.length < 5 || randomBoolean(0.35)) return [change(this.#make(layers))]
    if (randomBoolean(0.15)) return [this.#delete(randomElement(layers))]
    if (this.#deleted.length > 0 && randomBoolean(0.15)) return splitIntoMessages(this.#deleted.pop()!)
    const { guid } = randomElement(layers)
    if (randomBoolean(0.4))
      return [change({ guid, parentIndex: { guid: this.#parent(layers), position: randomPosition() } })]
    const what = randomElement<NodeChange>([
      { name: `name ${Math.random()}` },
      { opacity: Math.fround(Math.random()) },
      { visible: randomBoolean(0.5), locked: randomBoolean(0.5) },
      { size: { x: Math.floor(Math.random() * 100), y: Math.floor(Math.random() * 100) } },
    ])
    return [change({ guid, ...what })]
  }

  #layers(): NodeChange[] {
    return [...this.table.nodes.values()].filter(({ type }) => type === 'FRAME' || type === 'RECTANGLE')
  }

  #parent(layers: NodeChange[]): GUID {
    const frames = layers.filter(({ type }) => type === 'FRAME')
    return frames.length > 0 && randomBoolean(0.7) ? randomElement(frames).guid! : FIRST_PAGE_GUID
  }

  #make(layers: NodeChange[], name = `layer ${'x'.repeat(Math.random() * 300)}`): NodeChange {
    return {
      guid: { sessionID: this.sessionID, localID: ++this.#localID },
      phase: 'CREATED',
      type: randomBoolean(0.4) ? 'FRAME' : 'RECTANGLE',
      name,
      parentIndex: { guid: this.#parent(layers), position: randomPosition() },
    }
  }

  #delete(top: NodeChange): Message {
    const below = new Map<GuidText, NodeChange[]>()
    for (const node of this.table.nodes.values())
      if (node.parentIndex) {
        const parent = guidKey(node.parentIndex.guid)
        below.set(parent, [...(below.get(parent) ?? []), node])
      }
    const gone = new Set([top])
    for (const node of gone) for (const child of below.get(guidKey(node.guid!)) ?? []) gone.add(child)
    gone.delete(this.table.get(INTERNAL_CANVAS_GUID)!)
    this.#deleted.push([...gone].map((node) => ({ ...node, phase: 'CREATED' })))
    return change(...[...gone].reverse().map(({ guid }): NodeChange => ({ guid, phase: 'REMOVED' })))
  }

  /** Returns new layers of 5 MB in total, which is more than one message can contain. */
  #large(): Message[] {
    const layers = this.#layers()
    return splitIntoMessages(
      Array.from({ length: 50 }, () => this.#make(layers, 'y'.repeat(LARGE_NAME_LENGTH))),
    )
  }
}
