import { type ByteBuffer, DecodeError } from './buffer.ts'

/** A record that can't be written: it lacks a field of a struct, or names a value its enumeration doesn't have. */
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
