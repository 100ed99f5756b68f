/*
 * Generates a random clickable prototype as plain data and turns it into the bytes of a document.
 * The plain data names layers by id and variables by name, because the ids of the variables exist
 * only after an engine has created them. `createPrototypeDocument` therefore works in a fixed
 * order: it loads the layers, creates the collection, its modes and the variables, binds the
 * layers, and only then converts the actions with `toPrototypeAction` and writes them as
 * interactions. Screens, overlays and the switch component share one flat list of layers, in which
 * parents have to come before their children.
 */
import { documentOf, layer, testEngine } from '../../engine/fixture.ts'
import { kit } from '../../engine/look/kit.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import type {
  EngineNodeChange,
  PrototypeAction,
  PrototypeDevice,
  PrototypeEvent,
  TransitionType,
  VariableData,
} from '../../src/shared/schema/index.ts'
import { guidKey, parseGuid } from '../../src/shared/schema/index.ts'
import { type Literal, toVariableData } from '../../src/shared/variables/values.ts'
import { randomDesign } from './random-designs.ts'

/**
 * The number before the colon has to differ between all screens and overlays and can't be 9, which
 * the switch component uses, because `randomScreen` moves all ids of a design under that number.
 * The first layer of a design has to be `1:1` for the screen to get the id listed here.
 */
export const SCREENS = ['1:1', '2:1', '3:1']
export const OVERLAYS = ['4:1', '5:1', '6:1']
const VARIANTS = ['9:1', '9:2', '9:3']

/** The variables of the prototype, each with a value for both modes and the properties that can be bound to it. */
export const VARIABLES = {
  Count: {
    type: 'FLOAT',
    values: [3, 40],
    targets: ['TEXT_DATA', 'WIDTH', 'HEIGHT', 'STACK_SPACING', 'OPACITY', 'CORNER_RADIUS', 'FONT_SIZE'],
  },
  Words: { type: 'STRING', values: ['One', 'Two\nlines'], targets: ['TEXT_DATA'] },
  Open: { type: 'BOOLEAN', values: [true, false], targets: ['VISIBLE'] },
  Tone: {
    type: 'COLOR',
    values: [
      { r: 1, g: 0.5, b: 0, a: 1 },
      { r: 0, g: 0.5, b: 1, a: 1 },
    ],
    targets: ['fillPaints[0].color'],
  },
} as const
type Name = keyof typeof VARIABLES
const NAMES = Object.keys(VARIABLES) as Name[]

/**
 * An action without document ids. `add` and the comparison in `if` work on the variable `Count`,
 * and `second` selects the second mode instead of the first.
 */
export type Action =
  | { type: 'lead'; kind: PrototypeAction['navigationType']; to: string; more: PrototypeAction }
  | { type: 'BACK' | 'CLOSE'; more: PrototypeAction }
  | { type: 'set'; name: Name; value: Literal }
  | { type: 'add'; value: number }
  | { type: 'mode'; second: boolean }
  | { type: 'if'; above: number; then: Action; otherwise: Action }

export interface Prototype {
  layers: readonly EngineNodeChange[]
  bound: { ref: string; name: Name; target: string }[]
  links: { ref: string; actions: Action[]; event?: PrototypeEvent }[]
  device: PrototypeDevice | null
}

const transformAt = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
const black = (a: number) => ({ r: 0, g: 0, b: 0, a })
const randomFill = (d: Dice) => {
  const color = { r: d.int(0, 4) / 4, g: d.int(0, 4) / 4, b: d.int(0, 4) / 4, a: 1 }
  return [{ type: 'SOLID', color, opacity: 1, visible: true }]
}

