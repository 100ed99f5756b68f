import bridge from './bridge.js?raw'
import { decodeValue, encodeValue } from './codec.ts'
import { PageVm } from './page-vm.ts'

export interface SandboxOptions {
  /** The purpose of the script, such as "template". Lines that it writes to the console start with this word. */
  kind: string
  code: string
  /** The script's global variables: data, and functions that run outside the sandbox. */
  api: Record<string, unknown>
  timeoutMs?: number
  memoryMb?: number
}
export interface Sandbox {
  /** Calls a function of the script, and waits for its result if it returns a promise. */
  call(name: string, ...args: unknown[]): Promise<unknown>
  dispose(): void
}
type HostFunction = (...args: unknown[]) => unknown

const MAX_DEPTH = 8
const TOO_LONG = 'The template took too long and was stopped'
const DISPOSED = 'The sandbox was disposed'

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))
const isPlainObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' &&
  value !== null &&
  !Array.isArray(value) &&
  !(value instanceof Uint8Array) &&
  !(value instanceof ArrayBuffer)

/**
 * Returns a script that defines the members of `api` as global variables in the sandbox. Functions stay outside the
 * sandbox: they are added to `functionsByPath`, and the script calls them by their path.
 */
function createApiScript(api: Record<string, unknown>, functionsByPath: Map<string, HostFunction>): string {
  const write = (value: unknown, path: string, depth: number): string => {
    if (typeof value === 'function') {
      functionsByPath.set(path, value as HostFunction)
      return `(...args) => bridge.call('api', ${JSON.stringify(path)}, args)`
    }
    if (!isPlainObject(value) || depth >= MAX_DEPTH)
      return `bridge.decode(${JSON.stringify(encodeValue(value))})`
    const entries = Object.entries(value).map(
      // write the keys in square brackets: without them, the key "__proto__" would set the object's prototype
      ([key, each]) => `[${JSON.stringify(key)}]: ${write(each, `${path}.${key}`, depth + 1)}`,
    )
    return `{ ${entries.join(', ')} }`
  }
  const globals = Object.entries(api).map(
    ([key, value]) => `globalThis[${JSON.stringify(key)}] = ${write(value, key, 0)}`,
  )
  return `'use strict';
{
const bridge = globalThis.__bridge
delete globalThis.__bridge
// timers here fire once
delete globalThis.setInterval
delete globalThis.clearInterval
${globals.join('\n')}
globalThis.__sandboxCall = (id, name, json) => {
  Promise.resolve()
    .then(() => {
      const called = globalThis[name]
      if (typeof called !== 'function') throw new Error(name + ' is not a function')
      return called(...bridge.decode(json))
    })
    .then((value) => bridge.call('result', id, true, value))
    .catch((error) => bridge.call('result', id, false, String(error?.message ?? error)))
}
}`
}

/** Runs a script that can only use the data and functions in `api`. */
export async function createSandbox(options: SandboxOptions): Promise<Sandbox> {
  const { kind, code, api, timeoutMs = 5000, memoryMb = 256 } = options
  const functions = new Map<string, HostFunction>()
  const pending = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const timers = new Map<number, ReturnType<typeof setTimeout>>()
  let lastId = 0
  let lastCall = 0

  const rejectAll = (message: string) => {
    for (const { reject } of pending.values()) reject(new Error(message))
    pending.clear()
  }
  /**
   * Calls a function in the virtual machine. If the machine is stopped because this takes too long, rejects all pending
   * calls, because it is unknown which of them caused the delay.
   */
  const callMachine = async (name: string, ...args: (string | number)[]) => {
    try {
      await vm.call(name, ...args)
    } finally {
      if (vm.ranOut) rejectAll(TOO_LONG)
    }
  }
  /** Calls a function whose result and errors don't matter. */
  const callWithoutWaiting = (name: string, ...args: (string | number)[]) =>
    void callMachine(name, ...args).catch(() => {})

  const ops: Partial<Record<string, HostFunction>> = {
    api(path, args) {
      const called = functions.get(String(path))
      if (!called) throw new Error(`No such function ${path}`)
      return called(...((args as unknown[] | null) ?? []))
    },
    result(id, ok, value) {
      const call = pending.get(id as number)
      pending.delete(id as number)
      if (ok) call?.resolve(value)
      else call?.reject(new Error(value === 'interrupted' ? TOO_LONG : String(value)))
    },
    console(_level, args) {
      console.log(`[${kind}]`, ...(args as unknown[]))
    },
    'timer.set'(ms) {
      const id = ++lastId
      const fire = () => {
        timers.delete(id)
        callWithoutWaiting('__timer', id)
      }
      timers.set(id, setTimeout(fire, Number(ms) || 0))
      return id
    },
    'timer.clear'(id) {
      clearTimeout(timers.get(id as number))
      timers.delete(id as number)
    },
  }

  const host = (op: string, json: string): string => {
    const run = Object.hasOwn(ops, op) && ops[op]
    if (!run) return encodeValue({ err: `${op} isn't available here` })
    try {
      const value = run(...(decodeValue(json) as unknown[]))
      if (!(value instanceof Promise)) return encodeValue({ ok: value ?? null })
      const id = ++lastId
      value.then(
        (result) => callWithoutWaiting('__settle', id, encodeValue({ ok: result ?? null })),
        (error) => callWithoutWaiting('__settle', id, encodeValue({ err: messageOf(error) })),
      )
      return encodeValue({ async: id })
    } catch (error) {
      return encodeValue({ err: messageOf(error) })
    }
  }

  const vm = await PageVm.create({ host, memoryMb, sliceTimeoutMs: timeoutMs })
  const dispose = () => {
    for (const timer of timers.values()) clearTimeout(timer)
    timers.clear()
    rejectAll(DISPOSED)
    vm.dispose()
  }
  try {
    await vm.evaluate(bridge, 'bridge.js')
    await vm.evaluate(createApiScript(api, functions), 'api.js')
    await vm.evaluate(code, kind === 'template' ? 'template.js' : 'code.js')
  } catch (error) {
    dispose()
    throw new Error(messageOf(error))
  }

  return {
    call: (name, ...args) =>
      new Promise((resolve, reject) => {
        const id = ++lastCall
        pending.set(id, { resolve, reject })
        callMachine('__sandboxCall', id, name, encodeValue(args)).catch((error) => {
          if (pending.delete(id)) reject(new Error(messageOf(error)))
        })
      }),
    dispose,
  }
}
