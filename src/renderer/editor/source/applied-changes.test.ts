/*
 * Checks how far the live document and a snapshot of it count as complete when change numbers
 * arrive out of order.
 */
import { expect, test } from 'vitest'
import { AppliedChanges } from './applied-changes.ts'

test('counts acknowledged changes that are in a snapshot, but none after a gap', () => {
  const ledger = new AppliedChanges(10)
  const claim = ledger.trackSnapshot(2)
  ledger.noteAcknowledged(11, 1)
  // change 12 belongs to another session, and the engine applies it only after the snapshot was taken
  ledger.noteAcknowledged(13, 2)
  ledger.noteApplied(12)
  expect(ledger.completeUpTo).toBe(13)
  // The claim holds 11 and 13, as `noteApplied` adds nothing to open claims, so counting up from
  // 10 stops before 12.
  expect(claim.end()).toBe(11)
})

test('leaves out later changes of this session', () => {
  const ledger = new AppliedChanges(10)
  const claim = ledger.trackSnapshot(1)
  ledger.noteAcknowledged(11, 1)
  // Batch 2 is above the claim's `lastBatch` of 1, so 12 isn't added to it.
  ledger.noteAcknowledged(12, 2)
  expect(claim.end()).toBe(11)
})

test('doesn’t count past a change that the engine hasn’t applied yet', () => {
  const ledger = new AppliedChanges(10)
  ledger.noteAcknowledged(12, 1)
  expect(ledger.completeUpTo).toBe(10)
  const claim = ledger.trackSnapshot(1)
  expect(claim.end()).toBe(10)
  // Fills the gap, so the 12 that was set aside counts too.
  ledger.noteApplied(11)
  expect(ledger.completeUpTo).toBe(12)
  expect(ledger.trackSnapshot(1).end()).toBe(12)
})