/** Returns a component set with three variants that differ in colour, size and text. */
function randomSwitchComponent(d: Dice): EngineNodeChange[] {
  const hug = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'
  const flow = { stackMode: 'HORIZONTAL', stackSpacing: 6, stackPrimarySizing: hug, stackCounterSizing: hug }
  const set = { type: 'FRAME', isStateGroup: true, name: 'Switch', size: { x: 400, y: 100 } }
  return [
    layer('9:9', '0:1', '~', { ...set, transform: transformAt(0, -900) }),
    ...VARIANTS.flatMap((guid, i) => [
      layer(guid, '9:9', String.fromCharCode(33 + i), {
        ...flow,
        type: 'SYMBOL',
        name: `State=${i}`,
        transform: transformAt(i * 130, 10),
        fillPaints: randomFill(d),
      }),
      layer(`9:${i}1`, guid, '!', {
        name: 'Knob',
        size: { x: 16 + i * 4, y: 16 },
        fillPaints: randomFill(d),
      }),
      layer(`9:${i}2`, guid, '"', {
        type: 'TEXT',
        name: 'Label',
        textData: { characters: ['Off', 'Switched on', 'Out of order'][i] },
        textAutoResize: 'WIDTH_AND_HEIGHT',
        fontName: { family: 'Inter', style: 'Regular', postscript: '' },
        fillPaints: randomFill(d),
      }),
    ]),
  ]
}

/**
 * These fields are spread over those of the design's first layer. Both sizings are fixed so that
 * an auto-layout screen keeps the size drawn here instead of hugging its content.
 */
const randomScreenFields = (d: Dice, isOverlay: boolean) => ({
  size: isOverlay
    ? { x: d.int(80, 240), y: d.int(60, 220) }
    : { x: d.of([360, 360, 300, 500]), y: d.of([300, 300, 900, 700]) },
  fillPaints: randomFill(d),
  stackPrimarySizing: 'FIXED',
  stackCounterSizing: 'FIXED',
  ...(d.is(0.2) && { scrollDirection: d.of(['VERTICAL', 'HORIZONTAL', 'BOTH']) }),
  ...(isOverlay && {
    type: d.of(['FRAME', 'FRAME', 'FRAME', 'SYMBOL']),
    overlayPositionType: d.of(['CENTER', 'TOP_LEFT', 'TOP_RIGHT', 'BOTTOM_CENTER', 'MANUAL']),
    overlayBackgroundInteraction: d.of(['NONE', 'CLOSE_ON_CLICK_OUTSIDE']),
    ...(d.is(0.4) && {
      overlayBackgroundAppearance: { backgroundType: 'SOLID_COLOR', backgroundColor: black(0.4) },
    }),
  }),
})

function randomLayerFields(d: Dice, { type, resizeToFit }: EngineNodeChange, clipsContent: boolean) {
  // True for frames that aren't groups. Groups get no fill, these frames get a new one in half of
  // the cases, and all other layers get one each time.
  const holds = type === 'FRAME' && !resizeToFit
  return {
    // Few different names, so that layers on different screens match for smart animation.
    ...(d.is(0.6) && type !== 'BOOLEAN_OPERATION' && { name: `${type} ${d.int(1, 4)}` }),
    ...(!resizeToFit && (!holds || d.is(0.5)) && { fillPaints: randomFill(d) }),
    ...(holds && d.is(0.3) && { scrollDirection: d.of(['VERTICAL', 'HORIZONTAL', 'BOTH']) }),
    ...(holds && { frameMaskDisabled: !clipsContent }),
    ...(d.is(0.12) && { scrollBehavior: d.of(['FIXED_WHEN_CHILD_OF_SCROLLING_FRAME', 'STICKY']) }),
    ...(d.is(0.1) && { opacity: 0.5 }),
    ...(d.is(0.06) && {
      effects: [{ type: 'DROP_SHADOW', visible: true, radius: 8, offset: { x: 4, y: 4 }, color: black(0.5) }],
    }),
  }
}

