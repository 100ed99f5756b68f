/*
 * Makes random animated designs as plain data and opens them in a test engine. `randomAnimation`
 * draws its choices from the given `Dice` and returns layers, keyframes, preset animations and
 * playback settings without touching an engine. `openAnimation` builds a document from the layers
 * and replays the rest as timeline commands. The two share only data, so entries can be removed in
 * between. Parents must stand before their children in `layers`, because a single forward pass
 * decides which layers stay.
 */
import { documentOf, layer, type TestEngine, testEngine } from '../../engine/fixture.ts'
import { kit } from '../../engine/look/kit.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { MOTION_EASING_TYPES } from '../../src/shared/motion/easing.ts'
import { ANIMATION_PRESETS, generatePresetAnimation, presetProps } from '../../src/shared/motion/presets.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'

type Fields = Partial<EngineNodeChange>

export const [WIDTH, HEIGHT] = [320, 240]
export const ROOT = '1:1'
const SECOND = 1_000_000
const COLORS = ['1f2938', '3b26d9', '0d8ce8', '14c46b', 'f5a623', 'ff4f7a', '7a2e0d']

export interface RandomAnimation {
  layers: EngineNodeChange[]
  /**
   * Each entry is passed unchanged as the arguments of one `MOTION_ADD_KEYFRAME` command, so its
   * shape must match what that command accepts.
   */
  keys: { nodes: string[]; field: unknown; timeUs: number; value: unknown; easing: object }[]
  /** Further timeline commands, which add ready-made animations. */
  more: { name: string; args: Record<string, unknown> }[]
  playback: string
  durationUs: number
}

/**
 * Splits the six hex digits into pairs and scales each from 0–255 to 0–1: `ff4f7a` gives r 1, g
 * about 0.31 and b about 0.48.
 */
const randomColor = (d: Dice) => {
  const [r, g, b] = d
    .of(COLORS)
    .match(/../g)!
    .map((part) => Number.parseInt(part, 16) / 255)
  return { r, g, b, a: 1 }
}
const randomSolidFill = (d: Dice, opacity = 1) =>
  ({ type: 'SOLID', color: randomColor(d), opacity, visible: true }) as const
/**
 * `turn` is in radians. The offset itself isn't rotated, so the layer's own origin lands at x, y
 * and the layer turns around that corner.
 */
const transformAt = (x: number, y: number, turn = 0) => {
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)]
  return { m00: cos, m01: -sin, m02: x, m10: sin, m11: cos, m12: y }
}

const randomGradient = (d: Dice) =>
  ({
    type: d.of(['GRADIENT_LINEAR', 'GRADIENT_RADIAL'] as const),
    opacity: 1,
    visible: true,
    stops: [0, 1].map((position) => ({ position, color: randomColor(d) })),
    transform: { m00: 0.7, m01: 0.7, m02: -0.2, m10: -0.7, m11: 0.7, m12: 0.5 },
  }) as const

/** Returns random fills. Exports don't support animated gradients, so only the solid fill at index 0 gets keyframes. */
const randomFills = (d: Dice): Fields => ({
  fillPaints: [
    randomSolidFill(d, d.is(0.15) ? 0 : 1),
    ...(d.is(0.1) ? [randomSolidFill(d, 0.5)] : []),
    ...(d.is(0.15) ? [randomGradient(d)] : []),
  ],
})
const randomStroke = (d: Dice): Fields => ({
  strokePaints: [randomSolidFill(d)],
  strokeWeight: d.of([0, 2, 4, 8]),
  strokeAlign: d.of(['INSIDE', 'CENTER', 'OUTSIDE']),
  ...(d.is(0.2) && { dashPattern: [8, 5] }),
  ...(d.is(0.3) && { strokeCap: 'ROUND', strokeJoin: 'ROUND' }),
})
const randomEffect = (d: Dice): Fields => ({
  effects: [
    d.of([
      { type: 'DROP_SHADOW', color: { r: 0, g: 0, b: 0, a: 0.5 }, offset: { x: 0, y: 6 }, radius: 6 },
      { type: 'FOREGROUND_BLUR', radius: 6 },
    ]),
  ],
})
const maybeStroke = (d: Dice) => (d.is(0.3) ? randomStroke(d) : {})

