import { type EngineNodeChange, keysBetween } from '../../../src/shared/schema/index.ts'
import { MOD_ALT, MOD_PRIMARY, MOD_SHIFT, type NodeRecord, PointerType } from '../../engine.ts'
import {
  color,
  createRandomLayer,
  type Dice,
  HOLDERS,
  randomAppearanceFields,
  randomAutoLayoutFields,
  randomEffect,
  randomMatrix,
  randomPaint,
  randomPattern,
  randomTextFields,
} from './layers.ts'
import { type Call, FAMILY, PICTURE } from './play.ts'
import { HEIGHT, type TestStage, WIDTH } from './stage.ts'

const SET = '5:1'
const MODES = ['5:10', '5:11']
const COLOR = '5:2'
const NUMBER = '5:3'
const STYLES = { FILL: '5:4', EFFECT: '5:5' }

const made = (guid: string, parent: string, position: string, fields: object) =>
  ({
    guid,
    phase: 'CREATED',
    name: guid,
    parentIndex: { guid: parent, position },
    ...fields,
  }) as EngineNodeChange

function createVariable(guid: string, position: string, type: string, values: object[]) {
  const entries = values.map((value, i) => ({
    modeID: MODES[i],
    variableData: { dataType: type, resolvedDataType: type, value },
  }))
  return made(guid, '0:2', position, {
    type: 'VARIABLE',
    variableSetID: { guid: SET },
    variableResolvedType: type,
    variableDataValues: { entries },
  })
}

/**
 * Creates a random document: two visible pages, variables with two modes, styles, and as many random layers as one of
 * the `layerCounts`.
 */
export function createRandomDocument(
  d: Dice,
  layerCounts: readonly number[] = [6, 14, 30],
): EngineNodeChange[] {
  const page = (guid: string, position: string, more = {}) =>
    made(guid, '0:0', position, { type: 'CANVAS', ...more })
  const layers: EngineNodeChange[] = [
    { guid: '0:0', phase: 'CREATED', type: 'DOCUMENT', name: 'Document' },
    page('0:1', '!', { backgroundEnabled: true }),
    page('0:3', '"', d.is(0.5) ? { backgroundColor: color(d), backgroundEnabled: true } : {}),
    page('0:2', '~', { internalOnly: true, visible: false }),
    made(SET, '0:2', '!', {
      type: 'VARIABLE_SET',
      variableSetModes: MODES.map((id, i) => ({ id, name: `Mode ${i}`, sortPosition: 'ab'[i] })),
    }),
    createVariable(COLOR, '"', 'COLOR', [{ colorValue: color(d) }, { colorValue: color(d) }]),
    createVariable(NUMBER, '#', 'FLOAT', [{ floatValue: 4 }, { floatValue: 40 }]),
    made(STYLES.FILL, '0:2', '$', {
      type: 'ROUNDED_RECTANGLE',
      styleType: 'FILL',
      fillPaints: [randomPaint(d)],
    }),
    made(STYLES.EFFECT, '0:2', '%', {
      type: 'ROUNDED_RECTANGLE',
      styleType: 'EFFECT',
      effects: [randomEffect(d)],
    }),
  ]
  const count = d.of(layerCounts)
  const keys = keysBetween('!', '~', count)
  const refs = keys.map((_, i) => `1:${i + 1}`)
  const homes: string[] = []
  const mains: string[] = []
  for (const [i, guid] of refs.entries()) {
    const top = !homes.length || d.is(0.35)
    const parent = top ? (d.is(0.9) ? '0:1' : '0:3') : d.of(homes)
    const layer = createRandomLayer(d, guid, parent, keys[i]!, refs, mains, top)
    layers.push(layer)
    if (HOLDERS.has(layer.type!)) homes.push(guid)
    if (layer.type === 'SYMBOL') mains.push(guid)
  }
  if (d.is(0.5)) addRecursivePattern(d, layers)
  return layers
}

/**
 * Adds a pattern that contains itself: a component, or one of its layers, is filled with the component's own instance.
 * Painting must not follow this cycle for ever.
 */
function addRecursivePattern(d: Dice, layers: readonly EngineNodeChange[]) {
  const instance = d.of(layers.filter(({ type }) => type === 'INSTANCE'))
  const main = instance?.symbolData?.symbolID
  const inside = layers.filter(
    ({ guid, parentIndex }) => main && (guid === main || parentIndex?.guid === main),
  )
  if (inside.length) Object.assign(d.of(inside), { fillPaints: [randomPattern(d, instance!.guid!)] })
}

