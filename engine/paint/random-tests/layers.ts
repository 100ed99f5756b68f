import type { EngineNodeChange } from '../../../src/shared/schema/index.ts'
import { FAMILY, PICTURE } from './play.ts'

/** Random choices from a seeded generator: integers, probabilities and list entries. */
export class Dice {
  constructor(readonly next: () => number) {}
  int(from: number, to: number) {
    return from + Math.floor(this.next() * (to - from + 1))
  }
  is(share: number) {
    return this.next() < share
  }
  of<T>(list: readonly T[]): T {
    return list[Math.floor(this.next() * list.length)]!
  }
  some<T>(list: readonly T[], most = 3): T[] {
    return Array.from({ length: this.int(1, most) }, () => this.of(list)).filter((each) => each !== undefined)
  }
}

type Fields = Record<string, unknown>

const MODES = ['NORMAL', 'MULTIPLY', 'SCREEN', 'DIFFERENCE', 'OVERLAY', 'LUMINOSITY']

export const color = (d: Dice, a = 1) => ({
  r: d.int(0, 4) / 4,
  g: d.int(0, 4) / 4,
  b: d.int(0, 4) / 4,
  a,
})

export function randomMatrix(d: Dice, maxOffset = 400) {
  const [x, y] = [d.int(-40, maxOffset), d.int(-40, maxOffset * 0.7)]
  if (d.is(0.75)) return { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y }
  const turn = (d.int(0, 11) * Math.PI) / 6
  const flip = d.is(0.3) ? -1 : 1
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)]
  return { m00: cos * flip, m01: -sin, m02: x + 40, m10: sin * flip, m11: cos, m12: y + 40 }
}

export function randomPaint(d: Dice, patternSources: readonly string[] = []): Fields {
  const more = {
    visible: d.is(0.95),
    opacity: d.is(0.7) ? 1 : d.int(1, 9) / 10,
    ...(d.is(0.1) && { blendMode: d.of(MODES) }),
  }
  const kind = d.int(0, 20)
  if (kind < 12) return { type: 'SOLID', color: color(d), ...more }
  if (kind < 15)
    return {
      type: d.of(['GRADIENT_LINEAR', 'GRADIENT_RADIAL', 'GRADIENT_ANGULAR', 'GRADIENT_DIAMOND']),
      stops: [0, 1].map((position) => ({ position, color: color(d, d.is(0.8) ? 1 : 0.3) })),
      transform: { m00: 1, m01: 0, m02: d.int(-2, 2) / 10, m10: 0, m11: 1, m12: 0 },
      ...more,
    }
  if (kind < 18)
    return {
      type: 'IMAGE',
      image: { hash: `${PICTURE}${d.int(1, 5)}` },
      imageScaleMode: d.of(['FILL', 'FIT', 'STRETCH', 'TILE']),
      scale: 0.5,
      originalImageWidth: 32,
      originalImageHeight: 24,
      ...(d.is(0.2) && { paintFilter: { exposure: 0.5, vignette: 0.3 } }),
      ...more,
    }
  if (kind < 19)
    return {
      type: 'NOISE',
      noiseType: d.of(['MONOTONE', 'DUOTONE', 'MULTITONE']),
      color: color(d),
      noiseSize: { x: 6, y: 6 },
      ...more,
    }
  return { ...randomPattern(d, d.of(patternSources) ?? '1:1'), ...more }
}

export const randomPattern = (d: Dice, sourceId: string): Fields => ({
  type: 'PATTERN',
  sourceNodeId: sourceId,
  scale: d.of([0.25, 0.5]),
  patternTileType: d.of(['RECTANGULAR', 'HORIZONTAL_HEXAGONAL', 'VERTICAL_HEXAGONAL']),
  patternSpacing: { x: d.int(0, 8), y: d.int(0, 8) },
})

export function randomEffect(d: Dice): Fields {
  const common = ['DROP_SHADOW', 'DROP_SHADOW', 'INNER_SHADOW', 'FOREGROUND_BLUR', 'BACKGROUND_BLUR']
  // these effects are slow to paint, so they are rare
  const type = d.of(d.is(0.85) ? common : ['NOISE', 'GRAIN', 'GLASS'])
  return {
    type,
    visible: d.is(0.9),
    radius: d.int(0, 24),
    ...(/SHADOW/.test(type) && {
      offset: { x: d.int(-30, 30), y: d.int(-30, 30) },
      spread: d.int(-4, 10),
      color: color(d, 0.7),
      showShadowBehindNode: d.is(0.3),
    }),
    ...(/BLUR/.test(type) && d.is(0.3) && { blurOpType: 'PROGRESSIVE', startRadius: d.int(0, 20) }),
    ...(/NOISE|GRAIN/.test(type) && {
      noiseSize: { x: 4, y: 4 },
      noiseType: 'MONOTONE',
      color: color(d),
      seed: d.int(1, 9),
      density: 0.5,
      opacity: 0.6,
    }),
    ...(type === 'GLASS' && {
      refractionRadius: d.int(0, 30),
      refractionIntensity: 0.6,
      specularIntensity: 0.5,
      specularAngle: 45,
      bevelSize: 1,
      chromaticAberration: 0.3,
      reflectionDistance: 0.2,
    }),
  }
}

