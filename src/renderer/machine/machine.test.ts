/*
 * Exercises `PageVm` with the real interpreter, from values crossing the bridge to scripts that
 * exhaust time, stack or memory. Scripts enter through `evaluate` and `call`, and their requests
 * come back through the `host` option as JSON. Tests that use `__bridge` have to evaluate the
 * bridge first, as a new machine only has `__hostCall`. Machines made by the helper are collected
 * in a shared list and disposed of after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import bridge from './bridge.js?raw'
import { decodeValue, encodeValue, MIXED, NodeHandle } from './codec.ts'
import { PageVm, type VmError, type VmOptions } from './page-vm.ts'

const machines: PageVm[] = []
async function machine(options: Partial<VmOptions> = {}): Promise<PageVm> {
  const vm = await PageVm.create({ host: () => '{"ok":null}', ...options })
  machines.push(vm)
  return vm
}
afterEach(() => {
  // `splice(0)` also empties the list, so the next test starts without old machines. Tests may
  // dispose of a machine themselves, because a second `dispose` returns at once.
  for (const vm of machines.splice(0)) vm.dispose()
})

test('values arrive unchanged in both directions', async () => {
  // These keys look like marks, so each crosses with one more "$": `$node` travels as `$$node` and
  // `$$u8` as `$$$u8`, and decoding removes one again.
  const data = { $node: 'plain', $$u8: 'too', $mixed: 1, deep: [{ $u8: 'x' }, null, 'ş'] }
  const sent: unknown[] = [
    data,
    MIXED,
    new Uint8Array([0, 255, 7, 9]),
    new NodeHandle('1:2'),
    JSON.parse('{"__proto__":1}'),
  ]
  const received: unknown[] = []
  const vm = await machine({
    host(_op, args) {
      // The arguments of `get` are an empty array and add nothing, so the list holds only what
      // `put` sent.
      received.push(...(decodeValue(args) as unknown[]))
      return encodeValue({ ok: sent })
    },
  })
  await vm.evaluate(bridge, 'bridge.js')
  // `toJSON` returns a wrong value on purpose: the bridge must take the id from the node object
  // itself. The 20000 bytes become 26668 base64 characters, enough to go through the encoder's
  // 8192-character chunking several times.
  await vm.evaluate(
    `const { call, forms } = __bridge
    forms.node = ({ $node }) => ({ made: $node, toJSON: () => 'wrong' })
    forms.idOf = (value) => value?.made
    const list = call('get')
    call('put', ...list, list[3].made, list[2] instanceof Uint8Array, NaN, new Uint8Array(20000).fill(3))`,
    'code.js',
  )
  expect(received).toEqual([
    data,
    MIXED,
    new Uint8Array([0, 255, 7, 9]),
    '1:2',
    JSON.parse('{"__proto__":1}'),
    '1:2',
    true,
    null,
    new Uint8Array(20000).fill(3),
  ])
})

test('an error contains its message and its line in the script', async () => {
  const errors: string[] = []
  const vm = await machine({
    host() {
      throw new RangeError('no')
    },
    onError: ({ message }) => errors.push(message),
  })
  await vm.evaluate(bridge, 'bridge.js')
  const failed = await vm.evaluate('\nnull.x', 'code.js').catch((error: VmError) => error)
  expect(failed).toMatchObject({
    message: expect.stringMatching(/^TypeError: /),
    vmStack: expect.stringContaining('code.js:2'),
  })
  await expect(vm.evaluate('throw 5', 'code.js')).rejects.toThrow('5')
  await expect(vm.evaluate('__bridge.call("x")', 'code.js')).rejects.toThrow('RangeError: no')
  await vm.evaluate('globalThis.f = (a, b) => typeof a + typeof b; globalThis.n = 3', 'code.js')
  // Arguments keep their types, but only a string result comes back. A global that is a number or
  // is missing gives an empty string, not an error.
  expect([await vm.call('f', 1, '1'), await vm.call('n'), await vm.call('nothing')]).toEqual([
    'numberstring',
    '',
    '',
  ])
  expect(errors).toEqual([])
})

test('rejected promises are reported only if the script doesn’t handle them', async () => {
  const errors: string[] = []
  const vm = await machine({ onError: ({ message, vmStack }) => errors.push(`${message} ${vmStack}`) })
  await vm.evaluate(
    `const fails = async (name) => { await null; throw new RangeError(name) }
    globalThis.f = () => { fails('alone') }
    globalThis.g = () => { fails('caught').catch(() => {}) }
    globalThis.h = async () => { const late = Promise.reject(1); await null; await late.catch(() => {}) }
    globalThis.i = () => { Promise.reject('a text') }`,
    'code.js',
  )
  // Reasons are collected after the promise jobs have run, so `h` may attach its handler late. `i`
  // rejects with a text, which has no stack.
  for (const name of 'fghi') await vm.call(name)
  expect(errors).toEqual([expect.stringMatching(/^RangeError: alone.*code\.js:1/s), 'a text undefined'])
})

test('a script that takes too long is stopped, and the machine can run other scripts', async () => {
  const vm = await machine({ sliceTimeoutMs: 400 })
  await expect(vm.evaluate('try { for (;;); } catch {}', 'code.js')).rejects.toThrow(
    'The plugin took too long and was stopped',
  )
  // promise jobs that create new ones without end
  await vm.evaluate('(function again() { Promise.resolve().then(again) })()', 'code.js')
  expect(vm.ranOut).toBe(true)
  await vm.evaluate('1', 'code.js')
  vm.interrupt()
  await expect(vm.call('f')).rejects.toThrow('The plugin was stopped')
  vm.dispose()
  vm.dispose()
  // A disposed machine is also marked as stopped, so this message depends on `disposed` being
  // checked first.
  await expect(vm.call('f')).rejects.toThrow('The plugin was closed')
})

test.each([
  'Array.prototype.includes.call({ length: Number.MAX_SAFE_INTEGER }, 1)',
  '"a".repeat(5e7).indexOf("a".repeat(2e7) + "b")',
  'let x = []; for (let i = 0; i < 60; i++) x = [x, x]; x.flat(Infinity)',
  'Array(1e4).fill(BigInt("9".repeat(3e5))).join()',
  'const list = Array(5e6).fill(1); for (;;) list.unshift(1)',
  '/(a*)*b/.test("a".repeat(1e6))',
])('a single step that never ends is stopped, too: %s', async (code) => {
  // A step that can't be interrupted is aborted 200 ms after this limit, so after about 400 ms.
  const vm = await machine({ sliceTimeoutMs: 200 })
  await expect(vm.evaluate(code, 'code.js')).rejects.toThrow('The plugin took too long and was stopped')
  expect(vm.ranOut).toBe(true)
  vm.dispose()
  const other = await machine()
  await other.evaluate('globalThis.f = () => "well"', 'code.js')
  expect(await other.call('f')).toBe('well')
})

test.each([
  ['calls without end', '(function f() { return f() + 1 })()', /stack overflow/],
  ['memory without end', 'const a = []; for (;;) a.push(new Uint8Array(1e6))', /out of memory/],
  ['brackets without end', 'JSON.parse("[".repeat(1e6))', /./],
])('%s end only their own machine', async (_name, code, message) => {
  const other = await machine()
  const vm = await machine({ memoryMb: 32 })
  // The limit of 32 MB is 33554432 bytes, so fewer than 34 of the arrays fit.
  await expect(vm.evaluate(code, 'code.js')).rejects.toThrow(message)
  vm.dispose()
  await other.evaluate('globalThis.f = () => "well"', 'code.js')
  expect(await other.call('f')).toBe('well')
})

test('a host function may dispose of the machine that is waiting for its result', async () => {
  const host = vi.fn(() => {
    // The script is still running here, so `dispose` only marks the machine, and the interpreter
    // is freed once the script has ended. Without a time limit, that mark is all that ends the
    // `for (;;)`.
    vm.dispose()
    return '{"ok":null}'
  })
  const vm: PageVm = await machine({ host })
  await expect(vm.evaluate('__hostCall("close"); for (;;);', 'code.js')).rejects.toThrow(
    'The plugin was stopped',
  )
  expect(host).toHaveBeenCalledWith('close', '[]')
})
