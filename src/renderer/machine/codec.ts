import { base64ToBytes, bytesToBase64 } from '../../shared/schema/base64.ts'

/**
 * The value of a property that differs between the parts of a layer, such as the font size of a text with several
 * sizes.
 */
export const MIXED: unique symbol = Symbol('vuzir.mixed')

/**
 * Represents a layer in data that is sent to a script. The script gets a node object in its place. If the script sends
 * a node object back, only the layer's id arrives.
 */
export class NodeHandle {
  readonly id: string
  /** The layer's type, which determines the members of the node object. */
  readonly type: string | undefined
  constructor(id: string, type?: string) {
    this.id = id
    this.type = type
  }
}

/**
 * Matches keys that mark special values in the encoded JSON, such as byte arrays. If ordinary data contains such a key,
 * the key is encoded with one more "$", so that it isn't mistaken for a mark.
 */
const TAG = /^\$+(u8|mixed|node)$/

const renameTaggedKeys = (value: object, rename: (key: string) => string): object =>
  Object.keys(value).some((key) => TAG.test(key))
    ? Object.fromEntries(
        Object.entries(value).map(([key, each]) => [TAG.test(key) ? rename(key) : key, each]),
      )
    : value

/**
 * Converts a value to JSON for a script. Besides plain data, the value may contain byte arrays, layers and `MIXED`.
 * Numbers that aren't finite become null.
 */
export const encodeValue = (value: unknown): string =>
  JSON.stringify(value ?? null, (_key, each: unknown) => {
    if (each === MIXED) return { $mixed: 1 }
    if (typeof each !== 'object' || each === null || Array.isArray(each)) return each
    if (each instanceof NodeHandle) return { $node: each.id, type: each.type }
    if (each instanceof Uint8Array) return { $u8: bytesToBase64(each) }
    if (each instanceof ArrayBuffer) return { $u8: bytesToBase64(new Uint8Array(each)) }
    return renameTaggedKeys(each, (key) => `$${key}`)
  }) ?? 'null'

const decodeTaggedValue = (_key: string, each: unknown): unknown => {
  if (typeof each !== 'object' || each === null || Array.isArray(each)) return each
  const { $u8, $mixed, $node } = each as { $u8?: unknown; $mixed?: unknown; $node?: unknown }
  if (typeof $u8 === 'string') return base64ToBytes($u8.replace(/[^A-Za-z0-9+/=]/g, ''))
  if ($mixed === 1) return MIXED
  if (typeof $node === 'string') return $node
  return renameTaggedKeys(each, (key) => (key.startsWith('$$') ? key.slice(1) : key))
}

/**
 * Converts JSON from a script to a value. If the text contains no special keys, it is only parsed, because visiting
 * each value would take longer than the parsing itself.
 */
export const decodeValue = (json: string): unknown =>
  json.includes('"$') ? JSON.parse(json, decodeTaggedValue) : JSON.parse(json)
