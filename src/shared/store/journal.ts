import type { BatchKind, JournalEntry } from './files.ts'

/** A journal on its way through a port: ten thousand small byte arrays would take longer than the document. */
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

/** The entries' messages are parts of one buffer. */
export function unpackJournal({ seqs, kinds, sizes, messages }: PackedJournal): JournalEntry[] {
  let at = 0
  return seqs.map((seq, i) => {
    const start = at
    at += sizes[i]!
    return { seq, kind: kinds[i]!, message: messages.subarray(start, at) }
  })
}