/** Returns the layers of one screen or overlay. Their ids start with the same session number as `screenId`. */
function randomScreen(d: Dice, screenId: string, index: number, clipsContent: boolean): EngineNodeChange[] {
  // Moves an id to the session of the screen: for screen `4:1`, `1:12` becomes `4:12`. The page
  // `0:1` doesn't match the pattern and stays the parent of the screen.
  const own = (guid: unknown) => `${guid}`.replace(/^1:/, `${screenId.split(':')[0]}:`)
  const { layers } = randomDesign(d)
  // Index of the second layer that lies directly on the page; the layers before it are kept as the
  // screen. If there is no second one, the result is -1, which also counts as too few below and
  // leads to another try.
  const end = layers.findIndex(({ parentIndex }, i) => i > 0 && `${parentIndex!.guid}` === '0:1')
  // Screens with fewer than five layers have too little to test, so try again.
  if (end < 5) return randomScreen(d, screenId, index, clipsContent)
  // Ids of the boolean operations. Rectangles directly inside one stay shapes and don't become
  // instances of the switch.
  const joined = new Set(layers.filter(({ type }) => type === 'BOOLEAN_OPERATION').map(({ guid }) => guid))
  return layers.slice(0, end).map((each, i) => {
    const { guid, parentIndex, type, proportionsConstrained } = each
    const isSwitch =
      type === 'ROUNDED_RECTANGLE' && !proportionsConstrained && !joined.has(parentIndex!.guid) && d.is(0.4)
    // Later spreads win. The first layer is the screen itself and moves to its own place in a row,
    // 700 px from the next. For a switch, the two `undefined` values cancel the size and the fill
    // that the spreads before have set.
    return {
      ...each,
      ...(i
        ? randomLayerFields(d, each, clipsContent)
        : { ...randomScreenFields(d, OVERLAYS.includes(screenId)), transform: transformAt(index * 700, 0) }),
      ...(isSwitch && {
        type: 'INSTANCE',
        name: 'Switch',
        symbolData: { symbolID: d.of(VARIANTS) },
        size: undefined,
        fillPaints: undefined,
      }),
      guid: own(guid),
      parentIndex: { ...parentIndex, guid: own(parentIndex!.guid) },
    } as EngineNodeChange
  })
}

export function randomPrototype(d: Dice): Prototype {
  // Either clip the content of all frames or of none, because smart animation can't blend between a frame that clips
  // its content and a frame that doesn't.
  const clips = d.is(0.7)
  const designs = [...SCREENS, ...OVERLAYS].flatMap((ref, i) => randomScreen(d, ref, i, clips))
  const layers = [...designs, ...randomSwitchComponent(d)]
  // The target comes from the variable's own list and so suits its type, but it is drawn without
  // regard to the layer. A rectangle can be given a binding for `FONT_SIZE`, for example.
  const bound = d.some(layers, 40).map(({ guid }) => {
    const name = d.of(NAMES)
    return { ref: `${guid}`, name, target: d.of<string>(VARIABLES[name].targets) }
  })
  const links = d.some(layers, 12).map(({ guid }) => ({ ref: `${guid}`, actions: [randomAction(d)] }))
  const size = { x: d.of([200, 360, 800]), y: d.of([300, 430, 600]) }
  return { layers, bound, links, device: d.is(0.6) ? null : { type: 'CUSTOM', size } }
}

// ---------------------------------------------------------------- interactions

/** Transitions between screens. Overlays support only the first three, swapped overlays the first four. */
const TRANSITIONS: readonly TransitionType[] = [
  'INSTANT_TRANSITION',
  'DISSOLVE',
  'MOVE_FROM_BOTTOM',
  'SMART_ANIMATE',
  'PUSH_FROM_LEFT',
  'MOVE_OUT_TO_TOP',
  'SLIDE_FROM_RIGHT',
]
export const TRANSITION_MS = 200

