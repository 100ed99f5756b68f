import { expect, it } from 'vitest'
import { PROTOCOL_VERSION } from '../cloud/room.ts'
import { MODEL, type ModelField } from '../schema/index.ts'
import { SOCIAL_KEYS, SOCIAL_PLUGIN_ID } from '../social/post-data.ts'
import { MERGE_SHAPES, type MergeShape, TEXT_SHAPE } from './merge-rules.ts'

/** The fields of a sample layer. An override contains such a layer, and two fields show how it is split. */
const LAYER_FIELDS = ['guidPath', 'textData']

/** Returns a sample value for a field. Each text, number and id in it is the name of the field that contains it. */
function sampleOf({ name, type = '', isArray }: ModelField, depth = 5): unknown {
  const isRecord = depth > 0 && type !== 'GUID' && MODEL.has(type) && MODEL.definition(type).kind !== 'ENUM'
  const fields = isRecord ? MODEL.definition(type).fields : []
  const sampled = fields.filter((field) => type !== 'NodeChange' || LAYER_FIELDS.includes(field.name))
  const parts = sampled.map((field) => [field.name, sampleOf(field, depth - 1)])
  const value = isRecord ? Object.fromEntries(parts) : name
  return isArray ? [value] : value
}

/**
 * Returns the keys of the items in a value. "~" is in front of a part whose order has no meaning, and "#" of all
 * others. Of several plain fields in a record only the first is included, so that new ones don't change the result.
 */
function itemsIn(shape: MergeShape | undefined, value: unknown, at = ''): string {
  if (!shape) return at
  if (shape === TEXT_SHAPE) return `${at} (text)`
  const parts = [...shape.split(value)]
  const plain = parts.find(([key]) => !shape.inner(key))
  return parts
    .filter((part) => part === plain || shape.inner(part[0]))
    .map(([key, part]) => itemsIn(shape.inner(key), part, `${at}${shape.isLoose ? '~' : '#'}${key}`))
    .join(' ')
}

it('merges by the rules that belong to the protocol version', () => {
  const { byName } = MODEL.definition('NodeChange')
  const rules = [...MERGE_SHAPES].map(([field, shape]) => [
    field,
    itemsIn(shape, sampleOf(byName.get(field)!)),
  ])
  const social = [
    { pluginID: SOCIAL_PLUGIN_ID, key: SOCIAL_KEYS.post, value: '{"caption":""}' },
    { pluginID: SOCIAL_PLUGIN_ID, key: SOCIAL_KEYS.campaigns, value: '[{"id":"id"}]' },
  ]
  expect(
    {
      version: PROTOCOL_VERSION,
      ...Object.fromEntries(rules),
      socialData: itemsIn(MERGE_SHAPES.get('pluginData'), social),
    },
    'Clients with different merge rules end with different documents: raise PROTOCOL_VERSION and update this test',
  ).toEqual({
    version: 2,
    textData: ' (text)',
    symbolData: '#symbolID #symbolOverrides~guids~#textData (text)',
    componentPropAssignments: '~defID#rest ~defID#text (text)',
    componentPropDefs: '#id#rest #id#text (text)',
    variantPropSpecs: '#propDefId',
    stateGroupPropertyValueOrders: '#property',
    symbolLinks: '#uri',
    instanceOverrideStash: '~guids~componentKey',
    variableSetModes: '#id',
    variableDataValues: '~modeID',
    variableModeBySetMap: '~guid',
    parameterConsumptionMap: '~variableField',
    codeSyntax: '#platform',
    gridRows: '#id',
    gridColumns: '#id',
    gridRowSizes: '#id',
    gridColumnSizes: '#id',
    guides: '#guid',
    annotations: '#labelV2',
    annotationCategories: '#id',
    annotationMeasurements: '#id',
    pluginData: '~pluginID/key',
    pluginRelaunchData: '#pluginID/command',
    librarySubscriptions: '#libraryKey',
    prototypeInteractions: '#id',
    timelineDefinitions: '#id#data#durationUs',
    styleIdsForAnimation: '#id',
    audioFills: '#id',
    audioTracks: '#id',
    audioBeatAnalyses: '#mediaHash',
    socialData: '~quorix.social/post#caption ~quorix.social/campaigns#id',
  })
})
