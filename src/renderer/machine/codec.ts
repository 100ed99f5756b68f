import { base64ToBytes, bytesToBase64 } from '../../shared/schema/base64.ts'

/** Stands for a property whose parts differ. */
export const MIXED: unique symbol = Symbol('vuzir.mixed')

/** A layer on its way to a script, which makes a node object of it. On the way back it's the id alone. */
export class NodeHandle {
  readonly id: string
  /** Decides which members the node object has. */
  readonly type: string | undefined
  constructor(id: string, type?: string) {
    this.id = id
    this.type = type
  }
}

/** Keys that mean something on the way. Those of plain data get one more "$", and lose it on arrival. */
const TAG = /^\$+(u8|mixed|node)$/

const renamed = (value: object, rename: (key: string) => string): object =>
  Object.keys(value).some((key) => TAG.test(key))
    ? Object.fromEntries(
        Object.entries(value).map(([key, each]) => [TAG.test(key) ? rename(key) : key, each]),
      )
    : value

/** Values as JSON that a script's side reads; numbers that aren't finite become null. */
export const encodeValue = (value: unknown): string =>
  JSON.stringify(value ?? null, (_key, each: unknown) => {
    if (each === MIXED) return { $mixed: 1 }
    if (typeof each !== 'object' || each === null || Array.isArray(each)) return each
    if (each instanceof NodeHandle) return { $node: each.id, type: each.type }
    if (each instanceof Uint8Array) return { $u8: bytesToBase64(each) }
    if (each instanceof ArrayBuffer) return { $u8: bytesToBase64(new Uint8Array(each)) }
    return renamed(each, (key) => `$${key}`)
  }) ?? 'null'

const revive = (_key: string, each: unknown): unknown => {
  if (typeof each !== 'object' || each === null || Array.isArray(each)) return each
  const { $u8, $mixed, $node } = each as { $u8?: unknown; $mixed?: unknown; $node?: unknown }
  if (typeof $u8 === 'string') return base64ToBytes($u8.replace(/[^A-Za-z0-9+/=]/g, ''))
  if ($mixed === 1) return MIXED
  if (typeof $node === 'string') return $node
  return renamed(each, (key) => (key.startsWith('$$') ? key.slice(1) : key))
}

/** Most values hold nothing to revive, and walking them costs more than reading them. */
export const decodeValue = (json: string): unknown =>
  json.includes('"$') ? JSON.parse(json, revive) : JSON.parse(json)
