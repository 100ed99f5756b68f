import { expect, it } from 'vitest'
import { killRepeatedly } from '../testing/kills.ts'

it('loses nothing and doubles nothing, whatever is killed while people edit', async () => {
  // three kinds of trouble, and a kill between storing and telling
  expect(await killRepeatedly(3)).toMatchObject({ kills: 3, problems: [] })
})
