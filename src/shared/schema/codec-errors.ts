import { type ByteBuffer, DecodeError } from './buffer.ts'

/**
 * Thrown for a record that can't be encoded: a required field is missing, or an enumeration doesn't contain the value.
 */
export class EncodeError extends Error {
  override name = 'EncodeError'
}

export function missing(field: string): never {
  throw new EncodeError(`Missing required field "${field}"`)
}

export function invalidEnum(name: string, value: unknown): never {
  throw new EncodeError(`Invalid value ${JSON.stringify(value)} for enum "${name}"`)
}

export function invalidMessage(buffer: ByteBuffer, record: string): never {
  throw new DecodeError('Attempted to parse invalid message', buffer.position, record)
}
