/*
 * Builds the JSON schema pieces that tools combine into their argument lists. Small helpers make a
 * typed schema and attach a description if one is given; ready-made arguments for files, layer ids
 * and pictures are put together from them. The layer property schemas are created once while the
 * module loads, and both the selection by name and the node spec read that shared record. The node
 * spec then swaps the longest of them for short texts that point to describe_schema.
 */
import { layerPropertySchemas } from './layers/index.ts'
import type { JsonSchema } from './schemas.ts'

/** Parts of the tools' JSON schemas. All tools share them, so that they describe the same argument in the same way. */

const addDescription = (schema: JsonSchema, description?: string): JsonSchema =>
  description ? { ...schema, description } : schema
export const numberSchema = (description?: string): JsonSchema =>
  addDescription({ type: 'number' }, description)
export const enumSchema = (values: readonly string[], description?: string): JsonSchema =>
  addDescription({ enum: values }, description)
export const booleanSchema = (description?: string): JsonSchema =>
  addDescription({ type: 'boolean' }, description)
export const stringSchema = (description?: string): JsonSchema =>
  addDescription({ type: 'string' }, description)
/**
 * `ids` is this same object, so a variant such as `writeIds` has to spread it into a new one
 * instead of changing it.
 */
export const stringListSchema: JsonSchema = { type: 'array', items: { type: 'string' } }
export const ids = stringListSchema
export const fileKey = stringSchema("A file's key (list_files lists them). Default: this file.")

export const nodeId = stringSchema(
  'A layer id as "123:456" (the URL form "123-456" is read too). Default: the current selection.',
)
const WRITE_IDS =
  "Required: the layers' ids (nodeIds, or nodeId for one) — writes never fall back to the selection; an empty list is an error."
/**
 * The copy adds `minItems: 1`, so an empty list already breaks the schema, in line with the text
 * above.
 */
export const writeIds: JsonSchema = { ...stringListSchema, minItems: 1, description: WRITE_IDS }
export const writeId = stringSchema('One layer id ("123:456"), instead of nodeIds.')

/**
 * Must stay above `LISTED`, which reads `layerProps.fills` while the module loads. Names given to
 * `selectPropertySchemas` have to be keys of this record.
 */
export const layerProps: Readonly<Record<string, JsonSchema>> = layerPropertySchemas()

/** Returns the schemas of the named layer properties, for tools that write styles. */
export const selectPropertySchemas = (names: readonly string[]): Record<string, JsonSchema> =>
  Object.fromEntries(names.map((name) => [name, layerProps[name]!]))

/**
 * Keys are the agents' names, values the document's. They differ for CROP, which is stored as
 * STRETCH, matching `ENUM_NAMES` in rules.ts. `imageArg` offers the keys as its enum.
 */
export const SCALE_MODES = { FILL: 'FILL', FIT: 'FIT', CROP: 'STRETCH', TILE: 'TILE' } as const

export const imageArg: JsonSchema = {
  type: 'object',
  description:
    "A picture to fill the layer with (it replaces its fills; a new layer without width/height gets the image's size): `path` — a PNG, JPEG, WebP or GIF file in your working folder (e.g. one an image generator saved there) — or `data` — its bytes as base64. `scaleMode`: FILL (default), FIT, CROP, TILE.",
  properties: {
    path: stringSchema(),
    data: stringSchema(),
    name: stringSchema(),
    scaleMode: enumSchema(Object.keys(SCALE_MODES)),
  },
}

export const CREATABLE_TYPES = [
  ...(['FRAME', 'RECTANGLE', 'ELLIPSE', 'TEXT', 'LINE', 'GROUP', 'POLYGON', 'STAR', 'SECTION'] as const),
]

/**
 * An empty `what` drops the prefix: ExportSettings gives "describe_schema ExportSettings", while
 * LayoutGrid with "Guides" gives "Guides: describe_schema LayoutGrid".
 */
const objectListSchema = (type: string, what = ''): JsonSchema => ({
  type: 'array',
  items: { type: 'object' },
  description: `${what && `${what}: `}describe_schema ${type}`,
})

/** Short descriptions of properties with long schemas. The complete schemas made up half of the list of tools. */
const LISTED: Readonly<Record<string, JsonSchema>> = {
  fills: { description: `${layerProps.fills!.description} describe_schema Paint has all.` },
  effects: {
    type: 'array',
    items: { type: 'object' },
    description:
      'DROP_SHADOW, INNER_SHADOW {type, color: "#RRGGBBAA", offset: {x, y}, radius, spread}; LAYER_BLUR, BACKGROUND_BLUR {type, radius}; NOISE, TEXTURE, GLASS: describe_schema Effect',
  },
  layoutGrids: objectListSchema('LayoutGrid', 'Guides'),
  exportSettings: objectListSchema('ExportSettings'),
  fontVariations: objectListSchema('FontVariation'),
}

/**
 * The order of the spreads matters: `LISTED` comes after `layerProps` and replaces whole entries,
 * so the short `fills` keeps just its description. Nested specs in `children` are plain objects
 * here, because the schema doesn't refer to itself.
 */
export const nodeSpec: JsonSchema = {
  type: 'object',
  required: ['type'],
  properties: {
    type: enumSchema(
      CREATABLE_TYPES,
      'GROUP needs children. Components, instances, vectors, boolean groups: run_command (list_commands).',
    ),
    ...layerProps,
    ...LISTED,
    image: imageArg,
    svg: stringSchema(
      "SVG markup, at any depth (type FRAME): the layer is made from it as Vuzir's createNodeFromSvg does — a frame the SVG's size (its width / height, else its viewBox) holding its vectors (paths, shapes; text and images left out), at its x / y in its parent; the other properties then apply to that frame.",
    ),
    children: {
      type: 'array',
      items: { type: 'object' },
      description: 'Nested node specs (same shape), created inside this one in order.',
    },
  },
}
