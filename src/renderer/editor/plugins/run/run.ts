import type { PluginManifest } from '../../../../shared/plugins/plugin-manifest.ts'
import bridge from '../../../machine/bridge.js?raw'
import { decodeValue, encodeValue, type NodeHandle } from '../../../machine/codec.ts'
import {
  CLOSED_MESSAGE,
  PageVm,
  STOPPED_MESSAGE,
  TIMEOUT_MESSAGE,
  type Vm,
  VmError,
  type VmOptions,
} from '../../../machine/page-vm.ts'
import { interfaceScript } from '../interface/script.ts'
import type { CodeBlock, Events } from '../interface/vuzir.d.ts'
import { findCodeError } from './code-check.ts'
import { type RunEngine, WriteTransaction } from './write-slice.ts'

export interface RunSpec {
  /** Id under which the plugin's data is stored. */
  pluginId: string
  name: string
  code: string
  /** HTML pages for the plugin's window, by name. If the plugin has a single page, the name is empty. */
  ui: Readonly<Record<string, string>>
  manifest: PluginManifest
  development: boolean
  /** Whether to run the plugin in a worker, where the browser's debugger can stop it. */
  developerVm?: boolean
  /** In "dev", which is Dev Mode, the plugin can only write statuses, annotations and measurements. */
  editorType: 'vuzir' | 'dev'
  /**
   * With "inspect", the plugin's window is part of Dev Mode's panel. With "codegen", the plugin generates code in the
   * background.
   */
  mode?: 'default' | 'inspect' | 'codegen'
  command?: string
  parameters?: Record<string, unknown>
  /** Whether the parameters are only known later, and passed with `submitParameters`. */
  awaitParameters?: boolean
}

/** Operations that a plugin can call, by name. Their arguments are already decoded. */
export type Ops = Partial<Record<string, (...args: never[]) => unknown>>

export interface RunEnvironment {
  engine: RunEngine
  /**
   * Returns the operations that the plugin can call, for example on the document and on windows. `PluginRun` itself
   * adds the operations for events, timers and ending the run.
   */
  ops(run: PluginRun): Ops
  /** Shows a message of the plugin, or an error, to the user. */
  tell(notice: { kind: 'message' | 'failed' | 'too-long'; text: string }): void
  log(level: string, ...values: unknown[]): void
  /** Called before the plugin's own code runs. */
  begin?(run: PluginRun): Promise<void>
  /** Starts to notify the plugin of events in the editor. Returns a function that stops this. */
  follow?(run: PluginRun): () => void
  /** Called when the plugin starts to work on a task that the user gave it. */
  working?(run: PluginRun): void
  /** Whether the plugin has a window. */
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
/** How long a plugin that is being closed can take to handle the event `close`. */
const CLOSE_GRACE_MS = 1000
const GENERATE_TIMEOUT_MS = 3000
const LEAST_INTERVAL_MS = 4
/** When a plugin has worked for this long without a break, other tasks of the page run before it continues. In ms. */
const BREAK_AFTER_MS = 50
/**
 * When a plugin has worked for this long without a break, it pauses for `REST_MS`, so that the user can still use the
 * page. In ms.
 */
const LONG_WORK_MS = 300
const REST_MS = 150

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))
const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

let lastRun = 0

/** Returns a script that provides the plugin's code with the HTML pages for its window. */
const windowPagesScript = ({ ui }: RunSpec): string => {
  const { '': html, ...named } = ui
  return `var __html__ = ${JSON.stringify(html ?? '')}, __uiFiles__ = ${JSON.stringify(named)}`
}

/** One run of a plugin, from its start until everything that it uses is released. */
export class PluginRun {
  readonly id = `run-${Date.now().toString(36)}-${++lastRun}`
  state: 'starting' | 'running' | 'closing' | 'closed' = 'starting'
  readonly ended: Promise<void>
  readonly flags: Record<string, boolean> = {}
  private readonly spec: RunSpec
  private readonly env: RunEnvironment
  private readonly slice: WriteTransaction
  private readonly ops: Ops
  private readonly listening = new Set<string>()
  private readonly timers = new Map<number, ReturnType<typeof setTimeout>>()
  private readonly generating = new Map<number, (answer: Generated) => void>()
  private readonly suggesting = new Map<number, (answer: Suggested) => void>()
  private vm: Vm | null = null
  /** The last call into the plugin. The next call waits for it, so that they never overlap. */
  private lastCall: Promise<unknown> = Promise.resolve()
  /** Whether the plugin has received its event `run`, which is sent only once. */
  private hasRun = false
  /** Number of calls to the host whose result the plugin is still waiting for. */
  private pendingHostCalls = 0
  /** How long the plugin has worked since its last pause, in ms. */
  private busyMs = 0
  private tooLong = false
  private lastTimer = 0
  /**
   * The last number given to a request. Requests between the plugin and the host are numbered, so that each result can
   * be matched with its request.
   */
  private lastRequest = 0
  private resolveEnded = () => {}
  private unfollow = () => {}

