/*
 * Builds layer properties from a fixed table of document field names. The type found for a field
 * when the module loads drives its schema, its reader and its writer: reading converts the stored
 * value for agents, and writing converts it back and merges it with what the layer already has.
 * The finished map is keyed by field name.
 */
import { isFrame, isText } from '../../../document/layer-kinds.ts'
import { type Layer, type LayerProperty, rejectValue } from '../../../properties/index.ts'
import { createTypeSchema, joinNotes } from '../schemas.ts'
import {
  convertForAgents,
  convertFromAgents,
  defaultFieldValue,
  keepUnseenParts,
  nodeFieldType,
} from '../values.ts'

/**
 * Document fields that agents can use like layer properties, with the field's own name. Users know these settings from
 * the design panel. Agents can also write other fields, but have to look up their names first.
 */
const FIELDS: Readonly<Record<string, { note?: string; on?: 'text' | 'grid' }>> = {
  arcData: { note: 'ELLIPSE: half circles and rings; angles in radians' },
  strokeCap: {},
  proportionsConstrained: {},
  scrollDirection: { note: 'Frames in a prototype' },
  scrollBehavior: { note: 'In a scrolling frame' },
  exportSettings: {},
  gridColumnSpan: { on: 'grid' },
  gridRowSpan: { on: 'grid' },
  gridReflowEnabled: { on: 'grid', note: 'Children take the next free cell' },
  fontVariations: { on: 'text' },
  toggledOnOTFeatures: { on: 'text' },
  fontVariantNumericSpacing: { on: 'text' },
  fontVariantNumericFigure: { on: 'text' },
  textDecorationStyle: { on: 'text' },
  leadingTrim: { on: 'text' },
  textWrapStyle: { on: 'text' },
  hyperlink: { on: 'text' },
  backgroundColor: { note: 'Pages' },
}

const isGrid = (node: Layer | null) => node?.stackMode === 'GRID'
/**
 * A guard returns null where the property applies, and otherwise the reason for refusing it.
 */
const GUARDS = {
  text: ({ type }: Layer) => (isText(type) ? null : 'only for text layers'),
  // One match is enough: a child of a grid passes without being a grid itself, and a layer that
  // `isFrame` accepts passes whatever its layout.
  grid: (node: Layer, parent: Layer | null) =>
    isGrid(node) || isGrid(parent) || isFrame(node) ? null : 'only for grid layout frames and their children',
}

/**
 * `fieldName` must be a key of `FIELDS`, since its entry is read without a check. A name without a
 * known type gives null.
 */
function createFieldProperty(fieldName: string): LayerProperty | null {
  const field = nodeFieldType(fieldName)
  if (!field) return null
  const { type = '', isArray } = field
  const { note, on } = FIELDS[fieldName]!
  const schema = createTypeSchema(type, isArray, 0)
  const description = joinNotes(note, schema.description)
  return {
    fields: [fieldName as keyof Layer],
    ...(on && { on: GUARDS[on] }),
    // Only null or undefined falls through to the field's default, so a converted 0 or false is
    // kept.
    read: (node) =>
      convertForAgents(type, isArray, node[fieldName as keyof Layer]) ??
      convertForAgents(type, isArray, defaultFieldValue('NodeChange', fieldName)),
    toFields(value, { node }) {
      const errors: string[] = []
      // Null skips the conversion and goes straight to the merge. Other values collect their
      // errors first, so that one rejection names them all.
      const read = value === null ? null : convertFromAgents(type, isArray, value, fieldName, errors)
      if (errors.length > 0) rejectValue(errors.join('; '))
      return { [fieldName]: keepUnseenParts(fieldName, node[fieldName as keyof Layer], read) }
    },
    schema: description ? { ...schema, description } : schema,
  }
}

export const DOCUMENT_FIELD_PROPERTIES: Readonly<Record<string, LayerProperty>> = Object.fromEntries(
  Object.keys(FIELDS).flatMap((name) => {
    const property = createFieldProperty(name)
    // A name without a property adds no entry, so readers of the map never meet null.
    return property ? [[name, property]] : []
  }),
)
