/** Keeps only one model loaded at a time, because each needs more than a gigabyte of memory. */

export type Provider = 'webgpu' | 'wasm'

export interface Backend<Session> {
  /** Whether the browser can use a graphics card. */
  hasGpu(): Promise<boolean>
  /** Loads a model. `providers` says where it can run, in order of preference. */
  open(key: string, providers: readonly Provider[]): Promise<Session>
  release(session: Session): Promise<void>
  log(message: string): void
}

interface Live<Session> {
  key: string
  session: Session
  gpu: boolean
}

/**
 * Keeps the last model loaded and runs it on the graphics card, if there is one. If a model fails there, it runs on the
 * processor.
 */
export class SessionCache<Session> {
  readonly #backend: Backend<Session>
  readonly #cpuOnly: (key: string) => boolean
  readonly #gpuFailed = new Set<string>()
  #live: Live<Session> | null = null
  #gpu: Promise<boolean> | null = null

  constructor(backend: Backend<Session>, options: { cpuOnly?: (key: string) => boolean } = {}) {
    this.#backend = backend
    this.#cpuOnly = options.cpuOnly ?? (() => false)
  }

  get liveProvider(): Provider | null {
    return this.#live && (this.#live.gpu ? 'webgpu' : 'wasm')
  }

  async run<Result>(key: string, work: (session: Session) => Promise<Result>): Promise<Result> {
    const { session, gpu } = await this.#open(key)
    try {
      return await work(session)
    } catch (error) {
      if (!gpu) throw error
      const reason = String((error as Error)?.message ?? error).slice(0, 160)
      this.#backend.log(`${key} failed on WebGPU (${reason}), so it runs again on wasm`)
      this.#gpuFailed.add(key)
      await this.releaseModel()
      return work((await this.#open(key)).session)
    }
  }

  async session(key: string): Promise<Session> {
    return (await this.#open(key)).session
  }

  async releaseModel(): Promise<void> {
    const live = this.#live
    this.#live = null
    if (live) await this.#backend.release(live.session).catch(() => {})
  }

  async #open(key: string): Promise<Live<Session>> {
    if (this.#live?.key === key) return this.#live
    await this.releaseModel()
    if (!this.#gpuFailed.has(key) && !this.#cpuOnly(key) && (await this.#hasGpu())) {
      try {
        const session = await this.#backend.open(key, ['webgpu', 'wasm'])
        this.#backend.log(`${key} on WebGPU`)
        return (this.#live = { key, session, gpu: true })
      } catch {
        this.#gpuFailed.add(key)
      }
    }
    const session = await this.#backend.open(key, ['wasm'])
    this.#backend.log(`${key} on wasm`)
    return (this.#live = { key, session, gpu: false })
  }

  #hasGpu(): Promise<boolean> {
    this.#gpu ??= this.#backend.hasGpu().catch(() => false)
    return this.#gpu
  }
}
