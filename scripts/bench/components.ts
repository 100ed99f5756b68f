// Components, variables and styles on a page that shows 58,000 layers, 48,000 of them in 2,000 equal instances: what
// one change costs, in records written, expansions built anew, and time.
import { built } from '../../engine/components/body.ts'
import type { EngineEvent } from '../../engine/engine.ts'
import { EngineInstance } from '../../engine/instance.ts'
import { hooks } from '../../engine/parts.ts'
import { startTextInNode } from '../../engine/text/fixture.ts'
import {
  encodeMessage,
  type GUID,
  keysBetween,
  type Message,
  type NodeChange,
  type VariableData,
} from '../../src/shared/schema/index.ts'

const INSTANCES = 2000
const LAYERS = 24
/** Half of them in the style's colour, half in the variable's. */
const PLAIN = 10_000

const id = (localID: number): GUID => ({ sessionID: 5, localID })
const at = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
const colored = (r: number, more = {}) => [
  { type: 'SOLID' as const, color: { r, g: 0.4, b: 0.8, a: 1 }, ...more },
]

const [PAGE, INTERNAL, MAIN, SET, VARIABLE, STYLE] = [0, 1, 2, 3, 4, 5].map((n) => id(n + 1))
const [LIGHT, DARK] = [id(10), id(11)]
const FIRST = 100
const alias: VariableData = {
  dataType: 'ALIAS',
  resolvedDataType: 'COLOR',
  value: { alias: { guid: VARIABLE! } },
}

function documentOf(): Message {
  const nodeChanges: NodeChange[] = [
    { guid: { sessionID: 0, localID: 0 }, type: 'DOCUMENT', name: 'Document' },
  ]
  const add = (guid: GUID, parent: GUID, position: string, fields: NodeChange) =>
    nodeChanges.push({ guid, parentIndex: { guid: parent, position }, ...fields })
  const root = { sessionID: 0, localID: 0 }
  add(PAGE!, root, '!', { type: 'CANVAS', name: 'Page' })
  add(INTERNAL!, root, '~', { type: 'CANVAS', name: 'Internal', internalOnly: true })
  add(SET!, INTERNAL!, '!', {
    type: 'VARIABLE_SET',
    name: 'Theme',
    variableSetModes: [
      { id: LIGHT, name: 'Light', sortPosition: 'a' },
      { id: DARK, name: 'Dark', sortPosition: 'b' },
    ],
  })
  const color = (r: number): VariableData => ({
    dataType: 'COLOR',
    resolvedDataType: 'COLOR',
    value: { colorValue: { r, g: 0, b: 0, a: 1 } },
  })
  add(VARIABLE!, INTERNAL!, '"', {
    type: 'VARIABLE',
    name: 'ink',
    variableSetID: { guid: SET },
    variableResolvedType: 'COLOR',
    variableDataValues: {
      entries: [
        { modeID: LIGHT, variableData: color(0) },
        { modeID: DARK, variableData: color(1) },
      ],
    },
  })
  add(STYLE!, INTERNAL!, '#', {
    type: 'ROUNDED_RECTANGLE',
    name: 'Brand',
    styleType: 'FILL',
    fillPaints: colored(1),
  })
  add(MAIN!, PAGE!, '!', {
    type: 'SYMBOL',
    name: 'Row',
    size: { x: 360, y: 60 },
    transform: at(-500, 0),
    stackMode: 'HORIZONTAL',
    stackSpacing: 4,
    fillPaints: colored(0.9),
  })
  const inside = keysBetween('!', '~', LAYERS)
  for (let i = 0; i < LAYERS; i++)
    add(id(FIRST + i), MAIN!, inside[i]!, {
      name: `Layer ${i}`,
      size: { x: 12, y: 12 },
      transform: at(i * 15, 10),
      fillPaints: colored(i / LAYERS),
      ...(i % 6 === 0
        ? { type: 'TEXT', textData: { characters: `${i}` }, textAutoResize: 'WIDTH_AND_HEIGHT' }
        : { type: 'ROUNDED_RECTANGLE' }),
    })
  const keys = keysBetween('"', '~', INSTANCES + PLAIN)
  for (let i = 0; i < INSTANCES; i++)
    add(id(1000 + i), PAGE!, keys[i]!, {
      type: 'INSTANCE',
      name: 'Row',
      size: { x: 360, y: 60 },
      transform: at((i % 40) * 400, Math.floor(i / 40) * 80),
      symbolData: { symbolID: MAIN },
    })
  for (let i = 0; i < PLAIN; i++)
    add(id(10_000 + i), PAGE!, keys[INSTANCES + i]!, {
      type: 'ROUNDED_RECTANGLE',
      name: `Box ${i}`,
      size: { x: 20, y: 20 },
      transform: at((i % 200) * 30, 5000 + Math.floor(i / 200) * 30),
      ...(i % 2
        ? { fillPaints: colored(0, { colorVar: alias }) }
        : { fillPaints: colored(1), styleIdForFill: { guid: STYLE } }),
    })
  return { type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges, blobs: [] }
}

