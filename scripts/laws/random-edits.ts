import type { CommandName } from '../../engine/engine.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../../engine/fixture.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { isAutoLayoutMode, isGroup, isInstantiable } from '../../src/shared/document/layer-kinds.ts'
import { type EngineNodeChange, guidKey } from '../../src/shared/schema/index.ts'

type Fields = Partial<EngineNodeChange>

/** An edit of one layer, or of two layers. */
interface LayerEdit {
  /** Whether the edit is possible for this layer. */
  isFor?(engine: TestEngine, layer: EngineNodeChange): boolean
  /** The second layer that the edit needs: a sibling of the first, or a frame to move the first into. */
  second?: 'beside' | 'around'
  /**
   * Whether the edit sets a position relative to the layer's parent. If another user has moved the layer to a different
   * parent, the same edit would put it in a different place.
   */
  isInside?: true
  does(engine: TestEngine, refs: string[], value: number): void
}

const positionFields = (x: number, y: number): Fields => ({
  transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
})
const fillFields = (r: number): Fields => ({
  fillPaints: [{ type: 'SOLID', color: { r, g: 0.5, b: 0.5, a: 1 }, opacity: 1, visible: true }],
})

const isText = (_: TestEngine, { type }: EngineNodeChange) => type === 'TEXT'
const isFrame = (_: TestEngine, each: EngineNodeChange) => each.type === 'FRAME' && !isGroup(each as never)
const isOutsideAutoLayout = (engine: TestEngine, { parentIndex }: EngineNodeChange) =>
  !isAutoLayoutMode(engine.readNode(parentIndex!.guid as never)?.stackMode)

const setFields = (fields: (value: number) => Fields): LayerEdit['does'] => {
  return (engine, refs, value) => void engine.setProps(refs, fields(value))
}
const runOnSelection = (name: CommandName): LayerEdit['does'] => {
  return (engine, refs) => {
    engine.setSelection(refs)
    engine.runCommand(name)
  }
}
const typeText = (write: (old: string, word: string) => string): LayerEdit['does'] => {
  return (engine, [ref], value) => {
    const old = engine.readNode(ref!)!.textData?.characters ?? ''
    // Type five equal characters that no other edit uses, so that a test can tell which edit a text comes from.
    const word = String.fromCharCode(97 + value).repeat(5)
    engine.setProps([ref!], { textData: { characters: write(old, word) } })
  }
}

/** Edits whose result doesn't depend on what other users did before, for example setting a colour. */
export const INDEPENDENT_EDITS: Record<string, LayerEdit> = {
  move: {
    // Skip groups and their direct children. A group's position depends on its children, so moving one of them may also
    // change the positions of the others in the group.
    isFor: (engine, each) =>
      isOutsideAutoLayout(engine, each) &&
      !isGroup(each as never) &&
      !isGroup(engine.readNode(each.parentIndex!.guid as never) as never),
    isInside: true,
    does: setFields((value) => positionFields(value * 10, value * 7)),
  },
  resize: {
    isFor: (engine, each) =>
      isOutsideAutoLayout(engine, each) &&
      each.type !== 'TEXT' &&
      !isGroup(each as never) &&
      !isAutoLayoutMode(each.stackMode),
    does: setFields((value) => ({ size: { x: 30 + value * 10, y: 200 - value * 5 } })),
  },
  colour: {
    isFor: (_, each) => !isGroup(each as never),
    does: setFields((value) => fillFields(value / 20)),
  },
  fade: { does: setFields((value) => ({ opacity: (1 + value) / 22 })) },
  rename: { does: setFields((value) => ({ name: `Named ${value}` })) },
  'type at the start of': { isFor: isText, does: typeText((old, word) => `${word} ${old}`) },
  'type at the end of': { isFor: isText, does: typeText((old, word) => `${old} ${word}`) },
  'set the size of': { isFor: isText, does: setFields((value) => ({ fontSize: 10 + value })) },
  delete: { does: runOnSelection('DELETE') },
  'draw in': {
    isFor: (engine, each) => isFrame(engine, each) && !isAutoLayoutMode(each.stackMode),
    does(engine, [ref], value) {
      const guid = guidKey(engine.it.doc.newGuid())
      const made = layer(guid, ref!, '}', {
        name: 'Drawn',
        ...positionFields(value * 5, value * 3),
        size: { x: 40, y: 40 },
      })
      engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges: [made] }, 'user')
    },
  },
}

