/*
 * Checks which AI settings `loadAiPolicy` derives from a user's organisations, using a fake store
 * that finds each one by its position in the list.
 */
import { expect, test } from 'vitest'
import { loadAiPolicy } from './ai-policy.ts'
import type { OrgInfo } from './records.ts'
import { NEW_SETTINGS } from './settings.ts'

const policy = (...orgs: [role: OrgInfo['role'], aiEnabled: boolean, aiCreditLimit: number | null][]) =>
  loadAiPolicy({
    orgs: {
      // Id 99 has no entry in `orgs`, so `get` rejects for it, and every case also covers an
      // organisation that can't be loaded.
      list: async () => [...orgs.map(([role], id) => ({ id, role })), { id: 99, role: 'member' }],
      async get(id: number) {
        const [role, aiEnabled, aiCreditLimit] = orgs[id]!
        return { role, settings: { ...NEW_SETTINGS, aiEnabled, aiCreditLimit } }
      },
    },
  } as any)

test('one organisation is enough to turn AI off for its members, and the lowest credit limit applies', async () => {
  expect(await policy()).toEqual({ disabled: false, limit: null })
  // -1 doesn't count as a limit, which leaves 300 and 100.
  expect(await policy(['member', true, 300], ['admin', true, 100], ['member', true, -1])).toEqual({
    disabled: false,
    limit: 100,
  })
  expect(await policy(['guest', false, 0], ['member', true, null])).toEqual({ disabled: false, limit: null })
  expect(await policy(['member', false, 0])).toEqual({ disabled: true, limit: 0 })
})
