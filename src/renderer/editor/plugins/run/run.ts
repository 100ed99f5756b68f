import type { PluginManifest } from '../../../../shared/plugins/manifest.ts'
import bridge from '../../../machine/bridge.js?raw'
import { decodeValue, encodeValue, type NodeHandle } from '../../../machine/codec.ts'
import {
  CLOSED,
  PageVm,
  STOPPED,
  TOO_LONG,
  type Vm,
  VmError,
  type VmOptions,
} from '../../../machine/page-vm.ts'
import { interfaceScript } from '../interface/script.ts'
import type { CodeBlock, Events } from '../interface/vuzir.d.ts'
import { codeRefusal } from './code.ts'
import { type RunEngine, WriteSlice } from './write-slice.ts'

export interface RunSpec {
  /** Under which the plugin keeps its data. */
  pluginId: string
  name: string
  code: string
  /** Pages of its window, by key; the only one under the empty key. */
  ui: Readonly<Record<string, string>>
  manifest: PluginManifest
  development: boolean
  /** Runs where the browser's debugger can stop. */
  developerVm?: boolean
  /** In "dev" it may write nothing but what Dev Mode is for. */
  editorType: 'vuzir' | 'dev'
  /** "inspect": its window stands in Dev Mode's panel. "codegen": it works in the background. */
  mode?: 'default' | 'inspect' | 'codegen'
  command?: string
  parameters?: Record<string, unknown>
  /** They come later, by `submitParameters`. */
  awaitParameters?: boolean
}

/** What the interface's calls do, by their names. They get what the plugin gave, decoded. */
export type Ops = Partial<Record<string, (...args: never[]) => unknown>>

export interface RunEnvironment {
  engine: RunEngine
  /** The operations on the document, windows and so on; those of the run itself are its own. */
  ops(run: PluginRun): Ops
  /** What the person should hear. */
  tell(notice: { kind: 'message' | 'failed' | 'too-long'; text: string }): void
  log(level: string, ...values: unknown[]): void
  /** Comes before the plugin's own code. */
  begin?(run: PluginRun): Promise<void>
  /** Tells the run what happens in the editor, until what it answers is called. */
  follow?(run: PluginRun): () => void
  /** It does what somebody asked for. */
  working?(run: PluginRun): void
  /** Whether it has a window. */
  shows?(run: PluginRun): boolean
  onEnd?(run: PluginRun): void
  sliceTimeoutMs?: number
  createVm?(options: VmOptions): Promise<Vm>
}

type Generated = { result: readonly CodeBlock[] | null; error?: string }
type Suggested = {
  suggestions?: readonly { name: string; data?: unknown }[]
  error?: string
  loading?: string
}

const SLICE_TIMEOUT_MS = 5000
/** For what a plugin still does when it's closed. */
const CLOSE_GRACE_MS = 1000
const GENERATE_TIMEOUT_MS = 3000
const LEAST_INTERVAL_MS = 4
/** After so much work without a break the page gets a turn, and after a long stretch enough time to be used. */
const BREAK_AFTER_MS = 50
const LONG_MS = 300
const REST_MS = 150

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))
const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

let lastRun = 0

/** What a plugin's code finds of its own files. */
const filesOf = ({ ui }: RunSpec): string => {
  const { '': html, ...named } = ui
  return `var __html__ = ${JSON.stringify(html ?? '')}, __uiFiles__ = ${JSON.stringify(named)}`
}

/** One execution of a plugin, from its start until everything that it holds is released. */
export class PluginRun {
  readonly id = `run-${Date.now().toString(36)}-${++lastRun}`
  state: 'starting' | 'running' | 'closing' | 'closed' = 'starting'
  readonly ended: Promise<void>
  readonly flags: Record<string, boolean> = {}
  private readonly spec: RunSpec
  private readonly env: RunEnvironment
  private readonly slice: WriteSlice
  private readonly ops: Ops
  private readonly listening = new Set<string>()
  private readonly timers = new Map<number, ReturnType<typeof setTimeout>>()
  private readonly generating = new Map<number, (answer: Generated) => void>()
  private readonly suggesting = new Map<number, (answer: Suggested) => void>()
  private vm: Vm | null = null
  /** Calls into the plugin wait for one another. */
  private lastEntry: Promise<unknown> = Promise.resolve()
  /** It was told to begin: that comes once. */
  private ran = false
  /** Calls to the host that it still waits for. */
  private asked = 0
  /** How long the plugin has worked since the page's last turn, in ms. */
  private worked = 0
  private tooLong = false
  private lastTimer = 0
  /** Numbers promises, and requests to the plugin. */
  private lastRequest = 0
  private resolveEnded = () => {}
  private unfollow = () => {}

  constructor(spec: RunSpec, env: RunEnvironment) {
    this.spec = spec
    this.env = env
    this.slice = new WriteSlice(env.engine, spec.name)
    this.ended = new Promise((resolve) => {
      this.resolveEnded = resolve
    })
    this.ops = { ...env.ops(this), ...this.ownOps() }
  }

