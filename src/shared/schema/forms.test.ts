/*
 * Checks position keys, GUIDs, the conversion between stored and engine form, and the lookups of
 * the schema model. Small cases are compared with literal results, while a generated document and
 * the binary schema are converted there and back and then compared as bytes. The tests build their
 * own inputs and share only `MODEL`, which fills its caches on demand, so they don't depend on
 * their order.
 */
import { describe, expect, it } from 'vitest'
import { generateDocument } from '../../../scripts/generate-document.ts'
import {
  compareGuids,
  composeSessionId,
  decodeMessage,
  encodeMessage,
  GuidAllocator,
  guidKey,
  keyAfter,
  keyBetween,
  keysBetween,
  MODEL,
  messageToEngineForm,
  messageToStoredForm,
  nodeToStoredForm,
  parseGuid,
  readBinarySchema,
  SCHEMA_BINARY,
  SchemaModel,
  splitSessionId,
  toStoredValue,
  writeBinarySchema,
} from './index.ts'

describe('position keys', () => {
  it('returns a key between any two keys', () => {
    // An empty `lo` and a null `hi` mean that there is no bound on that side. Nothing of the same
    // length fits between "a" and "b", so the key gets longer: "aO".
    for (const [lo, hi, bias, key] of [
      ['', null, 'LOW', '!'],
      ['', null, 'HIGH', '~'],
      ['', null, 'MID', 'O'],
      ['!', null, 'LOW', '"'],
      ['~', null, 'LOW', '~!'],
      ['a', 'b', 'MID', 'aO'],
      ['', '!', 'MID', ' O'],
    ] as const) {
      expect(keyBetween(lo, hi, bias)).toBe(key)
    }
    expect(() => keyBetween('a', 'a')).toThrow('keyBetween: lo == hi')
    expect(() => keyBetween('b', 'a')).toThrow('keyBetween: lo > hi')
    expect(keysBetween('!', null, 3)).toEqual(['"', '#', '$'])
    expect(keysBetween('', '$', 2)).toEqual(['"', '#'])
    // The character codes of the bounds are 33 and 126. The three keys have the codes 56, 79 and
    // 102, which divides the gap about evenly.
    expect(keysBetween('!', '~', 3)).toEqual(['8', 'O', 'f'])
    expect(keysBetween('!', '~', 0)).toEqual([])
  })

  it('keeps the order after many insertions at any position', () => {
    const keys = [keyAfter('')]
    for (let i = 0; i < 3000; i++) {
      // The step is a prime above the largest length, so insertions jump around the list,
      // including its start and end.
      const at = (i * 7919) % (keys.length + 1)
      keys.splice(at, 0, keyBetween(keys[at - 1] ?? '', keys[at] ?? null))
    }
    // The set removes duplicates, so this fails for a repeated key as well as for a wrong order.
    expect(keys).toEqual([...new Set(keys)].sort())
    // No printable key would fit between "a" and "a ", so a trailing space would block later
    // insertions there.
    expect(keys.some((key) => key.endsWith(' '))).toBe(false)
  })
})

describe('GUIDs', () => {
  it('parses and formats GUIDs, and rejects other texts', () => {
    expect(parseGuid('12-34')).toEqual(parseGuid(guidKey({ sessionID: 12, localID: 34 })))
    expect(() => parseGuid('a:1')).toThrow('not a GUID: "a:1"')
    expect(() => parseGuid('12:4294967296')).toThrow('GUID out of range: 12:4294967296')
    // Sorted as text, "1:10" would come before "1:9".
    expect(['2:1', '1:10', '1:9'].map(parseGuid).sort(compareGuids).map(guidKey)).toEqual([
      '1:9',
      '1:10',
      '2:1',
    ])
  })

  it('splits session ids by device and never allocates an id twice', () => {
    expect(splitSessionId(composeSessionId(4095, 1048575))).toEqual({ deviceOrdinal: 4095, n: 1048575 })
    expect(() => composeSessionId(4096, 1)).toThrow('device ordinal out of range: 4096')
    expect(() => composeSessionId(1, 1048576)).toThrow('session counter out of range: 1048576')
    // The id of session 8 is ignored. The cursor skips 1 and 2, returns 3, then skips 4 and
    // returns 5.
    const ids = new GuidAllocator(7, ['7:1', '7:2', '7:4', '8:3'].map(parseGuid))
    expect([ids.next(), ids.next()].map(guidKey)).toEqual(['7:3', '7:5'])
  })
})

