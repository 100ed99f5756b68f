/*
 * Converts layer effects and layout guides between the document's records and the plain objects
 * that plugins read and write. On reading, absent fields are filled with defaults. On writing,
 * each given entry is first checked and limited on its own; then the whole list is merged with the
 * old records, and rules about the list as a whole are tested on the merged result. Both
 * directions use the same tables of names, bindings and glass settings, so a change to a table
 * alters reading and writing together.
 */
import type { NodeRecord } from '../../../../../../engine/index.ts'
import { applyPartialWrite } from '../../../../../shared/document/partial-writes.ts'
import { migrateLegacyGlassEffect, reasonAgainstShadowSpread } from '../../../../../shared/look/effects.ts'
import { DEFAULT_GLASS_FROST, MULTICOLOR_NOISE_OPACITY } from '../../../../../shared/look/option-ranges.ts'
import type { Color } from '../../../../../shared/schema/index.ts'
import { clamp, type Fields, isNumber, isObject, numberOr, refuse, undefinedOnApiError } from '../context.ts'
import {
  boundVariablesFromApi,
  boundVariablesToApi,
  NOISE_TYPES,
  requireBlendMode,
  requireColor,
  requireOneOf,
  rgba,
} from './paints.ts'

export type Effect = NonNullable<NodeRecord['effects']>[number]
type Grid = NonNullable<NodeRecord['layoutGrids']>[number]
type Warn = (text: string) => void

/** Effect types that have another name in the plugin interface. */
const TO_API: Readonly<Record<string, string>> = {
  FOREGROUND_BLUR: 'LAYER_BLUR',
  GRAIN: 'TEXTURE',
  CUSTOM: 'SHADER',
}
/**
 * Inverse of the table above, so two entries there must not share a plugin name. A name that is in
 * neither table is used unchanged in both directions.
 */
const FROM_API = Object.fromEntries(Object.entries(TO_API).map(([ours, theirs]) => [theirs, ours]))

/** Settings of a glass effect: name in the plugin interface, field in the document, default, minimum and maximum. */
const GLASS: readonly [string, keyof Effect & string, usual: number, low: number, high: number][] = [
  ['lightIntensity', 'specularIntensity', 0.8, 0, 1],
  ['lightAngle', 'specularAngle', -45, -899, 900],
  ['refraction', 'refractionIntensity', 0.8, 0, 1],
  ['depth', 'refractionRadius', 20, 1, 100],
  ['dispersion', 'chromaticAberration', 0.5, 0, 1],
  ['splay', 'reflectionDistance', 0, 0, 1],
  ['radius', 'radius', DEFAULT_GLASS_FROST, 0, 100],
]
const ONE_GLASS = 'A layer can have only one glass effect'

/**
 * Keys are names in the plugin interface, values are the document fields that hold the variable.
 */
const SHADOW_BINDINGS = {
  color: 'colorVar',
  radius: 'radiusVar',
  spread: 'spreadVar',
  offsetX: 'xVar',
  offsetY: 'yVar',
}
const BLUR_BINDINGS = { radius: 'radiusVar' }
const typeOf = (name: string) => (name === 'color' ? 'COLOR' : 'FLOAT')
const NO_OFFSET = { x: 0, y: 0 }
const START = { x: 0.5, y: 0 }
const END = { x: 0.5, y: 1 }

/**
 * Plugins get the size twice, as a number and as a vector, and the number is the vector's x. A
 * stored {x: 2, y: 3} gives noiseSize 2 next to the full vector. parseNoiseSize refuses a pair
 * that disagrees, so both must come from the same value here.
 */
function noiseSizes({ noiseSize }: Effect) {
  const vector = { x: noiseSize?.x ?? 0, y: noiseSize?.y ?? 0 }
  return { noiseSize: vector.x, noiseSizeVector: vector }
}

/**
 * Chooses the fields by the translated type, so a stored GRAIN is handled by the TEXTURE case.
 * Ranges are not enforced here, only on writing.
 */
