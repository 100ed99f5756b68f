import { type CommandName, type EngineCalls, OK } from '../../engine/engine.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../../engine/fixture.ts'
import type { Layer } from '../../engine/layer.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { Fault, type PropertyTest } from './law.ts'

export interface Step {
  /** Name of the edit. */
  does: keyof typeof INSTANCE_EDITS
  /** Path to the layer: the id of a top layer, then layer names, as in "4:1/Act/Label". */
  at: string
  /** Picks the text, icon or colour to set. */
  pick: number
}

const positionFields = (x: number, y: number) => ({
  transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
})
const solidFill = (n: number) => [
  {
    type: 'SOLID' as const,
    color: { r: (n % 7) / 7, g: (n % 5) / 5, b: 0.4, a: 1 },
    opacity: 1,
    visible: true,
  },
]
const FLOW = {
  type: 'FRAME',
  stackMode: 'VERTICAL',
  stackPrimarySizing: 'RESIZE_TO_FIT',
  stackCounterSizing: 'RESIZE_TO_FIT',
  stackSpacing: 4,
}
const textFields = (characters: string) => ({
  type: 'TEXT',
  textData: { characters },
  textAutoResize: 'WIDTH_AND_HEIGHT',
  fontSize: 12,
  fontName: { family: 'Inter', style: 'Regular', postscript: '' },
})

const ICONS = ['Star', 'Moon', 'Sun']
/** Finds an icon by name, because files that use a library have copies of its icons with other ids. */
const iconOf = ({ it }: TestEngine, pick: number) =>
  [...it.doc.all()].find(({ type, rec }) => type === 'SYMBOL' && rec.name === ICONS[pick % 3])?.key
export const [BUTTON, CARD] = ['2:1', '3:1']
export const INSTANCES = ['4:1', '4:2', '4:3']

/** Opens a page with a button component, a card component that contains a button, and instances of both. */
export function openSampleComponents(): TestEngine {
  const engine = testEngine(
    documentOf(
      ...ICONS.flatMap((name, n) => [
        layer(`1:${n + 1}`, '0:1', `${n + 1}`, {
          type: 'SYMBOL',
          name,
          size: { x: 16 + n, y: 16 + n },
          ...positionFields(n * 40, -400),
        }),
        layer(`1:${n + 11}`, `1:${n + 1}`, '!', {
          name: 'Shape',
          size: { x: 8, y: 8 },
          fillPaints: solidFill(n),
        }),
      ]),
      layer('2:1', '0:1', '5', { ...FLOW, type: 'SYMBOL', name: 'Button', ...positionFields(0, 0) }),
      layer('2:2', '2:1', '1', {
        type: 'INSTANCE',
        name: 'Icon',
        size: { x: 16, y: 16 },
        symbolData: { symbolID: '1:1' },
      }),
      layer('2:3', '2:1', '2', { ...FLOW, name: 'Words' }),
      layer('2:4', '2:3', '1', { name: 'Label', ...textFields('Go') }),
      layer('2:5', '2:3', '2', { name: 'Hint', ...textFields('on') }),
      layer('2:6', '2:1', '3', { ...FLOW, name: 'More' }),
      layer('2:7', '2:6', '1', { name: 'Dot', size: { x: 10, y: 10 }, fillPaints: solidFill(4) }),
      layer('3:1', '0:1', '6', { ...FLOW, type: 'SYMBOL', name: 'Card', ...positionFields(400, 0) }),
      layer('3:2', '3:1', '1', { name: 'Title', ...textFields('A card') }),
      layer('3:3', '3:1', '2', { ...FLOW, name: 'Body' }),
      layer('3:4', '3:3', '1', { type: 'INSTANCE', name: 'Act', symbolData: { symbolID: '2:1' } }),
      layer('3:5', '3:3', '2', { ...FLOW, name: 'Place' }),
      layer('3:6', '3:5', '1', { name: 'Note', ...textFields('note') }),
      ...INSTANCES.map((guid, n) =>
        layer(guid, '0:1', `7${n}`, {
          type: 'INSTANCE',
          symbolData: { symbolID: n < 2 ? CARD : BUTTON },
          ...positionFields(800 + n * 400, 0),
        }),
      ),
    ),
  )
  engine.it.updateDerivedState()
  return engine
}

