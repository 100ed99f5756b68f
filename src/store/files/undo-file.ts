import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { MAX_UNDO_HISTORY_BYTES } from '../undo-history.ts'

export const UNDO_HISTORY_FILE = 'undo.history'

/** Magic, then the head's number as a double, then the editor's bytes. */
const MAGIC = Buffer.from('MUNH', 'ascii')
const HEADER = 12

export function encodeUndoHistory(headSeq: number, bytes: Uint8Array): Uint8Array {
  const file = Buffer.alloc(HEADER + bytes.length)
  MAGIC.copy(file)
  file.writeDoubleLE(headSeq, 4)
  file.set(bytes, HEADER)
  return file
}

export function decodeUndoHistory(file: Uint8Array): { headSeq: number; bytes: Uint8Array } | null {
  const buffer = Buffer.from(file.buffer, file.byteOffset, file.byteLength)
  if (buffer.length <= HEADER || buffer.length > HEADER + MAX_UNDO_HISTORY_BYTES) return null
  if (!buffer.subarray(0, MAGIC.length).equals(MAGIC)) return null
  const headSeq = buffer.readDoubleLE(4)
  if (!Number.isSafeInteger(headSeq) || headSeq < 0) return null
  return { headSeq, bytes: new Uint8Array(buffer.subarray(HEADER)) }
}

export async function readUndoHistory(dir: string) {
  const file = await readFile(join(dir, UNDO_HISTORY_FILE)).catch(() => null)
  return file && decodeUndoHistory(file)
}
