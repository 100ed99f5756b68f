import { archiveMessage, type ClipboardPayload } from '../../../../shared/clipboard/index.ts'
import { decodeAnySchema } from '../../../../shared/document/index.ts'
import { decodeMessage, type Message, messageToKiwi } from '../../../../shared/schema/index.ts'
import type { EditorController, PasteMode } from '../../controller/controller.ts'
import { pasteInto } from './land.ts'

/** The layers of a copy, of this application or of one that speaks its format. */
async function messageOf(payload: ClipboardPayload): Promise<Message | null> {
  if (payload.kind === 'json') return messageToKiwi(payload.message)
  // copies are written without compression; only other programs' need the decoders
  const unpack = async () => (await import('../../../../shared/interchange/unpack.ts')).boundedCodecs()
  const bytes = await archiveMessage(payload.archive, {
    inflate: async (chunk) => (await unpack()).inflateRaw(chunk),
    zstd: async (chunk) => (await unpack()).zstdDecompress!(chunk),
    convert: (schema, message) => decodeAnySchema(schema, message).message,
  })
  return bytes && decodeMessage(bytes)
}

export async function pastePayload(
  ed: EditorController,
  payload: ClipboardPayload,
  mode: PasteMode | null,
): Promise<boolean> {
  const message = await messageOf(payload).catch(() => null)
  // copied properties are never pasted as layers
  if (!message || ed.engine.destroyed || message.type === 'STYLE') return false
  return pasteInto(ed, message, mode) > 0
}
