import { MODEL, type ModelDefinition, type ModelField } from '../../schema/index.ts'

/**
 * Determines which fields of a record agents see, and under which names. Without a rule, agents see all fields under
 * the names of the document's schema.
 */
interface FieldRule {
  exclude?: readonly string[]
  /** Fields that agents can only read. Values that they write are ignored. */
  readOnly?: readonly string[]
  /** Names that agents use for fields, by the fields' names in the document. */
  rename?: Readonly<Record<string, string>>
  /** Additional names that agents may write, with the names that they stand for. */
  aliases?: Readonly<Record<string, string>>
  /** Descriptions of fields, by their names in the document or for agents. */
  doc?: Readonly<Record<string, string>>
}

const PAINT: FieldRule = {
  exclude: ['imageThumbnail', 'thumbHash'],
  readOnly: ['originalImageWidth', 'originalImageHeight'],
  rename: { image: 'imageRef', imageScaleMode: 'scaleMode', video: 'videoRef' },
  aliases: {
    imageHash: 'imageRef',
    scalingFactor: 'scale',
    filters: 'paintFilter',
    gradientStops: 'stops',
    gradientTransform: 'transform',
    tileType: 'patternTileType',
  },
  doc: {
    type: 'SOLID | GRADIENT_LINEAR | GRADIENT_RADIAL | GRADIENT_ANGULAR | GRADIENT_DIAMOND | IMAGE | VIDEO | PATTERN | NOISE | CUSTOM (shader)',
    color: 'SOLID / NOISE: the colour',
    opacity: '0–1',
    stops: 'Gradients: [{color: "#RRGGBBAA", position: 0–1}]',
    transform:
      "Gradient / image transform in the layer's unit box ({m00,m01,m02,m10,m11,m12}); default: left-to-right for a linear gradient",
    imageRef: "IMAGE / VIDEO: the image's hash (40 hex digits) read from get_design_context",
    scaleMode: 'IMAGE: FILL | FIT | CROP | TILE',
    rotation: 'IMAGE: degrees (multiples of 90)',
    scale: 'IMAGE (TILE) / PATTERN: scale',
    paintFilter:
      "IMAGE: adjustments {exposure, contrast, vibrance (Saturation), temperature, tint, highlights, shadows} each −1–1, but contrast −0.3–0.3 (Vuzir stores the slider's ±100 so)",
    videoRef: "VIDEO: the video's hash",
    sourceNodeId: 'PATTERN: the layer tiled ("123:456")',
    patternTileType: 'PATTERN: RECTANGULAR | HORIZONTAL_HEXAGONAL | VERTICAL_HEXAGONAL',
    patternSpacing: 'PATTERN: {x, y} as a share of the tile (0.2 = 20 %)',
    horizontalAlignment: 'PATTERN: START | CENTER | END',
    verticalAlignment: 'PATTERN: START | CENTER | END',
    noiseType: 'NOISE: MONOTONE | DUOTONE | MULTITONE',
    density: 'NOISE: 0–1',
    noiseSize: 'NOISE: {x, y}',
  },
}

const EFFECT: FieldRule = {
  aliases: {
    lightAngle: 'specularAngle',
    lightIntensity: 'specularIntensity',
    refraction: 'refractionIntensity',
    depth: 'refractionRadius',
    dispersion: 'chromaticAberration',
    splay: 'reflectionDistance',
    frost: 'radius',
    blurType: 'blurOpType',
  },
  doc: {
    type: 'DROP_SHADOW | INNER_SHADOW | LAYER_BLUR | BACKGROUND_BLUR | NOISE | TEXTURE | GLASS | CUSTOM (shader)',
    color: 'Shadows / NOISE: the colour (#RRGGBBAA)',
    offset: 'Shadows: {x, y}',
    radius: 'Shadows: blur; blurs: the radius (Progressive: the End); TEXTURE: radius; GLASS: Frost',
    spread: 'Shadows: spread',
    showShadowBehindNode: 'DROP_SHADOW: Show behind transparent areas',
    blendMode: 'Shadows / NOISE',
    blurOpType: 'Blurs: NORMAL (Uniform) | PROGRESSIVE',
    startRadius: 'Progressive blur: Start',
    startOffset: "Progressive blur: where it starts, in the layer's box {x, y} 0–1 (default {x:0.5, y:0})",
    endOffset: 'Progressive blur: where it ends (default {x:0.5, y:1})',
    noiseType: 'NOISE: MONOTONE (Mono) | DUOTONE (Duo) | MULTITONE (Multi)',
    noiseSize: 'NOISE: Noise size / TEXTURE: Size {x, y}',
    density: 'NOISE: Density 0–1',
    secondaryColor: 'NOISE (Duo): the second colour',
    opacity: 'NOISE (Multi): Opacity 0–1',
    clipToShape: 'TEXTURE: Clip to shape',
    seed: 'NOISE / TEXTURE: the random pattern',
    specularAngle: 'GLASS: Light angle, degrees (−899–900; the panel shows it 0–359; default −45)',
    specularIntensity: 'GLASS: Light intensity 0–1 (default 0.8)',
    refractionIntensity: 'GLASS: Refraction 0–1 (default 0.8)',
    bevelSize: 'GLASS: always 1 (Vuzir writes 1)',
    chromaticAberration: 'GLASS: Dispersion 0–1 (default 0.5)',
    refractionRadius: 'GLASS: Depth 1–100 (default 20)',
    reflectionDistance: 'GLASS: Splay 0–1 (default 0)',
  },
}

