import { closeSync, openSync, readSync } from 'node:fs'
import { readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { isMissing } from '../disk/atomic-files.ts'
import { MAX_UNDO_HISTORY_BYTES } from '../undo-history.ts'

export const UNDO_HISTORY_FILE = 'undo.history'

/**
 * The first four characters of an undo history file. They are followed by the number of the last change, as a double,
 * and by the editor's data.
 */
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

/**
 * Returns the number that the document's last change had when the undo history was saved. Returns 0 if there is no undo
 * history. Reads only the beginning of the file.
 */
export function lastSeqInUndoHistory(dir: string): number {
  let file: number
  try {
    file = openSync(join(dir, UNDO_HISTORY_FILE), 'r')
  } catch {
    return 0
  }
  try {
    const start = Buffer.alloc(HEADER + 1)
    return decodeUndoHistory(start.subarray(0, readSync(file, start)))?.headSeq ?? 0
  } catch {
    return 0
  } finally {
    closeSync(file)
  }
}

/**
 * Renames the undo history, so that it isn't used any more. If changes were lost, its steps would undo the wrong
 * things.
 */
export async function discardUndoHistory(dir: string): Promise<void> {
  const path = join(dir, UNDO_HISTORY_FILE)
  await rename(path, `${path}.dropped`).catch((error) => {
    if (!isMissing(error)) throw error
  })
}