function randomStrokeFields(d: Dice, patternSources: readonly string[]): Fields {
  return {
    strokePaints: d.is(0.85) ? [randomPaint(d, patternSources)] : [],
    strokeWeight: d.of([1, 2, 5, 16]),
    strokeAlign: d.of(['INSIDE', 'CENTER', 'OUTSIDE']),
    ...(d.is(0.3) && { dashPattern: [d.int(2, 12), d.int(2, 9)], strokeCap: d.of(['NONE', 'ROUND']) }),
    ...(d.is(0.3) && { strokeJoin: d.of(['MITER', 'ROUND', 'BEVEL']) }),
    ...(d.is(0.2) && {
      borderStrokeWeightsIndependent: true,
      borderTopWeight: d.int(0, 12),
      borderRightWeight: 0,
      borderBottomWeight: d.int(0, 12),
      borderLeftWeight: 2,
    }),
    ...(d.is(0.1) && { dynamicStrokeSettings: { frequency: 5, wiggle: 20, smoothen: 0.5 } }),
  }
}

const WORDS = 'The quick brown fox jumps over a lazy dog while nobody looks'.split(' ')
const words = (d: Dice) => WORDS.slice(d.int(0, 5), d.int(6, 12)).join(d.is(0.2) ? '\n' : ' ')

export function randomTextFields(d: Dice): Fields {
  return d.of<() => Fields>([
    () => ({ textData: { characters: words(d) } }),
    () => ({ fontSize: d.of([8, 14, 24, 60]) }),
    () => ({ textAutoResize: d.of(['NONE', 'HEIGHT', 'WIDTH_AND_HEIGHT']) }),
    () => ({
      fontName: { family: d.of(['Inter', `${FAMILY}${d.int(1, 3)}`]), style: 'Regular', postscript: '' },
    }),
    () => ({ textAlignHorizontal: d.of(['LEFT', 'CENTER', 'RIGHT']) }),
    () => ({ textAlignVertical: d.of(['TOP', 'CENTER', 'BOTTOM']) }),
    () => ({ textDecoration: d.of(['NONE', 'UNDERLINE', 'STRIKETHROUGH']) }),
    () => ({ textCase: d.of(['ORIGINAL', 'UPPER', 'SMALL_CAPS']) }),
    () => ({ textTruncation: d.of(['NONE', 'ENDING']), maxLines: d.int(0, 2) }),
    () => ({ lineHeight: { value: d.int(80, 200), units: 'PERCENT' } }),
    () => ({ letterSpacing: { value: d.int(-1, 12), units: 'PIXELS' } }),
  ])()
}

/** Returns random values for some fields that any layer can have, such as fills, effects or its transform. */
export function randomAppearanceFields(d: Dice, patternSources: readonly string[] = []): Fields {
  return d.of<() => Fields>([
    () => ({
      fillPaints: d.is(0.8)
        ? [randomPaint(d, patternSources)]
        : [randomPaint(d, patternSources), randomPaint(d, patternSources)],
    }),
    () => ({ fillPaints: d.is(0.5) ? [] : [randomPaint(d, patternSources)] }),
    () => randomStrokeFields(d, patternSources),
    () => randomStrokeFields(d, patternSources),
    () => ({ effects: [randomEffect(d)] }),
    () => ({ effects: d.is(0.5) ? [] : [randomEffect(d), randomEffect(d)] }),
    () => ({ opacity: d.int(1, 10) / 10 }),
    () => ({ visible: d.is(0.6) }),
    () => ({ blendMode: d.of(['PASS_THROUGH', ...MODES]) }),
    () => ({ mask: d.is(0.5), maskType: d.of(['ALPHA', 'OUTLINE', 'LUMINANCE']) }),
    () => ({ cornerRadius: d.of([0, 8, 40]), cornerSmoothing: d.of([0, 0.6]) }),
    () => ({ frameMaskDisabled: d.is(0.5) }),
    () => ({ transform: randomMatrix(d) }),
    () => ({ transform: randomMatrix(d) }),
    () => ({ size: { x: d.int(10, 240), y: d.int(10, 180) } }),
    () => ({ size: { x: d.int(10, 240), y: d.int(10, 180) } }),
    () => ({ locked: d.is(0.5), name: `Name ${d.int(1, 99)}` }),
    () => ({ arcData: { startingAngle: 0, endingAngle: d.int(1, 6), innerRadius: d.int(0, 9) / 10 } }),
    () => ({ count: d.int(3, 9), starInnerScale: d.int(2, 9) / 10 }),
    () => ({
      horizontalConstraint: d.of(['MIN', 'CENTER', 'MAX', 'STRETCH', 'SCALE']),
      verticalConstraint: d.of(['MIN', 'CENTER', 'MAX', 'STRETCH', 'SCALE']),
    }),
    () => randomTextFields(d),
    () => randomTextFields(d),
  ])()
}

