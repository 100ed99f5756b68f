/*
 * Translates stored paints, effects and layout grids into plain objects for the REST API. Each
 * converter fills in defaults for missing fields, adds the fields that its type needs, and finally
 * attaches the variable bindings that the caller supplies. Colours and bindings go through shared
 * helpers, so that they look the same in all three. The converters read only their arguments and
 * constants, and return new objects.
 */
import type { NodeRecord } from '../../../../engine/index.ts'
import { invert, type Matrix, transformPoint } from '../../../shared/geometry/matrix.ts'
import type { Color } from '../../../shared/schema/index.ts'
import { normalizeImageHash } from '../images/thumb-hash.ts'

export type Paint = NonNullable<NodeRecord['fillPaints']>[number]
export type Effect = NonNullable<NodeRecord['effects']>[number]
export type Grid = NonNullable<NodeRecord['layoutGrids']>[number]
/** The variables to which a value's fields are bound, by the fields' names in the REST API. */
export type BoundVariables = Record<string, unknown>

const BLACK: Color = { r: 0, g: 0, b: 0, a: 1 }
/**
 * A missing colour becomes opaque black, and a colour without alpha becomes opaque.
 */
const toRestColor = ({ r, g, b, a }: Color = BLACK) => ({ r, g, b, a: a ?? 1 })
/**
 * Writes the matrix as two rows and leaves out the constant third one.
 */
export const toRestMatrix = ({ m00, m01, m02, m10, m11, m12 }: Matrix) => [
  [m00, m01, m02],
  [m10, m11, m12],
]

/**
 * Leaves the field out entirely if nothing is bound, instead of writing an empty object.
 */
const boundVariablesField = (bound: BoundVariables | undefined) =>
  bound && Object.keys(bound).length > 0 ? { boundVariables: bound } : {}

const IDENTITY: Matrix = { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 }

/**
 * Scale modes that aren't listed here are reported as FILL when a paint is converted.
 */
const SCALE_MODES: Readonly<Record<string, string>> = {
  FILL: 'FILL',
  FIT: 'FIT',
  TILE: 'TILE',
  STRETCH: 'STRETCH',
}

export function toRestPaint(paint: Paint, boundVariables?: BoundVariables): Record<string, unknown> {
  const { type = 'SOLID', blendMode = 'NORMAL', opacity, transform = IDENTITY } = paint
  // Visibility and opacity appear only if they differ from the default, so a visible, fully opaque
  // paint has neither field.
  const common = {
    blendMode,
    type,
    ...(paint.visible === false && { visible: false }),
    ...(opacity !== undefined && opacity !== 1 && { opacity }),
  }
  return { ...common, ...restPaintFields(paint, type, transform), ...boundVariablesField(boundVariables) }
}

