/*
 * Checks that the generated codec and the schema interpreter `SchemaCodec` agree, that messages
 * come back from encoding unchanged, and that damaged or oversized input ends in a typed error.
 * Sample messages from the scripts cover the sound cases, while `bytes` builds outdated or
 * malformed records by hand, one id and value at a time. The fuzz case feeds random damage to both
 * decoders and accepts either a result or a `DecodeError`.
 */
import { describe, expect, it } from 'vitest'
import { generateMessageWithAllTypes } from '../../../scripts/every-record.ts'
import { generateDocument } from '../../../scripts/generate-document.ts'
import {
  type BinaryDefinition,
  ByteBuffer,
  codec,
  DecodeError,
  decodeMessage,
  EncodeError,
  encodeMessage,
  type Message,
  MODEL,
  type NodeChange,
  SCHEMA_BINARY,
  SchemaCodec,
  SchemaModel,
  TooManyRecordsError,
} from './index.ts'

/** Encodes a record from field ids and raw values. */
function bytes(write: (b: ByteBuffer) => void): Uint8Array {
  // Nothing is added around what the callback writes, so a caller that wants a complete record has
  // to write the closing 0 itself.
  const b = new ByteBuffer()
  write(b)
  return b.toBytes()
}

describe('codec', () => {
  it('keeps every record, value and order of fields', () => {
    const message = generateMessageWithAllTypes()
    const encoded = encodeMessage(message)
    const decoded = decodeMessage(encoded)
    expect(decoded).toStrictEqual(message)
    expect(Buffer.compare(encodeMessage(decoded), encoded)).toBe(0)
    // `SchemaCodec`, which interprets a schema, gives the same results as the generated codec.
    const walked = SchemaCodec.fromBinary(SCHEMA_BINARY)
    expect(walked.decode('Message', encoded)).toStrictEqual(message)
    expect(Buffer.compare(walked.encode('Message', message), encoded)).toBe(0)
  })

  it('writes the fields of a record in declaration order, whatever order they were set in', () => {
    const sorted: NodeChange = {
      guid: { sessionID: 0, localID: 1 },
      type: 'TEXT',
      name: 'a',
      opacity: 1,
      fontSize: 9,
    }
    const shuffled = Object.fromEntries(Object.entries(sorted).reverse())
    const strange = { ...shuffled, unknown: 1, visible: undefined, locked: null } as unknown as NodeChange
    expect(codec.encodeNodeChange(strange)).toEqual(codec.encodeNodeChange(sorted))
    // The first byte of the encoded record is the id of the field written first, so one byte shows
    // which of the three that was.
    expect(codec.encodePaint({ videoFillPlayback: {}, animationFrame: 1, animatedImage: {} })[0]).toBe(16)
  })

  it("replaces values that a float or text can't represent by the nearest possible one", () => {
    const { nodeChanges: [node] = [] } = decodeMessage(
      encodeMessage({
        nodeChanges: [{ opacity: 0.1, strokeWeight: -0, fontSize: 1e-45, name: 'a\0b\ud800' }],
      }),
    )
    // 1e-45 is expected as 0, although the smallest subnormal float, about 1.4e-45, would be
    // nearer. The 0 character would end the text early and the lone surrogate has no UTF-8 form,
    // so both become U+FFFD.
    expect(node).toEqual({ opacity: Math.fround(0.1), strokeWeight: 0, fontSize: 0, name: 'a\ufffdb\ufffd' })
  })

  it('keeps every character, so that styles of text ranges stay at their position', () => {
    // A byte order mark at the start belongs to the text, whether it is short or long.
    const names = ['\ufeffa', `\ufeff${'long '.repeat(10)}`, 'ğ\ufeff']
    // The second name takes 53 bytes, more than `SHORT` in encoded-text.ts. Losing a mark at the
    // start would shift the later characters by one code unit against `characterStyleIDs`.
    const { nodeChanges = [] } = decodeMessage(
      encodeMessage({ nodeChanges: names.map((name) => ({ name })) }),
    )
    expect(nodeChanges.map(({ name }) => name)).toEqual(names)
  })

  it('reads and drops retired fields, and enumeration numbers it does not know', () => {
    const name = (b: ByteBuffer) => {
      b.writeUint(4)
      b.writeString('kept')
    }
    // The three pairs stand before the name, so the name is found only if their values are
    // consumed even though they are dropped.
    const node = bytes((b) => {
      for (const [id, value] of [
        [17, 9],
        [999, 1],
        [3, 17],
      ]) {
        b.writeUint(id)
        b.writeByte(value)
      }
      name(b)
      b.writeByte(0)
    })
    expect(codec.decodeNodeChange(node)).toEqual({ name: 'kept' })
    expect(codec.encodeNodeChange({ name: 'kept' })).toEqual(
      bytes((b) => {
        name(b)
        b.writeByte(0)
      }),
    )
  })

  it('rejects invalid records and bytes, and reports the location', () => {
    expect(() => codec.encodeGUID({ sessionID: 1 } as never)).toThrow('Missing required field "localID"')
    expect(() => codec.encodePaint({ blendMode: 'NOPE' as never })).toThrow(
      new EncodeError('Invalid value "NOPE" for enum "BlendMode"'),
    )
    expect(() => codec.encodeNodeChange({ type: 4 as never })).toThrow('Invalid value 4 for enum "NodeType"')
    for (const [id, record] of [
      [1 + Math.max(...MODEL.definition('NodeChange').byId.keys()), 'NodeChange'],
      [70_000, 'NodeChange'],
    ] as const) {
      // No value follows the id, so the id alone has to cause the error.
      const caught = catchError(() => codec.decodeNodeChange(bytes((b) => b.writeUint(id))))
      expect(caught).toMatchObject({
        message: 'Attempted to parse invalid message',
        record,
        name: 'DecodeError',
      })
    }
  })

  it('rejects huge counts and deep nesting in malicious data', () => {
    // A count of 2^32 - 1 with no elements behind it has to be refused by comparing it with the
    // bytes that are left.
    const hugeList = bytes((b) => {
      b.writeUint(4)
      b.writeUint(4294967295)
    })
    expect(() => decodeMessage(hugeList)).toThrow('List longer than the data')
    // An undo stack that contains an undo stack, and so on.
    const deep = new Uint8Array(300_000).map((_, i) => (i % 2 === 0 ? 22 : 1))
    // Each pair of bytes opens a list with one element, which starts with the next pair, so
    // 300,000 bytes would nest 150,000 levels.
    expect(() => decodeMessage(deep)).toThrow('Records nested too deeply')
    let nested: Message = {}
    for (let i = 0; i < 1000; i++) nested = { localUndoStack: [nested] }
    // The nesting limit raises a `DecodeError` even when it is reached while encoding.
    expect(() => encodeMessage(nested)).toThrow(DecodeError)
  })

  it('rejects huge numbers of tiny records', () => {
    // A list like this takes only a few kilobytes when compressed.
    const layers = bytes((b) => {
      b.writeByte(4)
      b.writeUint(2 ** 20 + 1)
      // Each 0 is an empty record and the last one closes the message. The count of 1,048,577
      // therefore fits the data, and only the limit on the number of records can reject it.
      b.writeBytes(new Uint8Array(2 ** 20 + 2))
    })
    expect(() => decodeMessage(ByteBuffer.fromUntrusted(layers))).toThrow(TooManyRecordsError)

    // Only "Message" has field ids and a closing 0. The other definitions are structs, whose
    // fields follow each other without ids, so a struct without fields takes no bytes at all.
    const definition = (name: string, fields: string[]): BinaryDefinition => ({
      name,
      kind: name === 'Message' ? 'MESSAGE' : 'STRUCT',
      fields: fields.map((type, i) => ({
        name: `f${i}`,
        type: type.replace('[]', ''),
        isArray: type.endsWith('[]'),
        value: i + 1,
        isDeprecated: false,
      })),
    })
    // Every level holds the next one twice, so visiting each record would mean 2^99 visits to
    // `S99` without reading a single byte.
    const doubled = (last: string[]) =>
      Array.from({ length: 100 }, (_, i) => definition(`S${i}`, i < 99 ? [`S${i + 1}`, `S${i + 1}`] : last))
    const wrapped = Array.from({ length: 100 }, (_, i) =>
      definition(`S${i}`, [i < 99 ? `S${i + 1}` : 'byte']),
    )
    const one = new Uint8Array([1, 0])
    // Field 1, a count of 5, one byte for each element and the closing 0. With `wrapped`, each of
    // these five bytes would stand for 100 nested records.
    const some = new Uint8Array([1, 5, 0, 0, 0, 0, 0, 0])
    for (const [schema, type, data, message] of [
      [doubled([]), 'S0', one, null],
      [doubled([]), 'S0[]', some, 'A list of records without a size'],
      [wrapped, 'S0[]', some, 'Records without a size'],
    ] as const) {
      const codec = new SchemaCodec(new SchemaModel([definition('Message', [type]), ...schema]))
      if (message) expect(() => codec.decode('Message', data)).toThrow(message)
      else expect(codec.decode('Message', data)).toEqual({ f0: {} })
    }
  })

  it('shares equal values between nodes and freezes them', () => {
    const { nodeChanges = [] } = decodeMessage(encodeMessage(generateDocument({ layers: 500 })))
    const fills = nodeChanges.flatMap((node) =>
      node.fillPaints?.[0]?.type === 'SOLID' ? [node.fillPaints] : [],
    )
    // A set compares lists by identity, so equal but separate copies would count as different and
    // fail here.
    expect(new Set(fills).size).toBeLessThan(fills.length / 4)
    const shared = fills.find((list) => fills.filter((other) => other === list).length > 1)!
    // Modules run in strict mode, where assigning to a property of a frozen object throws instead
    // of being ignored.
    expect(() => (shared[0].opacity = 0.5)).toThrow(TypeError)
  })

  it('throws only typed errors for damaged data', () => {
    const sound = [
      encodeMessage(generateMessageWithAllTypes()),
      encodeMessage(generateDocument({ layers: 40 })),
    ]
    fuzz(sound, 2000)
  })
})

