import type { QuickJSContext, QuickJSHandle, QuickJSRuntime, VmCallResult } from 'quickjs-emscripten-core'
import { UnhandledRejectionTracker } from './unhandled-rejections.ts'

export interface VmOptions {
  /**
   * Runs a function outside the virtual machine when a script calls `__hostCall(op, args)`. `args` is a JSON array, and
   * the result is JSON, too.
   */
  host(op: string, args: string): string
  /** Receives errors that `evaluate` and `call` don't report: rejected promises that the script doesn't handle. */
  onError?(error: VmError): void
  memoryMb?: number
  stackKb?: number
  /** Maximum duration of one `evaluate` or `call` in ms, including the promise jobs that it starts. */
  sliceTimeoutMs?: number
}

/**
 * A virtual machine that runs scripts from other people, such as plugins, without trusting them. It runs either on the
 * page's thread or in a worker.
 */
export interface Vm {
  /**
   * Whether the last `evaluate` or `call` was stopped because it took too long, even if the script has caught the
   * error.
   */
  readonly ranOut?: boolean
  evaluate(code: string, file: string): Promise<void>
  /** Calls a global function of the script. Returns its result if that is a string, otherwise an empty string. */
  call(name: string, ...args: (string | number)[]): Promise<string>
  /** Stops the running script. The machine can't run any scripts after that. */
  interrupt(): void
  dispose(): void
}

export class VmError extends Error {
  readonly vmStack?: string
  /** Whether the virtual machine itself has failed, and not only the script. It can't run scripts any more. */
  fatal = false
  constructor(message: string, vmStack?: string) {
    super(message)
    this.name = 'VmError'
    this.vmStack = vmStack
  }
}

export const CLOSED_MESSAGE = 'The plugin was closed'
export const STOPPED_MESSAGE = 'The plugin was stopped'
export const TIMEOUT_MESSAGE = 'The plugin took too long and was stopped'

/** Size of a page of WebAssembly memory. */
const PAGE_BYTES = 65536
const MAX_JOB_PASSES = 1000
const MAX_STACK_TEXT = 4000
/**
 * Maximum size of a script's stack. The interpreter also uses the page's own stack, which would overflow at about twice
 * this depth.
 */
const MAX_STACK_KB = 256

/**
 * How long after its time limit a script may still be interrupted in the usual way, in ms. That is only possible
 * between two steps of the script. If a single step takes longer, the whole machine is aborted.
 */
const ABORT_DELAY_MS = 200

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

/**
 * Limits a machine's memory. The interpreter's own limit doesn't work, because it counts allocations instead of bytes.
 */
function limitMemory(memory: WebAssembly.Memory, maxBytes: number) {
  memory.grow = (pages) => {
    if (memory.buffer.byteLength + pages * PAGE_BYTES > maxBytes) throw new RangeError('out of memory')
    return WebAssembly.Memory.prototype.grow.call(memory, pages)
  }
}

/**
 * A virtual machine on the page's thread. Each machine has a separate interpreter with separate memory. If a machine
 * fails, its memory is freed, and the other machines aren't affected.
 */
export class PageVm implements Vm {
  private readonly runtime: QuickJSRuntime
  private readonly context: QuickJSContext
  private readonly options: VmOptions
  private readonly rejections: UnhandledRejectionTracker
  private deadline = Number.POSITIVE_INFINITY
  private stopped = false
  private disposed = false
  ranOut = false
  /** Whether a script is running, or waiting for the result of a host function. */
  private isRunning = false
  /** Whether the interpreter itself has failed. It can't be used after that, not even to free its objects. */
  private hasFailed = false

  static async create(options: VmOptions): Promise<PageVm> {
    const { memoryMb = 256, stackKb = 1024 } = options
    const { createInterpreter } = await import('./interpreter.ts')
    let vm: PageVm | undefined
    const { module, table } = await createInterpreter(() => vm?.abortIfOverdue())
    const memory = module.getWasmMemory()
    limitMemory(memory, memoryMb * 2 ** 20)
    const runtime = module.newRuntime()
    runtime.setMaxStackSize(Math.min(stackKb, MAX_STACK_KB) * 1024)
    vm = new PageVm(runtime, options, memory, table)
    return vm
  }

  private constructor(
    runtime: QuickJSRuntime,
    options: VmOptions,
    memory: WebAssembly.Memory,
    table: WebAssembly.Table,
  ) {
    this.runtime = runtime
    this.options = options
    this.context = runtime.newContext()
    const { context } = this
    this.rejections = new UnhandledRejectionTracker(memory, table, runtime, context, () =>
      runtime.setInterruptHandler(() => {
        if (performance.now() > this.deadline) this.ranOut = true
        return this.stopped || this.ranOut
      }),
    )
    const hostCall = context.newFunction('__hostCall', (op, args) =>
      context.newString(this.answer(context.getString(op), args ? context.getString(args) : '[]')),
    )
    context.setProp(context.global, '__hostCall', hostCall)
    hostCall.dispose()
  }