/** Returns random auto-layout settings, of a frame or of a layer in one. */
export function randomAutoLayoutFields(d: Dice): Fields {
  const size = () => d.of(['FIXED', 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'])
  return d.of<() => Fields>([
    () => ({
      stackMode: d.of(['NONE', 'HORIZONTAL', 'VERTICAL', 'GRID']),
      stackSpacing: d.int(-10, 20),
      stackPrimarySizing: size(),
      stackCounterSizing: size(),
    }),
    () => ({ stackHorizontalPadding: d.int(0, 20), stackVerticalPadding: d.int(0, 20) }),
    () => ({ stackPrimaryAlignItems: d.of(['MIN', 'CENTER', 'MAX', 'SPACE_BETWEEN']) }),
    () => ({ stackCounterAlignItems: d.of(['MIN', 'CENTER', 'MAX', 'BASELINE']) }),
    () => ({ stackReverseZIndex: d.is(0.5) }),
    () => ({ stackWrap: d.of(['WRAP', 'NO_WRAP']) }),
    () => ({ stackPositioning: d.of(['AUTO', 'ABSOLUTE']) }),
    () => ({ stackChildPrimaryGrow: d.int(0, 1) }),
    () => ({ stackChildAlignSelf: d.of(['AUTO', 'STRETCH']) }),
    () => ({ minSize: { value: { x: d.int(0, 150), y: 0 } } }),
    () => ({ bordersTakeSpace: d.is(0.5) }),
    () => ({ gridColumnGap: d.int(0, 20), gridColumnSpan: d.int(1, 2) }),
    () => ({ resizeToFit: d.is(0.3) }),
  ])()
}

const KINDS = [
  'FRAME',
  'FRAME',
  'FRAME',
  'ROUNDED_RECTANGLE',
  'ROUNDED_RECTANGLE',
  'ELLIPSE',
  'TEXT',
  'TEXT',
  'STAR',
  'REGULAR_POLYGON',
  'LINE',
  'SECTION',
  'BOOLEAN_OPERATION',
  'TRANSFORM',
  'INSTANCE',
  'SYMBOL',
] as const
export const HOLDERS = new Set(['FRAME', 'SECTION', 'BOOLEAN_OPERATION', 'TRANSFORM', 'SYMBOL'])

export function createRandomLayer(
  d: Dice,
  guid: string,
  parent: string,
  position: string,
  patternSources: readonly string[],
  componentIds: readonly string[],
  isTopLevel: boolean,
): EngineNodeChange {
  let kind: string = d.of(KINDS)
  if (kind === 'INSTANCE' && !componentIds.length) kind = 'ROUNDED_RECTANGLE'
  if ((kind === 'SYMBOL' || kind === 'SECTION') && !isTopLevel) kind = 'FRAME'
  const group = kind === 'FRAME' && d.is(0.2)
  return {
    guid,
    phase: 'CREATED',
    type: kind,
    name: guid,
    parentIndex: { guid: parent, position },
    size: HOLDERS.has(kind)
      ? { x: d.int(60, 260), y: d.int(50, 200) }
      : { x: d.int(10, 120), y: kind === 'LINE' ? 0 : d.int(10, 90) },
    transform: randomMatrix(d, isTopLevel ? 400 : 120),
    ...(kind !== 'LINE' && { fillPaints: [randomPaint(d, patternSources)] }),
    ...(kind === 'LINE' && { strokePaints: [randomPaint(d, patternSources)], strokeWeight: d.of([1, 4]) }),
    ...(kind === 'TEXT' && {
      textData: { characters: words(d) },
      fontName: { family: 'Inter', style: 'Regular', postscript: '' },
      fontSize: 14,
      ...randomTextFields(d),
    }),
    ...(kind === 'BOOLEAN_OPERATION' && {
      booleanOperation: d.of(['UNION', 'SUBTRACT', 'INTERSECT', 'XOR']),
    }),
    ...(kind === 'TRANSFORM' && {
      transformModifiers: [
        {
          type: 'REPEAT',
          repeatType: d.of(['LINEAR', 'LINEAR', 'RADIAL']),
          axis: d.of(['X', 'Y']),
          unitType: 'PIXELS',
          order: 'FORWARD',
          count: 3,
          offset: { x: d.int(5, 30), y: d.int(0, 30) },
          visible: true,
        },
      ],
    }),
    ...(kind === 'INSTANCE' && { symbolData: { symbolID: d.of(componentIds) } }),
    ...(group && { resizeToFit: true, fillPaints: [] }),
    ...(d.is(0.4) && randomAppearanceFields(d, patternSources)),
    ...(d.is(0.15) && { effects: [randomEffect(d)] }),
    ...(kind === 'FRAME' && !group && d.is(0.3) && randomAutoLayoutFields(d)),
  } as EngineNodeChange
}