/** Edits that create layers from others, or change their parent or order. */
export const RESTRUCTURING_EDITS: Record<string, LayerEdit> = {
  'put into another': {
    second: 'around',
    does: (engine, [ref, around], value) => void engine.moveNodes([ref!], around!, value % 3),
  },
  group: { second: 'beside', does: runOnSelection('GROUP') },
  frame: { second: 'beside', does: runOnSelection('FRAME_SELECTION') },
  'lay out': { second: 'beside', does: runOnSelection('ADD_AUTO_LAYOUT') },
  'add auto layout to': {
    isFor: (engine, each) => isFrame(engine, each) && !isAutoLayoutMode(each.stackMode),
    does: runOnSelection('ADD_AUTO_LAYOUT'),
  },
  'remove auto layout from': {
    isFor: (_, { stackMode }) => isAutoLayoutMode(stackMode),
    does: runOnSelection('REMOVE_AUTO_LAYOUT'),
  },
  ungroup: { isFor: (_, each) => each.type === 'FRAME', does: runOnSelection('UNGROUP') },
  'make a component of': {
    isFor: (_, each) => !isInstantiable(each as never),
    does: runOnSelection('CREATE_COMPONENT'),
  },
  duplicate: { does: runOnSelection('DUPLICATE') },
  'bring to front': { does: runOnSelection('BRING_TO_FRONT') },
  'send to back': { does: runOnSelection('SEND_TO_BACK') },
  hide: { does: runOnSelection('TOGGLE_VISIBLE') },
}

const KINDS: Record<string, Fields> = {
  FRAME: { type: 'FRAME' },
  GROUP: { type: 'FRAME', resizeToFit: true, frameMaskDisabled: true },
  COLUMN: { type: 'FRAME', stackMode: 'VERTICAL', stackSpacing: 10, stackCounterSizing: 'FIXED' },
  TEXT: { type: 'TEXT', textData: { characters: 'Sign up' }, fontSize: 16, textAutoResize: 'HEIGHT' },
  SHAPE: {},
}

/**
 * Returns a random page of nested, unrotated layers. There are few, so that edits of two users often affect the same
 * layer.
 */
export function randomPage(d: Dice): EngineNodeChange[] {
  const layers: EngineNodeChange[] = []
  const add = (parent: string, nth: number, deep: number) => {
    const guid = `1:${layers.length + 1}`
    const kind = d.of(deep < 2 ? Object.keys(KINDS) : ['TEXT', 'SHAPE'])
    const holds = kind !== 'TEXT' && kind !== 'SHAPE'
    const side = deep ? 160 : 400
    layers.push(
      layer(guid, parent, String.fromCharCode(33 + nth), {
        name: `${kind} ${guid}`,
        size: holds ? { x: side, y: side } : { x: d.int(2, 12) * 10, y: d.int(2, 6) * 10 },
        ...(deep ? positionFields(d.int(0, 14) * 10, d.int(0, 14) * 10) : positionFields(nth * 600, 0)),
        ...fillFields(d.int(0, 10) / 10),
        opacity: 1,
        ...KINDS[kind],
      }),
    )
    if (holds) for (let i = 0, count = d.int(2, 4); i < count; i++) add(guid, i, deep + 1)
  }
  for (let i = 0, count = d.int(1, 2); i < count; i++) add('0:1', i, 0)
  return layers
}

/**
 * Opens a page from `randomPage`. Leaves out layers whose parent is missing, which happens while a failing case is
 * being reduced.
 */
export function openPage(layers: readonly EngineNodeChange[]): TestEngine {
  const placed = new Set<unknown>(['0:1'])
  const whole = layers.filter(({ guid, parentIndex }) => placed.has(parentIndex!.guid) && placed.add(guid))
  const engine = testEngine(documentOf(...whole))
  // Any change makes the engine store the positions that layout computes.
  for (const { guid } of whole) engine.setProps([guid!], { strokeWeight: 2 })
  return engine
}