const EDGE = 20

/**
 * Returns the calls of a random pointer drag, one list per frame. The drag may begin with the choice of a tool, or at a
 * corner of the selection.
 */
function createRandomGesture(d: Dice, stage: TestStage): Call[][] {
  const at = () => [d.int(EDGE, WIDTH - EDGE), d.int(EDGE, HEIGHT - EDGE)] as const
  const [fromX, fromY] = at()
  const modifiers = d.is(0.7) ? 0 : d.of([MOD_SHIFT, MOD_ALT, MOD_PRIMARY])
  const pointer = (kind: number, x: number, y: number, clicks = 1): Call => [
    'pointer',
    ...[kind, x, y, 0, kind === PointerType.UP ? 0 : 1, modifiers, 0.5, clicks, 0, 0],
  ]
  const steps: Call[][] = []
  if (d.is(0.3))
    steps.push([
      [
        'setTool',
        d.of(['RECTANGLE', 'FRAME', 'ELLIPSE', 'LINE', 'TEXT', 'PEN', 'PENCIL', 'SCALE', 'SECTION']),
      ],
    ])
  else if (d.is(0.4) && stage.it.selection.length) {
    // start at a corner of the selection, to resize it
    const box = stage.call('pageBox', stage.it.selection) as {
      x: number
      y: number
      width: number
      height: number
    }
    const corner = box && stage.it.toScreen(box.x + box.width * d.int(0, 1), box.y + box.height * d.int(0, 1))
    if (corner && corner.x > EDGE && corner.y > EDGE && corner.x < WIDTH - EDGE && corner.y < HEIGHT - EDGE)
      return drag([corner.x, corner.y])
  }
  return [...steps, ...drag([fromX, fromY])]

  function drag([x, y]: readonly [number, number]): Call[][] {
    const way = [pointer(PointerType.MOVE, x, y), pointer(PointerType.DOWN, x, y)]
    const moves = Array.from({ length: d.int(1, 4) }, (): Call[] => {
      // stay away from the canvas's edge: a drag there would scroll the view for ever
      x = Math.min(WIDTH - EDGE, Math.max(EDGE, x + d.int(-60, 60)))
      y = Math.min(HEIGHT - EDGE, Math.max(EDGE, y + d.int(-60, 60)))
      return [pointer(PointerType.MOVE, x, y)]
    })
    const end = d.is(0.9) ? pointer(PointerType.UP, x, y) : pointer(PointerType.CANCEL, x, y)
    return [way, ...moves, [end], ...(d.is(0.7) ? [[['setTool', 'MOVE'] as Call]] : [])]
  }
}

const PLAIN_COMMANDS =
  `DELETE BRING_FORWARD SEND_BACKWARD BRING_TO_FRONT SEND_TO_BACK TOGGLE_LOCK TOGGLE_VISIBLE GROUP UNGROUP
  FRAME_SELECTION DUPLICATE FLIP_HORIZONTAL FLIP_VERTICAL ALIGN_LEFT ALIGN_RIGHT ALIGN_TOP ALIGN_BOTTOM
  DISTRIBUTE_HORIZONTAL ADD_AUTO_LAYOUT REMOVE_AUTO_LAYOUT BOOLEAN_UNION BOOLEAN_SUBTRACT BOOLEAN_INTERSECT
  BOOLEAN_EXCLUDE FLATTEN OUTLINE_STROKE USE_AS_MASK CREATE_COMPONENT COMBINE_AS_VARIANTS ADD_VARIANT DETACH_INSTANCE
  RESET_OVERRIDES PUSH_CHANGES_TO_MAIN WRAP_IN_SECTION REMOVE_KEEP_CONTENTS TIDY_UP SUGGEST_AUTO_LAYOUT
  CONVERT_TO_SECTION CONVERT_TO_FRAME PACK_HORIZONTAL ROUND_TO_PIXEL ADD_TRANSFORM_MODIFIER APPLY_TRANSFORMS
  CONVERT_TO_SLOT WRAP_IN_NEW_SLOT PATHFINDER_DIVIDE PATHFINDER_MERGE VECTOR_SIMPLIFY REMOVE_ALL_AUTO_LAYOUT
  RESET_SLOT CLEAR_SLOT CREATE_TEXT_PATH`.split(/\s+/)