const KINDS = {
  BOX: (d: Dice): Fields => ({
    ...randomFills(d),
    ...maybeStroke(d),
    ...(d.is(0.4) && { cornerRadius: d.of([4, 12, 60]) }),
  }),
  ELLIPSE: (d: Dice): Fields => ({
    type: 'ELLIPSE',
    ...(d.is(0.3) && { arcData: { startingAngle: 0, endingAngle: 2 * Math.PI, innerRadius: 0.5 } }),
    ...(d.is(0.6) ? randomFills(d) : randomStroke(d)),
  }),
  STAR: (d: Dice): Fields => ({
    type: 'STAR',
    count: 5,
    starInnerScale: 0.45,
    ...randomFills(d),
    ...maybeStroke(d),
  }),
  // `strokeAlign` must come after the spread, because `randomStroke` sets a random alignment that
  // would otherwise win.
  LINE: (d: Dice): Fields => ({
    type: 'LINE',
    fillPaints: [],
    ...randomStroke(d),
    strokeAlign: 'CENTER',
  }),
  TEXT: (d: Dice): Fields => ({
    type: 'TEXT',
    textData: { characters: d.of(['Hello', 'Big sale', 'New and good']) },
    fontName: { family: 'Inter', style: 'Bold', postscript: '' },
    fontSize: d.of([14, 22]),
    textAutoResize: 'WIDTH_AND_HEIGHT',
    fillPaints: [randomSolidFill(d)],
  }),
  FRAME: (d: Dice): Fields => ({
    type: 'FRAME',
    ...(d.is(0.7) ? randomFills(d) : { fillPaints: [] }),
    ...maybeStroke(d),
    frameMaskDisabled: d.is(0.4),
  }),
  GROUP: (): Fields => ({ type: 'FRAME', resizeToFit: true, frameMaskDisabled: true, fillPaints: [] }),
}
/**
 * Kinds that receive children. They aren't offered from depth 2 on, which ends the recursion in
 * `add`.
 */
const HOLDS = ['FRAME', 'GROUP']

const VALUES: Record<string, (d: Dice) => unknown> = {
  TRANSLATION_XY: (d) => ({ x: d.int(-60, 60), y: d.int(-60, 60) }),
  ROTATION: (d) => d.of([0, 45, 90, -180, 360, 720]),
  SCALE_XY: (d) => d.of([0, 1, 2].flatMap((x) => [0.5, 1].map((y) => ({ x, y })))),
  OPACITY: (d) => d.of([0, 0.5, 1]),
  WIDTH: (d) => d.int(1, 120),
  HEIGHT: (d) => d.int(1, 90),
  CORNER_RADIUS: (d) => d.of([0, 5, 30]),
  STROKE_WEIGHT: (d) => d.of([0, 2, 10]),
  PATH_TRIM_START: (d) => d.of([0, 0.3, 1]),
  PATH_TRIM_END: (d) => d.of([0, 0.5, 1]),
  MOTION_SHEAR: (d) => d.of([0, 20, -30]),
  STAR_INNER_SCALE: (d) => d.of([0.2, 0.8]),
}
const ITEMS: [field: object, value: (d: Dice) => unknown][] = [
  [{ type: 'INDEXED_ITEM', collection: 'fills', index: 0 }, randomColor],
  [{ type: 'INDEXED_ITEM', collection: 'fills', index: 0, opacity: true }, (d) => d.of([0, 0.5, 1])],
  [{ type: 'INDEXED_ITEM', collection: 'strokes', index: 0 }, randomColor],
  [{ type: 'INDEXED_ITEM', collection: 'effects', index: 0, field: 'RADIUS' }, (d) => d.int(0, 12)],
]

/**
 * Returns a random animation: nested layers, sometimes an animated component with an instance, and keyframes for some
 * of them.
 */
