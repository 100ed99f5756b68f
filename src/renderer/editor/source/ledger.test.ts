import { expect, test } from 'vitest'
import { Ledger } from './ledger.ts'

test('a snapshot claims its own batches as they are acknowledged, and nothing behind a gap', () => {
  const ledger = new Ledger(10)
  const claim = ledger.claim(2)
  ledger.acknowledged(11, 1)
  // 12 is another session's: it reaches the engine after the snapshot was taken
  ledger.acknowledged(13, 2)
  ledger.applied(12)
  expect(ledger.upTo).toBe(13)
  expect(claim.end()).toBe(11)
})

test('later batches of this session are not in the snapshot', () => {
  const ledger = new Ledger(10)
  const claim = ledger.claim(1)
  ledger.acknowledged(11, 1)
  ledger.acknowledged(12, 2)
  expect(claim.end()).toBe(11)
})

test('a change that arrived but waits for the engine holds the count back', () => {
  const ledger = new Ledger(10)
  ledger.acknowledged(12, 1)
  expect(ledger.upTo).toBe(10)
  const claim = ledger.claim(1)
  expect(claim.end()).toBe(10)
  ledger.applied(11)
  expect(ledger.upTo).toBe(12)
  expect(ledger.claim(1).end()).toBe(12)
})
