import { invalidInputError } from './workspace/rules.ts'

export const MAX_UNDO_HISTORY_BYTES = 64 * 1024 * 1024

/** Checks an undo history that an editor wants to save. If `bytes` is null, the saved history is deleted. */
export function checkUndoHistory(history: { headSeq: number; bytes: Uint8Array | null }): {
  headSeq: number
  bytes: Uint8Array | null
} {
  const headSeq = Number(history?.headSeq)
  if (!Number.isSafeInteger(headSeq) || headSeq < 0) throw invalidInputError('undo history: headSeq')
  const bytes = history.bytes ?? null
  if (bytes !== null && (!(bytes instanceof Uint8Array) || bytes.length > MAX_UNDO_HISTORY_BYTES)) {
    throw invalidInputError('undo history: bytes')
  }
  return { headSeq, bytes: bytes?.length ? bytes : null }
}
