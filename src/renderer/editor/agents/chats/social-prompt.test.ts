/*
 * Compares parts of the prompt text literally, once for a board with a brand and campaigns and
 * once for an empty one, so a change of wording or line order fails here.
 */
import { expect, test } from 'vitest'
import { createSocialPrompt } from './social-prompt.ts'

test('tells the manager agent the board’s brand and campaigns, and how to work there', () => {
  const brand = { id: 'b1', name: 'Kahve' }
  const campaigns = [
    { id: 'c1', name: 'Summer', posts: 1 },
    { id: 'c2', name: 'Autumn', posts: 3 },
  ]
  const full = createSocialPrompt({ brand, campaigns, unplaced: 2 })
  expect(full).toContain(
    [
      "The board's brand: Kahve (b1). Campaigns on this page:",
      '- Summer (c1): 1 post',
      '- Autumn (c2): 3 posts',
      '- 2 posts outside any campaign',
      '',
      'How to work here:',
      '- Read the board first',
    ].join('\n'),
  )
  // The `s` flag lets the dot match line breaks, so this checks that one bracket pair encloses the
  // whole prompt.
  expect(full).toMatch(/^\[Social mode\..*\]$/s)
  const empty = createSocialPrompt({ brand: null, campaigns: [], unplaced: 0 })
  expect(empty).toContain(
    'none picked — ask which brand when it matters. Campaigns on this page:\n- (none yet)\n\n',
  )
})
