import type { FromWorker, ToWorker } from './worker-vm.ts'

// The worker in which `WorkerVm` runs a plugin. It imports nothing, and removes everything from its global object with
// which the plugin could reach the network or stored data.

interface Scope extends Record<string, unknown> {
  postMessage(message: FromWorker): void
  addEventListener(name: 'message', listener: (event: MessageEvent<ToWorker>) => void): void
  addEventListener(name: 'error', listener: (event: ErrorEvent) => void): void
  addEventListener(name: 'unhandledrejection', listener: (event: PromiseRejectionEvent) => void): void
}
const scope = globalThis as unknown as Scope
const post = scope.postMessage.bind(scope)

const REMOVED_GLOBALS = [
  'fetch',
  'XMLHttpRequest',
  'WebSocket',
  'EventSource',
  'importScripts',
  'Worker',
  'SharedWorker',
  'indexedDB',
  'caches',
  'WebTransport',
  'BroadcastChannel',
  'navigator',
]

let header: Int32Array | undefined
let data: Uint8Array = new Uint8Array()

/** Calls a function of the page, and blocks the worker until the result has arrived. */
function callHostBlocking(op: string, args?: string): string {
  if (!header) throw new Error("The developer VM isn't ready")
  const decoder = new TextDecoder()
  let text = ''
  Atomics.store(header, 0, 0)
  post({ t: 'host', op, args })
  for (;;) {
    Atomics.wait(header, 0, 0)
    const state = Atomics.load(header, 0)
    if (state === 0) continue
    // long results arrive in several parts, and a character can be split between two of them
    text += decoder.decode(data.slice(0, Atomics.load(header, 1)), { stream: state === 2 })
    if (state === 1) return text
    Atomics.store(header, 0, 0)
    post({ t: 'more' })
  }
}

function removeUnsafeGlobals() {
  for (const name of REMOVED_GLOBALS) {
    for (let owner: object | null = scope; owner; owner = Object.getPrototypeOf(owner))
      if (Object.hasOwn(owner, name)) Reflect.deleteProperty(owner, name)
    // keep the property writable: plugins get their own `fetch`, which sends its requests through the page
    Reflect.defineProperty(scope, name, { value: undefined, writable: true, configurable: false })
  }
}

function describeError(error: unknown): { message: string; stack?: string } {
  if (typeof error !== 'object' || error === null || !('message' in error)) return { message: String(error) }
  const { name, message, stack } = error as Error
  return { message: name && name !== 'Error' ? `${name}: ${message}` : message, stack }
}

function callOrEvaluate(message: Exclude<ToWorker, { t: 'init' }>): string {
  if (message.t === 'call') {
    const called = scope[message.fn]
    const result = typeof called === 'function' ? called(...message.args) : ''
    return typeof result === 'string' ? result : ''
  }
  const file = (message.filename || 'code.js').replace(/[^\w./:-]/g, '_')
  // biome-ignore lint/security/noGlobalEval: running a developer's own plugin is what this worker is for
  const evaluate = eval
  evaluate(`${message.code}\n//# sourceURL=${file}`)
  return ''
}

scope.addEventListener('message', ({ data: message }) => {
  if (message.t === 'init') {
    if (header) return
    header = new Int32Array(message.sab, 0, 2)
    data = new Uint8Array(message.sab, 8)
    scope.__hostCall = callHostBlocking
    removeUnsafeGlobals()
    return
  }
  try {
    post({ t: 'done', id: message.id, result: callOrEvaluate(message) })
  } catch (error) {
    post({ t: 'fail', id: message.id, ...describeError(error) })
  }
})
scope.addEventListener('error', (event) =>
  post({ t: 'error', ...describeError(event.error ?? event.message) }),
)
scope.addEventListener('unhandledrejection', (event) => post({ t: 'error', ...describeError(event.reason) }))
