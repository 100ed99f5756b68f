import type { ConsentAnswer, ConsentQuestion } from '../../../shared/agents/questions.ts'
import type { ReachCapability, ReachPolicy } from '../../../shared/agents/reach/access.ts'
import { REACH_LIMITS } from '../../../shared/agents/reach/limits.ts'
import { effectivePolicyOf, type ReachSettings } from '../../../shared/agents/reach/settings.ts'
import {
  describeAccessTarget,
  REACH_TOOL_BY_NAME,
  REACH_TOOLS,
  type ReachTool,
} from '../../../shared/agents/reach/tools.ts'
import { createErrorResult, type ToolResult, textOfResult } from '../../../shared/agents/tool-call.ts'
import type { RunningTurn } from '../running-turn.ts'
import type { AccessEntry } from './access-log.ts'
import { limitResult } from './limit-result.ts'

export interface OutsideCaller {
  turn: Pick<RunningTurn, 'id' | 'chatId' | 'fileKey'>
  /** Name of the agent, for the log. */
  agent: string
  /** Aborts when the agent no longer waits for the result. */
  signal: AbortSignal
}

/** Information that a tool's handler receives in addition to the arguments. */
export interface OutsideCallContext extends OutsideCaller {
  settings: ReachSettings
  policy: Exclude<ReachPolicy, 'off'>
  /**
   * Aborts when the agent no longer waits for the result, or when the time limit is reached. Nothing may be read or
   * created after that.
   */
  signal: AbortSignal
  /**
   * Pauses the time limit until the returned function is called, for example while the user decides. A tool that
   * creates layers never resumes it, because an agent that gets a timeout would create them a second time.
   */
  holdClock(): () => void
}
export type OutsideToolHandler = (
  name: string,
  args: Record<string, unknown>,
  context: OutsideCallContext,
) => Promise<ToolResult>

export interface OutsideAccessNeeds {
  settings(): Promise<ReachSettings>
  setPolicy(capability: ReachCapability, policy: ReachPolicy): Promise<unknown>
  /** Returns the capabilities that the user's organisations have turned off for their members. */
  forcedOff(): Promise<readonly ReachCapability[]>
  ask(turnId: string, question: ConsentQuestion, signal: AbortSignal): Promise<ConsentAnswer>
  log(entry: AccessEntry): Promise<unknown>
  /** The handlers that run the tools of each capability. A capability without a handler is turned off. */
  runners: Partial<Record<ReachCapability, OutsideToolHandler>>
  now?(): number
}

/**
 * Matches the text of results that say that the user has refused something. These calls are logged as denied. Refusals
 * by the system or a server are logged as errors.
 */
const REFUSED_BY_USER = /\bowner (?:didn.t (?:pick|allow)|denied)/i

/**
 * Runs all tool calls that access data outside the open file. Checks the settings, asks the user for permission, limits
 * time and number of calls, and logs each access.
 */
export class OutsideAccess {
  readonly #needs: OutsideAccessNeeds
  /** Number of calls in each running turn. */
  readonly #calls = new WeakMap<object, number>()

  constructor(needs: OutsideAccessNeeds) {
    this.#needs = needs
  }

