/*
 * Drives the retry loop with the dialog mocked, so that each user answer is scripted and the
 * number of dialogs shows which refusals led to one.
 */
import { expect, test, vi } from 'vitest'
import { StoreError } from '../../shared/store/index.ts'
import { showAccessRuleDialog } from './access-rule-dialogs.tsx'
import { retryAfterSatisfyingRule } from './retry-after-rule.ts'

vi.mock('./access-rule-dialogs.tsx', () => ({ showAccessRuleDialog: vi.fn() }))

const refused = (gate: object) => new StoreError('forbidden', 'Not yet', { gate })
const twoFactor = refused({ kind: 'two_factor', orgId: 'o1' })

test('shows how to meet a rule and tries again, until the user cancels', async () => {
  const way = vi.mocked(showAccessRuleDialog).mockResolvedValue(true)
  const attempt = vi.fn().mockRejectedValueOnce(twoFactor).mockRejectedValueOnce(twoFactor)
  // The two queued rejections are used up first, then the default 'open' applies, so the loop asks
  // twice and succeeds on the third attempt.
  expect(await retryAfterSatisfyingRule(attempt.mockResolvedValue('open'))).toBe('open')
  expect(way.mock.calls).toEqual(Array(2).fill([{ kind: 'two_factor' }, 'o1']))

  way.mockResolvedValue(false)
  expect(await retryAfterSatisfyingRule(() => Promise.reject(twoFactor))).toBeNull()
  // the user can't change their network here, so the error is passed on
  const elsewhere = refused({ kind: 'ip', orgId: 'o1' })
  await expect(retryAfterSatisfyingRule(() => Promise.reject(elsewhere))).rejects.toBe(elsewhere)
  // Two dialogs came from the retries and one from the cancelled run; the IP refusal added none.
  expect(way).toHaveBeenCalledTimes(3)
})
