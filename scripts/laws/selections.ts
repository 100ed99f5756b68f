import { createTestCards } from '../../engine/components/fixture.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../../engine/fixture.ts'
import { kit } from '../../engine/look/kit.ts'
import { COMMANDS, isEnabled } from '../../src/renderer/editor/commands/index.ts'
import type { EditorCommand } from '../../src/renderer/editor/commands/types.ts'
import { createTestEditor } from '../../src/renderer/editor/controller/fixture.ts'
import { isAutoLayoutMode } from '../../src/shared/document/layer-kinds.ts'
import { decodeMessage, type EngineNodeChange } from '../../src/shared/schema/index.ts'
import { describeFirstDifference, recordsAsJson } from './compare-records.ts'
import { Fault, type PropertyTest } from './law.ts'

type Fields = Partial<EngineNodeChange>

const solid = (r: number, g: number, b: number) => [
  { type: 'SOLID' as const, color: { r, g, b, a: 1 }, opacity: 1, visible: true },
]
const BLUE = { fillPaints: solid(0, 0, 1) }
const box = (x: number, y: number, width = 40, height = 30, degrees = 0): Fields => {
  const [cos, sin] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)]
  return {
    size: { x: width, y: height },
    transform: { m00: cos, m01: -sin, m02: x, m10: sin, m11: cos, m12: y },
  }
}
const words = (characters: string, more: Fields = {}): Fields => ({
  type: 'TEXT',
  textData: { characters },
  textAutoResize: 'WIDTH_AND_HEIGHT',
  fontName: { family: 'Inter', style: 'Regular', postscript: '' },
  fontSize: 12,
  ...BLUE,
  ...more,
})
const group: Fields = { type: 'FRAME', resizeToFit: true, frameMaskDisabled: true }
const row: Fields = { type: 'FRAME', stackMode: 'HORIZONTAL', stackSpacing: 8, ...BLUE }

/** The kinds of layers to select, each with its fields and its children. */
const KINDS: Record<string, [Fields, Record<string, Fields>?]> = {
  frame: [
    { type: 'FRAME', ...BLUE },
    { shape: BLUE, words: words('Title'), line: { type: 'LINE', strokePaints: solid(1, 0, 0) } },
  ],
  row: [row, { first: BLUE, second: { stackChildPrimaryGrow: 1, ...BLUE }, label: words('Buy') }],
  group: [group, { first: BLUE, second: { ...box(60, 10), ...BLUE } }],
  mask: [group, { mask: { mask: true, type: 'ELLIPSE', ...BLUE }, photo: { ...box(10, 0), ...BLUE } }],
  joined: [
    { type: 'BOOLEAN_OPERATION', booleanOperation: 'SUBTRACT', ...BLUE },
    { first: BLUE, second: { ...box(20, 10), ...BLUE } },
  ],
  section: [{ type: 'SECTION', ...BLUE }, { screen: { type: 'FRAME', ...BLUE } }],
  turned: [
    { type: 'FRAME', ...box(0, 0, 100, 100, 30), ...BLUE },
    { inside: { ...box(20, 20, 40, 30, 15), ...BLUE } },
  ],
  text: [
    words('One Two', {
      textData: {
        characters: 'One Two',
        characterStyleIDs: [1, 1, 1, 0, 2, 2, 2],
        styleOverrideTable: [
          { styleID: 1, fillPaints: solid(1, 0, 0) },
          { styleID: 2, fontSize: 20 },
        ],
      },
    }),
  ],
  hidden: [{ visible: false, strokePaints: solid(1, 0, 0), strokeWeight: 4, ...BLUE }],
  locked: [{ locked: true, ...BLUE }],
  outline: [{ type: 'ELLIPSE', strokePaints: solid(1, 0, 0), strokeWeight: 4 }],
}

/** The document in which the commands are tested, and the ids of its layers. It is created only once. */
let known: { bytes: Uint8Array; refs: string[] } | null = null

