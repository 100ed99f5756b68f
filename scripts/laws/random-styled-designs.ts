import { documentOf, layer, type TestEngine, testEngine } from '../../engine/fixture.ts'
import { createRandomDocument } from '../../engine/paint/random-tests/actions.ts'
import {
  type Dice,
  randomAppearanceFields,
  randomPaint,
  randomTextFields as typeByChance,
} from '../../engine/paint/random-tests/layers.ts'
import { roundRotation } from '../../src/shared/geometry/matrix.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { randomDesign } from './random-designs.ts'

/**
 * One edit of one layer: fields to set or a command to run. `nth` is the layer's index among all layers of the page,
 * modulo their count.
 */
interface LayerEdit {
  nth: number
  fields?: object
  command?: readonly [name: 'BIND_VARIABLE' | 'APPLY_STYLE' | 'SET_VARIABLE_MODE', args: object]
}

/** Random screens from `randomDesign` with random appearance, a component and its instances, variables and styles. */
export interface StyledDesign {
  layers: readonly EngineNodeChange[]
  touches: readonly LayerEdit[]
}

const COMMANDS: readonly (readonly [NonNullable<LayerEdit['command']>[0], readonly object[]])[] = [
  [
    'BIND_VARIABLE',
    ['OPACITY', 'CORNER_RADIUS', 'STACK_SPACING', 'WIDTH', 'STROKE_WEIGHT', 'FONT_SIZE', 'MIN_WIDTH'].map(
      (target) => ({ target, variable: '5:3' }),
    ),
  ],
  ['BIND_VARIABLE', [{ target: 'fillPaints[0].color', variable: '5:2' }]],
  ['APPLY_STYLE', [{ style: '5:4' }, { style: '5:5' }]],
  [
    'SET_VARIABLE_MODE',
    [
      { collection: '5:1', mode: '5:10' },
      { collection: '5:1', mode: '5:11' },
    ],
  ],
]

/** Replaces image names by hashes. The random generator refers to images by name, documents by a hash of 20 bytes. */
const withImageHashes = <T>(fields: T): T =>
  JSON.parse(JSON.stringify(fields), (key, value) =>
    key === 'hash' && typeof value === 'string'
      ? new Array(20).fill(value.charCodeAt(value.length - 1))
      : value,
  )

function randomAppearance(d: Dice, isText: boolean): object {
  const { transform, size, name, textAutoResize, ...fields }: Record<string, unknown> = {
    ...randomAppearanceFields(d),
    ...(isText && typeByChance(d)),
  }
  // The application allows only one glass effect per layer, so keep one effect at most.
  if (Array.isArray(fields.effects)) fields.effects = fields.effects.slice(0, 1)
  return withImageHashes(fields)
}

function randomStyledText(d: Dice, characters: string) {
  const from = d.int(0, characters.length - 1)
  const to = d.int(from + 1, characters.length)
  const own = d.is(0.5) ? { fillPaints: withImageHashes([randomPaint(d)]) } : { fontSize: d.of([10, 30]) }
  return {
    characters,
    characterStyleIDs: [...characters].map((_, i) => (i >= from && i < to ? 1 : 0)),
    styleOverrideTable: [{ styleID: 1, ...own }],
  }
}

const idOf = ({ guid }: EngineNodeChange) => guid as unknown as string
const parentOf = ({ parentIndex }: EngineNodeChange) => parentIndex!.guid as unknown as string

export function randomStyledDesign(d: Dice): StyledDesign {
  const shared = withImageHashes(createRandomDocument(d)).filter((each) => idOf(each).startsWith('5:'))
  const dressed = randomDesign(d).layers.map((each): EngineNodeChange => {
    const characters = each.textData?.characters
    return {
      ...each,
      transform: roundRotation(each.transform!),
      ...(d.is(0.5) && randomAppearance(d, each.type === 'TEXT')),
      ...(characters && {
        textData: (d.is(0.3) ? randomStyledText(d, characters) : { characters }) as never,
      }),
    }
  })
  const [screen, main] = dressed.filter((each) => parentOf(each) === '0:1') as [
    EngineNodeChange,
    EngineNodeChange,
  ]
  main.type = 'SYMBOL'
  const instances = ['0:1', idOf(screen)].map((parent, i) =>
    layer(`3:${i + 1}`, parent, '~', { type: 'INSTANCE', symbolData: { symbolID: main.guid } }),
  )
  const touches = Array.from({ length: d.int(0, 8) }, (): LayerEdit => {
    const nth = d.int(0, 60)
    if (d.is(0.4)) return { nth, fields: randomAppearance(d, d.is(0.5)) }
    const [name, args] = d.of(COMMANDS)
    return { nth, command: [name, d.of(args)] }
  })
  return { layers: [...shared, ...dressed, ...instances], touches }
}

export function openStyledDesign({ layers, touches }: StyledDesign): TestEngine {
  const known = new Set(['0:1', '0:2'])
  const placed = layers.filter((each) => known.has(parentOf(each)) && known.add(idOf(each)))
  const engine = testEngine(documentOf(...placed))
  engine.setViewport(2000, 1500, 1, 2000, 1500)
  // The engine lays out an imported file only when it is first changed. Make a change now, so that a test doesn't
  // mistake the results of this layout for effects of the tested edit.
  const refs = layersOnPage(engine).map(({ guid }) => guid)
  engine.setProps(refs, { opacity: 0.9 })
  const texts = placed.filter(({ type }) => type === 'TEXT').map(idOf)
  engine.setProps(texts, { paragraphIndent: 0 })
  applyLayerEdits(engine, touches)
  engine.it.updateDerivedState()
  return engine
}

const layersOnPage = (engine: Pick<TestEngine, 'readNodes'>) =>
  engine.readNodes(['0:1'], { subtree: true, fields: [] }).slice(1)

export function applyLayerEdits(
  engine: Pick<TestEngine, 'readNodes' | 'setProps' | 'runCommand'>,
  edits: readonly LayerEdit[],
) {
  for (const { nth, fields, command } of edits) {
    const all = layersOnPage(engine)
    if (!all.length) break
    const target = [all[nth % all.length]!.guid]
    if (fields) engine.setProps(target, fields)
    if (command) engine.runCommand(command[0], { refs: target, ...command[1] })
  }
}
