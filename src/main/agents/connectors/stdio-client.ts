/*
 * Exchanges JSON messages with a server process over its standard input and output. A request gets
 * a number and waits in a map until a line with the same number arrives, or until it times out, is
 * cancelled or loses the process. Only an initialize request may start a process; after the
 * process has ended, others are rejected with SessionLost so that the caller repeats the
 * handshake. The current child decides which process counts: events of an earlier one no longer
 * fail requests.
 */
import type { ChildProcess } from 'node:child_process'
import { StringDecoder } from 'node:string_decoder'
import { isObject } from '../../../shared/json.ts'
import type { Spawn } from '../../ai/cli/run-process.ts'
import { findCrashReason } from '../../crash-reason.ts'
import {
  cancelledError,
  cancelNotification,
  createNotification,
  createRequest,
  getResultOrThrow,
  MAX_RESPONSE_BYTES,
  type McpClient,
  RESPONSE_TIMEOUT_MS,
  type RequestOptions,
  SessionLost,
  timeoutError,
  tooLargeError,
} from './mcp-client.ts'

const STDERR_KEPT = 2000

export interface StdioServer {
  /** The command as the user has entered it. */
  command: string
  /** Path of the program that the command starts. */
  program: string
  args: readonly string[]
  spawn: Spawn
  end(child: ChildProcess): void
  env: NodeJS.ProcessEnv
  cwd: string
}

interface Pending {
  done(result: unknown): void
  fail(error: Error): void
}

/** Connects to a server that runs as a local process. Each line of its input and output is one message. */
export class StdioMcpClient implements McpClient {
  readonly #server: StdioServer
  readonly #pending = new Map<number, Pending>()
  #child: ChildProcess | null = null
  /**
   * Counts on when a new process starts, so a late answer from an earlier one can't match a newer
   * request.
   */
  #seq = 0

  constructor(server: StdioServer) {
    this.#server = server
  }

  request(
    method: string,
    params?: object,
    { timeoutMs = RESPONSE_TIMEOUT_MS, signal }: RequestOptions = {},
  ): Promise<unknown> {
    // the process has ended: the caller must repeat the handshake, which starts a new one
    if (!this.#child && method !== 'initialize') return Promise.reject(new SessionLost('ended'))
    // An already aborted signal fires no further abort event, so the listener below would never
    // run.
    if (signal?.aborted) return Promise.reject(cancelledError())
    const child = this.start()
    const id = ++this.#seq
    return new Promise((done, fail) => {
      // Wraps both outcomes so that the timer, the abort listener and the map entry are gone
      // before the promise settles, whichever comes first.
      const end =
        <T>(settle: (value: T) => void) =>
        (value: T) => {
          clearTimeout(timer)
          signal?.removeEventListener('abort', leave)
          this.#pending.delete(id)
          settle(value)
        }
      const failed = end(fail)
      const giveUp = (error: Error) => {
        // Tells the server to drop the work, except for initialize, which MCP doesn't let clients
        // cancel.
        if (method !== 'initialize') this.notify(...cancelNotification(id, error))
        failed(error)
      }
      const leave = () => giveUp(cancelledError())
      const timer = setTimeout(() => giveUp(timeoutError(timeoutMs)), timeoutMs)
      this.#pending.set(id, { done: end(done), fail: failed })
      signal?.addEventListener('abort', leave)
      writeMessage(child, createRequest(id, method, params))
    })
  }

  notify(method: string, params?: object): void {
    if (this.#child) writeMessage(this.#child, createNotification(method, params))
  }

  start(): ChildProcess {
    if (this.#child) return this.#child
    const { command, program, args, spawn, env, cwd } = this.#server
    const child = spawn(program, args, { cwd, env, stdio: 'pipe' })
    this.#child = child
    // A character of several bytes may be split between two chunks; the decoders hold back its
    // first bytes until the rest arrives.
    const [output, errors] = [new StringDecoder('utf8'), new StringDecoder('utf8')]
    let [rest, stderr] = ['', '']
    const over = (reason: string | Error) => {
      // A process can end in several ways in a row, such as an error followed by close. Only the
      // first one counts, and none after close() or once a new child has taken over.
      if (this.#child !== child) return
      this.#child = null
      for (const { fail } of [...this.#pending.values()])
        fail(reason instanceof Error ? reason : new Error(reason))
    }
    child.stdout?.on('data', (chunk: Buffer) => {
      // The last piece has no line break yet and waits for the next chunk: '{"id":1' and then
      // ',"result":{}}\n{"id"' give one full line and leave '{"id"'.
      const lines = (rest + output.write(chunk)).split('\n')
      rest = lines.pop() ?? ''
      for (const line of lines) this.#read(line)
      // Only the unfinished line is measured, as it would otherwise grow without limit if the
      // server never sent a line break.
      if (rest.length <= MAX_RESPONSE_BYTES) return
      rest = ''
      over(tooLargeError())
      this.#server.end(child)
    })
    child.stderr?.on('data', (chunk: Buffer) => {
      stderr = (stderr + errors.write(chunk)).slice(-STDERR_KEPT)
    })
    // Without a listener, a failed write to a process that has gone would be thrown as an uncaught
    // exception.
    child.stdin?.on('error', () => {})
    child.on('error', (error) => over(`${command}: ${error.message}`))
    // Unlike exit, close comes after the output streams have ended, so stderr is complete when the
    // reason is looked up.
    child.on('close', (code) => {
      const reason = findCrashReason(stderr)
      over(`${command} exited (${code})${reason && `: ${reason}`}`)
    })
    return child
  }

  #read(line: string): void {
    let message: unknown
    try {
      message = JSON.parse(line)
    } catch {
      // ignore lines that aren't JSON: some servers write log messages to their output
      return
    }
    // Messages with a method are the server's own requests or notifications, whose numbers may
    // coincide with ours.
    if (!isObject(message) || typeof message.id !== 'number' || 'method' in message) return
    const pending = this.#pending.get(message.id)
    if (!pending) return
    try {
      pending.done(getResultOrThrow(message))
    } catch (error) {
      pending.fail(error as Error)
    }
  }

  close(): void {
    const child = this.#child
    // Cleared before the process is ended, so that its close event isn't taken for a crash.
    this.#child = null
    for (const { fail } of [...this.#pending.values()]) fail(new Error(`${this.#server.command} was closed`))
    if (child) this.#server.end(child)
  }
}

const writeMessage = (child: ChildProcess, message: object) =>
  child.stdin?.write(`${JSON.stringify(message)}\n`)
