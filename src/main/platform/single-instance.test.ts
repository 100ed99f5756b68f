import {
  chmodSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { connect } from 'node:net'
import { tmpdir, userInfo } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { becomeOnlyInstance } from './single-instance.ts'

let failure: string | null = null
vi.mock('node:fs', async (load) => {
  const fs = await load<typeof import('node:fs')>()
  const mkdirSync = (path: string, options?: object) => {
    if (failure && path.endsWith('.lock')) throw Object.assign(new Error(failure), { code: failure })
    return fs.mkdirSync(path, options)
  }
  return { ...fs, mkdirSync }
})

test('restricts the folder to its owner, and receives the arguments of a later start, even after an invalid message', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const folder = mkdtempSync(join(tmpdir(), 'only-'))
  // earlier versions left the folder readable for other users
  chmodSync(folder, 0o755)
  const first = await becomeOnlyInstance(folder, [])
  expect(statSync(folder).mode & 0o777).toBe(0o700)
  const heard: string[][] = []
  first!.listen((args) => void heard.push(args))
  await new Promise((done) =>
    connect(join(folder, 'instance.sock')).resume().on('close', done).end('nonsense\n'),
  )
  expect(await becomeOnlyInstance(folder, ['a.fig'])).toBeNull()
  expect([heard, warn.mock.calls.length]).toEqual([[['a.fig']], 1])
  // A start while the first instance is ending waits for its end, and then becomes the running instance.
  first!.listen(() => new Promise(() => {}))
  let instance = first!
  for (const moment of [50, 0, 1, 2, 3]) {
    const next = becomeOnlyInstance(folder, ['b.fig'])
    await sleep(moment)
    instance.end()
    instance = (await next)!
    expect(instance).not.toBeNull()
    instance.listen(() => new Promise(() => {}))
  }
  instance.end()
  rmSync(folder, { recursive: true })
})

test('starts on a full disk after a crash, and reports a read-only disk', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'only-'))
  writeFileSync(join(folder, 'instance.sock'), '')
  failure = 'EROFS'
  await expect(becomeOnlyInstance(folder, [])).rejects.toThrow(`Mirelo can't write in ${folder} (EROFS)`)
  failure = 'ENOSPC'
  const instance = await becomeOnlyInstance(folder, [])
  failure = null
  expect(await becomeOnlyInstance(folder, ['a.fig'])).toBeNull()
  instance!.end()
  rmSync(folder, { recursive: true })
})

test('ignores the lock of an interrupted start, even if its time is in the future', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'only-'))
  const door = join(folder, 'instance.sock')
  writeFileSync(door, '')
  mkdirSync(`${door}.lock`)
  const tomorrow = Date.now() / 1000 + 86_400
  utimesSync(`${door}.lock`, tomorrow, tomorrow)
  const instance = await becomeOnlyInstance(folder, [])
  expect(instance).not.toBeNull()
  instance!.end()
  rmSync(folder, { recursive: true })
})

test.each<[string, (others: string) => void]>([
  [
    'a folder that other users can open',
    (others) => {
      mkdirSync(others)
      chmodSync(others, 0o777)
    },
  ],
  ['a file', (others) => writeFileSync(others, '')],
  ['a broken link', (others) => symlinkSync('/nowhere/at/all', others)],
])(
  'leaves %s alone if it is in place of the socket’s folder, and later starts find the other folder',
  async (_, take) => {
    const folder = mkdtempSync(join(tmpdir(), 'only-'))
    vi.stubEnv('XDG_RUNTIME_DIR', folder)
    const others = join(folder, `mirelo-${userInfo().uid}`)
    take(others)
    const { mtimeMs } = lstatSync(others)
    const userData = join(folder, 'so-long-a-name-that-no-socket-can-have-it'.repeat(3))
    // Simulates another start at the same moment, which has created this file but not yet written the path of the
    // socket's folder to it.
    mkdirSync(userData)
    writeFileSync(join(userData, 'door'), '')
    const starts = await Promise.all(['a.fig', 'b.fig'].map((name) => becomeOnlyInstance(userData, [name])))
    const [first, ...more] = starts.filter((instance) => instance !== null)
    expect(more).toEqual([])
    const heard: string[][] = []
    first!.listen((args) => void heard.push(args))
    expect(await becomeOnlyInstance(userData, ['c.fig'])).toBeNull()
    expect(heard).toHaveLength(2)
    expect(lstatSync(others)).toMatchObject({ mtimeMs })
    first!.end()
    rmSync(readFileSync(join(userData, 'door'), 'utf8'), { recursive: true })
    rmSync(folder, { recursive: true })
    vi.unstubAllEnvs()
  },
)