  get running(): boolean {
    return this.state === 'starting' || this.state === 'running'
  }

  /** Throws when no machine could be made; the run has ended then. */
  async start(): Promise<void> {
    const { spec, env } = this
    try {
      const options: VmOptions = {
        host: (op, json) => this.hostCall(op, json),
        onError: (error) => this.failed(error),
        memoryMb: 256,
        stackKb: 1024,
        sliceTimeoutMs: env.sliceTimeoutMs ?? SLICE_TIMEOUT_MS,
      }
      const vm = await (env.createVm ?? PageVm.create)(options)
      // it may have been stopped while its machine was made
      if (!this.running) return vm.dispose()
      this.vm = vm
      await vm.evaluate(bridge, 'bridge.js')
      await vm.evaluate(interfaceScript, 'interface.js')
      await vm.evaluate(filesOf(spec), 'files.js')
    } catch (error) {
      this.report(error)
      this.end()
      throw error
    }
    this.unfollow = env.follow?.(this) ?? this.unfollow
    await env.begin?.(this)
    if (!spec.awaitParameters && this.running) env.working?.(this)
    await this.slice.wait(() => this.running)
    const vm = this.vm as Vm | null
    if (!vm || !this.running) return
    try {
      const refusal = codeRefusal(spec.manifest.api, spec.code)
      if (refusal) throw new VmError(refusal)
      await vm.evaluate(spec.code, spec.manifest.main ?? 'code.js')
      // a promise may have swallowed that it was cut
      if (vm.ranOut) throw new VmError(TOO_LONG)
    } catch (error) {
      this.slice.end()
      if (this.report(error)) env.tell({ kind: 'failed', text: messageOf(error).split('\n', 1)[0] })
      return void this.close()
    }
    this.slice.end()
    if (this.state === 'starting') this.state = 'running'
    if (!spec.awaitParameters) await this.run(spec.parameters)
  }

  private run(parameters?: Record<string, unknown>): Promise<void> {
    this.ran = true
    return this.dispatch('run', { command: this.spec.command ?? '', parameters })
  }

  submitParameters(values: Record<string, unknown>): Promise<void> {
    this.env.working?.(this)
    return this.run(values)
  }

  /** Comes before each change that an operation makes. */
  write(): void {
    if (this.state === 'closed') throw new Error('The plugin has been closed')
    this.slice.begin()
  }

  listensFor(name: keyof Events): boolean {
    return this.listening.has(name)
  }

  /** Tells the plugin of an event that it listens for. */
  async dispatch<Name extends keyof Events>(name: Name, event?: Events[Name]): Promise<void> {
    if (name === 'drop' || this.listening.has(name)) await this.enter('__dispatch', name, encodeValue(event))
  }

  /** Every call into the plugin. Never throws; empty when nothing ran. */
  enter(name: string, ...args: (string | number)[]): Promise<string> {
    const answer = this.lastEntry.then(() => this.enterNow(name, args))
    this.lastEntry = answer.then(() => this.rest())
    return answer
  }

  /** Nobody could stop a plugin that keeps the page busy all the time. */
  private async rest() {
    if (this.worked < BREAK_AFTER_MS) return
    const ms = this.worked < LONG_MS ? 0 : REST_MS
    this.worked = 0
    await pause(ms)
  }

  private async enterNow(name: string, args: (string | number)[]): Promise<string> {
    if (!this.vm || this.state === 'closed') return ''
    await this.slice.wait(() => this.state !== 'closed')
    // it may have ended meanwhile
    const vm = this.vm as Vm | null
    if (!vm) return ''
    const begun = performance.now()
    try {
      const answer = await vm.call(name, ...args)
      if (vm.ranOut) throw new VmError(TOO_LONG)
      return answer
    } catch (error) {
      this.failed(error)
      return ''
    } finally {
      this.worked += performance.now() - begun
      this.slice.end()
    }
  }

  private hostCall(op: string, json: string): string {
    const run = Object.hasOwn(this.ops, op) && this.ops[op]
    if (!run) return encodeValue({ err: `Unknown host call ${op}` })
    try {
      const value = run(...(decodeValue(json) as never[]))
      if (!(value instanceof Promise)) return encodeValue({ ok: value ?? null })
      const id = ++this.lastRequest
      this.asked++
      const settle = (answer: object) => {
        this.asked--
        void this.enter('__settle', id, encodeValue(answer))
      }
      value.then(
        (result) => settle({ ok: result ?? null }),
        (error) => settle({ err: messageOf(error) }),
      )
      return encodeValue({ async: id })
    } catch (error) {
      return encodeValue({ err: messageOf(error) })
    }
  }