export function randomAction(d: Dice): Action {
  // `suiting` is how many entries from the start of `TRANSITIONS` are allowed, so the order of
  // that list matters. `move(3)` leaves instant, dissolve and move from bottom. The duration is
  // stored in seconds: 200 / 1000 = 0.2.
  const move = (suiting = TRANSITIONS.length) => {
    const transitionType = d.of(TRANSITIONS.slice(0, suiting))
    const matches = transitionType.startsWith('PUSH') && d.is(0.5)
    return { transitionType, transitionDuration: TRANSITION_MS / 1000, transitionShouldSmartAnimate: matches }
  }
  const lead = (kind: PrototypeAction['navigationType'], to: readonly string[], more: PrototypeAction) =>
    ({ type: 'lead', kind, to: d.of(to), more }) as const
  const navigate = () =>
    lead('NAVIGATE', SCREENS, {
      ...move(),
      transitionPreserveScroll: d.is(0.2),
      transitionResetScrollPosition: d.is(0.2),
      transitionResetInteractiveComponents: d.is(0.2),
    })
  const overlay = () =>
    lead('OVERLAY', OVERLAYS, {
      ...move(3),
      overlayRelativePosition: { x: d.int(-20, 90), y: d.int(-20, 90) },
    })
  // `move(1)` can only yield the instant transition, which the later spread replaces by smart
  // animation in 60% of the cases.
  const change = () =>
    lead('SWAP_STATE', VARIANTS, { ...move(1), ...(d.is(0.6) && { transitionType: 'SMART_ANIMATE' }) })
  const name = d.of(NAMES)
  // The list holds functions, and only the picked one is called. If the actions were built right
  // away, the entry for `if` would call `randomAction` each time and the recursion wouldn't end.
  return d.of<() => Action>([
    ...[navigate, navigate, overlay, overlay, change, change],
    () => lead('SWAP', OVERLAYS, move(4)),
    () => ({ type: 'BACK', more: move() }),
    () => ({ type: 'CLOSE', more: move() }),
    () => ({ type: 'set', name, value: d.of<Literal>(VARIABLES[name].values) }),
    () => ({ type: 'add', value: d.of([5, 12, -7]) }),
    () => ({ type: 'mode', second: d.is(0.6) }),
    () => ({ type: 'if', above: d.int(0, 50), then: randomAction(d), otherwise: randomAction(d) }),
  ])()
}

export interface PrototypeDocument {
  bytes: Uint8Array
  variables: Record<Name, string>
  collection: string
  modes: readonly string[]
}

const literal = (type: 'FLOAT' | 'STRING' | 'BOOLEAN' | 'COLOR', value: Literal) =>
  toVariableData(type, { kind: 'literal', value })

/** Converts an action to the form stored in documents. */
export function toPrototypeAction(
  action: Action,
  documentIds: Omit<PrototypeDocument, 'bytes'>,
): PrototypeAction {
  const { variables, collection, modes } = documentIds
  // Builds an expression with `Count` as first and `value` as second argument. `resolvedDataType`
  // is the type of the result, while the alias stays `FLOAT` like the variable itself. `{ type:
  // 'if', above: 20 }` becomes GREATER(Count, 20), a boolean; `{ type: 'add', value: -7 }` becomes
  // ADD(Count, -7), a number.
  const withCount = (
    expressionFunction: 'ADD' | 'GREATER',
    resolvedDataType: 'FLOAT' | 'BOOLEAN',
    value: number,
  ): VariableData => {
    const count: VariableData = {
      dataType: 'ALIAS',
      resolvedDataType: 'FLOAT',
      value: { alias: { guid: parseGuid(variables.Count) } },
    }
    const expressionArguments = [count, literal('FLOAT', value)]
    const expressionValue = { expressionFunction, expressionArguments }
    return { dataType: 'EXPRESSION', resolvedDataType, value: { expressionValue } }
  }
  const set = (name: Name, targetVariableData: VariableData): PrototypeAction => ({
    connectionType: 'SET_VARIABLE',
    targetVariable: { id: { guid: parseGuid(variables[name]) } },
    targetVariableData,
  })
  switch (action.type) {
    case 'lead':
      return {
        connectionType: 'INTERNAL_NODE',
        navigationType: action.kind,
        transitionNodeID: parseGuid(action.to),
        ...action.more,
      }
    case 'BACK':
    case 'CLOSE':
      return { connectionType: action.type, ...action.more }
    case 'set':
      return set(action.name, literal(VARIABLES[action.name].type, action.value))
    case 'add':
      return set('Count', withCount('ADD', 'FLOAT', action.value))
    case 'mode':
      // `Number(false)` is 0 and `Number(true)` is 1, so `modes` needs two entries.
      return {
        connectionType: 'SET_VARIABLE_MODE',
        targetVariableSetID: { guid: parseGuid(collection) },
        targetVariableModeID: parseGuid(modes[Number(action.second)]!),
      }
    case 'if': {
      const condition = withCount('GREATER', 'BOOLEAN', action.above)
      // The first branch has a condition; the second has none and holds the actions for the other
      // case. Both are converted recursively, so conditions can be nested.
      return {
        connectionType: 'CONDITIONAL',
        conditionalActions: [
          { condition, actions: [toPrototypeAction(action.then, documentIds)] },
          { actions: [toPrototypeAction(action.otherwise, documentIds)] },
        ],
      }
    }
  }
}