export function effectToApi(effect: Effect): Record<string, unknown> {
  // A record without a type is read as a drop shadow.
  const stored = effect.type ?? 'DROP_SHADOW'
  const type = TO_API[stored] ?? stored
  const common = { type, visible: effect.visible !== false }
  const { radius = 0, blendMode = 'NORMAL' } = effect
  switch (type) {
    case 'DROP_SHADOW':
    case 'INNER_SHADOW':
      return {
        ...common,
        color: rgba(effect.color),
        offset: effect.offset ?? NO_OFFSET,
        radius,
        spread: effect.spread ?? 0,
        blendMode,
        boundVariables: boundVariablesToApi(effect, SHADOW_BINDINGS),
        ...(type === 'DROP_SHADOW' && { showShadowBehindNode: effect.showShadowBehindNode ?? false }),
      }
    case 'LAYER_BLUR':
    case 'BACKGROUND_BLUR': {
      const boundVariables = boundVariablesToApi(effect, BLUR_BINDINGS)
      // Every value except PROGRESSIVE is reported as NORMAL, without the start and end fields.
      if (effect.blurOpType !== 'PROGRESSIVE')
        return { ...common, blurType: 'NORMAL', radius, boundVariables }
      const { startRadius = 0, startOffset = START, endOffset = END } = effect
      return {
        ...common,
        blurType: 'PROGRESSIVE',
        radius,
        startRadius,
        startOffset,
        endOffset,
        boundVariables,
      }
    }
    case 'NOISE': {
      const { noiseType = 'MONOTONE', density = 1 } = effect
      return {
        ...common,
        noiseType,
        color: rgba(effect.color),
        density,
        ...noiseSizes(effect),
        blendMode,
        ...(noiseType === 'DUOTONE' && { secondaryColor: rgba(effect.secondaryColor) }),
        ...(noiseType === 'MULTITONE' && { opacity: effect.opacity ?? 0 }),
      }
    }
    case 'TEXTURE':
      return { ...common, ...noiseSizes(effect), radius, clipToShape: effect.clipToShape ?? false }
    case 'GLASS': {
      // Must run before the table is applied, because the fields are read from the migrated
      // effect.
      const glass = migrateLegacyGlassEffect(effect)
      const values = GLASS.map(([name, field, usual]) => [name, numberOr(glass[field], usual)])
      return { ...common, ...Object.fromEntries(values) }
    }
    // The shader's customEffectId is not exposed. A plugin that writes this object back therefore
    // depends on the merge in effectsFromApi to keep the shader.
    case 'SHADER':
      return { ...common, blendMode }
    // Other types show only their name and visibility. effectFromApi has no case for them and
    // refuses them.
    default:
      return common
  }
}

/**
 * Accepts a number, a vector or both. With noiseSize 3 alone the result is {x: 3, y: 3}; a vector
 * {x: 3} also gives y 3, since y falls back to x. Without either, both axes take defaultSize.
 */
function parseNoiseSize(value: Fields, path: string, defaultSize: number): { x: number; y: number } {
  const one = isNumber(value.noiseSize) ? value.noiseSize : undefined
  const limited = (size: number) => clamp(size, 0, 100)
  const vector = value.noiseSizeVector
  if (!isObject(vector)) return { x: limited(one ?? defaultSize), y: limited(one ?? defaultSize) }
  const x = numberOr(vector.x, one ?? defaultSize)
  // Compares the sizes before they are limited, so 150 in both places passes and becomes 100,
  // while 150 against 100 is refused.
  if (one !== undefined && one !== x)
    refuse(`${path}.noiseSize: ${one} does not match noiseSizeVector.x ${x}`)
  return { x: limited(x), y: limited(numberOr(vector.y, x)) }
}

const parseVector = (value: unknown, usual: { x: number; y: number }) =>
  isObject(value) ? { x: numberOr(value.x, usual.x), y: numberOr(value.y, usual.y) } : usual

/**
 * Limits are applied with different visibility: a radius of 300 becomes 250 with a warning, a
 * spread beyond ±30000 is clamped silently, and a spread the layer can't have is set to 0 with a
 * warning.
 */
function parseShadow(value: Fields, path: string, node: NodeRecord | null, warn: Warn): Effect {
  const asked = numberOr(value.radius)
  const radius = clamp(asked, 0, 250)
  if (radius !== asked) warn(`${path}.radius: ${asked} is out of range; clamped to ${radius} (0–250)`)
  let spread = clamp(numberOr(value.spread), -30000, 30000)
  // Without a node there is nothing to test against, so the spread is kept.
  if (spread !== 0 && node && reasonAgainstShadowSpread([node])) {
    warn(
      `${path}.spread: spread is only supported on rectangles, ellipses and frames that clip their content and have a visible fill; set to 0`,
    )
    spread = 0
  }
  return {
    color: requireColor(value.color, `${path}.color`, true),
    offset: parseVector(value.offset, NO_OFFSET),
    radius,
    spread,
    blendMode: requireBlendMode(value.blendMode, path),
    showShadowBehindNode: Boolean(value.showShadowBehindNode),
    ...boundVariablesFromApi(value, SHADOW_BINDINGS, typeOf),
  }
}

/**
 * The radius has only a lower limit here, while startRadius is held between 0 and 100. A radius of
 * -5 becomes 0.
 */