describe('engine form', () => {
  it("converts a document to the engine's form and back", () => {
    const document = decodeMessage(encodeMessage(generateDocument({ layers: 60 })))
    // `JSON.stringify` throws on a bigint, so this also proves that the engine form contains none.
    const there = JSON.parse(JSON.stringify(messageToEngineForm(document)))
    // 1048577 is 1 * 1048576 + 1, the first session of device 1.
    expect(there.nodeChanges[3]).toMatchObject({ guid: '1048577:1', parentIndex: { guid: '0:1' } })
    expect(encodeMessage(messageToStoredForm(there))).toEqual(encodeMessage(document))
  })

  it('drops invalid values and accepts hashes as text', () => {
    const node = nodeToStoredForm({
      guid: '1:2',
      name: 'a',
      nonsense: 1,
      fillPaints: 3,
      timelineOffset: 12.9,
      timelineDuration: Number.NaN,
    } as never)
    expect(node).toEqual({ guid: { sessionID: 1, localID: 2 }, name: 'a', timelineOffset: 12n })
    expect(toStoredValue(MODEL, 'byte', true, '0aff')).toEqual(new Uint8Array([10, 255]))
    expect(toStoredValue(MODEL, 'byte', true, '0af')).toBeUndefined()
    expect(messageToStoredForm({})).toEqual({
      type: 'NODE_CHANGES',
      sessionID: 0,
      ackID: 0,
      nodeChanges: [],
      blobs: [],
    })
    // Unlike the invalid values above, a malformed GUID isn't dropped but throws.
    expect(() => messageToStoredForm({ nodeChanges: [{ guid: 'abc' }] })).toThrow('not a GUID: "abc"')
  })
})

describe('schema model', () => {
  it('matches the schema that is stored with documents', () => {
    const schema = readBinarySchema(SCHEMA_BINARY)
    expect(writeBinarySchema(schema)).toEqual(SCHEMA_BINARY)
    expect(schema).toHaveLength(287)
    expect(schema.slice(0, 2).map(({ name }) => name)).toEqual(['MessageType', 'NodePhase'])
    for (const { name, kind, fields } of schema) {
      const own = MODEL.definition(name)
      // Uses `byId` because `fields` lacks the deprecated ones, which the stored schema still
      // contains. The map keeps their declaration order.
      expect([own.kind, ...[...own.byId.values()].map((f) => [f.name, f.type, f.isArray, f.value])]).toEqual([
        kind,
        ...fields.map((f) => [f.name, f.type, f.isArray, f.value]),
      ])
    }
    const { fields, byId, byName } = MODEL.definition('NodeChange')
    expect(fields.map(({ value }) => value)).not.toContain(17)
    expect(byId.get(17)).toMatchObject({ deprecated: true })
    expect(byName.has(byId.get(17)!.name)).toBe(false)
    expect(() => MODEL.definition('Nothing')).toThrow('schema has no definition Nothing')
  })

  it('knows which definitions can contain others, also in schemas from files', () => {
    // Without a list of blob fields, the model finds them by type and by names that end in "Blob".
    const foreign = new SchemaModel(readBinarySchema(SCHEMA_BINARY))
    expect([...foreign.definitionsWithBlobs()].sort()).toEqual([...MODEL.definitionsWithBlobs()].sort())
    // Must be the same object, because the caches of `canContain` use the set itself as key.
    expect(MODEL.definitionsWithBlobs()).toBe(MODEL.definitionsWithBlobs())
    expect(MODEL.canContain('Paint', new Set(['Image']))).toBe(true)
    expect(MODEL.canContain('Matrix', new Set(['Image']))).toBe(false)
    expect(MODEL.reachableDefinitionNames('Nothing').size).toBe(0)
  })
})
