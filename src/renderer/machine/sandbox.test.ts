import { afterEach, expect, test, vi } from 'vitest'
import { createSandbox, type Sandbox, type SandboxOptions } from './sandbox.ts'

const open: Sandbox[] = []
async function sandbox(code: string, options: Partial<SandboxOptions> = {}): Promise<Sandbox> {
  const made = await createSandbox({ kind: 'template', code, api: {}, ...options })
  open.push(made)
  return made
}
afterEach(() => {
  for (const each of open.splice(0)) each.dispose()
})

test('a script can use the data and functions that it is given, and nothing else', async () => {
  const api = {
    list: [1, 2],
    bytes: new Uint8Array([5]),
    host: {
      add: (a: number, b: number) => a + b,
      later: async (value: unknown) => value,
      fail: async () => {
        throw new Error('not today')
      },
    },
  }
  const script = await sandbox(
    `async function all() {
      return [list, bytes, host.add(1, 2), await host.later('x'), await host.fail().catch((e) => e.message)]
    }
    function ways() {
      return [typeof __bridge, typeof __hostCall, typeof fetch, typeof setInterval]
    }`,
    { api },
  )
  expect(await script.call('all')).toEqual([[1, 2], new Uint8Array([5]), 3, 'x', 'not today'])
  expect(new Set((await script.call('ways')) as string[])).toEqual(new Set(['undefined']))
  await expect(script.call('missing')).rejects.toThrow('missing is not a function')
  await expect(createSandbox({ kind: 'template', code: 'nowhere()', api })).rejects.toThrow('ReferenceError')
})

test('an endless loop is stopped at the time limit, also in promises and timers', async () => {
  const script = await sandbox(
    `function now() { for (;;); }
    async function soon() { await 0; for (;;); }
    function timer() { return new Promise(() => setTimeout(() => { for (;;); }, 0)) }
    function fine() { return 'fine' }`,
    { timeoutMs: 400 },
  )
  for (const name of ['now', 'soon', 'timer'])
    await expect(script.call(name)).rejects.toThrow('The template took too long and was stopped')
  expect(await script.call('fine')).toBe('fine')
})

test('timers fire once unless they are cleared, and disposing of the sandbox ends pending calls', async () => {
  const heard = vi.fn()
  const script = await sandbox(
    `function run() {
      clearTimeout(setTimeout(heard, 0, 'cleared'))
      return new Promise((done) => setTimeout(() => { heard('fired'); done() }, 'soon'))
    }
    function never() { return new Promise(() => {}) }`,
    { api: { heard } },
  )
  await script.call('run')
  expect(heard.mock.calls).toEqual([['fired']])
  const waiting = expect(script.call('never')).rejects.toThrow('The sandbox was disposed')
  script.dispose()
  await waiting
})