const descendantsOf = (layer: Layer): Layer[] =>
  layer.children.flatMap((each) => [each, ...descendantsOf(each)])

/** Returns the layer at a step's path, or null if it no longer exists. */
export function layerAtPath({ it }: TestEngine, { at }: { at: string }): Layer | null {
  const [ref, ...names] = at.split('/')
  let found = it.doc.layer(ref!)
  for (const name of names)
    found = (found && descendantsOf(found).find(({ node }) => node.rec.name === name)) ?? null
  return found
}

/** Describes the visible leaf layers of a layer: name, text, colours and, with `includeBounds`, position and size. */
export function describeVisibleLeafLayers({ it }: TestEngine, ref: string, includeBounds: boolean): string[] {
  it.updateDerivedState()
  const lines: string[] = []
  const visit = (layer: Layer) => {
    if (!layer.get('visible')) return
    const { m02, m12 } = it.doc.pageMatrix(layer)
    const { x, y } = layer.laid.size
    const { characters, styleOverrideTable } = layer.get('textData') ?? {}
    const colors = [
      layer.get('fillPaints'),
      ...(styleOverrideTable ?? []).map(({ fillPaints }) => fillPaints),
    ]
    const box = [m02, m12, x, y].map((each) => Math.round(each * 100) / 100).join(' ')
    const paints = colors.map((paints) =>
      paints?.map(({ color }) => `${color?.r.toFixed(2)} ${color?.g.toFixed(2)}`),
    )
    if (!layer.children.length)
      lines.push(
        `${layer.get('name')} ${characters ?? ''} ${includeBounds ? `at ${box}` : ''} in ${paints.join(', ')}`,
      )
    for (const child of layer.children) visit(child)
  }
  const top = it.doc.layer(ref)
  if (top) visit(top)
  return lines
}

const WORDS = ['Stop', 'Save changes', 'on', 'Go']

/** Edits that users make before the tested one. Each returns whether it was possible. */
export const INSTANCE_EDITS = {
  write(engine: TestEngine, target: Layer, seed: number) {
    return (
      target.get('type') === 'TEXT' &&
      trySetFields(engine, [target], { textData: { characters: WORDS[seed % 4] } })
    )
  },
  hide: (engine: TestEngine, target: Layer) =>
    trySetFields(engine, [target], { visible: !target.get('visible') }),
  color: (engine: TestEngine, target: Layer, pick: number) =>
    trySetFields(engine, [target], { fillPaints: solidFill(pick) }),
  colorWord(engine: TestEngine, target: Layer, seed: number) {
    const { characters = '' } = target.get('textData') ?? {}
    if (characters.length < 2) return false
    const textData = {
      characters,
      characterStyleIDs: [...characters].map((_, i) => (i ? 0 : 1)),
      styleOverrideTable: [{ styleID: 1, fillPaints: solidFill(seed) }],
    }
    return trySetFields(engine, [target], { textData })
  },
  swap: (engine: TestEngine, { id }: Layer, pick: number) =>
    runEngineCommand(engine, 'SWAP_INSTANCE', { refs: [id], main: iconOf(engine, pick) }),
  fill(engine: TestEngine, target: Layer, seed: number) {
    if (!target.containingInstance || !target.get('isSlot')) return false
    const guid = engine.newGuid()
    engine.applyChanges(
      {
        nodeChanges: [
          layer(guid, '0:1', '~', {
            name: `Filling ${seed}`,
            size: { x: 10 + seed, y: 10 },
            fillPaints: solidFill(seed),
          }),
        ],
      } as never,
      'user',
    )
    return engine.moveNodes([guid], target.id, 9) > 0
  },
  /** Adds a component property that controls this layer of a main component. */
  property(engine: TestEngine, target: Layer, seed: number) {
    if (target.containingInstance) return false
    const type = target.get('type')
    const fits =
      type === 'TEXT' ? 'TEXT' : type === 'INSTANCE' ? 'INSTANCE_SWAP' : type === 'FRAME' ? 'SLOT' : 'BOOL'
    return runEngineCommand(engine, 'ADD_COMPONENT_PROPERTY', {
      refs: [target.id],
      type: seed % 3 ? fits : 'BOOL',
      bind: [target.id],
    })
  },
  /** Sets a component property of an instance, as its panel does. */
  value(engine: TestEngine, { id }: Layer, seed: number) {
    const properties = engine.componentInfo(id)?.properties ?? []
    const property = properties[seed % properties.length]
    if (!property || property.type === 'SLOT') return false
    const value = { BOOL: seed % 2 === 0, TEXT: WORDS[seed % 4], INSTANCE_SWAP: iconOf(engine, seed) }[
      property.type as 'BOOL'
    ]
    return runEngineCommand(engine, 'SET_COMPONENT_PROPERTY', { refs: [id], prop: property.id, value })
  },
}