// ---------------------------------------------------------------- the document

const ON_CLICK: PrototypeEvent = { interactionType: 'ON_CLICK' }

export function createPrototypeDocument({ layers, bound, links, device }: Prototype): PrototypeDocument {
  const refs = new Set<string>()
  // Keeps a layer only if its parent is the page or has been kept before. When a parent is absent
  // from the list, its whole subtree is dropped with it. A child listed ahead of its parent is
  // dropped as well, so the order of `layers` matters.
  const placed = layers.filter(({ guid, parentIndex }) => {
    const parent = `${parentIndex!.guid}`
    const isPlaced = parent === '0:1' || refs.has(parent)
    if (isPlaced) refs.add(`${guid}`)
    return isPlaced
  })
  const engine = testEngine(documentOf(...placed), 1, kit())
  const { it } = engine
  const [collection = ''] = engine.runCommand('CREATE_VARIABLE_COLLECTION', { name: 'All' }).created
  engine.runCommand('ADD_VARIABLE_MODE', { collection })
  // Read back after the second mode has been added, because the position of a mode here selects
  // its value: `Count` gets `values[0]` = 3 in the first mode and `values[1]` = 40 in the second.
  const modes = it.doc.node(collection)!.rec.variableSetModes!.map(({ id }) => guidKey(id!))
  const variables = Object.fromEntries(
    Object.entries(VARIABLES).map(([name, { type, values }]) => {
      const [variable] = engine.runCommand('CREATE_VARIABLE', { collection, type, name }).created
      for (const [i, mode] of modes.entries())
        engine.runCommand('SET_VARIABLE_VALUE', { variable, mode, value: values[i] })
      return [name, variable]
    }),
  ) as PrototypeDocument['variables']
  for (const { ref, name, target } of bound)
    engine.runCommand('BIND_VARIABLE', { refs: [ref], target, variable: variables[name] })
  it.steps.run('', (write) => {
    if (device) write.set(it.doc.node('0:1')!, { prototypeDevice: device })
    for (const [i, { ref, actions, event = ON_CLICK }] of links.entries()) {
      // The layer of a link may have been dropped above. Its interaction is then skipped, but its
      // index is still used up, so the ids of the other interactions stay unique and don't shift.
      const node = it.doc.node(ref)
      const interaction = {
        id: { sessionID: 7, localID: i },
        event,
        actions: actions.map((action) => toPrototypeAction(action, { variables, collection, modes })),
      }
      // A layer can have several interactions. The new one is appended, since setting the property
      // alone would replace those already there.
      const others = node?.rec.prototypeInteractions ?? []
      if (node) write.set(node, { prototypeInteractions: [...others, interaction] })
    }
  })
  it.updateDerivedState()
  return { bytes: engine.encodeDocumentKiwi()!, variables, collection, modes }
}
