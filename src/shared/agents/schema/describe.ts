import { MODEL } from '../../schema/index.ts'
import { isRaw, LAYER_PROPERTIES, layerPropsSchema, namedFor, PROP_NAMES } from './layers/index.ts'
import { PROTOTYPE } from './prototype.ts'
import { enumValues, toolFields } from './rules.ts'
import { structSchema, typeSchema } from './schemas.ts'
import { nodeFieldType } from './values.ts'

export type Description = { ok: true; value: object } | { ok: false; error: string }

/** Levels of nested records that are described. The list of tools has one less. */
const DEPTH = 2

const createDescription = (value: object): Description => ({ ok: true, value })
const typeText = (type: string | undefined, isArray: boolean) => `${type}${isArray ? '[]' : ''}`

const findToolField = (definition: string, name: string) => {
  if (!MODEL.has(definition) || MODEL.def(definition).kind === 'ENUM') return undefined
  const fields = toolFields(definition)
  return (fields.find((each) => each.name === name) ?? fields.find(({ field }) => field.name === name))?.field
}

/** Describes a property, field, type or part of an interaction in the form in which agents write it. */
export function describeSchema(text: string): Description {
  const name = text.trim()
  const prototype = Object.hasOwn(PROTOTYPE, name.toLowerCase()) && PROTOTYPE[name.toLowerCase()]
  if (prototype && !MODEL.has(name)) return createDescription(prototype)

  if (Object.hasOwn(LAYER_PROPERTIES, name) && !isRaw(name))
    return createDescription({
      name,
      kind: 'layer property (create_nodes / update_nodes)',
      documentFields: LAYER_PROPERTIES[name]!.fields,
      schema: layerPropsSchema()[name],
    })

  const field = nodeFieldType(name)
  if (field) {
    const named = namedFor(name)
    return createDescription({
      name,
      kind: 'document field (set_properties; schema/document NodeChange)',
      type: typeText(field.type, field.isArray),
      schema: typeSchema(field.type!, field.isArray, DEPTH),
      ...(named && { layerProperty: named }),
    })
  }

  const [, definition = '', part = ''] = /^([^.]+)\.(.+)$/.exec(name) ?? []
  const member = findToolField(definition, part)
  if (member)
    return createDescription({
      name,
      type: typeText(member.type, member.isArray),
      schema: typeSchema(member.type!, member.isArray, DEPTH),
    })

  if (MODEL.has(name))
    return createDescription(
      MODEL.def(name).kind === 'ENUM'
        ? { name, kind: 'enum', values: enumValues(name) }
        : { name, kind: 'schema definition', schema: structSchema(name, DEPTH) },
    )
  return { ok: false, error: unknownNameMessage(text) }
}

const MOST_CLOSE = 20

function unknownNameMessage(text: string): string {
  const query = text.trim().toLowerCase()
  const pool = new Set([
    ...PROP_NAMES,
    ...MODEL.def('NodeChange').byName.keys(),
    ...Object.values(PROTOTYPE).map(({ name }) => name),
    ...MODEL.reach('NodeChange'),
  ])
  const close = [...pool]
    .filter((name) => name.toLowerCase().includes(query) || query.includes(name.toLowerCase()))
    .slice(0, MOST_CLOSE)
  return `No property, field or type named ${JSON.stringify(text)}.${close.length > 0 ? ` Close: ${close.join(', ')}.` : ''} Try a layer property (fills, layoutMode), a document field (stackSpacing, prototypeInteractions), a type (Paint, Effect, PrototypeAction) or Reaction / Trigger / Action / Transition / Easing.`
}
