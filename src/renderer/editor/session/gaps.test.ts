/*
 * Records at least 60 changes from random edits in one engine, then repeatedly cuts a stretch out
 * of them and rebuilds the document from the start state, the changes before the gap and those
 * after it. A rebuilt tree must have no faults, neither at once nor after 20 more random edits in
 * a fresh engine. Edits and gaps draw from one generator seeded by the test's number, so an extra
 * draw anywhere shifts everything after it.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, random, testEngine } from '../../../../engine/fixture.ts'
import { NodeTable } from '../../../shared/document/index.ts'
import {
  decodeMessage,
  encodeMessage,
  type Message,
  messageToStoredForm,
} from '../../../shared/schema/index.ts'
import { applyChangesAcrossGap } from '../../../store/files/recover-changes.ts'
import { createRandomTreeEditor, findTreeFaults } from './fixture.ts'

/** Numbers of the random runs. `MIRELO_SEEDS=300` plays 300 of them. */
const SEEDS = Array.from({ length: Number(process.env.MIRELO_SEEDS ?? 8) }, (_, i) => i + 1)

test.each(SEEDS)('builds a usable document if some changes of the journal are lost (%i)', (seed) => {
  const next = random(seed)
  const start = messageToStoredForm(
    documentOf(
      ...Array.from({ length: 6 }, (_, i) =>
        layer(`1:${i + 1}`, i < 3 ? '0:1' : '1:1', String.fromCharCode(40 + i), { type: 'FRAME' }),
      ),
    ),
  )
  const engine = testEngine(undefined, 20)
  engine.loadKiwi(encodeMessage(start))
  const act = createRandomTreeEditor(next)
  const changes: Message[] = []
  while (changes.length < 60) {
    act(engine)
    for (const event of engine.events())
      if (event.type === 'DOCUMENT_CHANGED') changes.push(messageToStoredForm(event.message as never))
  }
  for (let gap = 0; gap < 10; gap++) {
    const from = Math.floor(next() * 50)
    // The gap swallows 1 to 8 changes. As `from` is at most 49, `to` is at most 57, so some of the
    // 60 or more changes always follow it.
    const to = from + 1 + Math.floor(next() * 8)
    const found = applyChangesAcrossGap(start, changes.slice(0, from), changes.slice(to))
    expect(findTreeFaults(found)).toEqual([])
    const later = testEngine(undefined, 30)
    later.loadKiwi(encodeMessage(found.toMessage()))
    for (let i = 0; i < 20; i++) act(later)
    expect(findTreeFaults(NodeTable.fromMessage(decodeMessage(later.encodeDocumentKiwi())))).toEqual([])
  }
})
