import { mkdtempSync, rmSync } from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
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
  first!.end()
  const next = await becomeOnly(folder, [])
  expect(next).not.toBeNull()
  next!.end()
  rmSync(folder, { recursive: true })
})