export function randomAnimation(d: Dice): RandomAnimation {
  const layers = [
    layer(ROOT, '0:1', '!', {
      type: 'FRAME',
      size: { x: WIDTH, y: HEIGHT },
      fillPaints: [randomSolidFill(d)],
    }),
  ]
  // Ids that keyframes and added animations may target. The root frame isn't among them.
  const movable: string[] = []
  const add = (parent: string, nth: number, { x: w, y: h }: { x: number; y: number }, deep: number) => {
    // The root is already in the list, so the first layer becomes `1:2`. Ids stay unique because
    // each call pushes exactly one layer before it recurses.
    const guid = `1:${layers.length + 1}`
    const kind = d.of(
      (Object.keys(KINDS) as (keyof typeof KINDS)[]).filter((each) => deep < 2 || !HOLDS.includes(each)),
    )
    // Up to about 60% of the parent, but the upper limit must stay above the lower one in small
    // parents: for a width of 30, 0.6 × 30 = 18 would fall below 20, so 24 is used.
    const size = {
      x: d.int(20, Math.max(24, w * 0.6)),
      y: kind === 'LINE' ? 0 : d.int(16, Math.max(20, h * 0.6)),
    }
    // A child can be larger than a small parent, which would make the limit negative; 1 is used
    // then.
    const [x, y] = [d.int(0, Math.max(1, w - size.x)), d.int(0, Math.max(1, h - size.y))]
    layers.push(
      layer(guid, parent, String.fromCharCode(33 + nth), {
        name: `${kind} ${guid}`,
        size,
        transform: transformAt(x, y, d.is(0.12) ? d.of([0.5, Math.PI / 2, -1]) : 0),
        ...KINDS[kind](d),
        ...(d.is(0.15) && { opacity: d.of([0, 0.5]) }),
        ...(d.is(0.15) && randomEffect(d)),
      }),
    )
    movable.push(guid)
    if (HOLDS.includes(kind))
      for (let i = 0, count = d.int(1, 3); i < count; i++) add(guid, i, size, deep + 1)
  }
  for (let i = 0, count = d.int(2, 5); i < count; i++) add(ROOT, i, { x: WIDTH, y: HEIGHT }, 0)
  if (d.is(0.3)) {
    const size = { x: 60, y: 40 }
    const symbolData = { symbolID: '5:1' as never, symbolOverrides: [] }
    // The component sits at x 1000, outside the 320 wide root frame; only its instance is inside.
    // It must be pushed before the instance, because `openAnimation` drops an instance whose
    // component it hasn't met yet.
    layers.push(
      layer('5:1', '0:1', '~', { type: 'SYMBOL', size, transform: transformAt(1000, 0), ...randomFills(d) }),
      layer('5:2', '5:1', '!', { size: { x: 20, y: 20 }, transform: transformAt(5, 5), ...randomFills(d) }),
      layer('5:3', ROOT, '~', {
        type: 'INSTANCE',
        size,
        transform: transformAt(d.int(0, 200), 20),
        symbolData,
      }),
    )
    // The layer within the component is listed twice, so it fills two of the places that keyframe
    // targets are drawn from and gets two chances of an added animation.
    movable.push('5:2', '5:2', '5:3')
  }
  const durationUs = d.of([1, 2]) * SECOND
  const easing = () => ({ type: d.of(MOTION_EASING_TYPES.filter((type) => !type.startsWith('CUSTOM'))) })
  // Each round makes one track: one layer, one field and a few keyframes. Two tracks may still
  // pick the same layer and field.
  const keys = Array.from({ length: d.int(1, 6) }, () => {
    const node = d.of(movable)
    const name = d.of(Object.keys(VALUES))
    const [field, value] = d.is(0.25) ? d.of(ITEMS) : ([name, VALUES[name]!] as const)
    // The set drops repeated draws, so a track has at most one keyframe per time: 0.5, 0.5 and 1
    // leave two. Times stay in the order drawn, not sorted.
    const times = new Set(Array.from({ length: d.int(1, 4) }, () => d.of([0, 0.1, 0.25, 0.5, 0.75, 1])))
    return [...times].map((share) => ({
      nodes: [node],
      field,
      timeUs: share * durationUs,
      value: value(d),
      easing: easing(),
    }))
  }).flat()
  const more = movable.flatMap((node) => {
    if (!d.is(0.15)) return []
    const { key: preset } = d.of(ANIMATION_PRESETS)
    const how = { durationUs: d.of([0.25, 0.5, 1]) * SECOND, easing: easing() }
    // Generated from the same duration and easing that `...how` puts into the arguments, so that
    // the two agree.
    const output = generatePresetAnimation(preset, presetProps(preset), how.durationUs, how.easing as never)
    // An animation can outlast the timeline: a start at 0.5 s with a length of 1 s ends at 1.5 s,
    // while `durationUs` may be 1 s.
    const args = { nodes: [node], startUs: d.of([0, 0.3, 0.5]) * SECOND, preset, ...how, output }
    return [{ name: 'MOTION_ADD_ANIMATION', args }]
  })
  return { layers, keys, more, playback: d.of(['ONCE', 'LOOP', 'PING_PONG']), durationUs }
}

/**
 * Opens an animation. Leaves out layers whose parent or main component is missing, which happens while a failing case
 * is being reduced.
 */
export function openAnimation({ layers, keys, more, playback, durationUs }: RandomAnimation): TestEngine {
  const known = new Set(['0:1'])
  // The filter fills `known` as it goes, so a parent counts only if it came earlier. Dropping a
  // frame therefore drops everything below it, too.
  const placed = layers.filter(({ guid, parentIndex, type, symbolData }) => {
    const isPlaced =
      known.has(parentIndex!.guid as unknown as string) &&
      (type !== 'INSTANCE' || known.has(symbolData?.symbolID as unknown as string))
    if (isPlaced) known.add(guid as unknown as string)
    return isPlaced
  })
  // Give the frame an opaque background by default, because a reduced case may lack the frame's fill.
  const ground: Fields['fillPaints'] = [{ type: 'SOLID', color: { r: 1, g: 1, b: 1, a: 1 } }]
  const [root, ...rest] = placed
  const engine = testEngine(documentOf({ fillPaints: ground, ...root }, ...rest), 1, kit())
  const set = () => engine.runMotionCommand('MOTION_SET_TIMELINE', { root: ROOT, durationUs, playback })
  set()
  for (const key of keys) if (known.has(key.nodes[0]!)) engine.runMotionCommand('MOTION_ADD_KEYFRAME', key)
  for (const { name, args } of more) engine.runMotionCommand(name as never, args)
  // Set the duration again: an added animation may have extended it.
  set()
  return engine
}
