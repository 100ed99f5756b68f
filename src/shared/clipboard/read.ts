import { type CanvasCodecs, decodeCanvas, isZstd, readCanvasChunks } from '../container/index.ts'
import { bytesEqual } from '../document/values.ts'
import {
  ByteBuffer,
  base64ToBytes,
  decodeMessage,
  type EngineMessage,
  type EngineNodeChange,
  encodeMessage,
  type Message,
  nodeToEngine,
  nodeToKiwi,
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
  /** In the current schema, from whoever still has it. */
  | { kind: 'layers'; message: Uint8Array }

/** The text of one of the clipboard's kinds. */
export type ReadFlavour = (type: string) => string | null | undefined

const ENVELOPE = /\(vuzir\)([A-Za-z0-9+/=\s]+)\(\/vuzir\)/
const META = /\(figmeta\)([A-Za-z0-9+/=\s]+)\(\/figmeta\)/
const TEXTS = ['text/html', 'text/plain'] as const

function attempt<T>(run: () => T): T | null {
  try {
    return run()
  } catch {
    return null
  }
}

const bytesOf = (text: string | null | undefined): Uint8Array | null =>
  text ? attempt(() => base64ToBytes(text.trim())) : null

const jsonOf = (text: string | null | undefined): unknown => {
  const bytes = bytesOf(text)
  return bytes && attempt(() => JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes)))
}

function archiveIn(text: string | null | undefined): Uint8Array | null {
  const bytes = bytesOf(text)
  return bytes && bytes.length > 12 && String.fromCharCode(...bytes.subarray(0, 4)) === 'fig-' ? bytes : null
}

export function vuzirMetaOf(text: string): ClipboardMeta | null {
  const meta = jsonOf(META.exec(text)?.[1])
  return meta && typeof meta === 'object' && !Array.isArray(meta) ? (meta as ClipboardMeta) : null
}

/** The message of an archive in the current schema, at once; null for any other. */
function ownArchiveMessage(archive: Uint8Array): Uint8Array | null {
  const canvas = attempt(() => decodeCanvas(archive, STORED))
  return canvas && bytesEqual(canvas.schema, SCHEMA_BINARY) ? canvas.message : null
}

const decodedOwn = (archive: Uint8Array): Message | null => {
  const bytes = ownArchiveMessage(archive)
  return bytes && attempt(() => decodeMessage(bytes))
}

const LAYERS_START = encodeMessage({ type: 'NODE_CHANGES' }).subarray(0, -1)

/** Whether an encoded message is a copy of properties. Layers tell by their first bytes, unread. */
export const holdsProperties = (bytes: Uint8Array): boolean =>
  !LAYERS_START.every((byte, i) => bytes[i] === byte) && attempt(() => decodeMessage(bytes))?.type === 'STYLE'

/** What a clipboard holds for the canvas. A copy of properties counts only when it is asked for. */
export function readClipboard(read: ReadFlavour, { properties = false } = {}): ClipboardPayload | null {
  const fits = (archive: Uint8Array) => {
    const bytes = properties ? null : ownArchiveMessage(archive)
    return !bytes || !holdsProperties(bytes)
  }
  const own = archiveIn(read(CLIPBOARD_TYPE))
  if (own && fits(own)) return { kind: 'archive', archive: own, meta: { app: OWN_APP } }
  for (const type of TEXTS) {
    const text = read(type)
    const archive = text ? archiveIn(ENVELOPE.exec(text)?.[1]) : null
    if (text && archive && fits(archive)) return { kind: 'archive', archive, meta: vuzirMetaOf(text) }
  }
  const message = decodeClipboard(read)
  return message && { kind: 'json', message }
}

const envelopeOf = (text: string | null | undefined): string | null => {
  const from = text?.indexOf(OPEN) ?? -1
  const to = from < 0 ? -1 : text!.indexOf(CLOSE, from)
  return to < 0 ? null : text!.slice(from + OPEN.length, to)
}

const payloads = (read: ReadFlavour) => [read(CLIPBOARD_TYPE), ...TEXTS.map((type) => envelopeOf(read(type)))]

function decodeClipboard(read: ReadFlavour): EngineMessage | null {
  for (const text of payloads(read)) {
    const message = jsonOf(text) as Partial<EngineMessage> | null
    if (Array.isArray(message?.nodeChanges) && (message.type as string) !== 'STYLE')
      return message as EngineMessage
  }
  return null
}

export interface CopiedProperties {
  node: EngineNodeChange
  fileKey?: string
}

/** A copied look, as far as it can be read at once. */
export function decodePropertiesClipboard(read: ReadFlavour): CopiedProperties | null {
  const payload = readClipboard(read, { properties: true })
  if (payload?.kind === 'archive') {
    const message = decodedOwn(payload.archive)
    const node = message?.type === 'STYLE' ? message.nodeChanges?.[0] : undefined
    return node ? withKey(nodeToEngine(node), message?.pasteFileKey) : null
  }
  for (const text of payloads(read)) {
    const message = jsonOf(text) as {
      type?: string
      nodeChanges?: EngineNodeChange[]
      pasteFileKey?: string
    } | null
    const given = message?.type === 'STYLE' ? message.nodeChanges?.[0] : undefined
    // what others wrote may hold anything: only what the schema takes goes on
    const node = given && attempt(() => nodeToEngine(nodeToKiwi(given)))
    if (node) return withKey(node, message?.pasteFileKey)
  }
  return null
}

const withKey = (node: EngineNodeChange, fileKey?: string): CopiedProperties =>
  fileKey ? { node, fileKey } : { node }

type Unpack = (bytes: Uint8Array) => Promise<Uint8Array>

export interface ArchiveOptions {
  inflate?: Unpack
  zstd?: Unpack
  /** Reads a message of another schema into the current one. */
  convert?: (schema: Uint8Array, message: Uint8Array) => Message | Promise<Message>
}

/** An archive's message in the current schema; null when it can't be had. */
export async function archiveMessage(
  archive: Uint8Array,
  { inflate, zstd, convert }: ArchiveOptions = {},
): Promise<Uint8Array | null> {
  try {
    let [schema, message] = storedChunks(archive)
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
      // what was packed may hold more layers than any memory: this throws before they are made
      if (bytesEqual(schema, SCHEMA_BINARY)) decodeMessage(ByteBuffer.fromElsewhere(message))
    }
    if (bytesEqual(schema, SCHEMA_BINARY)) return message
    return convert ? encodeMessage(await convert(schema, message)) : null
  } catch {
    return null
  }
}

function storedChunks(archive: Uint8Array): [Uint8Array, Uint8Array] | [] {
  const canvas = attempt(() => decodeCanvas(archive, STORED as CanvasCodecs))
  return canvas ? [canvas.schema, canvas.message] : []
}
