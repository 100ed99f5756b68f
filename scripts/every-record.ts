// Generates a message for tests. It contains every type of record in the schema with all fields, and unusual values
// such as the largest numbers.
import { type Message, MODEL, type SchemaModel } from '../src/shared/schema/index.ts'

const VALUES: Record<string, unknown[]> = {
  bool: [true, false],
  byte: [0, 255, 127],
  int: [0, -1, 2147483647, -2147483648, 63, -65],
  uint: [0, 127, 128, 4294967295, 300],
  float: [0, 1, -0.5, Math.fround(0.1), Math.fround(3.4e38), Math.fround(1.2e-38), -7, 4294967296],
  string: [
    '',
    'Inter',
    'Rectangle 12',
    'süß 字 \u{1f600}',
    'a longer text that no short cut for short texts takes',
    'é',
  ],
  int64: [0n, -1n, 2n ** 63n - 1n, -(2n ** 63n), 1234567890123n],
  uint64: [0n, 2n ** 64n - 1n, 2n ** 56n, 127n, 2n ** 53n + 1n],
}

export function generateMessageWithAllTypes(model: SchemaModel = MODEL): Message {
  const met = new Set<string>()
  let turn = 0
  const pick = <T>(list: readonly T[]): T => list[turn++ % list.length]

  const one = (type: string): unknown => {
    if (VALUES[type]) return pick(VALUES[type])
    const { kind, fields } = model.definition(type)
    if (kind === 'ENUM') return pick(fields).name
    const record: Record<string, unknown> = {}
    // fill only the first message of each type, because types contain each other in circles
    if (kind === 'MESSAGE' && met.has(type)) return record
    met.add(type)
    for (const field of fields) {
      const isBytes = field.type === 'byte' && field.isArray
      if (isBytes) record[field.name] = Uint8Array.from({ length: turn % 4 }, () => turn++)
      else record[field.name] = field.isArray ? [one(field.type!), one(field.type!)] : one(field.type!)
    }
    return record
  }
  return one('Message') as Message
}
