/*
 * Runs `becomeOnly` against a real socket in a temporary folder, with all starts in one process,
 * and checks the folder's mode, the handover of arguments and the takeover when an instance ends.
 */
import { chmodSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { becomeOnly } from './single.ts'

test('the folder is its owner’s, and a later start hands its arguments over, also after somebody who talked nonsense', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const folder = mkdtempSync(join(tmpdir(), 'only-'))
  // as earlier builds left it
  chmodSync(folder, 0o755)
  const first = await becomeOnly(folder, [])
  expect(statSync(folder).mode & 0o777).toBe(0o700)
  const heard: string[][] = []
  first!.listen((args) => void heard.push(args))
  // `resume()` discards the reply. Unread data would keep `close` from firing.
  await new Promise((done) =>
    connect(join(folder, 'instance.sock')).resume().on('close', done).end('nonsense\n'),
  )
  expect(await becomeOnly(folder, ['a.fig'])).toBeNull()
  // The one warning comes from `JSON.parse` failing on `nonsense`, which never reaches `heard`.
  expect([heard, warn.mock.calls.length]).toEqual([[['a.fig']], 1])
  // one that comes while the first leaves waits for its end, and starts by itself
  first!.listen(() => new Promise(() => {}))
  let instance = first!
  // After 50 ms the next start normally hangs in the unresolved handler; the short delays let
  // `end()` hit it while it is still connecting.
  for (const moment of [50, 0, 1, 2, 3]) {
    const next = becomeOnly(folder, ['b.fig'])
    await sleep(moment)
    instance.end()
    instance = (await next)!
    expect(instance).not.toBeNull()
    instance.listen(() => new Promise(() => {}))
  }
  instance.end()
  rmSync(folder, { recursive: true })
})
