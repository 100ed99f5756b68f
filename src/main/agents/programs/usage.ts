/*
 * Runs a program's usage command and caches the parsed answer per provider for a minute. A missing
 * program, a provider without such a command and a failed run all give null.
 */
import type { UsageInfo } from '../../../shared/agents/providers.ts'
import { findCliSpec } from '../../ai/cli/specs.ts'
import { cliPath } from './find-program.ts'
import { runProgram } from './run-program.ts'

const FRESH_MS = 60_000
const COMMAND_MS = 20_000

/** Asks agents' programs how much of their subscription the user has used. */
export class PlanUsage {
  readonly #work: string
  readonly #known = new Map<string, { at: number; answer: Promise<UsageInfo | null> }>()

  constructor(work: string) {
    this.#work = work
  }

  usageOf(providerId: string, skipCache: boolean): Promise<UsageInfo | null> {
    const known = this.#known.get(providerId)
    if (known && !skipCache && Date.now() - known.at < FRESH_MS) return known.answer
    const answer = this.#ask(providerId)
    // The promise is stored before it settles, so simultaneous callers share one run. Its age
    // counts from the start: after a run of 20 seconds, the answer stays fresh for 40 more.
    this.#known.set(providerId, { at: Date.now(), answer })
    return answer
  }

  async #ask(providerId: string): Promise<UsageInfo | null> {
    const spec = findCliSpec(providerId)
    const path = spec?.usage && (await cliPath(spec))
    if (!path) return null
    const result = await runProgram(path, spec.usage!.args, { cwd: this.#work, ms: COMMAND_MS })
    const windows = result.code === 0 ? spec.usage!.parse(result) : null
    return windows && { providerId, windows, at: Date.now() }
  }
}