  /**
   * Aborts the machine if a script is far over its time limit. This stops single steps that the interpreter can't
   * interrupt, such as a search in an endless array.
   */
  private abortIfOverdue() {
    if (!this.isRunning || performance.now() < this.deadline + ABORT_DELAY_MS) return
    this.ranOut = true
    this.hasFailed = true
    throw new VmError(TIMEOUT_MESSAGE)
  }

  private answer(op: string, args: string): string {
    try {
      return this.options.host(op, args)
    } catch (error) {
      const name = error instanceof Error && error.name !== 'Error' ? error.name : undefined
      return JSON.stringify({ err: messageOf(error), name })
    }
  }

  async evaluate(code: string, file: string): Promise<void> {
    await this.runWithLimits(() => this.context.evalCode(code, file, { type: 'global' }))
  }

  call(functionName: string, ...args: (string | number)[]): Promise<string> {
    return this.runWithLimits(() => {
      const { context } = this
      const given = args.map((each) =>
        typeof each === 'number' ? context.newNumber(each) : context.newString(String(each)),
      )
      const called = context.getProp(context.global, functionName)
      try {
        if (context.typeof(called) === 'function')
          return context.callFunction(called, context.undefined, ...given)
      } finally {
        for (const handle of [called, ...given]) handle.dispose()
      }
    })
  }

  private async runWithLimits(run: () => VmCallResult<QuickJSHandle> | undefined): Promise<string> {
    // a host function may call this method while the script that called it is still running: wait until that script has
    // finished
    while (this.isRunning) await null
    if (this.disposed) throw new VmError(CLOSED_MESSAGE)
    if (this.stopped) throw new VmError(STOPPED_MESSAGE)
    this.deadline = performance.now() + (this.options.sliceTimeoutMs ?? Number.POSITIVE_INFINITY)
    this.ranOut = false
    this.isRunning = true
    try {
      const result = run()
      const failed = result?.error && this.errorOf(result.error)
      const value = result && !result.error ? this.textOf(result.value) : ''
      this.runPromiseJobs()
      const unheard = this.rejections.takeReasons().map((reason) => this.errorOf(reason))
      // don't report unhandled rejections if the script was stopped, because the stop may have caused them
      if (!this.ranOut) for (const error of unheard) this.options.onError?.(error)
      if (failed) throw failed
      return value
    } catch (error) {
      if (error instanceof VmError && !this.hasFailed) throw error
      const message = this.hasFailed ? TIMEOUT_MESSAGE : messageOf(error)
      this.hasFailed = true
      this.stopped = true
      throw Object.assign(new VmError(message), { fatal: true })
    } finally {
      this.isRunning = false
      if (this.disposed) this.freeInterpreter()
    }
  }

  private textOf(value: QuickJSHandle): string {
    const text = this.context.typeof(value) === 'string' ? this.context.getString(value) : ''
    value.dispose()
    return text
  }

  private runPromiseJobs() {
    for (let pass = 0; pass < MAX_JOB_PASSES && !this.disposed; pass++) {
      const ran = this.runtime.executePendingJobs()
      if (ran.error) {
        const error = this.errorOf(ran.error)
        if (this.stopped) throw error
        this.options.onError?.(error)
      } else if (ran.value === 0) return
      // Stop at the time limit: promise jobs that keep creating new ones would otherwise block the page for all passes.
      // The remaining jobs run with the next `evaluate` or `call`.
      if (this.ranOut) return
    }
  }

  private errorOf(thrown: QuickJSHandle): VmError {
    const { context } = this
    const read = (key: string) => this.textOf(context.getProp(thrown, key)) || undefined
    try {
      if (context.typeof(thrown) !== 'object') return new VmError(String(context.dump(thrown)))
      const message = read('message') ?? context.getString(thrown)
      if (message === 'interrupted') {
        if (this.stopped) return new VmError(STOPPED_MESSAGE)
        if (this.ranOut) return new VmError(TIMEOUT_MESSAGE)
      }
      const name = read('name')
      const stack = read('stack')?.slice(0, MAX_STACK_TEXT)
      return new VmError(name && name !== 'Error' ? `${name}: ${message}` : message, stack)
    } finally {
      thrown.dispose()
    }
  }

  interrupt(): void {
    this.stopped = true
  }

  dispose(): void {
    if (this.disposed) return
    this.disposed = true
    this.stopped = true
    if (!this.isRunning) this.freeInterpreter()
  }

  private freeInterpreter() {
    if (this.hasFailed) return
    try {
      this.rejections.dispose()
      this.context.dispose()
      this.runtime.dispose()
    } catch {
      // this error doesn't matter, because the machine's whole memory is freed anyway
    }
  }
}