export function documentWithAllLayerKinds() {
  if (known) return known
  let next = 1
  const layers: EngineNodeChange[] = []
  const add = (parent: string, name: string, fields: Fields) => {
    const guid = `9:${next++}`
    layers.push(layer(guid, parent, `a${String(next).padStart(3, '0')}`, { name, ...fields }))
    return guid
  }
  for (const [i, [name, [fields, inside = {}]]] of Object.entries(KINDS).entries()) {
    const place = box((i % 4) * 160, 700 + Math.floor(i / 4) * 160, 120, 120)
    const turned = { ...place.transform, ...(fields.transform && { m00: fields.transform.m00 }) }
    const at = fields.transform
      ? { transform: { ...fields.transform, m02: turned.m02, m12: turned.m12 } }
      : { transform: place.transform }
    const outer = add('0:1', name, { size: place.size, ...fields, ...at } as Fields)
    for (const [called, own] of Object.entries(inside))
      add(outer, `${name}/${called}`, { ...box(5, 5), ...own })
  }
  const engine = testEngine(documentOf(...layers), 1, kit())
  // Make a first change, because groups only then compute their position and size.
  engine.setProps(
    layers.map(({ guid }) => guid as unknown as string),
    { opacity: 0.9 },
  )
  const run = (name: Parameters<typeof engine.runCommand>[0], args: object) =>
    engine.runCommand(name, { ...args }).created
  const { cards } = createTestCards(engine)
  const inside = engine.readNodes([cards[0]!], { subtree: true })
  engine.setProps([inside.find(({ type }) => type === 'TEXT')!.guid], { textData: { characters: 'Mine' } })
  const [collection] = run('CREATE_VARIABLE_COLLECTION', { name: 'Theme' })
  const [dark] = run('ADD_VARIABLE_MODE', { collection, name: 'Dark' })
  const [variable] = run('CREATE_VARIABLE', { collection, type: 'COLOR', name: 'Ground' })
  run('SET_VARIABLE_VALUE', { variable, mode: dark, value: { r: 0, g: 0, b: 0.5, a: 1 } })
  const [frame] = layers.map(({ guid }) => guid as unknown as string)
  run('BIND_VARIABLE', { refs: [frame], target: 'fillPaints[0].color', variable })
  run('SET_VARIABLE_MODE', { refs: [frame], collection, mode: dark })
  const refs = engine.readNodes(['0:1'], { subtree: true, fields: [] }).map(({ guid }) => guid)
  known = { bytes: engine.encodeDocumentKiwi(), refs: refs.slice(1) }
  return known
}

/**
 * Errors that are allowed although the command was enabled. Their reasons only show when the command runs: for example,
 * that shapes don't overlap or that layers are nested too deeply.
 */
const ALLOWED_REFUSALS = new Set([
  'no-overlap',
  'needs-two-shapes',
  'locked',
  'too-large',
  'too-deep',
  'circular',
  'branching-path',
])

/** Commands that restructure layers without changing how they look. */
const RESTRUCTURING_COMMANDS = new Set([
  ...['group', 'frame-selection', 'create-component', 'create-multiple-components'],
  ...['detach-instance', 'remove-auto-layout', 'remove-all-auto-layout', 'flatten', 'outline-stroke'],
])

/**
 * Whether these layers can be restructured without affecting others. For this, they must:
 * - not be in auto layout or in a boolean operation
 * - belong to the same component
 * - not be taken out of a group with a mask
 */
function canRestructureSafely(engine: Pick<TestEngine, 'readNode'>, refs: readonly string[]): boolean {
  const upOf = (ref: string) => {
    const up = engine.readNode(ref)?.parentIndex?.guid as string | undefined
    return up ? engine.readNode(up) : null
  }
  const componentOf = (ref: string): string | undefined => {
    const up = upOf(ref)
    return up && up.type !== 'SYMBOL' ? componentOf(up.guid) : up?.guid
  }
  const isTied = (ref: string) => {
    const up = upOf(ref)
    return isAutoLayoutMode(up?.stackMode) || up?.type === 'BOOLEAN_OPERATION'
  }
  const places = new Set(refs.map((ref) => upOf(ref)?.guid))
  const isMasked = (place: string | undefined) =>
    !!place && engine.readNode(place, { childIds: true })?.childIds?.some((ref) => engine.readNode(ref)?.mask)
  return (
    new Set(refs.map(componentOf)).size === 1 &&
    !refs.some(isTied) &&
    (places.size === 1 || ![...places].some(isMasked))
  )
}