  constructor(spec: RunSpec, env: RunEnvironment) {
    this.spec = spec
    this.env = env
    this.slice = new WriteTransaction(env.engine, spec.name)
    this.ended = new Promise((resolve) => {
      this.resolveEnded = resolve
    })
    this.ops = { ...env.ops(this), ...this.ownOps() }
  }

  get running(): boolean {
    return this.state === 'starting' || this.state === 'running'
  }

  /**
   * Creates the virtual machine and runs the plugin's code in it. If the machine can't be created, this ends the run
   * and throws.
   */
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
      // the run may have been stopped while the virtual machine was created
      if (!this.running) return vm.dispose()
      this.vm = vm
      await vm.evaluate(bridge, 'bridge.js')
      await vm.evaluate(interfaceScript, 'interface.js')
      await vm.evaluate(windowPagesScript(spec), 'files.js')
    } catch (error) {
      this.logError(error)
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
      const refusal = findCodeError(spec.manifest.api, spec.code)
      if (refusal) throw new VmError(refusal)
      await vm.evaluate(spec.code, spec.manifest.main ?? 'code.js')
      // check for a timeout separately, because the plugin's code may have caught the error that stopped it
      if (vm.ranOut) throw new VmError(TIMEOUT_MESSAGE)
    } catch (error) {
      this.slice.commit()
      if (this.logError(error)) env.tell({ kind: 'failed', text: messageOf(error).split('\n', 1)[0] })
      return void this.close()
    }
    this.slice.commit()
    if (this.state === 'starting') this.state = 'running'
    if (!spec.awaitParameters) await this.run(spec.parameters)
  }

  private run(parameters?: Record<string, unknown>): Promise<void> {
    this.hasRun = true
    return this.dispatch('run', { command: this.spec.command ?? '', parameters })
  }

  submitParameters(values: Record<string, unknown>): Promise<void> {
    this.env.working?.(this)
    return this.run(values)
  }

  /** Must be called before each change of the document. Throws if the plugin has been closed. */
  write(): void {
    if (this.state === 'closed') throw new Error('The plugin has been closed')
    this.slice.beginWithAutoCommit()
  }

  listensFor(name: keyof Events): boolean {
    return this.listening.has(name)
  }

  /** Sends an event to the plugin if the plugin listens for it. */
  async dispatch<Name extends keyof Events>(name: Name, event?: Events[Name]): Promise<void> {
    if (name === 'drop' || this.listening.has(name))
      await this.queueVmCall('__dispatch', name, encodeValue(event))
  }

  /**
   * Calls a function inside the plugin's virtual machine, after all earlier calls. Never throws. If the function fails
   * or the plugin has been closed, the result is an empty string.
   */
  queueVmCall(name: string, ...args: (string | number)[]): Promise<string> {
    const answer = this.lastCall.then(() => this.callNow(name, args))
    this.lastCall = answer.then(() => this.pauseIfBusy())
    return answer
  }

  /** Pauses after long work. Otherwise the page wouldn't respond, and the user couldn't stop the plugin. */
  private async pauseIfBusy() {
    if (this.busyMs < BREAK_AFTER_MS) return
    const ms = this.busyMs < LONG_WORK_MS ? 0 : REST_MS
    this.busyMs = 0
    await pause(ms)
  }

  private async callNow(name: string, args: (string | number)[]): Promise<string> {
    if (!this.vm || this.state === 'closed') return ''
    await this.slice.wait(() => this.state !== 'closed')
    // the run may have ended while this call waited
    const vm = this.vm as Vm | null
    if (!vm) return ''
    const begun = performance.now()
    try {
      const answer = await vm.call(name, ...args)
      if (vm.ranOut) throw new VmError(TIMEOUT_MESSAGE)
      return answer
    } catch (error) {
      this.failed(error)
      return ''
    } finally {
      this.busyMs += performance.now() - begun
      this.slice.commit()
    }
  }

  private hostCall(op: string, json: string): string {
    const run = Object.hasOwn(this.ops, op) && this.ops[op]
    if (!run) return encodeValue({ err: `Unknown host call ${op}` })
    try {
      const value = run(...(decodeValue(json) as never[]))
      if (!(value instanceof Promise)) return encodeValue({ ok: value ?? null })
      const id = ++this.lastRequest
      this.pendingHostCalls++
      const settle = (answer: object) => {
        this.pendingHostCalls--
        void this.queueVmCall('__settle', id, encodeValue(answer))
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

  /**
   * Handles an error in the plugin's code. The plugin continues if an event, a timer or its window can still activate
   * it. Otherwise it is closed, so that it doesn't seem to run forever.
   */
  private failed(error: unknown): void {
    if (!this.logError(error) || !this.running) return
    const { mode = 'default' } = this.spec
    const wakes = [...this.listening].some((name) => name !== 'close' && (name !== 'run' || !this.hasRun))
    if (mode !== 'default' || wakes || this.timers.size || this.pendingHostCalls || this.env.shows?.(this))
      return
    this.env.tell({ kind: 'failed', text: messageOf(error).split('\n', 1)[0] })
    void this.close()
  }

  /** Logs an error. Returns true if the plugin caused it, and false if the plugin was only stopped. */
  private logError(error: unknown): boolean {
    const message = messageOf(error)
    if (message === TIMEOUT_MESSAGE && this.state !== 'closed' && !this.tooLong) {
      this.tooLong = true
      this.env.tell({ kind: 'too-long', text: message })
      queueMicrotask(() => this.end())
    }
    if (message === TIMEOUT_MESSAGE || message === STOPPED_MESSAGE || message === CLOSED_MESSAGE) return false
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
          // skip this call if the previous one is still running, otherwise the calls of a slow timer would pile up
          if (waits) return
          waits = true
          void this.queueVmCall('__timer', id).finally(() => {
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

  /** Requests the code for a layer from the plugin. Dev Mode shows it. */
  generateCode(node: NodeHandle, language: string): Promise<Generated> {
    return this.ask(this.generating, (request) => {
      const late = () => this.generating.get(request)?.({ result: null, error: 'Code generation timed out' })
      setTimeout(late, GENERATE_TIMEOUT_MS)
      void this.queueVmCall('__codegen', request, encodeValue({ node, language }))
    })
  }

  /** Requests suggestions for a parameter from the plugin. The Actions menu shows them. */
  async parameterInput(
    key: string,
    query: string,
    parameters: Record<string, unknown>,
    onLoading: (message: string) => void,
  ): Promise<Suggested> {
    if (!this.running) return { error: CLOSED_MESSAGE }
    return this.ask(this.suggesting, (request) => {
      const settle = this.suggesting.get(request)!
      // while the plugin reports that it is still loading, keep waiting for its suggestions
      this.suggesting.set(request, (answer) =>
        answer.loading === undefined ? settle(answer) : onLoading(answer.loading),
      )
      void this.queueVmCall('__parameterInput', encodeValue({ request, key, query, parameters }))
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

  /** Ends the run after the plugin had time to handle the event `close`. */
  async close(message?: string | null): Promise<void> {
    if (!this.running) return
    this.state = 'closing'
    await null
    if (message) this.env.tell({ kind: 'message', text: message })
    const grace = new Promise((resolve) => setTimeout(resolve, CLOSE_GRACE_MS))
    if (this.listening.has('close')) await Promise.race([this.dispatch('close'), grace])
    this.end()
  }

  /** Ends the run at once, because the user stopped the plugin. */
  stop(): void {
    this.vm?.interrupt()
    this.end()
  }

  end(): void {
    if (this.state === 'closed') return
    this.state = 'closed'
    this.slice.commit()
    this.unfollow()
    for (const timer of this.timers.values()) clearTimeout(timer)
    this.timers.clear()
    this.vm?.dispose()
    this.vm = null
    for (const answer of this.generating.values()) answer({ result: null, error: CLOSED_MESSAGE })
    for (const answer of this.suggesting.values()) answer({ error: CLOSED_MESSAGE })
    this.env.onEnd?.(this)
    this.resolveEnded()
  }
}
