import { type CanvasCodecs, decodeCanvas, isZstd, readCanvasChunks } from '../container/index.ts'
import { bytesEqual } from '../document/schema-values.ts'
import {
  ByteBuffer,
  base64ToBytes,
  decodeMessage,
  type EngineMessage,
  type EngineNodeChange,
  encodeMessage,
  type Message,
  nodeToEngineForm,
  nodeToStoredForm,
  SCHEMA_BINARY,
} from '../schema/index.ts'
import { CLIPBOARD_TYPE, CLOSE, OPEN, OWN_APP, STORED } from './write.ts'

export interface ClipboardMeta {
  fileKey?: string
  pasteID?: number
  dataType?: string
  app?: string
}

export type ClipboardPayload =
  | { kind: 'archive'; archive: Uint8Array; meta: ClipboardMeta | null }
  | { kind: 'json'; message: EngineMessage }
  /** An encoded message in the current schema, still in memory from a copy in this editor. */
  | { kind: 'layers'; message: Uint8Array }

/** Returns the clipboard's text for a MIME type, or nothing if it has none. */
export type ReadClipboardType = (type: string) => string | null | undefined

const ENVELOPE = /\(vuzir\)([A-Za-z0-9+/=\s]+)\(\/vuzir\)/
const META = /\(figmeta\)([A-Za-z0-9+/=\s]+)\(\/figmeta\)/
const TEXTS = ['text/html', 'text/plain'] as const

function tryOrNull<T>(run: () => T): T | null {
  try {
    return run()
  } catch {
    return null
  }
}

const decodeBase64 = (text: string | null | undefined): Uint8Array | null =>
  text ? tryOrNull(() => base64ToBytes(text.trim())) : null

const decodeBase64Json = (text: string | null | undefined): unknown => {
  const bytes = decodeBase64(text)
  return bytes && tryOrNull(() => JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes)))
}

function decodeArchive(text: string | null | undefined): Uint8Array | null {
  const bytes = decodeBase64(text)
  return bytes && bytes.length > 12 && String.fromCharCode(...bytes.subarray(0, 4)) === 'fig-' ? bytes : null
}

export function vuzirMetaOf(text: string): ClipboardMeta | null {
  const meta = decodeBase64Json(META.exec(text)?.[1])
  return meta && typeof meta === 'object' && !Array.isArray(meta) ? (meta as ClipboardMeta) : null
}

/**
 * Returns the encoded message in an archive, if the archive is uncompressed and uses the current schema. Returns null
 * for any other archive. Runs synchronously.
 */
function ownArchiveMessage(archive: Uint8Array): Uint8Array | null {
  const canvas = tryOrNull(() => decodeCanvas(archive, STORED))
  return canvas && bytesEqual(canvas.schema, SCHEMA_BINARY) ? canvas.message : null
}

const decodeOwnMessage = (archive: Uint8Array): Message | null => {
  const bytes = ownArchiveMessage(archive)
  return bytes && tryOrNull(() => decodeMessage(bytes))
}

const LAYERS_START = encodeMessage({ type: 'NODE_CHANGES' }).subarray(0, -1)

/**
 * Whether an encoded message contains copied properties instead of layers. Messages with layers are
 * recognised by their first bytes, without decoding.
 */
export const isCopiedPropertiesMessage = (bytes: Uint8Array): boolean =>
  !LAYERS_START.every((byte, i) => bytes[i] === byte) &&
  tryOrNull(() => decodeMessage(bytes))?.type === 'STYLE'

/**
 * Reads copied layers from the clipboard, or null if there are none. Copied properties are returned only if
 * `properties` is true.
 */
export function readClipboard(
  readType: ReadClipboardType,
  { properties: acceptsProperties = false } = {},
): ClipboardPayload | null {
  const fits = (archive: Uint8Array) => {
    const bytes = acceptsProperties ? null : ownArchiveMessage(archive)
    return !bytes || !isCopiedPropertiesMessage(bytes)
  }
  const own = decodeArchive(readType(CLIPBOARD_TYPE))
  if (own && fits(own)) return { kind: 'archive', archive: own, meta: { app: OWN_APP } }
  for (const type of TEXTS) {
    const text = readType(type)
    const archive = text ? decodeArchive(ENVELOPE.exec(text)?.[1]) : null
    if (text && archive && fits(archive)) return { kind: 'archive', archive, meta: vuzirMetaOf(text) }
  }
  const message = decodeJsonClipboard(readType)
  return message && { kind: 'json', message }
}