function restPaintFields(paint: Paint, type: string, transform: Matrix): Record<string, unknown> {
  if (type === 'SOLID') return { color: toRestColor(paint.color) }
  if (type.startsWith('GRADIENT_')) {
    // The handles are fixed points in the gradient's own space, so the inverse transform is needed
    // to place them on the layer. With the identity they stay at (0, 0.5), (1, 0.5) and (0, 1); a
    // transform that doubles x moves the second to (0.5, 0.5).
    const own = invert(transform)
    // An empty `stopsVar` falls back to `stops`; checking only for a missing list would lose the
    // gradient's colours.
    const stops = (paint.stopsVar?.length ? paint.stopsVar : paint.stops) ?? []
    return {
      gradientHandlePositions: [
        transformPoint(own, 0, 0.5),
        transformPoint(own, 1, 0.5),
        transformPoint(own, 0, 1),
      ],
      gradientStops: stops.map(({ color, position }) => ({
        color: toRestColor(color),
        position: position ?? 0,
      })),
    }
  }
  switch (type) {
    case 'IMAGE':
    case 'VIDEO': {
      const scaleMode = SCALE_MODES[paint.imageScaleMode ?? 'FILL'] ?? 'FILL'
      const imageRef = normalizeImageHash(paint.image?.hash)
      // A video can have both references: `imageRef` comes from its image and `videoRef` from its
      // video. For images this is false, and spreading false adds nothing.
      const videoRef = type === 'VIDEO' && normalizeImageHash(paint.video?.hash)
      // Keeps numeric settings only. They are written if at least one isn't 0, and then zeros are
      // included: 0.2 and 0 are both written, while 0 and 0 give no filters.
      const filters = Object.entries(paint.paintFilter ?? {}).filter(([, value]) => typeof value === 'number')
      return {
        scaleMode,
        ...(imageRef && { imageRef }),
        ...(videoRef && { videoRef }),
        ...(scaleMode === 'STRETCH' && { imageTransform: toRestMatrix(transform) }),
        ...(scaleMode === 'TILE' && { scalingFactor: paint.scale ?? 1 }),
        ...(paint.rotation && { rotation: paint.rotation }),
        ...(filters.some(([, value]) => value !== 0) && { filters: Object.fromEntries(filters) }),
      }
    }
    case 'PATTERN':
      return {
        ...(paint.sourceNodeId && { sourceNodeId: paint.sourceNodeId }),
        tileType: paint.patternTileType ?? 'RECTANGULAR',
        scalingFactor: paint.scale ?? 1,
        spacing: paint.patternSpacing ?? { x: 0, y: 0 },
        horizontalAlignment: paint.horizontalAlignment ?? 'START',
      }
    case 'NOISE':
      return {
        color: toRestColor(paint.color),
        noiseType: paint.noiseType ?? 'MONOTONE',
        density: paint.density ?? 1,
        noiseSize: paint.noiseSize?.x ?? 0.5,
      }
    default:
      // Paints of other types still get the common fields from the caller, such as type and blend
      // mode.
      return {}
  }
}

/**
 * Also decides which effects are exported, since a type without an entry makes the converter
 * return null. Callers have to handle that.
 */
const EFFECTS: Readonly<Record<string, string>> = {
  DROP_SHADOW: 'DROP_SHADOW',
  INNER_SHADOW: 'INNER_SHADOW',
  FOREGROUND_BLUR: 'LAYER_BLUR',
  BACKGROUND_BLUR: 'BACKGROUND_BLUR',
  NOISE: 'NOISE',
  GRAIN: 'TEXTURE',
  GLASS: 'GLASS',
}

/** Converts an effect to the form that the REST API uses. Returns null if the API doesn't have this type of effect. */
export function toRestEffect(
  effect: Effect,
  boundVariables?: BoundVariables,
): Record<string, unknown> | null {
  const type = EFFECTS[effect.type ?? 'DROP_SHADOW']
  if (!type) return null
  // Matches both kinds of shadow. Other effects get only type, visibility, radius and bindings.
  const isShadow = type.endsWith('_SHADOW')
  return {
    type,
    visible: effect.visible !== false,
    radius: effect.radius ?? 0,
    ...(isShadow && {
      color: toRestColor(effect.color),
      blendMode: effect.blendMode ?? 'NORMAL',
      offset: { x: effect.offset?.x ?? 0, y: effect.offset?.y ?? 0 },
      spread: effect.spread ?? 0,
    }),
    ...(type === 'DROP_SHADOW' && { showShadowBehindNode: effect.showShadowBehindNode === true }),
    ...boundVariablesField(boundVariables),
  }
}

export function toRestLayoutGrid(grid: Grid, boundVariables?: BoundVariables): Record<string, unknown> {
  // GRID takes precedence over the axis. Without an axis the result is COLUMNS. Rows and columns
  // also get alignment, gutter, offset and count, which a GRID doesn't have.
  const pattern = grid.pattern === 'GRID' ? 'GRID' : grid.axis === 'Y' ? 'ROWS' : 'COLUMNS'
  return {
    pattern,
    sectionSize: grid.sectionSize ?? 10,
    visible: grid.visible !== false,
    color: toRestColor(grid.color),
    ...(pattern !== 'GRID' && {
      alignment: grid.type ?? 'STRETCH',
      gutterSize: grid.gutterSize ?? 0,
      offset: grid.offset ?? 0,
      count: grid.numSections ?? 0,
    }),
    ...boundVariablesField(boundVariables),
  }
}