  get offered(): ReachCapability[] {
    return Object.keys(this.#needs.runners) as ReachCapability[]
  }

  /** Returns the tools that chats can use at the moment. */
  async listAvailableTools(): Promise<ReachTool[]> {
    const [settings, forcedOff] = await this.#readRules()
    return REACH_TOOLS.filter(
      ({ capability }) =>
        this.#needs.runners[capability] && effectivePolicyOf(settings, forcedOff, capability) !== 'off',
    )
  }

  /** Returns the capabilities with at least one available tool. */
  async on(): Promise<ReachCapability[]> {
    return [...new Set((await this.listAvailableTools()).map(({ capability }) => capability))]
  }

  has(name: string): boolean {
    return REACH_TOOL_BY_NAME.has(name)
  }

  #readRules() {
    return Promise.all([this.#needs.settings(), this.#needs.forcedOff()])
  }

  /** Runs a tool call. `replacementHandler` replaces the usual handler of the tool; all checks still apply. */
  async call(
    caller: OutsideCaller,
    name: string,
    args: Record<string, unknown>,
    replacementHandler?: OutsideToolHandler,
  ): Promise<ToolResult> {
    const tool = REACH_TOOL_BY_NAME.get(name)
    if (!tool) return createErrorResult(`Unknown tool: ${name}`)
    const { now = Date.now, runners } = this.#needs
    const { capability, title } = tool
    const { turn, agent } = caller
    const target = describeAccessTarget(name, args)
    const at = now()
    const log = (outcome: AccessEntry['outcome'], detail?: string) =>
      this.#needs.log({
        at,
        capability,
        tool: name,
        target,
        outcome,
        ...(detail && { detail }),
        chatId: turn.chatId,
        fileKey: turn.fileKey,
        agent,
      })
    const refuse = async (detail: string, text: string) => {
      await log('refused', detail)
      return createErrorResult(text)
    }

    let [settings, forcedOff] = await this.#readRules()
    if (forcedOff.includes(capability))
      return refuse('turned off by an organization', `${title} is turned off by your organization.`)
    const policy = settings.policies[capability]
    const runner = runners[capability] && (replacementHandler ?? runners[capability])
    if (policy === 'off' || !runner)
      return refuse(
        'turned off',
        `${title} is turned off. The owner can turn it on in Agent settings › Access.`,
      )
    const count = (this.#calls.get(turn) ?? 0) + 1
    this.#calls.set(turn, count)
    const { callsPerTurn } = REACH_LIMITS
    if (count > callsPerTurn)
      return refuse(
        'too many calls this turn',
        `That's ${callsPerTurn} calls that reach outside this file in one turn: finish with what you have.`,
      )
    // for windows of other applications, the user gives permission by picking a window
    if (policy === 'ask' && capability !== 'apps') {
      const { allow, remember } = await this.#ask(caller, tool, args, target)
      if (!allow) {
        await log('denied')
        return createErrorResult(
          `The owner didn't allow ${name} (${target}). Don't call it again for this request.`,
        )
      }
      // read the settings again: the user may have removed a folder or turned off the capability while the question was
      // open
      ;[settings, forcedOff] = await this.#readRules()
      if (effectivePolicyOf(settings, forcedOff, capability) === 'off')
        return refuse('turned off', `${title} was turned off meanwhile.`)
      if (remember) await this.#needs.setPolicy(capability, 'allow')
    }

    const answer = await this.#run(tool, runner, args, { ...caller, settings, policy })
    const bounded = limitResult(answer)
    if (!bounded.isError) await log('ok')
    else {
      const said = textOfResult({ content: bounded.content.slice(0, 1) })
      await log(REFUSED_BY_USER.test(said) ? 'denied' : 'error', said)
    }
    return bounded
  }

  async #ask(
    { turn, signal }: OutsideCaller,
    { name, capability, action }: ReachTool,
    args: Record<string, unknown>,
    target: string,
  ): Promise<ConsentAnswer> {
    const question = { tool: name, args, access: { capability, action, target } }
    return this.#needs.ask(turn.id, question, signal).catch(() => ({ allow: false }))
  }

  /**
   * Runs a tool's handler. Returns its result, or an error as soon as the time limit is reached or the agent no longer
   * waits.
   */
  async #run(
    { name, title, capability }: ReachTool,
    runner: OutsideToolHandler,
    args: Record<string, unknown>,
    given: Omit<OutsideCallContext, 'holdClock'>,
  ): Promise<ToolResult> {
    const limit = REACH_LIMITS.timeoutMs[capability]
    const clock = new PausableTimeout(limit)
    const signal = AbortSignal.any([given.signal, clock.signal])
    const ended = new Promise<ToolResult>((done) => {
      const end = () =>
        done(
          createErrorResult(
            clock.signal.aborted
              ? `${title} took too long (${Math.round(limit / 1000)} s) and was stopped.`
              : `${title} was stopped.`,
          ),
        )
      if (signal.aborted) end()
      else signal.addEventListener('abort', end, { once: true })
    })
    try {
      if (signal.aborted) return await ended
      return await Promise.race([
        runner(name, args, { ...given, signal, holdClock: () => clock.pause() }),
        ended,
      ])
    } catch (error) {
      return createErrorResult(`${title}: ${error instanceof Error ? error.message : String(error)}`)
    } finally {
      clock.end()
    }
  }
}

/** A time limit that can be paused. */
class PausableTimeout {
  readonly #ended = new AbortController()
  readonly signal = this.#ended.signal
  #left: number
  #since = 0
  #timer: NodeJS.Timeout | undefined
  #holders = 0
  #isOver = false

  constructor(ms: number) {
    this.#left = ms
    this.#startTimer()
  }

  #startTimer(): void {
    this.#since = performance.now()
    this.#timer = setTimeout(() => this.#ended.abort(), this.#left)
  }

  pause(): () => void {
    if (this.#holders++ === 0) {
      clearTimeout(this.#timer)
      this.#left = Math.max(0, this.#left - (performance.now() - this.#since))
    }
    let isHeld = true
    return () => {
      if (!isHeld) return
      isHeld = false
      if (--this.#holders === 0 && !this.#isOver) this.#startTimer()
    }
  }

  end(): void {
    this.#isOver = true
    clearTimeout(this.#timer)
  }
}