const findJsonPayload = (text: string | null | undefined): string | null => {
  const from = text?.indexOf(OPEN) ?? -1
  const to = from < 0 ? -1 : text!.indexOf(CLOSE, from)
  return to < 0 ? null : text!.slice(from + OPEN.length, to)
}

const listJsonPayloads = (read: ReadClipboardType) => [
  read(CLIPBOARD_TYPE),
  ...TEXTS.map((type) => findJsonPayload(read(type))),
]

function decodeJsonClipboard(readType: ReadClipboardType): EngineMessage | null {
  for (const text of listJsonPayloads(readType)) {
    const message = decodeBase64Json(text) as Partial<EngineMessage> | null
    if (Array.isArray(message?.nodeChanges) && (message.type as string) !== 'STYLE')
      return message as EngineMessage
  }
  return null
}

export interface CopiedProperties {
  node: EngineNodeChange
  fileKey?: string
}

/**
 * Reads copied layer properties from the clipboard. Runs synchronously, so it returns null for compressed
 * archives.
 */
export function decodePropertiesClipboard(readType: ReadClipboardType): CopiedProperties | null {
  const payload = readClipboard(readType, { properties: true })
  if (payload?.kind === 'archive') {
    const message = decodeOwnMessage(payload.archive)
    const node = message?.type === 'STYLE' ? message.nodeChanges?.[0] : undefined
    return node ? createCopiedProperties(nodeToEngineForm(node), message?.pasteFileKey) : null
  }
  for (const text of listJsonPayloads(readType)) {
    const message = decodeBase64Json(text) as {
      type?: string
      nodeChanges?: EngineNodeChange[]
      pasteFileKey?: string
    } | null
    const given = message?.type === 'STYLE' ? message.nodeChanges?.[0] : undefined
    // this JSON may come from another application. Converting it to the schema and back drops unknown fields
    const node = given && tryOrNull(() => nodeToEngineForm(nodeToStoredForm(given)))
    if (node) return createCopiedProperties(node, message?.pasteFileKey)
  }
  return null
}

const createCopiedProperties = (node: EngineNodeChange, fileKey?: string): CopiedProperties =>
  fileKey ? { node, fileKey } : { node }

type Unpack = (bytes: Uint8Array) => Promise<Uint8Array>

export interface ArchiveOptions {
  inflate?: Unpack
  zstd?: Unpack
  /** Converts a message written in another schema to the current schema. */
  convert?: (schema: Uint8Array, message: Uint8Array) => Message | Promise<Message>
}

/** Unpacks an archive and returns its message in the current schema, or null if it can't be read. */
export async function readArchiveMessage(
  archive: Uint8Array,
  { inflate, zstd, convert }: ArchiveOptions = {},
): Promise<Uint8Array | null> {
  try {
    let [schema, message] = readStoredChunks(archive)
    if (!schema || !message) {
      if (!inflate) return null
      const { chunks } = readCanvasChunks(archive)
      const unpack = (chunk: Uint8Array): Promise<Uint8Array> => {
        if (!isZstd(chunk)) return inflate(chunk)
        return zstd ? zstd(chunk) : Promise.reject(new Error('no zstd decoder'))
      }
      const [first, second] = chunks
      if (!first || !second) return null
      ;[schema, message] = await Promise.all([unpack(first), unpack(second)])
      // a small archive can expand to more layers than fit into memory. Decoding it here throws an error before they
      // are allocated
      if (bytesEqual(schema, SCHEMA_BINARY)) decodeMessage(ByteBuffer.fromUntrusted(message))
    }
    if (bytesEqual(schema, SCHEMA_BINARY)) return message
    return convert ? encodeMessage(await convert(schema, message)) : null
  } catch {
    return null
  }
}

function readStoredChunks(archive: Uint8Array): [Uint8Array, Uint8Array] | [] {
  const canvas = tryOrNull(() => decodeCanvas(archive, STORED as CanvasCodecs))
  return canvas ? [canvas.schema, canvas.message] : []
}
