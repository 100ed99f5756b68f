// Merging a branch: that the result is sound on a whole document, how long a preview takes and what it holds.
import { strict as assert } from 'node:assert'
import { NodeTable } from '../../src/shared/document/index.ts'
import { diff, type MergeDirection, mergeTables } from '../../src/shared/merge/index.ts'
import { edited, randomOf } from '../../src/shared/merge/testing.ts'
import { decodeMessage, encodeMessage } from '../../src/shared/schema/index.ts'
import { generateDocument } from '../generate-document.ts'

const ROUNDS = 5

type Edit = (table: NodeTable, session: number) => NodeTable

/** Three documents read from bytes, as the store reads them: they share no record. */
function parted(layers: number, edit: Edit) {
  const bytes = encodeMessage(generateDocument({ layers }))
  const read = (from: Uint8Array) => NodeTable.fromMessage(decodeMessage(from))
  const changed = (session: number) => read(encodeMessage(edit(read(bytes), session).toMessage()))
  const before = held()
  const base = read(bytes)
  const tableSize = held() - before
  return { documents: { base, main: changed(2), branch: changed(3) }, tableSize }
}

/** Changes 250 layers all over the document. */
const recolored: Edit = (table, session) => {
  const guids = [...table.nodes.values()].map(({ guid }) => guid)
  const some = guids.filter((_, i) => i > 9 && i % Math.floor(guids.length / 250) === session)
  table.apply({ nodeChanges: some.map((guid) => ({ guid, opacity: 0.3 })) })
  return table
}

function held(): number {
  // what only weak references held goes with the second
  for (let round = 0; round < 2; round++) gc?.()
  const { heapUsed, arrayBuffers } = process.memoryUsage()
  return heapUsed + arrayBuffers
}

{
  const { documents } = parted(20_000, (table, session) => edited(table, session, randomOf(session), 200))
  for (const direction of ['merge', 'update'] satisfies MergeDirection[]) {
    const { result, merged } = mergeTables({ ...documents, direction })
    const head = documents[direction === 'merge' ? 'main' : 'branch'].clone()
    head.apply(result.batch)
    assert.equal(diff(head, merged.toTable()).deltas.size, 0, 'the batch makes the merged document')
    assert.deepEqual(mergeTables({ ...documents, direction }).result.conflicts, result.conflicts)
    print(`merge.${direction}.conflicts`, result.conflicts.length, '')
  }
}

const { documents, tableSize } = parted(50_000, recolored)
const times: number[] = []
const before = held()
let preview = mergeTables({ ...documents, direction: 'merge' })
const grown = held() - before
for (let round = 0; round < ROUNDS; round++) {
  const start = performance.now()
  preview = mergeTables({ ...documents, direction: 'merge' })
  times.push(performance.now() - start)
}
assert.ok(preview.result.chunks.length > 0)
print('merge.preview', times.sort((a, b) => a - b)[ROUNDS >> 1] / 1000, 's')
// the three documents and what the merge adds to them
print('merge.memory', 3 + grown / tableSize, 'tables')

function print(name: string, value: number, unit: string) {
  console.log(name, Number(value.toFixed(3)), unit)
}
