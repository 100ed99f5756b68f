import { expect, it } from 'vitest'
import { drawThroughOutages } from '../testing/outages.ts'

it('computers that are killed and offline by turns agree in the end, with all that was saved', async () => {
  const { problems, kills } = await drawThroughOutages(40)
  expect(problems).toEqual([])
  expect(kills).toBeGreaterThan(0)
})
