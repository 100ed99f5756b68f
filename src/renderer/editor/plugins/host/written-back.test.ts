/*
 * Checks that plugins and agents can read values of a layer and write them back without changing
 * the document, and that a changed value loses only the variable bound to it. The records come
 * from the schema: `filled` makes a value for a type, `each` makes one record for each kind, and
 * the constants built from them are shared by the tests. A conversion that drops a field therefore
 * fails the comparison, even for a field that was just added to the schema. Small helpers run the
 * conversions for reactions and for agents.
 */
import { describe, expect, test } from 'vitest'
import { convertLayerProperties, readProps } from '../../../../shared/agents/schema/index.ts'
import {
  type DocumentLookup,
  interactionsToReactions,
  reactionsToInteractions,
} from '../../../../shared/prototype/reactions/index.ts'
import {
  type EngineNodeChange,
  type EnginePrototypeInteraction,
  MODEL,
  NATIVE_TYPES,
} from '../../../../shared/schema/index.ts'
import { createAliasData } from '../../../../shared/variables/values.ts'
import { effectsFromApi, effectToApi, layoutGridsFromApi, layoutGridToApi } from './values/effects.ts'
import { paintsFromApi, paintsToApi } from './values/paints.ts'

type Fields = Record<string, unknown>
/**
 * Required, so that the types of single fields can be picked from it without `undefined`.
 */
type Layer = Required<EngineNodeChange>

/** Returns a record with a value in every field of the schema, including fields that are added in the future. */
function filled(type: string, depth = 0): unknown {
  // These types are answered before the model is asked: ids and variable data need a valid form,
  // and native types have no definition to look into.
  if (type === 'GUID') return '1:2'
  if (type === 'VariableData') return createAliasData('FLOAT', '1:9')
  if (type === 'string') return 'words'
  if (type === 'bool') return true
  if (NATIVE_TYPES.has(type)) return type === 'float' ? 0.3 : 3
  const { kind, fields } = MODEL.definition(type)
  // Any valid name would do for an enum; `each` later replaces the one that tells the kind.
  if (kind === 'ENUM') return fields.at(-1)!.name
  return Object.fromEntries(
    fields
      // some types contain themselves, so limit the depth
      .filter(
        ({ type: inner }) => depth < 2 || !MODEL.has(inner!) || MODEL.definition(inner!).kind !== 'MESSAGE',
      )
      .map((field) => {
        // All elements of an array are the same value, or the same object for nested records.
        // Arrays of bytes get 20 elements, others 2.
        const one = filled(field.type!, depth + 1)
        return [field.name, field.isArray ? Array(field.type === 'byte' ? 20 : 2).fill(one) : one]
      }),
  )
}

/** Returns one record for each kind of a type, for example for each type of paint. Every field has a value. */
const each = (type: string, kind: string, kinds: string) =>
  [...MODEL.definition(kinds).byName.keys()].map((name) => ({ ...(filled(type) as Fields), [kind]: name }))

/**
 * One paint for each PaintType, each with all fields filled, even those that its type has no use
 * for.
 */
const paints = each('Paint', 'type', 'PaintType') as Layer['fillPaints']
const effects = each('Effect', 'type', 'EffectType') as Layer['effects']
const layoutGrids = each('LayoutGrid', 'pattern', 'LayoutGridPattern') as Layer['layoutGrids']
const actions = each('PrototypeAction', 'connectionType', 'ConnectionType')
/**
 * One interaction for each type of event, and each carries all the actions. `isDeleted` must be
 * set back because `filled` makes every boolean true. The ids 2:0, 2:1 and so on tell the
 * interactions apart.
 */
const interactions = each('PrototypeEvent', 'interactionType', 'InteractionType').map((event, i) => ({
  ...(filled('PrototypeInteraction') as Fields),
  id: `2:${i}`,
  isDeleted: false,
  event,
  actions,
})) as EnginePrototypeInteraction[]
/**
 * Fills and strokes share one list of paints, so both are tested with every type.
 */
const layer = {
  guid: '1:1',
  type: 'RECTANGLE',
  fillPaints: paints,
  strokePaints: paints,
  effects,
  layoutGrids,
  exportSettings: [filled('ExportSettings'), filled('ExportSettings')],
} as EngineNodeChange

/**
 * Answers every id with the same kind of thing, so references in the filled records can be
 * resolved whatever they point to.
 */
const LOOKUP: DocumentLookup = {
  node: (id) => ({
    id,
    name: 'Screen',
    type: 'FRAME',
    isStateGroup: false,
    parentType: 'CANVAS',
    parentIsStateGroup: false,
    pageId: '0:1',
  }),
  variable: (id) => ({ id, name: 'count', resolvedType: 'FLOAT' }),
  collection: (id) => ({ id, name: 'Theme', modes: [{ modeId: '1:2', name: 'Dark' }] }),
  // Differs from the ids of the interactions, so a record that gets a new id instead of keeping
  // its own fails the comparison.
  newId: () => '9:9',
  record: (_, value) => value,
}
const writeReactions = (reactions: readonly unknown[], old = interactions) =>
  reactionsToInteractions(reactions, old, LOOKUP, LOOKUP.node('1:1')!, '', [], [])
/**
 * Takes the first converted field whatever its name, because the record's name may differ from the
 * agent's, as with `fills` and `fillPaints`.
 */
const agentWrites = (name: string, value: unknown, node = layer) =>
  Object.values(convertLayerProperties({ [name]: value }, node, null).fields)[0]
const agentReads = (name: string, node = layer) => readProps(node, null, [name])[name] as Fields[]

