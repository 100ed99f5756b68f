import type { QuickJSContext, QuickJSHandle, QuickJSRuntime, VmCallResult } from 'quickjs-emscripten-core'
import { Rejections } from './rejections.ts'

export interface VmOptions {
  /** Answers a script's `__hostCall`; `args` is the JSON of a list, and so is what it answers. */
  host(op: string, args: string): string
  /** Hears what no call of the machine reports: promises that fail while nobody waits for them. */
  onError?(error: VmError): void
  memoryMb?: number
  stackKb?: number
  /** The longest that one evaluation or call may take, its promise jobs included. */
  sliceTimeoutMs?: number
}

/** What runs other people's scripts, wherever it does. */
export interface Vm {
  /** Whether the last slice was cut for its length, wherever in it that was. */
  readonly ranOut?: boolean
  evaluate(code: string, file: string): Promise<void>
  /** Calls a global function and answers its text; empty when there is none. */
  call(name: string, ...args: (string | number)[]): Promise<string>
  /** Ends what runs; everything after it is refused. */
  interrupt(): void
  dispose(): void
}

export class VmError extends Error {
  readonly vmStack?: string
  /** The machine itself broke down: nothing runs in it any more. */
  fatal = false
  constructor(message: string, vmStack?: string) {
    super(message)
    this.name = 'VmError'
    this.vmStack = vmStack
  }
}

export const CLOSED = 'The plugin was closed'
export const STOPPED = 'The plugin was stopped'
export const TOO_LONG = 'The plugin took too long and was stopped'

/** Of a module's memory. */
const PAGE_BYTES = 65536
const MAX_JOB_PASSES = 1000
const MAX_STACK_TEXT = 4000
/** The interpreter's calls lie on the page's own stack too, which ends at about twice this depth. */
const MAX_STACK_KB = 256

/** A script between two steps ends in order; within one, a moment later, its machine breaks off. */
const BREAK_AFTER_MS = 200

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

/** The interpreter's own limit counts how often it took memory, not how much. */
function limitMemory(memory: WebAssembly.Memory, bytes: number) {
  memory.grow = (pages) => {
    if (memory.buffer.byteLength + pages * PAGE_BYTES > bytes) throw new RangeError('out of memory')
    return WebAssembly.Memory.prototype.grow.call(memory, pages)
  }
}

/**
 * An interpreter on the page's thread. Each machine has an instance and so a memory of its own: one that breaks down
 * takes no other with it, and the page gets all its memory back.
 */
export class PageVm implements Vm {
  private readonly runtime: QuickJSRuntime
  private readonly context: QuickJSContext
  private readonly options: VmOptions
  private readonly rejections: Rejections
  private deadline = Number.POSITIVE_INFINITY
  private stopped = false
  private disposed = false
  ranOut = false
  /** Whether a script is on the stack. */
  private inside = false
  /** The interpreter itself failed; nothing of it may be touched again. */
  private broken = false

  static async create(options: VmOptions): Promise<PageVm> {
    const { memoryMb = 256, stackKb = 1024 } = options
    const { newInterpreter } = await import('./interpreter.ts')
    let vm: PageVm | undefined
    const { module, table } = await newInterpreter(() => vm?.breakOff())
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
    this.rejections = new Rejections(memory, table, runtime, context, () =>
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

  /** Ends what the interpreter itself never comes back from, such as the search in a list without an end. */
  private breakOff() {
    if (!this.inside || performance.now() < this.deadline + BREAK_AFTER_MS) return
    this.ranOut = true
    this.broken = true
    throw new VmError(TOO_LONG)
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
    await this.slice(() => this.context.evalCode(code, file, { type: 'global' }))
  }

  call(name: string, ...args: (string | number)[]): Promise<string> {
    return this.slice(() => {
      const { context } = this
      const given = args.map((each) =>
        typeof each === 'number' ? context.newNumber(each) : context.newString(String(each)),
      )
      const called = context.getProp(context.global, name)
      try {
        if (context.typeof(called) === 'function')
          return context.callFunction(called, context.undefined, ...given)
      } finally {
        for (const handle of [called, ...given]) handle.dispose()
      }
    })
  }

  private async slice(run: () => VmCallResult<QuickJSHandle> | undefined): Promise<string> {
    // a host function may ask for a call while a script waits for its answer
    while (this.inside) await null
    if (this.disposed) throw new VmError(CLOSED)
    if (this.stopped) throw new VmError(STOPPED)
    this.deadline = performance.now() + (this.options.sliceTimeoutMs ?? Number.POSITIVE_INFINITY)
    this.ranOut = false
    this.inside = true
    try {
      const result = run()
      const failed = result?.error && this.errorOf(result.error)
      const value = result && !result.error ? this.textOf(result.value) : ''
      this.runJobs()
      const unheard = this.rejections.take().map((reason) => this.errorOf(reason))
      // what a cut leaves behind is no fault of the script's
      if (!this.ranOut) for (const error of unheard) this.options.onError?.(error)
      if (failed) throw failed
      return value
    } catch (error) {
      if (error instanceof VmError && !this.broken) throw error
      const message = this.broken ? TOO_LONG : messageOf(error)
      this.broken = true
      this.stopped = true
      throw Object.assign(new VmError(message), { fatal: true })
    } finally {
      this.inside = false
      if (this.disposed) this.free()
    }
  }

  private textOf(value: QuickJSHandle): string {
    const text = this.context.typeof(value) === 'string' ? this.context.getString(value) : ''
    value.dispose()
    return text
  }

  private runJobs() {
    for (let pass = 0; pass < MAX_JOB_PASSES && !this.disposed; pass++) {
      const ran = this.runtime.executePendingJobs()
      if (ran.error) {
        const error = this.errorOf(ran.error)
        if (this.stopped) throw error
        this.options.onError?.(error)
      } else if (ran.value === 0) return
      // jobs that beget jobs would hold the page for all passes; those left run with the next slice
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
        if (this.stopped) return new VmError(STOPPED)
        if (this.ranOut) return new VmError(TOO_LONG)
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
    if (!this.inside) this.free()
  }

  private free() {
    if (this.broken) return
    try {
      this.rejections.dispose()
      this.context.dispose()
      this.runtime.dispose()
    } catch {
      // its instance goes with it
    }
  }
}
