import { loadAssets, type ModuleAssets } from './assets.ts'
import { ABI_VERSION, createModule, type EngineModule, snakeCase } from './module.ts'

/** Inputs up to this size share one reused area of the module's memory. */
const SHARED_INPUT = 1 << 20
const FIRST_SCRATCH = 1 << 14
const HINT = 'rebuild the application'

type Export = (...args: unknown[]) => unknown

/** The module's functions by name, and the way bytes get into its memory. */
export class EngineExports {
  #table = new Map<string, Export>()
  /** The same by the names that pages use. */
  #calls = new Map<string, Export>()
  scratch = 0
  scratchSize = 0

  constructor(readonly module: EngineModule) {}

  fn(name: string): Export {
    let found = this.#table.get(name)
    if (!found) {
      found = this.module[`_engine_${name}`] as Export | undefined
      if (!found) throw new Error(`engine: the module has no engine_${name}: ${HINT}`)
      this.#table.set(name, found)
    }
    return found
  }

  call(name: string, ...args: unknown[]): unknown {
    let run = this.#calls.get(name)
    if (!run) this.#calls.set(name, (run = this.fn(snakeCase(name))))
    return run(...args)
  }

  /** Copies byte arrays into the module; `run` gets an address and a length for each. */
  withBytes<T>(inputs: readonly Uint8Array[], run: (pairs: number[]) => T): T {
    const total = inputs.reduce((sum, input) => sum + padded(input.length), 0)
    const own = total > SHARED_INPUT
    const base = own ? this.#alloc(total) : this.#room(total)
    try {
      const pairs: number[] = []
      let at = base
      // taken anew each time: the memory may have grown
      const memory = this.module.HEAPU8
      for (const input of inputs) {
        memory.set(input, at)
        pairs.push(at, input.length)
        at += padded(input.length)
      }
      return run(pairs)
    } finally {
      if (own) this.fn('free')(base)
    }
  }

  #room(total: number): number {
    if (this.scratch && total <= this.scratchSize) return this.scratch
    let size = Math.max(2 * this.scratchSize, FIRST_SCRATCH)
    while (size < total) size *= 2
    if (this.scratch) this.fn('free')(this.scratch)
    this.scratch = 0
    this.scratchSize = 0
    this.scratch = this.#alloc(size)
    this.scratchSize = size
    return this.scratch
  }

  #alloc(size: number): number {
    const address = (this.fn('alloc')(size) as number) >>> 0
    if (!address) throw new Error('engine: out of memory')
    return address
  }

  lastError(): string {
    return this.fn('last_error')() as string
  }
}

const padded = (length: number) => (length + 7) & ~7

let loading: Promise<EngineExports> | null = null
export let lastAbort: { what: string; memoryBytes: number } | null = null
const abortListeners = new Set<(what: string, memoryBytes: number) => void>()

/** Hears when the module can't go on: all its engines are dead then. */
export function onEngineAbort(listener: (what: string, memoryBytes: number) => void): () => void {
  abortListeners.add(listener)
  return () => abortListeners.delete(listener)
}

/** The page's one module. A failed load is forgotten, so that the next call tries again. */
export function loadEngine(options: { assets?: () => Promise<ModuleAssets> } = {}): Promise<EngineExports> {
  loading ??= start(options.assets ?? loadAssets).catch((error) => {
    loading = null
    throw error
  })
  return loading
}

async function start(assets: () => Promise<ModuleAssets>): Promise<EngineExports> {
  const module = await createModule(await assets())
  module.onAbort = (what, memoryBytes) => {
    lastAbort = { what, memoryBytes }
    loading = null
    for (const listener of [...abortListeners]) listener(what, memoryBytes)
  }
  const exports = new EngineExports(module)
  const version = exports.fn('abi_version')()
  if (version !== ABI_VERSION) throw new Error(`engine: ABI ${version}, expected ${ABI_VERSION}: ${HINT}`)
  return exports
}
