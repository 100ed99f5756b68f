import { expect, it } from 'vitest'
import { editWhileProcessesFail } from '../testing/several-processes.ts'

it.skipIf(!process.env.MIRELO_TEST_DATABASE)(
  'continues while one of several processes hangs or restarts, and stores nothing from it afterwards',
  async () => {
    // The process hangs for longer than it can without losing its rooms.
    const { problems, acknowledged } = await editWhileProcessesFail(2, 13_000)
    expect(problems).toEqual([])
    expect(acknowledged).toBeGreaterThan(0)
  },
)