describe('writing unchanged values back changes nothing', () => {
  // Each row holds a name, the value expected and a function that reads and writes it. The
  // conversion runs inside the test, so an error in it fails only its own row. Names that are
  // equal on both sides need no entry in the small map of fills and strokes.
  test.each<[string, unknown, () => unknown]>([
    ['fills by plugins', paints, () => paintsFromApi(paintsToApi(paints), 'fills', paints)],
    ['effects by plugins', effects, () => effectsFromApi(effects.map(effectToApi), layer as never)],
    [
      'guides by plugins',
      layoutGrids,
      () => layoutGridsFromApi(layoutGrids.map(layoutGridToApi), layoutGrids),
    ],
    ['reactions', interactions, () => writeReactions(interactionsToReactions(interactions))],
    ...(['fills', 'strokes', 'effects', 'layoutGrids', 'exportSettings'] as const).map(
      (name): [string, unknown, () => unknown] => [
        `${name} by agents`,
        layer[({ fills: 'fillPaints', strokes: 'strokePaints' } as const)[name as 'fills'] ?? name],
        () => agentWrites(name, agentReads(name)),
      ],
    ),
  ])('%s', (_, old, write) => expect(write()).toEqual(old))
})

test('a changed value loses its variable, and everything else stays, even in another order', () => {
  // What the old paints should become: `visible` is false, and everything else, variables
  // included, is as before.
  const hidden = paints.map((paint) => ({ ...paint, visible: false }))
  const tint = { type: 'SOLID', color: { r: 1, g: 0, b: 0 }, opacity: 0.2 }
  // The new paint in front moves each old one by a place, so old paints can't be matched by
  // position alone. `slice(1)` then leaves out the new one.
  const under = [tint, ...paintsToApi(paints).map((paint) => ({ ...paint, visible: false }))]
  expect(paintsFromApi(under, 'fills', paints).slice(1)).toEqual(hidden)

  const shadow = effects.slice(0, 1)
  // Only x changes, to 9, so `xVar` is taken out of what is expected while the rest of the effect
  // has to stay.
  const { offset, xVar, ...kept } = shadow[0]!
  const moved = [{ ...effectToApi(shadow[0]!), offset: { x: 9, y: offset!.y } }]
  const [after] = effectsFromApi(moved, { ...layer, effects: shadow } as never)
  expect(after).toEqual({ ...kept, offset: { x: 9, y: offset!.y } })

  const back = { ...actions[0], connectionType: 'BACK', transitionType: 'DISSOLVE' }
  const old = [{ ...interactions[0], actions: [back] }] as EnginePrototypeInteraction[]
  const { trigger, actions: told } = interactionsToReactions(old)[0]!
  const slower = { ...told[0], transition: { ...(told[0]!.transition as object), duration: 2 } }
  // The duration becomes 2, so its variable must go, while the other fields of the action,
  // including their variables, stay.
  const { transitionDurationVar, ...others } = back as Fields
  expect(writeReactions([{ trigger, actions: [slower] }], old)).toEqual([
    { ...old[0], actions: [{ ...others, transitionDuration: 2 }] },
  ])
})

test('a gradient keeps the variables of the stops that an agent didn’t change', () => {
  const color = (r: number) => ({ r, g: 0, b: 0, a: 1 })
  const colorVar = createAliasData('COLOR', '1:9')
  const stops = [0, 1].map((position) => ({ color: color(position), position }))
  // `stopsVar` repeats the stops with their variables, and here both stops are bound to the same
  // one.
  const gradient = { type: 'GRADIENT_LINEAR', stops, stopsVar: stops.map((stop) => ({ ...stop, colorVar })) }
  const node = { ...layer, fillPaints: [gradient] } as EngineNodeChange
  const [told] = agentReads('fills', node)
  const [first, last] = told!.stops as Fields[]
  const [after] = agentWrites(
    'fills',
    [{ ...told, stops: [first, { ...last, color: '#00FF00' }] }],
    node,
  ) as Layer['fillPaints']
  // The untouched first stop keeps its variable. The second one was changed to #00FF00, so it
  // holds the plain colour and no `colorVar`.
  expect(after!.stopsVar).toEqual([
    { ...stops[0], colorVar },
    { color: { r: 0, g: 1, b: 0, a: 1 }, position: 1 },
  ])
})

// Agents see one colour whose alpha is the colour's alpha times the fill's opacity: 0.5 × 1 gives
// 80 in hexadecimal, about 0.5.
test('a fill keeps its translucent variable when an agent changes the opacity', () => {
  const colorVar = createAliasData('COLOR', '1:9')
  const half = { type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 0.5 }, opacity: 1, colorVar }
  const node = { ...layer, fillPaints: [half] } as EngineNodeChange
  const write = (color: string) =>
    agentWrites('fills', [{ type: 'SOLID', color }], node) as Layer['fillPaints']
  expect(agentReads('fills', node)).toEqual([{ type: 'SOLID', color: '#FF000080' }])
  // An alpha of 40 in hexadecimal is 64 / 255, about 0.25. Divided by the colour's own alpha of
  // 0.5 it gives an opacity of about 0.5, so the bound colour can stay as it is.
  expect(write('#FF000040')[0]).toMatchObject({
    color: half.color,
    opacity: expect.closeTo(0.5, 2),
    colorVar,
  })
  // Full alpha would need an opacity of 1 / 0.5 = 2, which is out of range. The colour itself has
  // to become opaque, and so it loses its variable.
  expect(write('#FF0000')[0]).toMatchObject({ color: { ...half.color, a: 1 }, opacity: 1 })
  expect(write('#FF0000')[0]).not.toHaveProperty('colorVar')
})
