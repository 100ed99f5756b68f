/*
 * Encodes messages in altered copies of the current schema and checks what the decoders turn them
 * into. `changedSchema` edits the schema's definitions and returns them as bytes. Each suite
 * builds a codec from these bytes to encode its input, and passes the same bytes to the decoder,
 * which needs them to read the message. The first suite mainly changes ids and enum numbers for
 * `decodeOlderMessage`. The second changes names and types for `decodeForeignMessage`, which also
 * repairs references and drops orphans.
 */
import { describe, expect, it } from 'vitest'
import { generateDocument } from '../../../scripts/generate-document.ts'
import {
  type BinaryDefinition,
  type BinaryField,
  decodeMessage,
  encodeMessage,
  type Message,
  type NodeChange,
  parseGuid,
  readBinarySchema,
  SCHEMA_BINARY,
  SchemaCodec,
  writeBinarySchema,
} from '../schema/index.ts'
import {
  type ConvertOptions,
  decodeForeignMessage,
  decodeOlderMessage,
  VUZIR_DERIVED_DATA_VERSION,
} from './index.ts'

/** Returns the current schema in binary form, after `change` has edited its fields. */
function changedSchema(change: (fields: (def: string) => BinaryField[]) => void): Uint8Array {
  const schema: BinaryDefinition[] = readBinarySchema(SCHEMA_BINARY)
  // The callback gets the definition's own field list, so edits must be made in place to reach the
  // written schema. An unknown definition name throws here.
  change((def) => schema.find(({ name }) => name === def)!.fields)
  return writeBinarySchema(schema)
}

const named = (fields: BinaryField[], name: string) => fields.find((f) => f.name === name)!
/**
 * The field must exist: for a missing name, `indexOf` gives -1, and `splice` would take out the
 * last field instead.
 */
const remove = (fields: BinaryField[], name: string) => fields.splice(fields.indexOf(named(fields, name)), 1)
/**
 * The id grows with the list, so several fields added to one definition in a row get different
 * ids.
 */
const add = (fields: BinaryField[], name: string, type: string, isArray = false) =>
  fields.push({ name, type, isArray, value: 5000 + fields.length, isDeprecated: false })

describe('documents of an older build', () => {
  const older = changedSchema((fields) => {
    remove(fields('NodeChange'), 'cornerSmoothing')
    // The test of `clearedFields` below relies on 777 meaning `opacity` in this schema only.
    named(fields('NodeChange'), 'opacity').value = 777
    remove(fields('NodeChange'), '_777')
    // Reverses the numbers: four values would get 4, 3, 2 and 1. Blend modes therefore only
    // survive if they are matched by name.
    fields('BlendMode').forEach((value, i, all) => (value.value = all.length - i))
    add(fields('Paint'), 'glitter', 'float')
  })
  const codec = SchemaCodec.fromBinary(older)

  it('are read completely, and fields that no longer exist are reported', () => {
    // The round trip brings the generated document into its decoded form, so that both sides of
    // the comparison below have been through a codec.
    const document = decodeMessage(encodeMessage(generateDocument({ layers: 200 })))
    const { message, report } = decodeOlderMessage(older, codec.encode('Message', document))
    expect(encodeMessage(message)).toEqual(encodeMessage(document))
    expect(report).toMatchObject({ nodesIn: 203, nodesOut: 203, droppedFields: new Map() })

    const glittering = {
      nodeChanges: [{ guid: parseGuid('1:1'), fillPaints: [{ type: 'SOLID', glitter: 1 }] }],
    }
    const second = decodeOlderMessage(older, codec.encode('Message', glittering))
    expect(second.message.nodeChanges).toEqual([{ guid: parseGuid('1:1'), fillPaints: [{ type: 'SOLID' }] }])
    // Losses are counted under the definition that has the field, here `Paint`, and not under the
    // node that contains the paint.
    expect(second.report.droppedFields).toEqual(new Map([['Paint.glitter', 1]]))
  })

  it("clear the right fields although the fields' ids have changed", () => {
    const change = { nodeChanges: [{ guid: parseGuid('1:1'), clearedFields: [777, 12] }] }
    const { message } = decodeOlderMessage(older, codec.encode('Message', change))
    // Each id is looked up as a name in the older schema and then as an id in the current one: 777
    // is `opacity`, which is 9 here, while 12 stays 12. The result is sorted in ascending order.
    expect(message.nodeChanges).toEqual([{ guid: parseGuid('1:1'), clearedFields: [9, 12] }])
  })
})

