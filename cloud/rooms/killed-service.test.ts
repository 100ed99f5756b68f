import { expect, it } from 'vitest'
import { editWhileServiceIsKilled } from '../testing/killed-service.ts'

it('neither loses nor repeats changes when clients and the service are killed', async () => {
  // Three rounds contain all kinds of faults, and a kill after changes were stored but not acknowledged.
  expect(await editWhileServiceIsKilled(3)).toMatchObject({ kills: 3, problems: [] })
})
