/*
 * Drives `WorkerVm` against the real worker code, run in a Node.js thread. A script's host call
 * reaches the test's `host` function, and the answer returns through shared memory while the
 * script is blocked. The last machine created is disposed after each test, which ends its thread.
 */
import { readFileSync } from 'node:fs'
import { Worker } from 'node:worker_threads'
import { transformSync } from 'esbuild'
import { afterEach, expect, test } from 'vitest'
import bridge from './bridge.js?raw'
import { decodeValue, encodeValue } from './codec.ts'
import type { VmOptions } from './page-vm.ts'
import { MAX_PART_BYTES, type WorkerLike, WorkerVm } from './worker-vm.ts'

/** Runs the code of the browser's worker in a thread of Node.js. */
function startThread(): WorkerLike {
  const { code } = transformSync(readFileSync(new URL('./plugin-worker.ts', import.meta.url), 'utf8'), {
    loader: 'ts',
  })
  // `parentPort` delivers the bare data, so it is wrapped to look like a browser's message event.
  // The function around the code keeps its top-level names apart from `parentPort`.
  const events = `const { parentPort } = require('node:worker_threads')
    globalThis.postMessage = (message) => parentPort.postMessage(message)
    globalThis.addEventListener = (name, listener) => name === 'message' && parentPort.on(name, (data) => listener({ data }))
    ;(() => {${code}})()`
  const thread = new Worker(events, { eval: true })
  const worker: WorkerLike = {
    postMessage: (message) => thread.postMessage(message),
    onmessage: null,
    onerror: null,
    terminate: () => void thread.terminate(),
  }
  thread.on('message', (data) => worker.onmessage?.({ data } as MessageEvent))
  return worker
}
let vm: WorkerVm | undefined
afterEach(() => vm?.dispose())
function machine(host: VmOptions['host']): WorkerVm {
  vm = WorkerVm.create({ host }, startThread)
  return vm
}

test('results of any length arrive complete, and the script can’t reach the network', async () => {
  const heard: unknown[] = []
  const vm = machine((op, args) => {
    if (op === 'fail') throw new Error('no')
    if (op === 'text') return encodeValue({ ok: 'ş'.repeat((decodeValue(args) as number[])[0]) })
    heard.push(decodeValue(args))
    return '{"ok":null}'
  })
  await vm.evaluate(bridge, 'bridge.js')
  // each character takes two bytes, and the seven bytes of {"ok":" come first, so a character is split between two
  // parts
  const letters = [1, MAX_PART_BYTES]
  // The longer text alone fills two parts (2 × 1,048,576 bytes), so the JSON around it forces a
  // third.
  await vm.evaluate(
    `const lengths = ${JSON.stringify(letters)}.map((count) => __bridge.call('text', count))
    __bridge.call('put', lengths.map((text) => text.length), lengths.every((text) => /^ş+$/.test(text)), typeof fetch)
    globalThis.f = (a, b) => typeof a + b`,
    'code.js',
  )
  expect(heard).toEqual([[letters, true, 'undefined']])
  expect([await vm.call('f', 1, 'x'), await vm.call('nothing')]).toEqual(['numberx', ''])
  // `callHost` turns the host's exception into an `err` answer, so the failure gets here by way of
  // the script.
  await expect(vm.evaluate('__bridge.call("fail")', 'code.js')).rejects.toThrow('no')
  await expect(vm.evaluate('null.x', 'my code.js')).rejects.toMatchObject({
    message: expect.stringMatching(/^TypeError: /),
    vmStack: expect.stringContaining('my_code.js'),
  })
})

test('`interrupt` stops an endless loop', async () => {
  const vm = machine(() => {
    // The timer lets the host's answer go out first, so that the script can get past its call and
    // into the loop.
    setTimeout(() => vm.interrupt())
    return '{"ok":null}'
  })
  await expect(vm.evaluate('__hostCall("begun"); for (;;);', 'code.js')).rejects.toThrow(
    'The plugin was stopped',
  )
  // `ended` is set by now, so `ask` rejects without posting anything to the thread.
  await expect(vm.call('f')).rejects.toThrow('The plugin was stopped')
})