/** Returns a random user action as lists of engine calls. A frame is painted after each list. */
export function createRandomSteps(d: Dice, stage: TestStage): Call[][] {
  const { it } = stage
  const page = it.shownPage?.key ?? '0:1'
  const rows = stage.call('readNodes', [page], { subtree: true, fields: [] }) as NodeRecord[]
  const shown = rows.slice(1).map(({ guid }) => guid)
  const own = shown.filter((id) => !id.startsWith('I'))
  const of = (...types: string[]) => rows.filter((row) => types.includes(row.type)).map(({ guid }) => guid)
  const pages = (stage.call('pages') as { guid: string }[]).map(({ guid }) => guid)
  const layer = d.of(shown) ?? '1:1'
  const stored = d.of(own) ?? '1:1'
  const holder = d.of([page, ...of('FRAME', 'SECTION', 'SYMBOL', 'BOOLEAN_OPERATION', 'TRANSFORM')])
  const set = (refs: string[], fields: object): Call => ['setProps', refs, fields]
  const run = (name: string, args: object = {}): Call => ['runCommand', name, args]
  const peer = (change: object): Call => ['applyChanges', { nodeChanges: [change] }, 'peer']
  const camera = () => {
    const { x, y, zoom } = it.camera
    return d.of<() => Call>([
      () => ['setCamera', { x: x + d.int(-90, 90), y: y + d.int(-90, 90), zoom }],
      () => ['setCamera', { x, y, zoom: d.of([0.05, 0.3, 0.7, 1, 1, 1.5]) }],
      () => ['setCamera', { x: -6 * d.int(0, 300), y: -6 * d.int(0, 200), zoom: 6 }],
      () => ['setCamera', { x: 0, y: 0, zoom: 1 }],
      () => ['setCamera', { x: 0, y: 0, zoom: 1 }],
      () => ['setCamera', { x: d.int(-50, 50), y: d.int(-50, 50), zoom: d.of([0.5, 1, 1, 2]) }],
      () => ['wheel', d.int(0, WIDTH), d.int(0, HEIGHT), 0, d.int(-60, 60), 0, 0, 4],
    ])()
  }
  const guid = () => `${d.int(200, 90000)}:1`
  const add = () => {
    const fields = createRandomLayer(
      d,
      guid(),
      holder,
      d.of(['"', 'M', 'x', '}']),
      own,
      of('SYMBOL'),
      holder === page,
    )
    return fields
  }
  const change = (): Call =>
    d.of<() => Call>([
      () => set(d.some(shown), randomAppearanceFields(d, own)),
      () => set(d.some(shown), randomAppearanceFields(d, own)),
      () => set(d.some(shown), randomAppearanceFields(d, own)),
      () => set(d.some(own), { ...randomAppearanceFields(d, own), ...randomAppearanceFields(d, own) }),
      () => set(d.some(of('TEXT')), randomTextFields(d)),
      () => set(d.some(of('FRAME', 'SYMBOL')), randomAutoLayoutFields(d)),
      () => set(d.some(own), randomAutoLayoutFields(d)),
      () => set([page], { backgroundColor: color(d), backgroundEnabled: d.is(0.9) }),
      ...Array<() => Call>(6).fill(() => run(d.of(PLAIN_COMMANDS), { refs: d.some(own) })),
      () => run(d.of(PLAIN_COMMANDS)),
      () => ['moveNodes', d.some(own), holder, d.int(0, 3), { keepLocal: d.is(0.3) }],
      () => ['applyChanges', { nodeChanges: [add()] }, 'user'],
      () => peer(add()),
      () => peer({ guid: stored, ...randomAppearanceFields(d, own) }),
      () => peer({ guid: stored, ...randomAutoLayoutFields(d) }),
      () => peer({ guid: stored, phase: 'REMOVED' }),
      () => peer({ guid: stored, parentIndex: { guid: holder, position: d.of(['"', 'M', 'x', '}']) } }),
      () => ['undo'],
      () => ['undo'],
      () => ['redo'],
      () =>
        run('INSERT_INSTANCE', {
          main: d.of(of('SYMBOL')),
          x: d.int(0, 300),
          y: d.int(0, 200),
          parent: d.is(0.5) ? holder : undefined,
        }),
      () => run('SWAP_INSTANCE', { ref: d.of(of('INSTANCE')), main: d.of(of('SYMBOL')) }),
      () => run('BIND_VARIABLE', { refs: [layer], target: 'fillPaints[0].color', variable: COLOR }),
      () =>
        run('BIND_VARIABLE', {
          refs: [layer],
          target: d.of([
            'CORNER_RADIUS',
            'WIDTH',
            'X_POSITION',
            'ROTATION',
            'STACK_SPACING',
            'FONT_SIZE',
            'OPACITY',
          ]),
          variable: NUMBER,
        }),
      () =>
        run('SET_VARIABLE_MODE', {
          ...(d.is(0.5) ? { refs: [layer] } : { page }),
          collection: SET,
          mode: d.of(MODES),
        }),
      () => run('SET_VARIABLE_VALUE', { variable: COLOR, mode: d.of(MODES), value: color(d) }),
      () => run('SET_VARIABLE_VALUE', { variable: NUMBER, mode: d.of(MODES), value: d.int(0, 60) }),
      () => run('APPLY_STYLE', { refs: [layer], style: d.of(Object.values(STYLES)) }),
      () => set([STYLES.FILL], { fillPaints: [randomPaint(d, own)] }),
      () => set([STYLES.EFFECT], { effects: [randomEffect(d)] }),
      () => run('DELETE_STYLE', { style: d.of(Object.values(STYLES)) }),
      () => run('SET_STROKE_BRUSH', { refs: [stored], brush: d.of(['charcoal', 'ink']) }),
      () => run('SET_WIDTH_PROFILE', { refs: [stored], profile: d.of(['WEDGE', 'TAPER', 'UNIFORM']) }),
      () => run('SET_END_CAPS', { refs: [stored], start: d.of(['ARROW', 'ROUND', 'NONE']), end: 'DIAMOND' }),
      () => run('NUDGE', { dx: d.int(-9, 9), dy: d.int(-9, 9), resize: d.is(0.3) }),
      () => set([stored], { transform: randomMatrix(d) }),
    ])()
  const picture = () => `${PICTURE}${d.int(1, 5)}`
  const other = (): Call[] =>
    d.of<() => Call[]>([
      () => [['blurComes', picture()]],
      () => [['pictureComes', picture()]],
      () => [['pictureComes', picture()], change()],
      () => [['pictureFails', picture()]],
      () => [['fontComes', `${FAMILY}${d.int(1, 3)}`]],
      () => [['idle']],
      () => [['wait', 600]],
      () => [['setCurrentPage', d.of(pages)]],
      () => [change(), ['setCurrentPage', d.of(pages)]],
      () => [run('DUPLICATE_PAGE')],
      () => [run('CREATE_PAGE')],
      () => [['setTheme', d.of(['LIGHT', 'DARK'])]],
      () => [['setViewportInsets', d.int(0, 200), 0, d.int(0, 200), 0]],
      () => [['setViewportInsets', 0, 0, 0, 0]],
      () => [
        [
          'setViewOptions',
          { outlines: d.is(0.2), frameOutlines: d.is(0.2), pixelPreview: d.is(0.9) ? 0 : 1 },
        ],
      ],
      () => [['setViewOptions', {}]],
      () => [['setFocus', d.is(0.2) ? (it.shownPage?.nodes[0]?.key ?? null) : null]],
      () => [['setFocus', null]],
    ])()
  return d.of<() => Call[][]>([
    () => [[change()]],
    () => [[change()]],
    () => [[change()]],
    () => [[change()]],
    () => [[change(), change()]],
    () => [[change(), change(), change()]],
    () => [[change(), camera()]],
    () => [[change(), ['frames', d.int(1, 3)], change()]],
    () => [[camera()]],
    () => [[camera()]],
    () => [[camera(), ['frames', 1], camera()]],
    () => [[['setSelection', d.some(shown)]]],
    () => [[['setSelection', d.some(own)], change()]],
    () => [other()],
    () => [other()],
    () => createRandomGesture(d, stage),
    () => createRandomGesture(d, stage),
    () => [[['txnBegin', 'Try'], change()], [change()], [[d.is(0.5) ? 'txnCommit' : 'txnCancel']]],
  ])()
}
