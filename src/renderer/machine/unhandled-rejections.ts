import type { QuickJSContext, QuickJSHandle, QuickJSRuntime } from 'quickjs-emscripten-core'

/**
 * A WebAssembly module that imports a function and exports it again with typed parameters: i32, i64, i64, i32 and i32.
 * A JavaScript function has to pass through this module, because the interpreter's function table accepts only
 * functions with WebAssembly types.
 */
const TYPED_FUNCTION_MODULE = new Uint8Array([
  ...[0, 0x61, 0x73, 0x6d, 1, 0, 0, 0],
  ...[1, 9, 1, 0x60, 5, 0x7f, 0x7e, 0x7e, 0x7f, 0x7f, 0],
  ...[2, 7, 1, 1, 0x61, 1, 0x61, 0, 0],
  ...[7, 5, 1, 1, 0x61, 0, 0],
])
/**
 * How much of the interpreter's runtime record is searched for its handlers, in words of 4 bytes. The record is a part
 * of the interpreter's memory.
 */
const RECORD_WORDS = 256
/**
 * Distance from the interrupt handler to the handler for rejections in the runtime record, in words. The word between
 * them belongs to the interrupt handler.
 */
const REJECTION_HANDLER_OFFSET = 2

/**
 * Collects the promise rejections that a script doesn't handle. The interpreter can report them to a handler, but its
 * JavaScript library has no function to set one. So this class adds a handler to the interpreter's function table, and
 * writes the handler's index into the interpreter's runtime record.
 */
export class UnhandledRejectionTracker {
  /** The reasons of the rejections, by the memory address of the promise. */
  private readonly reasons = new Map<bigint, QuickJSHandle>()
  /**
   * Creates handles for arbitrary values: `handleOf` briefly lets this handle refer to the value, and duplicates it.
   */
  private readonly any: QuickJSHandle
  private readonly memory: WebAssembly.Memory

  /**
   * `setInterruptHandler` sets the interpreter's interrupt handler. The constructor compares the runtime record before
   * and after this call, to find the place where the record stores its handlers.
   */
  constructor(
    memory: WebAssembly.Memory,
    table: WebAssembly.Table,
    runtime: QuickJSRuntime,
    context: QuickJSContext,
    setInterruptHandler: () => void,
  ) {
    this.memory = memory
    this.any = context.newNumber(0)
    const record = () => new Int32Array(memory.buffer, runtime['rt'].value, RECORD_WORDS)
    const before = record().slice()
    setInterruptHandler()
    const handler = record().findIndex((word, i) => word !== before[i])
    const a = (_context: number, promise: bigint, reason: bigint, handled: number) => {
      this.reasons.get(promise)?.dispose()
      if (handled) this.reasons.delete(promise)
      else this.reasons.set(promise, this.handleOf(reason))
    }
    const { exports } = new WebAssembly.Instance(new WebAssembly.Module(TYPED_FUNCTION_MODULE), { a: { a } })
    const place = table.grow(1)
    table.set(place, exports.a)
    record()[handler + REJECTION_HANDLER_OFFSET] = place
  }

  private handleOf(value: bigint): QuickJSHandle {
    const place = new BigInt64Array(this.memory.buffer, this.any.value, 1)
    const [number] = place
    place[0] = value
    const handle = this.any.dup()
    // creating the handle may have replaced the memory's buffer, so a new view is needed
    new BigInt64Array(this.memory.buffer, this.any.value, 1)[0] = number
    return handle
  }

  /** Returns the reasons of all unhandled rejections since the last call. The caller must dispose of them. */
  takeReasons(): QuickJSHandle[] {
    const reasons = [...this.reasons.values()]
    this.reasons.clear()
    return reasons
  }

  dispose(): void {
    for (const handle of [this.any, ...this.takeReasons()]) handle.dispose()
  }
}
