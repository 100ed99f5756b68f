/*
 * Asks an agent's program one question and gathers its output into one answer. The spec turns the
 * input into a plan, whose files are written before the program starts. Each JSON line of the
 * output then goes through the plan's own `line`, and the resulting steps are merged until the
 * program closes its streams. An abort rejects at once and asks the program to end, while the
 * collecting goes on in the background so that the temporary files are deleted after the program
 * has finished with them.
 */
import type { ChildProcess } from 'node:child_process'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { StringDecoder } from 'node:string_decoder'
import type { TokenUsage } from '../../../shared/agents/turns.ts'
import { AiError, classifyProviderError, createCancelledError } from '../../../shared/ai/errors.ts'
import { t } from '../../../shared/i18n/index.ts'
import { exceedsCommandLineLimit } from './command-line-limits.ts'
import { JsonLineParser } from './line-splitter.ts'
import { exitReason, type Spawn, STDERR_KEPT } from './run-process.ts'
import type { CliPlan, CliSpec, Line, OneShotInput, OneShotPlan } from './spec.ts'

/** Functions that start and end the user's programs. */
export interface ProgramControl {
  spawn: Spawn
  /** Asks a program to end, together with everything it has started, and kills it if it doesn't. */
  end(child: ChildProcess): void
  /**
   * The result becomes the program's whole environment, as `spawn` adds nothing of ours to an
   * `env` that it's given.
   */
  env(extra?: NodeJS.ProcessEnv): NodeJS.ProcessEnv
}

export interface OneShotAnswer {
  text: string
  json?: unknown
  usage: TokenUsage
  model?: string
}

export interface OneShot {
  spec: CliSpec
  path: string
  input: OneShotInput
  programs: ProgramControl
  signal: AbortSignal
  /**
   * Not called after an abort, even if the program still writes text.
   */
  onDelta(text: string): void
  /** Called with a promise that resolves when the program no longer uses its working directory. */
  uses(ended: Promise<unknown>): void
}

/** Asks an agent's program a single question. Every error is an `AiError`. */
export async function runCliOneShot(run: OneShot): Promise<OneShotAnswer> {
  const { spec, input, signal } = run
  const plan = spec.oneShot?.(input)
  if (!plan) throw new AiError('unsupported', t("{agent} can't run AI actions.", { agent: spec.label }))
  // Checked before anything is written, so a refused request leaves no files behind.
  if (exceedsCommandLineLimit(plan.args))
    throw new AiError('too-large', `${spec.label} takes no request that long.`)
  await mkdir(input.cwd, { recursive: true })
  for (const [name, text] of Object.entries(plan.files ?? {})) {
    // A relative name ends up in the working directory, but an absolute one stays as it is. This
    // is how a plan can place files elsewhere.
    const file = resolve(input.cwd, name)
    await mkdir(dirname(file), { recursive: true })
    await writeFile(file, text, { mode: 0o600 })
  }
  // An `AiError` given as the reason of the abort reaches the caller unchanged. Any other reason
  // counts as a cancellation.
  const stopped = () => (signal.reason instanceof AiError ? signal.reason : createCancelledError())
  // A listener added after the abort would never be called, so an abort during the writes above
  // must be noticed here. Nothing is awaited between this check and adding the listener.
  if (signal.aborted) throw stopped()
  return new Promise((done, fail) => {
    const child = startProgram(run, plan)
    const end = () => {
      run.programs.end(child)
      fail(stopped())
    }
    signal.addEventListener('abort', end, { once: true })
    // `over` settles only after the temporary files are deleted, so the answer waits for that too.
    const over = collectAnswer(child, run, plan).finally(async () => {
      signal.removeEventListener('abort', end)
      await deleteTemporaryFiles(plan)
    })
    // After an abort, the returned promise has long been rejected while this one still waits for
    // the program. Its errors are dropped here because the next line reports them.
    run.uses(over.catch(() => {}))
    over.then(done, fail)
  })
}

/** Deletes the temporary files that the program needed outside its working directory. */
export const deleteTemporaryFiles = ({ passing = [] }: CliPlan): Promise<unknown> =>
  Promise.allSettled(passing.map((path) => rm(path, { force: true })))

function startProgram({ spec, path, input, programs }: OneShot, plan: OneShotPlan): ChildProcess {
  try {
    return programs.spawn(path, plan.args, {
      cwd: input.cwd,
      env: programs.env(plan.env),
      stdio: ['pipe', 'pipe', 'pipe'],
    })
  } catch (error) {
    // If `spawn` throws, `collectAnswer` never runs, and neither does its cleanup.
    void deleteTemporaryFiles(plan)
    throw new AiError('no-provider', `${spec.label} couldn't start: ${(error as Error).message}`)
  }
}

function collectAnswer(child: ChildProcess, { spec, signal, onDelta }: OneShot, plan: OneShotPlan) {
  const { label } = spec
  let [streamed, stderr] = ['', '']
  let [result, failure, model]: (string | undefined)[] = []
  let json: unknown
  const usage: TokenUsage = { input: 0, output: 0 }
  const lines = new JsonLineParser()
  // Each stream needs its own decoder, which holds back the first bytes of a character until a
  // later chunk brings the rest.
  const [output, errors] = [new StringDecoder('utf8'), new StringDecoder('utf8')]
  const take = (line: Line) => {
    const step = plan.line(line)
    if (step.delta) {
      streamed += step.delta
      if (!signal.aborted) onDelta(step.delta)
    }
    // The latest defined value wins, but usage is summed: steps with an input of 10 and 5 give 15.
    // So `line` must report additions, not running totals.
    result = step.result ?? result
    failure = step.error ?? failure
    model = step.model ?? model
    json = step.json ?? json
    usage.input += step.usage?.input ?? 0
    usage.output += step.usage?.output ?? 0
  }
  child.stdout?.on('data', (chunk: Buffer) => lines.push(output.write(chunk)).forEach(take))
  child.stderr?.on('data', (chunk: Buffer) => {
    stderr = (stderr + errors.write(chunk)).slice(-STDERR_KEPT)
  })
  // Writing to a program that has already ended raises an error on this stream, which would be
  // thrown if nobody listened.
  child.stdin?.on('error', () => {})
  child.stdin?.end(plan.stdin ?? '')
  return new Promise<OneShotAnswer>((done, fail) => {
    child.on('error', (error) => fail(new AiError('no-provider', `${label}: ${error.message}`)))
    // Unlike `exit`, `close` comes after the output streams have ended, so no output is missed.
    child.on('close', (code) => {
      // The added line break completes a last line that the program left open.
      lines.push(`${output.end()}\n`).forEach(take)
      // A reported error counts even if there is also a result or the exit code is 0.
      if (failure !== undefined) return fail(classifyProviderError(failure))
      // ignore the exit code if the program has returned a result
      if (code !== 0 && result === undefined) {
        const reason = exitReason(stderr)
        return fail(classifyProviderError(`${label} exited (${code})${reason && `: ${reason}`}`))
      }
      // An empty result still replaces the streamed text, as `??` only skips a missing one.
      const text = result ?? streamed
      done({ text, usage, ...(json !== undefined && { json }), ...(model && { model }) })
    })
  })
}
