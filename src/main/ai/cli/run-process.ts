import type { ChildProcess, SpawnOptions } from 'node:child_process'
import { StringDecoder } from 'node:string_decoder'
import type { AgentEvent } from '../../../shared/agents/turns.ts'
import { t } from '../../../shared/i18n/index.ts'
import { findCrashReason } from '../../crash-reason.ts'
import { JsonLineParser } from './line-splitter.ts'
import type { CliPlan, CliSpec, Line, ParseState } from './spec.ts'

export const STDERR_KEPT = 4000
const MOST_REASON = 600
/**
 * How long to wait for more output after a program has ended, in ms. Processes that it has started may keep the output
 * open.
 */
const OUTPUT_TIMEOUT_MS = 1000

export type Spawn = (program: string, args: readonly string[], options: SpawnOptions) => ChildProcess

export const exitReason = (stderr: string): string => findCrashReason(stderr, 3).slice(0, MOST_REASON)

export interface CliProcess {
  spec: CliSpec
  path: string
  plan: CliPlan
  cwd: string
  env: NodeJS.ProcessEnv
  spawn: Spawn
  emit(event: AgentEvent): void
  /** Called once at the end, with an error message if the program has failed. */
  done(error?: string): void
  /** Whether the user has stopped the program. */
  stopped(): boolean
  /** Receives the program's unchanged output. */
  raw?(chunk: Buffer): void
}

/**
 * Runs an agent's program for one chat turn. Returns null if it can't be started, after calling `done` with the reason.
 */
export function runCliProcess(options: CliProcess): ChildProcess | null {
  const { spec, path, plan, cwd, env, spawn, emit, stopped, raw } = options
  let over = false
  const done = (error?: string) => {
    if (over) return
    over = true
    options.done(error)
  }
  let child: ChildProcess
  try {
    child = spawn(path, plan.args, { cwd, env, stdio: ['pipe', 'pipe', 'pipe'] })
  } catch (error) {
    done(t("{agent} couldn't start: {error}", { agent: spec.label, error: (error as Error).message }))
    return null
  }
  const state: ParseState = { tools: new Map(), streamed: false }
  const lines = new JsonLineParser()
  const [output, errors] = [new StringDecoder('utf8'), new StringDecoder('utf8')]
  let [stderr, spoke, told] = ['', false, false]
  const read = (line: Line) => {
    spoke = true
    for (const event of spec.parse(line, state)) {
      if (event.type === 'error') told = true
      emit(event)
    }
  }
  child.stdout?.on('data', (chunk: Buffer) => {
    raw?.(chunk)
    if (!over) lines.push(output.write(chunk)).forEach(read)
  })
  child.stderr?.on('data', (chunk: Buffer) => {
    stderr = (stderr + errors.write(chunk)).slice(-STDERR_KEPT)
  })
  child.on('error', (error) => done(`${spec.label}: ${error.message}`))
  const end = (code: number | null) => {
    if (over) return
    lines.push(`${output.end()}\n`).forEach(read)
    if (stopped() || code === 0 || told) return done()
    const reason = exitReason(stderr)
    const known = { agent: spec.label, code: String(code), reason }
    if (reason) return done(t('{agent} exited ({code}): {reason}', known))
    if (spoke) return done(t('{agent} exited ({code})', known))
    done(t('{agent} exited ({code}) without output — is it signed in? Use Sign in in Agent settings.', known))
  }
  child.on('exit', (code) => setTimeout(() => end(code), OUTPUT_TIMEOUT_MS).unref())
  child.on('close', end)
  child.stdin?.on('error', () => {})
  child.stdin?.end(plan.stdin ?? '')
  return child
}
