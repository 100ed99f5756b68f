import {
  archiveMessage,
  type ClipboardPayload,
  holdsProperties,
  OWN_APP,
  prepareVuzirPaste,
  type VuzirPasteReport,
} from '../../../../shared/clipboard/index.ts'
import { decodeAnySchema, decodeOlderMessage } from '../../../../shared/document/index.ts'
import { decodeMessage, encodeMessage, messageToKiwi } from '../../../../shared/schema/index.ts'
import type { PasteMode } from '../../clipboard/clipboard.ts'
import { pasteEncoded } from '../../clipboard/land.ts'
import type { EditorController } from '../../controller/controller.ts'
import { pasteRows } from '../design-panel/rows.ts'
import { rowsOfMessage } from '../design-panel/rows-message.ts'
import { afterVuzirPaste } from '../vuzir-images/bring.ts'

/** Copied rows are a few paints or effects: a larger copy isn't read for them. */
const MOST_ROW_BYTES = 2 ** 20

/** The message of a copy, of this application or of one that speaks its format. */
export async function bytesOf(
  payload: ClipboardPayload,
  onVuzir: (report: VuzirPasteReport) => void,
): Promise<Uint8Array | null> {
  if (payload.kind === 'layers') return payload.message
  if (payload.kind === 'json') return encodeMessage(messageToKiwi(payload.message))
  // copies are written without compression; only other programs' need the decoders
  const unpack = async () => (await import('../../../../shared/interchange/unpack.ts')).boundedCodecs()
  return archiveMessage(payload.archive, {
    inflate: async (chunk) => (await unpack()).inflateRaw(chunk),
    zstd: async (chunk) => (await unpack()).zstdDecompress!(chunk),
    // a copy of another version of this application names its parents without bringing them along
    convert: (schema, message) => {
      if (payload.meta?.app === OWN_APP) return decodeOlderMessage(schema, message).message
      const theirs = decodeAnySchema(schema, message, { clipboard: true }).message
      const prepared = prepareVuzirPaste(theirs, payload.meta)
      onVuzir(prepared.report)
      return prepared.message
    },
  })
}

export async function pastePayload(
  ed: EditorController,
  payload: ClipboardPayload,
  mode: PasteMode | null,
): Promise<boolean> {
  const from: { report?: VuzirPasteReport } = {}
  const bytes = await bytesOf(payload, (given) => {
    from.report = given
  }).catch(() => null)
  // copied properties are never pasted as layers
  if (!bytes || holdsProperties(bytes) || !(await ed.whenFieldLeft())) return false
  const { report } = from
  const rows = bytes.length < MOST_ROW_BYTES ? rowsOfMessage(decodeMessage(bytes)) : null
  if (rows) {
    if (pasteRows(ed, rows) && report) void afterVuzirPaste(ed, { ...report, detached: 0 }).catch(reportError)
    return true
  }
  if (pasteEncoded(ed, bytes, mode) === 0) return false
  // the next paste doesn't wait for pictures
  if (report) void afterVuzirPaste(ed, report).catch(reportError)
  return true
}