interface Case {
  /** Index of the command, modulo the number of all commands. */
  nth: number
  refs: string[]
}

/**
 * Runs a function and returns the error that the engine logged, if any. The engine catches its own errors and writes
 * them to the console.
 */
function captureEngineError(run: () => void): string {
  const { error } = console
  let crash = ''
  console.error = (...told: unknown[]) => {
    crash ||= told.map((each) => (each instanceof Error ? each.stack : each)).join(' ')
  }
  try {
    run()
  } finally {
    console.error = error
  }
  return crash
}

/** All commands that change the document. They are loaded together with the editor's features, which register them. */
let commands: Promise<readonly EditorCommand[]> | null = null

function loadEditingCommands() {
  commands ??= import('../../src/renderer/editor/features/all.ts').then(() =>
    COMMANDS.filter(({ agents }) => agents === 'write'),
  )
  return commands
}

/**
 * Runs a random command on a random selection. A command that is enabled must work, one undo must restore the document,
 * and restructuring layers must not change how they look.
 */
export const commandsOnSelections: PropertyTest<Case> = {
  generateCase(d) {
    const { refs } = documentWithAllLayerKinds()
    const chosen = Array.from({ length: d.of([1, 1, 2, 3]) }, () => d.of(refs))
    return { nth: d.int(0, 1e6), refs: [...new Set(chosen)] }
  },
  load: loadEditingCommands,
  async checkCase(testCase) {
    const all = await loadEditingCommands()
    const command = all[testCase.nth % all.length]!
    const ed = await createTestEditor(documentOf())
    const { engine } = ed
    engine.loadKiwi(documentWithAllLayerKinds().bytes)
    engine.setSelection(testCase.refs)
    const chosen = engine.readNodes(testCase.refs, { fields: ['name'] })
    const named = `on ${chosen.map(({ guid, type, name }) => `${type} ${name} ${guid}`)}`
    if (!isEnabled(ed, command)) return
    const records = () => recordsAsJson(decodeMessage(engine.encodeDocumentKiwi({ derived: false })))
    const picture = () =>
      engine.renderRegionPixels({ x: -100, y: -100, w: 900, h: 1400, width: 450, height: 700 })!.pixels
    const keepsPicture =
      RESTRUCTURING_COMMANDS.has(command.id.split('.')[1]!) && canRestructureSafely(engine, testCase.refs)
    const [before, seen] = [records(), keepsPicture ? picture() : null]
    const from = engine.undoAt()
    const crash = captureEngineError(() => command.run(ed))
    if (crash) throw new Fault(`${command.id} crashed\n${named}: ${crash}`)
    const refusal = engine.refusal
    if (refusal && !ALLOWED_REFUSALS.has(refusal.code))
      throw new Fault(`${command.id} is offered and refused: ${refusal.code}\n${named}`)
    if (refusal || engine.undoAt() === from) return
    if (seen) {
      const now = picture()
      let count = 0
      for (let i = 0; i < now.length; i += 4)
        if ([0, 1, 2].some((k) => Math.abs(now[i + k]! - seen[i + k]!) > 90)) count++
      if (count > 40) throw new Fault(`${command.id} changes the picture\n${named}: ${count} pixels`)
    }
    engine.undo()
    const after = records()
    engine.destroy()
    const unlike = describeFirstDifference(before, after)
    if (unlike) throw new Fault(`undo of ${command.id}\n${named}: ${unlike}`)
  },
}