describe('documents of another program', () => {
  const foreign = changedSchema((fields) => {
    const node = fields('NodeChange')
    named(node, 'gridRowSizes').name = 'rowTracks'
    named(node, 'gridColumnSizes').name = 'columnTracks'
    named(node, 'textPathStart').name = 'whereTextBegins'
    named(node, 'layerKey').name = 'overrideKey'
    named(node, 'count').type = 'float'
    // As strings, the list can also carry a name that the current schema doesn't know, such as
    // 'nonsense' below.
    Object.assign(named(node, 'variableScopes'), { type: 'string' })
    // A single value in place of a list can't be converted, so this field is expected among the
    // dropped ones.
    Object.assign(named(node, 'dashPattern'), { isArray: false })
    add(node, 'sparkle', 'string')
    add(fields('Paint'), 'thumbHashBase64', 'string')
    fields('NodeType').push({ name: 'STICKER', isArray: false, value: 99, isDeprecated: false })
  })
  const codec = SchemaCodec.fromBinary(foreign)
  const convert = (nodeChanges: object[], options?: ConvertOptions, more: Message = {}) =>
    decodeForeignMessage(foreign, codec.encode('Message', { ...more, nodeChanges }), options)
  const node = (key: string, parent: string, type: string, more: object = {}) => ({
    guid: parseGuid(key),
    parentIndex: { guid: parseGuid(parent), position: '!' },
    type,
    ...more,
  })
  // Layers whose parent is unknown are dropped as orphans, so most inputs begin with this root and
  // its page.
  const document = { guid: parseGuid('0:0'), type: 'DOCUMENT' }
  const page = node('0:1', '0:0', 'CANVAS')

  it('keep values whose fields have another name or number type here, and report the rest', () => {
    const tracks = { entries: [{ id: parseGuid('7:1') }] }
    const override = { guidPath: { guids: [parseGuid('5:5')] }, visible: false }
    const { message, report } = convert([
      document,
      page,
      node('1:1', '0:1', 'FRAME', {
        rowTracks: tracks,
        columnTracks: { entries: [] },
        whereTextBegins: { tValue: 2 },
        overrideKey: parseGuid('5:5'),
        count: 7.5,
        variableScopes: ['GAP', 'nonsense'],
        dashPattern: 3,
        sparkle: 'very',
        symbolData: { symbolOverrides: [override] },
        fillPaints: [{ type: 'IMAGE', thumbHashBase64: 'data:image/x;base64,AQ ID' }],
      }),
      node('1:2', '0:1', 'STICKER'),
      node('1:3', '1:2', 'TEXT'),
    ])
    // 7.5 loses its fraction, and the unknown scope is left out without being reported. Of the
    // thumbnail's data URL, only the part after the comma counts; without its space it is `AQID`,
    // the bytes 1, 2 and 3.
    expect(message.nodeChanges![2]).toEqual({
      ...node('1:1', '0:1', 'FRAME'),
      gridRowSizes: tracks,
      gridColumnSizes: { entries: [] },
      textPathStart: { tValue: 2 },
      layerKey: parseGuid('5:5'),
      count: 7,
      variableScopes: ['GAP'],
      symbolData: { symbolOverrides: [override] },
      fillPaints: [{ type: 'IMAGE', thumbHash: new Uint8Array([1, 2, 3]) }],
    })
    // Of five nodes, the sticker is dropped for its unknown type. This makes the text inside it an
    // orphan, which leaves three.
    expect(report).toMatchObject({ nodesIn: 5, nodesOut: 3, droppedOrphans: 1 })
    expect(report.droppedNodeTypes).toEqual(new Map([['STICKER', 1]]))
    expect([...report.droppedFields.keys()].sort()).toEqual([
      'NodeChange.dashPattern',
      'NodeChange.sparkle',
      'Paint.thumbHashBase64',
    ])
  })

  it('have references to their components, properties and slot contents converted', () => {
    // The variant's property `3:2` only stands for `3:1` of the set, so references to it must end
    // up at `3:1`.
    const [set, variant, prop, variantProp] = ['2:1', '2:2', '3:1', '3:2'].map(parseGuid)
    const nobody = { sessionID: 4294967295, localID: 4294967295 }
    const { message, report } = convert([
      document,
      page,
      node('2:1', '0:1', 'FRAME', { isStateGroup: true, componentPropDefs: [{ id: prop, type: 'BOOL' }] }),
      node('2:2', '2:1', 'SYMBOL', {
        componentKey: 'asset',
        componentPropDefs: [{ id: variantProp, parentPropDefId: prop }],
      }),
      node('2:3', '2:2', 'TEXT', {
        componentPropRefs: [{ defID: variantProp, componentPropNodeField: 'VISIBLE' }],
        styleIdForText: { assetRef: { key: 'asset' } },
        overriddenSymbolID: nobody,
      }),
      node('2:4', '0:1', 'INSTANCE', {
        symbolData: { symbolID: variant },
        componentPropAssignments: [
          { defID: variantProp, value: { boolValue: true } },
          { defID: parseGuid('3:9'), value: { guidValue: parseGuid('2:5') } },
        ],
      }),
      node('2:5', '0:1', 'FRAME', { isSlotContent: true }),
    ])
    const [, , , symbol, text, instance, slot] = message.nodeChanges!
    expect(symbol).toMatchObject({ key: 'asset', parentIndex: { guid: set } })
    // The variant's own definition disappears, because it is replaced by the one of the set.
    expect(symbol).not.toHaveProperty('componentPropDefs')
    // The type BOOLEAN comes from the set's definition, since the variant's definition has none.
    expect(text.parameterConsumptionMap!.entries).toEqual([
      {
        variableField: 'VISIBLE',
        variableData: {
          dataType: 'PROP_REF',
          resolvedDataType: 'BOOLEAN',
          value: { propRefValue: { defId: prop } },
        },
      },
    ])
    // The style's key 'asset' is also the key of component `2:2` in this document, so the
    // reference becomes that node's id.
    expect(text).toMatchObject({ styleIdForText: { guid: variant } })
    expect(text).not.toHaveProperty('overriddenSymbolID')
    expect(instance.componentPropAssignments![0].defID).toEqual(prop)
    // The frame was on the page, but the instance names it as the value of a property, so it moves
    // into the instance.
    expect(slot.parentIndex).toEqual({ guid: instance.guid, position: '~' })
    expect([...report.mappings.keys()].sort()).toEqual([
      'GUID sentinel → absent',
      'assetRef → local copy guid',
      'slot content → under its instance',
    ])
  })

  it('keep their layout data only on request, marked with a version of its own', () => {
    const text = node('1:1', '0:1', 'TEXT', { derivedTextData: { glyphs: [{ fontSize: 3 }] } })
    // Without `keepDerived`, no version may remain, as it would announce layout data to the
    // reader.
    expect(convert([document, page, text]).message).not.toHaveProperty('derivedDataVersion')
    const { message } = convert([document, page, text], { keepDerived: true })
    expect(message.derivedDataVersion).toBe(VUZIR_DERIVED_DATA_VERSION)
    expect(message.nodeChanges![2]).toEqual(text as NodeChange)
  })

  it('keep copied layers whose parent was not copied', () => {
    const regions = { clipboardSelectionRegions: [{ parent: parseGuid('8:8') }] }
    const copied = [node('1:1', '8:8', 'FRAME'), node('1:2', '8:9', 'FRAME')]
    const { message } = convert(copied, { clipboard: true }, regions)
    // The clipboard's data names `8:8` as a parent, which keeps `1:1`. Nothing names `8:9`, so
    // `1:2` is dropped as an orphan.
    expect(message.nodeChanges).toHaveLength(1)
  })
})