/**
 * Decodes randomly damaged messages. For a longer run: FUZZ_SECONDS=60 npx vitest run src/shared/schema/codec.test.ts
 */
function fuzz(sound: Uint8Array[], least: number) {
  const walked = SchemaCodec.fromBinary(SCHEMA_BINARY)
  // Without FUZZ_SECONDS the end is the current time, so `least` alone decides how many runs there
  // are.
  const end = Date.now() + Number(process.env.FUZZ_SECONDS ?? 0) * 1000
  let state = 12345
  const random = (below: number) => {
    // `Math.imul` and `>>> 0` keep the state an unsigned 32-bit integer, so the quotient below
    // stays under 1 and the result under `below`. The fixed start makes a failure repeatable.
    state = (Math.imul(state, 1103515245) + 12345) >>> 0
    return Math.floor((state / 4294967296) * below)
  }
  for (let run = 0; run < least || Date.now() < end; run++) {
    // Every fourth run uses pure noise of up to 399 bytes. The others damage a copy, because
    // changes to the sample itself would add up over the runs.
    const input = run % 4 === 0 ? new Uint8Array(random(400)).map(() => random(256)) : sound[run % 2].slice()
    if (run % 4 !== 0) for (let n = random(6) + 1; n > 0; n--) input[random(input.length)] = random(256)
    const cut = run % 5 === 0 ? input.subarray(0, random(input.length)) : input
    for (const decode of [decodeMessage, (b: Uint8Array) => walked.decode('Message', b)]) {
      const error = catchError(() => decode(cut))
      // Damage may also leave a readable message, so no error is fine. Any other kind of error is
      // thrown again to keep its stack.
      if (error !== undefined && !(error instanceof DecodeError)) throw error
    }
  }
}

function catchError(run: () => unknown): unknown {
  try {
    run()
  } catch (error) {
    return error
  }
  return undefined
}

it('the sample document contains every type of record', () => {
  // Collects the records that have a field missing from the sample, so it has to stay empty.
  const used = new Set<string>()
  // `JSON.stringify` throws on a bigint, so these values become text first.
  const sample = JSON.stringify(generateMessageWithAllTypes(), (_, v) => (typeof v === 'bigint' ? `${v}` : v))
  for (const name of MODEL.reachableDefinitionNames('Message')) {
    const { kind, fields } = MODEL.definition(name)
    // A field counts as present if its quoted name occurs anywhere in the text, even inside
    // another kind of record.
    if (kind !== 'ENUM') for (const field of fields) if (!sample.includes(`"${field.name}"`)) used.add(name)
  }
  expect([...used]).toEqual([])
})
