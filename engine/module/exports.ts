import { loadAssets, type ModuleAssets } from './assets.ts'
import { ABI_VERSION, createModule, type EngineModule, snakeCase } from './module.ts'

/**
 * Inputs up to this size, in bytes, share one reused area of the module's memory. Larger ones get their own block,
 * which is freed after the call.
 */
const MAX_SHARED_INPUT_BYTES = 1 << 20
const MIN_SCRATCH_BYTES = 1 << 14
const REBUILD_HINT = 'rebuild the application'

type Export = (...args: unknown[]) => unknown

/** The functions that the engine module exports, and a way to copy bytes into its memory. */
export class EngineExports {
  #table = new Map<string, Export>()
  /** The exported functions by their names in camel case, as pages call them. `#table` has them in snake case. */
  #calls = new Map<string, Export>()
  scratch = 0
  scratchSize = 0

  constructor(readonly module: EngineModule) {}

  getFunction(name: string): Export {
    let found = this.#table.get(name)
    if (!found) {
      found = this.module[`_engine_${name}`] as Export | undefined
      if (!found) throw new Error(`engine: the module has no engine_${name}: ${REBUILD_HINT}`)
      this.#table.set(name, found)
    }
    return found
  }

  call(name: string, ...args: unknown[]): unknown {
    let run = this.#calls.get(name)
    if (!run) this.#calls.set(name, (run = this.getFunction(snakeCase(name))))
    return run(...args)
  }

  /** Copies byte arrays into the module's memory. `run` receives an address and a length for each array. */
  withBytes<T>(inputs: readonly Uint8Array[], run: (pairs: number[]) => T): T {
    const total = inputs.reduce((sum, input) => sum + alignedLength(input.length), 0)
    const own = total > MAX_SHARED_INPUT_BYTES
    const base = own ? this.#alloc(total) : this.#room(total)
    try {
      const pairs: number[] = []
      let at = base
      // Read only now, after the memory was allocated: when the module's memory grows, earlier views of it become
      // invalid.
      const memory = this.module.HEAPU8
      for (const input of inputs) {
        memory.set(input, at)
        pairs.push(at, input.length)
        at += alignedLength(input.length)
      }
      return run(pairs)
    } finally {
      if (own) this.getFunction('free')(base)
    }
  }

  #room(total: number): number {
    if (this.scratch && total <= this.scratchSize) return this.scratch
    let size = Math.max(2 * this.scratchSize, MIN_SCRATCH_BYTES)
    while (size < total) size *= 2
    if (this.scratch) this.getFunction('free')(this.scratch)
    this.scratch = 0
    this.scratchSize = 0
    this.scratch = this.#alloc(size)
    this.scratchSize = size
    return this.scratch
  }

  #alloc(size: number): number {
    const address = (this.getFunction('alloc')(size) as number) >>> 0
    if (!address) throw new Error('engine: out of memory')
    return address
  }

  lastError(): string {
    return this.getFunction('last_error')() as string
  }
}

const alignedLength = (length: number) => (length + 7) & ~7

let loading: Promise<EngineExports> | null = null
export let lastAbort: { what: string; memoryBytes: number } | null = null
const abortListeners = new Set<(what: string, memoryBytes: number) => void>()

/**
 * Registers a listener for a crash of the module, which ends all of its engines. Returns a function that removes the
 * listener.
 */
export function onEngineAbort(listener: (what: string, memoryBytes: number) => void): () => void {
  abortListeners.add(listener)
  return () => abortListeners.delete(listener)
}

/**
 * Loads the engine module. There is only one per page, so later calls return the same module. If loading has failed,
 * the next call tries again.
 */
export function loadEngine(options: { assets?: () => Promise<ModuleAssets> } = {}): Promise<EngineExports> {
  loading ??= createExports(options.assets ?? loadAssets).catch((error) => {
    loading = null
    throw error
  })
  return loading
}

async function createExports(getAssets: () => Promise<ModuleAssets>): Promise<EngineExports> {
  const module = await createModule(await getAssets())
  module.onAbort = (what, memoryBytes) => {
    lastAbort = { what, memoryBytes }
    loading = null
    for (const listener of [...abortListeners]) listener(what, memoryBytes)
  }
  const exports = new EngineExports(module)
  const version = exports.getFunction('abi_version')()
  if (version !== ABI_VERSION)
    throw new Error(`engine: ABI ${version}, expected ${ABI_VERSION}: ${REBUILD_HINT}`)
  return exports
}
