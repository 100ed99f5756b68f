import { expect, it } from 'vitest'
import { troubleProcesses } from '../testing/several.ts'

it.skipIf(!process.env.MIRELO_TEST_DATABASE)(
  'goes on through a process that stands still, which writes nothing when it wakes, and through restarts',
  async () => {
    // longer than a process may be silent and keep its rooms
    const { problems, acknowledged } = await troubleProcesses(2, 13_000)
    expect(problems).toEqual([])
    expect(acknowledged).toBeGreaterThan(0)
  },
)
