import { mkdtempSync, rmSync } from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { becomeOnly } from './single.ts'

test('a later start hands its arguments over, also after somebody who talked nonsense', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const folder = mkdtempSync(join(tmpdir(), 'only-'))
  const first = await becomeOnly(folder, [])
  const heard: string[][] = []
  first!.listen((args) => void heard.push(args))
  await new Promise((done) =>
    connect(join(folder, 'instance.sock')).resume().on('close', done).end('nonsense\n'),
  )
  expect(await becomeOnly(folder, ['a.fig'])).toBeNull()
  expect([heard, warn.mock.calls.length]).toEqual([[['a.fig']], 1])
  // one that comes while the first leaves waits for its end, and starts by itself
  first!.listen(() => new Promise(() => {}))
  const next = becomeOnly(folder, ['b.fig'])
  await sleep(50)
  first!.end()
  expect(await next).not.toBeNull()
  ;(await next)!.end()
  rmSync(folder, { recursive: true })
})
