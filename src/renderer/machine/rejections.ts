import type { QuickJSContext, QuickJSHandle, QuickJSRuntime } from 'quickjs-emscripten-core'

/** A module that hands back the function it gets, as one of (i32, i64, i64, i32, i32). */
const TYPED = new Uint8Array([
  ...[0, 0x61, 0x73, 0x6d, 1, 0, 0, 0],
  ...[1, 9, 1, 0x60, 5, 0x7f, 0x7e, 0x7e, 0x7f, 0x7f, 0],
  ...[2, 7, 1, 1, 0x61, 1, 0x61, 0, 0],
  ...[7, 5, 1, 1, 0x61, 0, 0],
])
/** As much of the interpreter's record of a runtime as holds its handlers, in words of 4 bytes. */
const RECORD = 256
/** From the interrupt handler's word to that of the function for rejections: what goes with the first lies between. */
const NEXT = 2

/**
 * Promises that failed while nobody waited for them. The interpreter tells its host of them, but its wrapper has no call
 * to ask for it: a function of our own joins the interpreter's table, and its number the record of the runtime.
 */
export class Rejections {
  /** By where the promises lie. */
  private readonly reasons = new Map<bigint, QuickJSHandle>()
  /** A handle whose value is written makes handles of any value. */
  private readonly any: QuickJSHandle
  private readonly memory: WebAssembly.Memory

  /** `setInterruptHandler` shows where in the record that handler lies. */
  constructor(
    memory: WebAssembly.Memory,
    table: WebAssembly.Table,
    runtime: QuickJSRuntime,
    context: QuickJSContext,
    setInterruptHandler: () => void,
  ) {
    this.memory = memory
    this.any = context.newNumber(0)
    const record = () => new Int32Array(memory.buffer, runtime['rt'].value, RECORD)
    const before = record().slice()
    setInterruptHandler()
    const handler = record().findIndex((word, i) => word !== before[i])
    const a = (_context: number, promise: bigint, reason: bigint, handled: number) => {
      this.reasons.get(promise)?.dispose()
      if (handled) this.reasons.delete(promise)
      else this.reasons.set(promise, this.handleOf(reason))
    }
    const { exports } = new WebAssembly.Instance(new WebAssembly.Module(TYPED), { a: { a } })
    const place = table.grow(1)
    table.set(place, exports.a)
    record()[handler + NEXT] = place
  }

  private handleOf(value: bigint): QuickJSHandle {
    const place = new BigInt64Array(this.memory.buffer, this.any.value, 1)
    const [number] = place
    place[0] = value
    const handle = this.any.dup()
    // making it may have moved the memory
    new BigInt64Array(this.memory.buffer, this.any.value, 1)[0] = number
    return handle
  }

  /** Why they failed, each once. Whoever takes them disposes of them. */
  take(): QuickJSHandle[] {
    const reasons = [...this.reasons.values()]
    this.reasons.clear()
    return reasons
  }

  dispose(): void {
    for (const handle of [this.any, ...this.take()]) handle.dispose()
  }
}
