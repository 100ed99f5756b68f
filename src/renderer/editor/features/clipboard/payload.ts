import {
  type ClipboardPayload,
  isCopiedPropertiesMessage,
  OWN_APP,
  prepareVuzirPaste,
  readArchiveMessage,
  type VuzirPasteReport,
} from '../../../../shared/clipboard/index.ts'
import { decodeForeignMessage, decodeOlderMessage } from '../../../../shared/document/index.ts'
import { decodeMessage, encodeMessage, messageToStoredForm } from '../../../../shared/schema/index.ts'
import type { PasteMode } from '../../clipboard/clipboard-state.ts'
import { pasteEncodedLayers } from '../../clipboard/paste.ts'
import type { EditorController } from '../../controller/controller.ts'
import { parseCopiedProperties } from '../design-panel/copied-properties.ts'
import { pastePropertyRows } from '../design-panel/selected-properties.ts'
import { handleVuzirPasteReport } from '../vuzir-images/pasted-images.ts'

/** A copy of this size or more, in bytes, is assumed to contain layers, because copied paints and effects are small. */
const MAX_PROPERTIES_BYTES = 2 ** 20

/**
 * Returns copied layers as an encoded message in the current format. Copies from other versions and programs are
 * converted.
 */
export async function encodePayload(
  payload: ClipboardPayload,
  onVuzir: (report: VuzirPasteReport) => void,
): Promise<Uint8Array | null> {
  if (payload.kind === 'layers') return payload.message
  if (payload.kind === 'json') return encodeMessage(messageToStoredForm(payload.message))
  // Load the decompressors only if needed: this application doesn't compress what it copies.
  const unpack = async () =>
    (await import('../../../../shared/interchange/limited-decompression.ts')).createSizeLimitedCodecs()
  return readArchiveMessage(payload.archive, {
    inflate: async (chunk) => (await unpack()).inflateRaw(chunk),
    zstd: async (chunk) => (await unpack()).zstdDecompress!(chunk),
    // Copies from other versions of this application refer to parent layers that they don't contain.
    // `decodeOlderMessage` accepts that.
    convert: (schema, message) => {
      if (payload.meta?.app === OWN_APP) return decodeOlderMessage(schema, message).message
      const theirs = decodeForeignMessage(schema, message, { clipboard: true }).message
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
  const bytes = await encodePayload(payload, (given) => {
    from.report = given
  }).catch(() => null)
  // Copied properties have a paste command of their own. They must not be pasted as layers.
  if (!bytes || isCopiedPropertiesMessage(bytes) || !(await ed.whenFreeAndFieldLeft())) return false
  const { report } = from
  const rows = bytes.length < MAX_PROPERTIES_BYTES ? parseCopiedProperties(decodeMessage(bytes)) : null
  if (rows) {
    if (pastePropertyRows(ed, rows) && report)
      void handleVuzirPasteReport(ed, { ...report, detached: 0 }).catch(reportError)
    return true
  }
  if (pasteEncodedLayers(ed, bytes, mode) === 0) return false
  // Missing images are loaded afterwards, so that the next paste doesn't have to wait.
  if (report) void handleVuzirPasteReport(ed, report).catch(reportError)
  return true
}
