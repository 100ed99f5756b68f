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

/** Of the documents this program writes: in store records, journals, archives and packages. */
export const DOCUMENT_FORMAT_VERSION = 1

/** The whole schema in the binary schema format. */
export const SCHEMA_BINARY: Uint8Array = base64ToBytes(SCHEMA_BASE64)

export const FIELD_FLAGS = { DERIVED: 1, OURS: 64 } as const

/** Flags of a field, as in "NodeChange" and "fillGeometry"; 0 when it has none. */
export const fieldFlags = (def: string, field: string): number => flags.get(`${def}.${field}`) ?? 0

const flags = new Map<string, number>(DERIVED_FIELDS.map((name) => [name, FIELD_FLAGS.DERIVED]))
for (const name of OUR_FIELDS) flags.set(name, (flags.get(name) ?? 0) | FIELD_FLAGS.OURS)

export const IDENTITY: Matrix = Object.freeze({ m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 })

/** What an absent field means. A field without a row has no default. */
export const DEFAULTS = {
  NodeChange: {
    visible: true,
    opacity: 1,
    transform: IDENTITY,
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
  Paint: { opacity: 1, visible: true, blendMode: 'NORMAL', transform: IDENTITY, scale: 1 },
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

/** Fields that index the blobs of the message they travel in. */
export const BLOB_FIELDS = [
  { message: 'Path', field: 'commandsBlob', id: 2 },
  { message: 'VectorData', field: 'vectorNetworkBlob', id: 1 },
  { message: 'Image', field: 'dataBlob', id: 3 },
  { message: 'Glyph', field: 'commandsBlob', id: 1 },
] as const

/** The dead ids of each definition. */
export const DEPRECATED_FIELDS: Readonly<Record<string, readonly number[]>> = Object.fromEntries(
  Object.entries(RETIRED_RANGES).map(([name, ranges]) => [
    name,
    ranges.flatMap(([first, last]) => Array.from({ length: last - first + 1 }, (_, i) => first + i)),
  ]),
)
