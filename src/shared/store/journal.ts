import type { BatchKind, JournalEntry } from './files.ts'

/**
 * A journal in the form in which it is sent to another process. All messages are in one byte array, since sending ten
 * thousand small ones takes longer than sending the document.
 */
export interface PackedJournal {
  seqs: number[]
  kinds: BatchKind[]
  sizes: number[]
  messages: Uint8Array
}

export function packJournal(journal: readonly JournalEntry[]): PackedJournal {
  const parts = journal.map(({ message }) => message)
  const sizes = parts.map(({ length }) => length)
  const messages = new Uint8Array(sizes.reduce((sum, size) => sum + size, 0))
  let at = 0
  for (const part of parts) {
    messages.set(part, at)
    at += part.length
  }
  return { seqs: journal.map(({ seq }) => seq), kinds: journal.map(({ kind }) => kind), sizes, messages }
}

/** Splits a packed journal into entries. Their messages share one buffer and aren't copied. */
export function unpackJournal({ seqs, kinds, sizes, messages }: PackedJournal): JournalEntry[] {
  let at = 0
  return seqs.map((seq, i) => {
    const start = at
    at += sizes[i]!
    return { seq, kind: kinds[i]!, message: messages.subarray(start, at) }
  })
}