/** Edits of a component that must not change how its instances look. */
export const COMPONENT_EDITS = {
  component: (engine: TestEngine, { id }: Layer) =>
    runEngineCommand(engine, 'CREATE_COMPONENT', { refs: [id] }),
  detach: (engine: TestEngine, { id }: Layer) => runEngineCommand(engine, 'DETACH_INSTANCE', { refs: [id] }),
  frame: (engine: TestEngine, { id }: Layer) => runEngineCommand(engine, 'FRAME_SELECTION', { refs: [id] }),
  deleteProperty(engine: TestEngine, { id }: Layer, seed: number) {
    const main = id === CARD || id.startsWith('3') ? CARD : BUTTON
    const properties = engine.componentInfo(main)?.properties ?? []
    const property = properties[seed % properties.length]
    return (
      !!property && runEngineCommand(engine, 'DELETE_COMPONENT_PROPERTY', { refs: [main], prop: property.id })
    )
  },
  addProperty: INSTANCE_EDITS.property,
  variant: (engine: TestEngine, { id }: Layer) =>
    runEngineCommand(engine, 'ADD_VARIANT', { refs: [id.startsWith('3') ? CARD : BUTTON] }),
}

function trySetFields(engine: EngineCalls, layers: readonly Layer[], fields: Record<string, unknown>) {
  return (
    engine.setProps(
      layers.map(({ id }) => id),
      fields,
    ) === OK
  )
}

function runEngineCommand(engine: EngineCalls, name: CommandName, args: Record<string, unknown>) {
  return engine.runCommand(name, args).status === OK
}

/** Runs an edit and throws if an instance looks different afterwards. */
function expectEditKeepsLooks(
  engine: TestEngine,
  edit: () => boolean,
  editName: string,
  instances = INSTANCES,
) {
  // Don't compare positions after a layer was wrapped in a new frame or component. In instances that hide the layer,
  // the new frame still takes up space.
  const withPlaces = !/^(component|frame)/.test(editName)
  const before = instances.map((ref) => describeVisibleLeafLayers(engine, ref, withPlaces))
  if (!edit()) return
  for (const [i, ref] of instances.entries()) {
    const [was, is] = [before[i]!, describeVisibleLeafLayers(engine, ref, withPlaces)]
    if (was.join('\n') === is.join('\n')) continue
    const lost = was.filter((line) => !is.includes(line))
    const come = is.filter((line) => !was.includes(line))
    throw new Fault(
      [
        `${ref} looks otherwise after "${editName}"`,
        ...lost.map((each) => `- ${each}`),
        ...come.map((each) => `+ ${each}`),
      ].join('\n'),
    )
  }
}

/**
 * Sets a value on a component's layer and on the same layer in its instances at once. The instances must still follow
 * later changes of the component.
 */
function expectInstancesToFollow(engine: TestEngine, componentLayer: Layer, seed: number) {
  const name = componentLayer.get('name')
  const shown = INSTANCES.flatMap((ref) => descendantsOf(engine.it.doc.layer(ref)!)).filter(
    (each) => each.node === componentLayer.node,
  )
  const write = (layers: readonly Layer[], n: number) =>
    componentLayer.get('type') === 'TEXT' && seed % 2
      ? trySetFields(engine, layers, { textData: { characters: `Words ${n}` } })
      : trySetFields(engine, layers, seed % 3 ? { opacity: 1 / n } : { fillPaints: solidFill(n) })
  const seen = () =>
    shown.map((each) =>
      JSON.stringify([each.get('textData')?.characters, each.get('opacity'), each.get('fillPaints')]),
    )
  const start = seen()
  write([componentLayer], 2)
  const follows = seen().map((each, i) => each !== start[i])
  const order = seed % 4 > 1 ? [componentLayer, ...shown] : [...shown, componentLayer]
  write(order, 3)
  const before = seen()
  write([componentLayer], 4)
  for (const [i, now] of seen().entries())
    if (follows[i] && now === before[i]) throw new Fault(`${shown[i]!.id} no longer follows ${name}`)
}