function parseBlur(value: Fields): Effect {
  const radius = {
    radius: Math.max(0, numberOr(value.radius)),
    ...boundVariablesFromApi(value, BLUR_BINDINGS),
  }
  if (value.blurType !== 'PROGRESSIVE') return radius
  return {
    ...radius,
    blurOpType: 'PROGRESSIVE',
    startRadius: clamp(numberOr(value.startRadius), 0, 100),
    startOffset: parseVector(value.startOffset, START),
    endOffset: parseVector(value.endOffset, END),
  }
}

const FAINT: Color = { r: 0, g: 0, b: 0, a: 0.25 }

/**
 * A missing colour becomes black at 25% opacity, but a malformed one is refused. The secondary
 * colour is stored for whichever noise type it is given with, although effectToApi shows it only
 * for DUOTONE; opacity is stored only for MULTITONE.
 */
function parseNoise(value: Fields, path: string): Effect {
  const noiseType = requireOneOf(value.noiseType, NOISE_TYPES, `${path}.noiseType`, 'MONOTONE')
  return {
    noiseType,
    color: requireColor(value.color ?? FAINT, `${path}.color`, true),
    density: clamp(numberOr(value.density, 1), 0, 1),
    noiseSize: parseNoiseSize(value, path, 0.5),
    blendMode: requireBlendMode(value.blendMode, path),
    ...(value.secondaryColor != null && {
      secondaryColor: requireColor(value.secondaryColor, `${path}.secondaryColor`, true),
    }),
    ...(noiseType === 'MULTITONE' && {
      opacity: clamp(numberOr(value.opacity, MULTICOLOR_NOISE_OPACITY), 0, 1),
    }),
  }
}

/**
 * Gives false when there is no numeric seed, and spreading false adds no field, so effectsFromApi
 * can still see that the seed is missing. A seed of 7.9 becomes 7 and -3.5 becomes 0.
 */
const parseSeed = ({ seed }: Fields) => isNumber(seed) && { seed: Math.max(0, Math.floor(seed)) }

function effectFromApi(value: unknown, path: string, node: NodeRecord | null, warn: Warn): Effect {
  if (!isObject(value)) return refuse(`${path}: expected an Effect object`)
  const asked = String(value.type ?? '')
  const common = { type: (FROM_API[asked] ?? asked) as Effect['type'], visible: value.visible !== false }
  // Switches on the name the plugin used, not the translated one. The document's own names, such
  // as GRAIN or CUSTOM, are therefore refused.
  switch (asked) {
    case 'DROP_SHADOW':
    case 'INNER_SHADOW':
      return { ...common, ...parseShadow(value, path, node, warn) }
    case 'LAYER_BLUR':
    case 'BACKGROUND_BLUR':
      return { ...common, ...parseBlur(value) }
    case 'NOISE':
      return { ...common, ...parseNoise(value, path), ...parseSeed(value) }
    case 'TEXTURE':
      return {
        ...common,
        noiseSize: parseNoiseSize(value, path, 4),
        radius: clamp(numberOr(value.radius), 0, 100),
        clipToShape: Boolean(value.clipToShape),
        ...parseSeed(value),
      }
    case 'GLASS': {
      // Builds document fields from the same table that effectToApi reads. A lightAngle of 1000 is
      // stored as specularAngle 900, and a missing one as -45.
      const fields = GLASS.map(([name, field, usual, low, high]) => [
        field,
        clamp(numberOr(value[name], usual), low, high),
      ])
      return { ...common, ...Object.fromEntries(fields), bevelSize: 1 }
    }
    // Becomes CUSTOM without a customEffectId. Whether that is allowed is decided in
    // effectsFromApi, once the old effects are merged in.
    case 'SHADER':
      return { ...common, blendMode: requireBlendMode(value.blendMode, path) }
    default:
      return refuse(`${path}.type: invalid enum value '${asked}'`)
  }
}

const consoleWarn: Warn = (text) => console.warn(text)
/**
 * Holds document names, hence GRAIN and not TEXTURE.
 */
const SEEDED: ReadonlySet<string | undefined> = new Set(['NOISE', 'GRAIN'])
const newSeed = () => Math.floor(Math.random() * 10_000)

/**
 * Converts all effects of a layer from the plugin interface to the document's format. Details of the old effects that
 * plugins can't see are kept: seeds, shaders and variables.
 */
