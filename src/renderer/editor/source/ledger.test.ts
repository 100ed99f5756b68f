/*
 * Checks how far the ledger and its claims count when changes arrive with gaps or out of order.
 */
import { expect, test } from 'vitest'
import { Ledger } from './ledger.ts'

test('counts acknowledged changes that are in a snapshot, but none after a gap', () => {
  const ledger = new Ledger(10)
  const claim = ledger.claim(2)
  ledger.acknowledged(11, 1)
  // change 12 belongs to another session, and the engine applies it only after the snapshot was taken
  ledger.acknowledged(13, 2)
  ledger.applied(12)
  expect(ledger.upTo).toBe(13)
  // The claim holds 11 and 13 but not 12, so counting from 10 stops at 11.
  expect(claim.end()).toBe(11)
})

test('leaves out later changes of this session', () => {
  const ledger = new Ledger(10)
  const claim = ledger.claim(1)
  ledger.acknowledged(11, 1)
  ledger.acknowledged(12, 2)
  expect(claim.end()).toBe(11)
})

test('doesn’t count past a change that the engine hasn’t applied yet', () => {
  const ledger = new Ledger(10)
  ledger.acknowledged(12, 1)
  expect(ledger.upTo).toBe(10)
  // The claim copies 12 from beyond the gap, but 11 is missing, so it ends at 10.
  const claim = ledger.claim(1)
  expect(claim.end()).toBe(10)
  ledger.applied(11)
  expect(ledger.upTo).toBe(12)
  expect(ledger.claim(1).end()).toBe(12)
})