interface Case {
  steps: Step[]
  last: {
    law: 'organise' | 'together' | 'push'
    does: keyof typeof COMPONENT_EDITS
    at: string
    pick: number
  }
}

function checkCase({ steps, last }: Case) {
  const engine = openSampleComponents()
  for (const step of steps) {
    // Skip steps that may swap an instance if the tested edit detaches one. A detached instance can't keep the layers
    // of a swapped instance.
    if (last.does === 'detach' && (step.does === 'swap' || step.does === 'value')) continue
    const target = layerAtPath(engine, step)
    if (target) INSTANCE_EDITS[step.does](engine, target, step.pick)
  }
  engine.it.updateDerivedState()
  const target = layerAtPath(engine, last)
  if (!target) return
  if (last.law === 'organise')
    expectEditKeepsLooks(
      engine,
      () => COMPONENT_EDITS[last.does](engine, target, last.pick),
      `${last.does} ${last.at}`,
    )
  else if (last.law === 'together') expectInstancesToFollow(engine, target, last.pick)
  else
    expectEditKeepsLooks(
      engine,
      () => runEngineCommand(engine, 'PUSH_CHANGES_TO_MAIN', { refs: [last.at] }),
      `push ${last.at}`,
      [last.at],
    )
}

export const COMPONENT_LAYERS = ['2:2', '2:3', '2:4', '2:5', '2:6', '2:7', '3:2', '3:3', '3:4', '3:5', '3:6']
const LAYER_PATHS = {
  text: [
    '4:1/Title',
    '4:2/Note',
    '4:1/Act/Label',
    '4:1/Act/Hint',
    '4:3/Label',
    '4:3/Hint',
    '3:4/Label',
    '3:4/Hint',
  ],
  icon: ['4:1/Act/Icon', '4:2/Act/Icon', '4:3/Icon', '3:4/Icon'],
  frame: ['4:1/Body', '4:2/Place', '4:1/Act/Words', '4:1/Act/More', '4:3/Words', '4:3/More', '3:4/More'],
  shape: ['4:1/Act/Dot', '4:3/Dot', '3:4/Dot'],
  instance: ['4:1', '4:2', '4:3', '3:4', '4:1/Act', '4:2/Act'],
}
const ANY = Object.values(LAYER_PATHS).flat()
export const PATHS_BY_EDIT: Record<keyof typeof INSTANCE_EDITS, readonly string[]> = {
  write: LAYER_PATHS.text,
  hide: ANY,
  color: ANY,
  colorWord: LAYER_PATHS.text,
  swap: LAYER_PATHS.icon,
  fill: LAYER_PATHS.frame,
  property: COMPONENT_LAYERS,
  value: LAYER_PATHS.instance,
}

function generateCase(d: Dice): Case {
  const steps = Array.from({ length: d.int(2, 11) }, (): Step => {
    // Add a component property in at least a third of the steps, because many other edits depend on one.
    const does = d.int(0, 2)
      ? d.of(Object.keys(INSTANCE_EDITS) as (keyof typeof INSTANCE_EDITS)[])
      : 'property'
    return { does, at: d.of(PATHS_BY_EDIT[does]), pick: d.int(0, 59) }
  })
  const law = d.of(['organise', 'organise', 'together', 'push'] as const)
  const does = d.of(Object.keys(COMPONENT_EDITS) as (keyof typeof COMPONENT_EDITS)[])
  return {
    steps,
    last: { law, does, at: d.of(law === 'push' ? INSTANCES : COMPONENT_LAYERS), pick: d.int(0, 59) },
  }
}

/**
 * Edits components and instances at random, and checks three rules:
 * - reorganising a component doesn't change how its instances look
 * - after a value was set on a component and its instances together, the instances still follow the component
 * - pushing an instance's changes to its component doesn't change the instance
 */
export const instances: PropertyTest<Case> = { generateCase, checkCase }
