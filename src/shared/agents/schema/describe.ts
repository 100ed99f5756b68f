import { MODEL } from '../../schema/index.ts'
import {
  isDocumentFieldName,
  LAYER_PROPERTIES,
  layerPropertySchemas,
  PROP_NAMES,
  propertyNameForField,
} from './layers/index.ts'
import { PROTOTYPE_TYPES } from './prototype.ts'
import { enumValuesForAgents, fieldsForAgents } from './rules.ts'
import { createRecordSchema, createTypeSchema } from './schemas.ts'
import { nodeFieldType } from './values.ts'

export type Description = { ok: true; value: object } | { ok: false; error: string }

/** How many levels of nested records are described in full. The schemas in the list of tools have one level less. */
const DEPTH = 2

const createDescription = (value: object): Description => ({ ok: true, value })
const typeText = (type: string | undefined, isArray: boolean) => `${type}${isArray ? '[]' : ''}`

const findToolField = (definition: string, name: string) => {
  if (!MODEL.has(definition) || MODEL.definition(definition).kind === 'ENUM') return undefined
  const fields = fieldsForAgents(definition)
  return (fields.find((each) => each.name === name) ?? fields.find(({ field }) => field.name === name))?.field
}

/** Describes a property, field, type or part of an interaction in the form in which agents write it. */
export function describePropertyOrType(requestedName: string): Description {
  const name = requestedName.trim()
  const prototype = Object.hasOwn(PROTOTYPE_TYPES, name.toLowerCase()) && PROTOTYPE_TYPES[name.toLowerCase()]
  if (prototype && !MODEL.has(name)) return createDescription(prototype)

  if (Object.hasOwn(LAYER_PROPERTIES, name) && !isDocumentFieldName(name))
    return createDescription({
      name,
      kind: 'layer property (create_nodes / update_nodes)',
      documentFields: LAYER_PROPERTIES[name]!.fields,
      schema: layerPropertySchemas()[name],
    })

  const field = nodeFieldType(name)
  if (field) {
    const named = propertyNameForField(name)
    return createDescription({
      name,
      kind: 'document field (set_properties; schema/document NodeChange)',
      type: typeText(field.type, field.isArray),
      schema: createTypeSchema(field.type!, field.isArray, DEPTH),
      ...(named && { layerProperty: named }),
    })
  }

  const [, definition = '', part = ''] = /^([^.]+)\.(.+)$/.exec(name) ?? []
  const member = findToolField(definition, part)
  if (member)
    return createDescription({
      name,
      type: typeText(member.type, member.isArray),
      schema: createTypeSchema(member.type!, member.isArray, DEPTH),
    })

  if (MODEL.has(name))
    return createDescription(
      MODEL.definition(name).kind === 'ENUM'
        ? { name, kind: 'enum', values: enumValuesForAgents(name) }
        : { name, kind: 'schema definition', schema: createRecordSchema(name, DEPTH) },
    )
  return { ok: false, error: unknownNameMessage(requestedName) }
}

const MOST_CLOSE = 20

function unknownNameMessage(requestedName: string): string {
  const query = requestedName.trim().toLowerCase()
  const pool = new Set([
    ...PROP_NAMES,
    ...MODEL.definition('NodeChange').byName.keys(),
    ...Object.values(PROTOTYPE_TYPES).map(({ name }) => name),
    ...MODEL.reachableDefinitionNames('NodeChange'),
  ])
  const close = [...pool]
    .filter((name) => name.toLowerCase().includes(query) || query.includes(name.toLowerCase()))
    .slice(0, MOST_CLOSE)
  return `No property, field or type named ${JSON.stringify(requestedName)}.${close.length > 0 ? ` Close: ${close.join(', ')}.` : ''} Try a layer property (fills, layoutMode), a document field (stackSpacing, prototypeInteractions), a type (Paint, Effect, PrototypeAction) or Reaction / Trigger / Action / Transition / Easing.`
}