export function effectsFromApi(value: unknown, node: NodeRecord | null, warn = consoleWarn): Effect[] {
  const old = node?.effects ?? []
  // Shows what an old effect becomes when a plugin reads it and writes it back untouched. Warnings
  // are muted because they would concern values the plugin did not write.
  const reread = (effect: Effect) =>
    undefinedOnApiError(() => effectFromApi(effectToApi(effect), '', node, () => undefined))
  // Anything but an array counts as an empty list, whereas layoutGridsFromApi refuses it.
  const given = (Array.isArray(value) ? value : []).map((each: unknown, i) =>
    effectFromApi(each, `effects[${i}]`, node, warn),
  )
  // The rereads must stay in the order of the old effects, so that both lists match by index. The
  // checks below need the merged list, since effectFromApi never sets a customEffectId.
  const effects = applyPartialWrite('Effect', [...old], old.map(reread), given)
  // plugins can keep an existing shader, but they can't create one
  const unknown = effects.findIndex(({ type, customEffectId }) => type === 'CUSTOM' && !customEffectId)
  if (unknown >= 0) refuse(`effects[${unknown}].type: invalid enum value 'SHADER'`)
  if (effects.filter(({ type }) => type === 'GLASS').length > 1) refuse(ONE_GLASS)
  // Runs last so that a seed kept by the merge or given by the plugin wins; only a missing one is
  // drawn, as a whole number from 0 to 9999.
  return effects.map((effect) =>
    SEEDED.has(effect.type) && effect.seed === undefined ? { ...effect, seed: newSeed() } : effect,
  )
}

// ---------------------------------------------------------------- layout guides

const ALIGNMENTS = ['MIN', 'CENTER', 'MAX', 'STRETCH'] as const

/**
 * Splits the document's stripes into two patterns by axis: Y gives ROWS, and X or no axis gives
 * COLUMNS. The section size is left out for STRETCH and the offset for CENTER. Bound variables are
 * always reported as empty.
 */
export function layoutGridToApi(grid: Grid): Record<string, unknown> {
  const pattern = grid.pattern === 'GRID' ? 'GRID' : grid.axis === 'Y' ? 'ROWS' : 'COLUMNS'
  const common = { pattern, visible: grid.visible !== false, color: rgba(grid.color), boundVariables: {} }
  const { sectionSize = 10 } = grid
  if (pattern === 'GRID') return { ...common, sectionSize }
  const alignment = grid.type ?? 'STRETCH'
  return {
    ...common,
    alignment,
    gutterSize: grid.gutterSize ?? 20,
    count: grid.numSections ?? 5,
    ...(alignment !== 'STRETCH' && { sectionSize }),
    ...(alignment !== 'CENTER' && { offset: grid.offset ?? 0 }),
  }
}

const GUIDE: Color = { r: 1, g: 0, b: 0, a: 0.1 }

function layoutGridFromApi(value: unknown, path: string): Grid {
  if (!isObject(value)) return refuse(`${path}: expected a LayoutGrid`)
  const common = {
    visible: value.visible !== false,
    color: value.color == null ? GUIDE : requireColor(value.color, `${path}.color`, true),
    sectionSize: numberOr(value.sectionSize, 10),
  }
  const { pattern } = value
  // The axis and type are fixed values here; layoutGridToApi returns before reading them for this
  // pattern.
  if (pattern === 'GRID') return { ...common, pattern, axis: 'X', type: 'STRETCH' }
  if (pattern !== 'ROWS' && pattern !== 'COLUMNS')
    return refuse(`${path}.pattern: invalid enum value '${String(pattern)}'`)
  // ROWS and COLUMNS are both stored as STRIPES and differ only in axis. The count is rounded and
  // at least 1, so 2.6 becomes 3 and 0 becomes 1.
  return {
    ...common,
    pattern: 'STRIPES',
    axis: pattern === 'ROWS' ? 'Y' : 'X',
    type: requireOneOf(value.alignment, ALIGNMENTS, `${path}.alignment`, 'STRETCH'),
    gutterSize: numberOr(value.gutterSize, 20),
    numSections: Math.max(1, Math.round(numberOr(value.count, 5))),
    offset: numberOr(value.offset),
  }
}

/**
 * Converts layout guides from the plugin interface to the document's format. Guides that were already in `currentGrids`
 * keep their variables.
 */
export function layoutGridsFromApi(value: unknown, currentGrids: readonly Grid[] = []): Grid[] {
  if (!Array.isArray(value)) return refuse('in set_layoutGrids: Expected an array of layout grids')
  // The path is empty because an error from a reread is not passed on to the plugin.
  const reread = (grid: Grid) => undefinedOnApiError(() => layoutGridFromApi(layoutGridToApi(grid), ''))
  const given = value.map((each: unknown, i) => layoutGridFromApi(each, `layoutGrids[${i}]`))
  return applyPartialWrite('LayoutGrid', [...currentGrids], currentGrids.map(reread), given)
}