  /** It goes on, unless nothing is left that could wake it: nobody should watch it "run" for ever. */
  private failed(error: unknown): void {
    if (!this.report(error) || !this.running) return
    const { mode = 'default' } = this.spec
    const wakes = [...this.listening].some((name) => name !== 'close' && (name !== 'run' || !this.ran))
    if (mode !== 'default' || wakes || this.timers.size || this.asked || this.env.shows?.(this)) return
    this.env.tell({ kind: 'failed', text: messageOf(error).split('\n', 1)[0] })
    void this.close()
  }

  /** Answers whether it was the plugin's own fault, and not its end. */
  private report(error: unknown): boolean {
    const message = messageOf(error)
    if (message === TOO_LONG && this.state !== 'closed' && !this.tooLong) {
      this.tooLong = true
      this.env.tell({ kind: 'too-long', text: message })
      queueMicrotask(() => this.end())
    }
    if (message === TOO_LONG || message === STOPPED || message === CLOSED) return false
    if (error instanceof VmError && error.fatal) queueMicrotask(() => this.end())
    const stack = error instanceof VmError && error.vmStack
    this.env.log('error', stack ? `${message}\n${stack}` : message)
    return true
  }

  private ownOps(): Ops {
    return {
      'run.listen': (name: string, on: boolean) => {
        if (on) this.listening.add(name)
        else this.listening.delete(name)
      },
      'run.flag': (name: string, on: boolean) => {
        this.flags[name] = on
      },
      'run.close': (message?: string) => void this.close(message),
      'run.code': (request: number, { result = null, error }: Partial<Generated>) =>
        this.generating.get(request)?.({ result, error }),
      'run.suggestions': (request: number, answer: Suggested) => this.suggesting.get(request)?.(answer),
      console: (level: string, values: unknown[]) => this.env.log(level, ...values),
      'timer.set': (ms: number, repeat: boolean) => {
        const id = ++this.lastTimer
        const arm = (delay: number) => this.timers.set(id, setTimeout(fire, delay))
        let waits = false
        const fire = () => {
          if (repeat) arm(Math.max(ms, LEAST_INTERVAL_MS))
          else this.timers.delete(id)
          // one that is slower than its interval would owe more and more
          if (waits) return
          waits = true
          void this.enter('__timer', id).finally(() => {
            waits = false
          })
        }
        arm(Math.max(ms, 0))
        return id
      },
      'timer.clear': (id: number) => {
        clearTimeout(this.timers.get(id))
        this.timers.delete(id)
      },
    }
  }

  /** Dev Mode asks for a layer's code. */
  generate(node: NodeHandle, language: string): Promise<Generated> {
    return this.ask(this.generating, (request) => {
      const late = () => this.generating.get(request)?.({ result: null, error: 'Code generation timed out' })
      setTimeout(late, GENERATE_TIMEOUT_MS)
      void this.enter('__codegen', request, encodeValue({ node, language }))
    })
  }

  /** The Actions menu asks what to suggest for a parameter. */
  async parameterInput(
    key: string,
    query: string,
    parameters: Record<string, unknown>,
    onLoading: (message: string) => void,
  ): Promise<Suggested> {
    if (!this.running) return { error: CLOSED }
    return this.ask(this.suggesting, (request) => {
      const settle = this.suggesting.get(request)!
      // whoever says that it's loading answers later
      this.suggesting.set(request, (answer) =>
        answer.loading === undefined ? settle(answer) : onLoading(answer.loading),
      )
      void this.enter('__parameterInput', encodeValue({ request, key, query, parameters }))
    })
  }

  private ask<Answer>(
    waiting: Map<number, (answer: Answer) => void>,
    send: (request: number) => void,
  ): Promise<Answer> {
    const request = ++this.lastRequest
    return new Promise((resolve) => {
      waiting.set(request, (answer) => {
        waiting.delete(request)
        resolve(answer)
      })
      send(request)
    })
  }

  /** Lets the plugin say goodbye. */
  async close(message?: string | null): Promise<void> {
    if (!this.running) return
    this.state = 'closing'
    await null
    if (message) this.env.tell({ kind: 'message', text: message })
    const grace = new Promise((resolve) => setTimeout(resolve, CLOSE_GRACE_MS))
    if (this.listening.has('close')) await Promise.race([this.dispatch('close'), grace])
    this.end()
  }

  /** The person has had enough of it. */
  stop(): void {
    this.vm?.interrupt()
    this.end()
  }

  end(): void {
    if (this.state === 'closed') return
    this.state = 'closed'
    this.slice.end()
    this.unfollow()
    for (const timer of this.timers.values()) clearTimeout(timer)
    this.timers.clear()
    this.vm?.dispose()
    this.vm = null
    for (const answer of this.generating.values()) answer({ result: null, error: CLOSED })
    for (const answer of this.suggesting.values()) answer({ error: CLOSED })
    this.env.onEnd?.(this)
    this.resolveEnded()
  }
}
