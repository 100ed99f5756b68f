import { STOPPED_MESSAGE, type Vm, VmError, type VmOptions } from './page-vm.ts'

export type ToWorker =
  | { t: 'init'; sab: SharedArrayBuffer }
  | { t: 'eval'; id: number; code: string; filename: string }
  | { t: 'call'; id: number; fn: string; args: (string | number)[] }
export type FromWorker =
  | { t: 'done'; id: number; result?: string }
  | { t: 'fail'; id: number; message: string; stack?: string }
  | { t: 'host'; op: string; args?: string }
  | { t: 'more' }
  | { t: 'error'; message: string; stack?: string }

/** The members of a worker that `WorkerVm` uses. Tests replace the worker by a thread of Node.js. */
export interface WorkerLike {
  postMessage(message: ToWorker): void
  onmessage: ((event: MessageEvent<FromWorker>) => void) | null
  onerror: ((event: ErrorEvent) => void) | null
  terminate(): void
}

/** Maximum number of bytes of a result that are sent to the worker at once. */
export const MAX_PART_BYTES = 2 ** 20
/**
 * Size of the header in the memory shared with the worker. It contains two numbers. The first says whether a part of a
 * result is ready: 0 for no, 1 for the last part, 2 if more parts follow. The second is the length of the part.
 */
const HEADER_BYTES = 8

const startWorker = (): WorkerLike =>
  new Worker(new URL('./plugin-worker.ts', import.meta.url), {
    type: 'module',
    name: 'Plugin (developer VM)',
  })

/**
 * A virtual machine in which developers run their own plugins. It is a worker, so the browser's debugger can pause the
 * plugin. When the plugin calls a function of the page, the worker blocks on shared memory until the result is there.
 * The call therefore returns directly, as in `PageVm`. There are no limits of time or memory; only `interrupt` stops a
 * script.
 */
export class WorkerVm implements Vm {
  private readonly worker: WorkerLike
  private readonly options: VmOptions
  private readonly header: Int32Array
  private readonly data: Uint8Array
  private readonly waiting = new Map<number, { resolve(text: string): void; reject(error: VmError): void }>()
  private lastId = 0
  /** The rest of the current result, which the script hasn't received yet. */
  private answer = new Uint8Array()
  private ended = false

  static create(options: VmOptions, start = startWorker): WorkerVm {
    if (typeof SharedArrayBuffer === 'undefined' || globalThis.crossOriginIsolated === false)
      throw new Error('The developer VM needs a cross-origin isolated view')
    return new WorkerVm(options, start())
  }

  private constructor(options: VmOptions, worker: WorkerLike) {
    this.options = options
    this.worker = worker
    const sab = new SharedArrayBuffer(HEADER_BYTES + MAX_PART_BYTES)
    this.header = new Int32Array(sab, 0, 2)
    this.data = new Uint8Array(sab, HEADER_BYTES)
    worker.onmessage = ({ data }) => this.handleMessage(data)
    worker.onerror = ({ message }) => this.options.onError?.(new VmError(message))
    worker.postMessage({ t: 'init', sab })
  }

  async evaluate(code: string, file: string): Promise<void> {
    await this.ask((id) => ({ t: 'eval', id, code, filename: file }))
  }

  call(fn: string, ...args: (string | number)[]): Promise<string> {
    return this.ask((id) => ({ t: 'call', id, fn, args }))
  }

  private ask(message: (id: number) => ToWorker): Promise<string> {
    if (this.ended) return Promise.reject(new VmError(STOPPED_MESSAGE))
    const id = ++this.lastId
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve, reject })
      this.worker.postMessage(message(id))
    })
  }

  private handleMessage(message: FromWorker) {
    if (this.ended) return
    if (message.t === 'host') {
      this.answer = new TextEncoder().encode(this.callHost(message.op, message.args ?? '[]'))
      this.send()
    } else if (message.t === 'more') this.send()
    else if (message.t === 'error') this.options.onError?.(new VmError(message.message, message.stack))
    else {
      const call = this.waiting.get(message.id)
      this.waiting.delete(message.id)
      if (message.t === 'done') call?.resolve(message.result ?? '')
      else call?.reject(new VmError(message.message, message.stack))
    }
  }

  private callHost(op: string, args: string): string {
    try {
      return this.options.host(op, args)
    } catch (error) {
      return JSON.stringify({ err: error instanceof Error ? error.message : String(error) })
    }
  }

  private send() {
    const piece = this.answer.subarray(0, MAX_PART_BYTES)
    this.answer = this.answer.subarray(MAX_PART_BYTES)
    this.data.set(piece)
    Atomics.store(this.header, 1, piece.length)
    Atomics.store(this.header, 0, this.answer.length > 0 ? 2 : 1)
    Atomics.notify(this.header, 0)
  }

  interrupt(): void {
    this.dispose()
  }

  dispose(): void {
    if (this.ended) return
    this.ended = true
    this.worker.terminate()
    for (const { reject } of this.waiting.values()) reject(new VmError(STOPPED_MESSAGE))
    this.waiting.clear()
  }
}
