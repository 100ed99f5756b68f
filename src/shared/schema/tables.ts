import { base64ToBytes } from './base64.ts'
import { DERIVED_FIELDS, OUR_FIELDS, RETIRED_RANGES, SCHEMA_BASE64 } from './tables.generated.ts'
import type {
  Effect,
  ExportSettings,
  LayoutGrid,
  Matrix,
  NodeChange,
  Paint,
  SymbolData,
} from './types.generated.ts'

export { SCHEMA_SHA1 } from './tables.generated.ts'

/**
 * Version of the document format, stored in everything that is written. Nothing reads it yet. A changed schema needs no
 * new version, because documents and changes contain the schema that they were written with.
 */
export const DOCUMENT_FORMAT_VERSION = 1

/** The current schema, encoded as a binary schema. */
export const SCHEMA_BINARY: Uint8Array = base64ToBytes(SCHEMA_BASE64)

export const FieldFlags = { DERIVED: 1, OURS: 64 } as const

/** Returns the flags of a field, for example of "fillGeometry" in "NodeChange". Returns 0 if it has none. */
export const fieldFlags = (def: string, field: string): number => flags.get(`${def}.${field}`) ?? 0

const flags = new Map<string, number>(DERIVED_FIELDS.map((name) => [name, FieldFlags.DERIVED]))
for (const name of OUR_FIELDS) flags.set(name, (flags.get(name) ?? 0) | FieldFlags.OURS)

export const IDENTITY_MATRIX: Matrix = Object.freeze({ m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 })

/** The values that absent fields stand for. Fields that aren't listed have no default. */
export const DEFAULTS = {
  NodeChange: {
    visible: true,
    opacity: 1,
    transform: IDENTITY_MATRIX,
    miterLimit: 4,
    stackPrimarySizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
    stackChildAlignSelf: 'AUTO',
    fontName: { family: 'Inter', style: 'Regular', postscript: 'Inter-Regular' },
    fontSize: 12,
    lineHeight: { value: 100, units: 'PERCENT' },
    letterSpacing: { value: 0, units: 'PERCENT' },
    isPublishable: true,
    isSymbolPublishable: true,
    backgroundOpacity: 1,
  },
  Paint: { opacity: 1, visible: true, blendMode: 'NORMAL', transform: IDENTITY_MATRIX, scale: 1 },
  Effect: { visible: true, blendMode: 'NORMAL' },
  LayoutGrid: { visible: true },
  ExportSettings: { constraint: { type: 'CONTENT_SCALE', value: 1 } },
  SymbolData: { uniformScaleFactor: 1 },
} as const satisfies {
  NodeChange: NodeChange
  Paint: Paint
  Effect: Effect
  LayoutGrid: LayoutGrid
  ExportSettings: ExportSettings
  SymbolData: SymbolData
}

/** Fields that contain an index into the blobs of their message. */
export const BLOB_FIELDS = [
  { message: 'Path', field: 'commandsBlob', id: 2 },
  { message: 'VectorData', field: 'vectorNetworkBlob', id: 1 },
  { message: 'Image', field: 'dataBlob', id: 3 },
  { message: 'Glyph', field: 'commandsBlob', id: 1 },
] as const

/** The ids of deprecated fields, by the name of their definition. */
export const DEPRECATED_FIELD_IDS: Readonly<Record<string, readonly number[]>> = Object.fromEntries(
  Object.entries(RETIRED_RANGES).map(([name, ranges]) => [
    name,
    ranges.flatMap(([first, last]) => Array.from({ length: last - first + 1 }, (_, i) => first + i)),
  ]),
)
