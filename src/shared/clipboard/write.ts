import { deflateRawStored, encodeOwnCanvas, inflateRawStored } from '../container/index.ts'
import { escapeHtml } from '../html.ts'
import { removeUnsupportedTriggers, withoutSectionLayout } from '../interchange/export-nodes.ts'
import {
  bytesToBase64,
  DOCUMENT_FORMAT_VERSION,
  decodeMessage,
  type EngineMessage,
  type EngineNodeChange,
  encodeMessage,
  type Message,
  type NodeChange,
  nodeToStoredForm,
  SCHEMA_BINARY,
} from '../schema/index.ts'
import { plainTextOf, textToBase64 } from './text.ts'

/** The clipboard data of one copy: a text for each MIME type. */
export type ClipboardFormats = Record<string, string>

/** The private MIME type for layers copied in this application. */
export const CLIPBOARD_TYPE = 'application/x-mirelo-layers'

/** Codecs that store data uncompressed, so that clipboard data can be written and read synchronously. */
export const STORED = { deflateRaw: deflateRawStored, inflateRaw: inflateRawStored }

/**
 * Markers around the base64-encoded JSON data in copied HTML. Base64 contains no parentheses, so a marker can't occur
 * in the data.
 */
export const OPEN = '(mirelo-json)'
export const CLOSE = '(/mirelo-json)'

/** The application name that this application writes into the metadata of a copy. */
export const OWN_APP = 'quorixv2'

const createClipboardHtml = (meta: string, buffer: string, words: string) =>
  `<meta charset="utf-8"><div><span data-metadata="<!--${meta}-->"></span><span data-buffer="<!--${buffer}-->"></span></div><span style="white-space:pre-wrap;">${escapeHtml(words)}</span>`

const archiveOf = (message: Uint8Array) =>
  bytesToBase64(encodeOwnCanvas(SCHEMA_BINARY, message, DOCUMENT_FORMAT_VERSION, STORED))

export interface EncodeOptions {
  fileKey?: string | null
  pasteID?: number
  /** Plain text for other applications. Defaults to the text of the copied layers. */
  plain?: string
}

/** Creates clipboard data from an encoded message with copied layers or properties, in the current schema. */
export function encodeClipboardMessage(
  messageBytes: Uint8Array,
  options: EncodeOptions = {},
): ClipboardFormats {
  const message = decodeMessage(messageBytes)
  const words = options.plain ?? plainTextOf(message.nodeChanges)
  const archive = archiveOf(messageBytes)
  const offered = stripUnsupportedValues(message)
  const meta = textToBase64(
    JSON.stringify({
      fileKey: options.fileKey ?? message.pasteFileKey ?? '',
      pasteID: options.pasteID ?? message.pasteID ?? 0,
      dataType: 'scene',
      app: OWN_APP,
    }),
  )
  const buffer = offered === message ? archive : archiveOf(encodeMessage(offered))
  return {
    [CLIPBOARD_TYPE]: archive,
    'text/html': createClipboardHtml(`(figmeta)${meta}(/figmeta)`, `(vuzir)${buffer}(/vuzir)`, words),
    'text/plain': words,
  }
}

/**
 * Creates clipboard data from copied layers in the engine's JSON form, for callers without an encoded
 * message.
 */
export function encodeClipboardJson(
  message: EngineMessage,
  plainText = plainTextOf(message.nodeChanges),
): ClipboardFormats {
  const payload = textToBase64(JSON.stringify(message))
  const meta = textToBase64(JSON.stringify({ app: OWN_APP, dataType: 'scene' }))
  return {
    [CLIPBOARD_TYPE]: payload,
    'text/html': createClipboardHtml(
      `(quorixv2meta)${meta}(/quorixv2meta)`,
      `${OPEN}${payload}${CLOSE}`,
      plainText,
    ),
    'text/plain': plainText,
  }
}

/** Creates clipboard data with the properties of one layer, for pasting them onto other layers. */
export function encodePropertiesClipboard(node: EngineNodeChange, fileKey: string | null): ClipboardFormats {
  const message: Message = {
    type: 'STYLE',
    sessionID: 0,
    nodeChanges: [nodeToStoredForm({ ...node, guid: '0:0', phase: 'CREATED' })],
    ...(fileKey ? { pasteFileKey: fileKey } : {}),
  }
  return encodeClipboardMessage(encodeMessage(message), { fileKey, plain: '' })
}

// ---------------------------------------------------------------- values that other applications can't read

const haveSameItems = (a: readonly unknown[], b: readonly unknown[]) =>
  a.length === b.length && a.every((item, i) => item === b[i])

function stripUnsupportedFields(node: NodeChange): NodeChange {
  let next = withoutSectionLayout(removeUnsupportedTriggers(node))
  const overrides = next.symbolData?.symbolOverrides
  if (overrides) {
    const cleaned = overrides.flatMap((entry) => {
      const own = removeUnsupportedTriggers(entry)
      const empty = own !== entry && Object.keys(own).every((key) => key === 'guidPath')
      return empty ? [] : [own]
    })
    if (!haveSameItems(cleaned, overrides))
      next = { ...next, symbolData: { ...next.symbolData, symbolOverrides: cleaned } }
  }
  const derived = next.derivedSymbolData?.map(removeUnsupportedTriggers)
  if (derived && !haveSameItems(derived, next.derivedSymbolData!))
    next = { ...next, derivedSymbolData: derived }
  return next
}

/**
 * Removes prototype triggers and section layout that only this application supports. Returns the same object
 * if there are none.
 */
function stripUnsupportedValues(message: Message): Message {
  const nodes = message.nodeChanges ?? []
  const cleaned = nodes.map(stripUnsupportedFields)
  return haveSameItems(cleaned, nodes) ? message : { ...message, nodeChanges: cleaned }
}