const show = (name: string, value: number, unit: string) =>
  console.log(`components.${name}`, Number(value.toFixed(3)), unit)
const timed = (run: () => void): number => {
  const start = performance.now()
  run()
  return performance.now() - start
}
const text = ({ sessionID, localID }: GUID) => `${sessionID}:${localID}`

await startTextInNode()
const it = new EngineInstance({ sessionID: 9, theme: 'DARK', wire: 'kiwi' })
const { calls } = hooks
const bytes = encodeMessage(documentOf())
/** Everything a frame needs of what shows: instances in their bodies, others in their colours. */
function look() {
  it.settle()
  for (const layer of it.page!.nodes) {
    hooks.paintedAs(layer)?.get('fillPaints')
    layer.get('fillPaints')
  }
}
const before = built.bodies
calls.loadKiwi!(it, bytes)
look()
show('first_bodies', built.bodies - before, 'expansions for 2000 instances')
const opening = Math.min(...Array.from({ length: 5 }, () => timed(() => calls.loadKiwi!(it, bytes))))
show('open', opening, 'ms for 58000 shown layers')
const loaded = Math.min(...Array.from({ length: 5 }, () => timed(() => hooks.loaded(it.doc))))
show('index_share', loaded / opening, 'of opening')

show('first_look', timed(look), 'ms')
it.takeEvents()

function change(name: string, run: (turn: number) => void) {
  const turns = 10
  run(0)
  look()
  it.takeEvents()
  const bodies = built.bodies
  let records = 0
  let time = 0
  for (let turn = 1; turn <= turns; turn++) {
    time += timed(() => {
      run(turn)
      look()
    })
    const stored = it.takeEvents().find((event): event is EngineEvent<'DOCUMENT_CHANGED'> => {
      return event.type === 'DOCUMENT_CHANGED'
    })
    records += (stored?.message as Message | undefined)?.nodeChanges?.length ?? 0
  }
  show(name, time / turns, 'ms to the next picture')
  show(`${name}_records`, records / turns, 'records written')
  show(`${name}_bodies`, (built.bodies - bodies) / turns, 'expansions')
}

change('edit_main', (turn) => calls.setProps!(it, [text(id(FIRST))], { opacity: 1 - turn / 20 }))
change('switch_mode', (turn) =>
  calls.command!(it, 'SET_VARIABLE_MODE', {
    page: text(PAGE!),
    collection: text(SET!),
    mode: text(turn % 2 ? DARK! : LIGHT!),
  }),
)
change('drag_style', (turn) => calls.setProps!(it, [text(STYLE!)], { fillPaints: colored(turn / 20) }))
change('one_override', (turn) =>
  calls.setProps!(it, [`I${text(id(1000))};${text(id(FIRST))}`], { opacity: 1 - turn / 20 }),
)

const often = (run: () => void) => timed(() => Array.from({ length: 1000 }, run))
const inner = `I${text(id(1500))};${text(id(FIRST + 3))}`
show(
  'component_info',
  often(() => calls.componentInfo!(it, text(id(1500)))),
  'µs',
)
show(
  'read_sublayer',
  often(() => calls.readNode!(it, inner)),
  'µs',
)
if (calls.libraryUsage)
  show(
    'library_usage',
    often(() => calls.libraryUsage!(it)),
    'µs',
  )
