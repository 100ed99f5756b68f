import { deflateRawStored, figContainer, inflateRawStored } from '../container/index.ts'
import { escapeHtml } from '../html.ts'
import { withoutOurTriggers, withoutSectionLayout } from '../interchange/export-nodes.ts'
import {
  bytesToBase64,
  DOCUMENT_FORMAT_VERSION,
  decodeMessage,
  type EngineMessage,
  type EngineNodeChange,
  encodeMessage,
  type Message,
  type NodeChange,
  nodeToKiwi,
  SCHEMA_BINARY,
} from '../schema/index.ts'
import { toBase64, wordsOf } from './text.ts'

/** One copy as the system's clipboard keeps it: texts by their kind. */
export type ClipboardFormats = Record<string, string>

/** Of the application's own copies. */
export const CLIPBOARD_TYPE = 'application/x-mirelo-layers'

/** Chunks without compression: written and read at once. */
export const STORED = { deflateRaw: deflateRawStored, inflateRaw: inflateRawStored }

/** Around a copy in JSON; neither can stand in base64. */
export const OPEN = '(mirelo-json)'
export const CLOSE = '(/mirelo-json)'

/** What copies of this application say they come from. */
export const OWN_APP = 'quorixv2'

const html = (meta: string, buffer: string, words: string) =>
  `<meta charset="utf-8"><div><span data-metadata="<!--${meta}-->"></span><span data-buffer="<!--${buffer}-->"></span></div><span style="white-space:pre-wrap;">${escapeHtml(words)}</span>`

const archiveOf = (message: Uint8Array) =>
  bytesToBase64(figContainer(SCHEMA_BINARY, message, DOCUMENT_FORMAT_VERSION, STORED))

export interface EncodeOptions {
  fileKey?: string | null
  pasteID?: number
  /** The words that other programs get; those of the copied texts, when absent. */
  plain?: string
}

/** A copy of layers or properties from their message in the current schema. */
export function encodeClipboardKiwi(bytes: Uint8Array, options: EncodeOptions = {}): ClipboardFormats {
  const message = decodeMessage(bytes)
  const words = options.plain ?? wordsOf(message.nodeChanges)
  const archive = archiveOf(bytes)
  const offered = withoutOurPrototypeValues(message)
  const meta = toBase64(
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
    'text/html': html(`(figmeta)${meta}(/figmeta)`, `(vuzir)${buffer}(/vuzir)`, words),
    'text/plain': words,
  }
}

/** A copy in the engine's form, for whoever has no encoded message. */
export function encodeClipboard(
  message: EngineMessage,
  plain = wordsOf(message.nodeChanges),
): ClipboardFormats {
  const payload = toBase64(JSON.stringify(message))
  const meta = toBase64(JSON.stringify({ app: OWN_APP, dataType: 'scene' }))
  return {
    [CLIPBOARD_TYPE]: payload,
    'text/html': html(`(quorixv2meta)${meta}(/quorixv2meta)`, `${OPEN}${payload}${CLOSE}`, plain),
    'text/plain': plain,
  }
}

/** A copy of one layer's look. */
export function encodePropertiesClipboard(node: EngineNodeChange, fileKey: string | null): ClipboardFormats {
  const message: Message = {
    type: 'STYLE',
    sessionID: 0,
    nodeChanges: [nodeToKiwi({ ...node, guid: '0:0', phase: 'CREATED' })],
    ...(fileKey ? { pasteFileKey: fileKey } : {}),
  }
  return encodeClipboardKiwi(encodeMessage(message), { fileKey, plain: '' })
}

// ---------------------------------------------------------------- what only this application knows

const same = (a: readonly unknown[], b: readonly unknown[]) =>
  a.length === b.length && a.every((item, i) => item === b[i])

function withoutOurs(node: NodeChange): NodeChange {
  let next = withoutSectionLayout(withoutOurTriggers(node))
  const overrides = next.symbolData?.symbolOverrides
  if (overrides) {
    const cleaned = overrides.flatMap((entry) => {
      const own = withoutOurTriggers(entry)
      const empty = own !== entry && Object.keys(own).every((key) => key === 'guidPath')
      return empty ? [] : [own]
    })
    if (!same(cleaned, overrides))
      next = { ...next, symbolData: { ...next.symbolData, symbolOverrides: cleaned } }
  }
  const derived = next.derivedSymbolData?.map(withoutOurTriggers)
  if (derived && !same(derived, next.derivedSymbolData!)) next = { ...next, derivedSymbolData: derived }
  return next
}

/** The message as other programs can read it; the same object when nothing had to go. */
function withoutOurPrototypeValues(message: Message): Message {
  const nodes = message.nodeChanges ?? []
  const cleaned = nodes.map(withoutOurs)
  return same(cleaned, nodes) ? message : { ...message, nodeChanges: cleaned }
}
