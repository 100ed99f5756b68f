/*
 * Demands at least one kill besides an empty problem list, so a run without crashes fails.
 */
import { expect, it } from 'vitest'
import { editDuringOutages } from '../testing/outages.ts'

it('computers that crash and lose their connection end up with the same files and all saved changes', async () => {
  const { problems, kills } = await editDuringOutages(40)
  expect(problems).toEqual([])
  expect(kills).toBeGreaterThan(0)
})