const LAYOUT_GRID: FieldRule = {
  doc: {
    pattern: 'STRIPES (columns / rows) | GRID',
    axis: 'STRIPES: X = columns, Y = rows',
    type: 'STRIPES: MIN | CENTER | STRETCH | MAX',
    numSections: 'Count',
    sectionSize: 'Width / height of a column, row or grid cell',
    gutterSize: 'Gutter',
    offset: 'Margin / offset',
  },
}

const RULES: Readonly<Record<string, FieldRule>> = {
  Paint: PAINT,
  Effect: EFFECT,
  LayoutGrid: LAYOUT_GRID,
  Image: { exclude: ['dataBlob'] },
}
const NO_RULE: FieldRule = {}
export const fieldRuleOf = (definition: string): FieldRule =>
  Object.hasOwn(RULES, definition) ? RULES[definition]! : NO_RULE

/** Names that agents use for some enum values of the document. */
const ENUM_NAMES: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  EffectType: { FOREGROUND_BLUR: 'LAYER_BLUR', GRAIN: 'TEXTURE' },
  ImageScaleMode: { STRETCH: 'CROP' },
}
const renamedEnumValue = (definition: string, name: string): string | undefined => {
  const names = Object.hasOwn(ENUM_NAMES, definition) ? ENUM_NAMES[definition]! : {}
  return Object.hasOwn(names, name) ? names[name] : undefined
}
export const enumValueForAgents = (definition: string, name: string): string =>
  renamedEnumValue(definition, name) ?? name

/**
 * Converts an agent's name of an enum value to the document's. The document's own names are accepted, too. Returns null
 * for unknown names.
 */
export function enumValueFromAgents(definition: string, name: string): string | null {
  for (const own of MODEL.definition(definition).enumNames.values())
    if (own === name || renamedEnumValue(definition, own) === name) return own
  return null
}

/**
 * Types in which a field of type `VariableData` contains an actual value. In all other types, such a field binds
 * another field to a variable, and agents don't see it.
 */
const HOLDS_VALUES: ReadonlySet<string> = new Set([
  'PrototypeAction',
  'ConditionalActions',
  'Expression',
  'VariableMapValue',
  'VariableFontStyle',
])
const bindsVariable = (definition: string, { name, type }: ModelField) =>
  type === 'VariableData' ? !HOLDS_VALUES.has(definition) : name.endsWith('Var') || type === 'ColorStopVar'

export interface AgentField {
  /** Name of the field for agents. */
  name: string
  field: ModelField
  readOnly: boolean
}

const known = new Map<string, readonly AgentField[]>()

/** Returns the fields of a schema type that agents see, in the schema's order. */
export function fieldsForAgents(definition: string): readonly AgentField[] {
  const found = known.get(definition)
  if (found) return found
  const { exclude = [], readOnly = [], rename = {} } = fieldRuleOf(definition)
  const { fields }: ModelDefinition = MODEL.definition(definition)
  const shown = fields
    .filter((field) => !field.isBlob && !exclude.includes(field.name) && !bindsVariable(definition, field))
    .map((field) => ({
      name: Object.hasOwn(rename, field.name) ? rename[field.name]! : field.name,
      field,
      readOnly: readOnly.includes(field.name),
    }))
  known.set(definition, shown)
  return shown
}

/** Returns the names that agents use for an enum's values, in the schema's order. */
export const enumValuesForAgents = (definition: string): string[] =>
  [...MODEL.definition(definition).enumNames.values()].map((name) => enumValueForAgents(definition, name))
