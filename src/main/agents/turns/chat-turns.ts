import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { agentCalls } from '../../../shared/agents/calls.ts'
import { createMemberPrompt, type TeamMember } from '../../../shared/agents/team.ts'
import { listDeniedTools } from '../../../shared/agents/tools/denied.ts'
import { TOOL_BY_NAME } from '../../../shared/agents/tools/index.ts'
import type { AgentEvent } from '../../../shared/agents/turns.ts'
import { t } from '../../../shared/i18n/index.ts'
import { explainSystemError } from '../../../shared/store/error-messages.ts'
import { findCliSpec } from '../../ai/cli/specs.ts'
import { sendEventToPages } from '../../calls.ts'
import type { View } from '../../platform/types.ts'
import type { RunningTurn } from '../running-turn.ts'
import { toAgentSettings } from '../settings.ts'
import { ChatTokens } from './chat-tokens.ts'
import { joinTextEvents } from './join-text.ts'
import { type CleanRequest, sanitizeTurnRequest } from './request.ts'
import { runTurnWithProgram } from './run-program.ts'
import { runTurnWithServer } from './run-server.ts'
import type { Turn, TurnsHost } from './turn.ts'

/** Checks whether a turn may start. Returns a message for the user if it may not, or else null. */
export type TurnCheck = (turn: RunningTurn) => Promise<string | null> | string | null

/** How often to check whether running turns are still allowed, in ms. */
const REVIEW_MS = 60_000

type Skill = { name: string; description: string; instructions: string; enabled: boolean }

/**
 * Runs the turns of all chats. A turn is an agent's response to a message, from the page's request to the final event
 * "done".
 */
export class ChatTurns {
  /**
   * Functions that check, one after another, whether a turn may start. The first one that returns a reason prevents the
   * turn.
   */
  readonly checks: TurnCheck[] = []
  /**
   * Returns the reason if running turns are no longer allowed, or else null. Called regularly while any turn is
   * running.
   */
  whyForbidden: () => Promise<string | null> = async () => null
  /**
   * Returns a note for the agent that is added before each message, for example that it can access data outside the
   * file.
   */
  messageNote: () => Promise<string> = async () => ''
  /**
   * Returns the skills for agents. Enabled skills are offered with each message. Members of the user's team also know
   * the skills assigned to them, even disabled ones.
   */
  skills: () => Promise<Skill[]> = async () => []
  readonly #host: TurnsHost
  readonly #tokens: ChatTokens
  readonly #running = new Map<string, { turn: Turn; stop(why?: string): void }>()
  /**
   * The last turn of each chat, not counting tasks. A task refers to the turn that has started it, and may run longer.
   */
  readonly #lastTurns = new Map<string, RunningTurn>()
  #reviewTimer: NodeJS.Timeout | undefined

  constructor(host: TurnsHost) {
    this.#host = host
    this.#tokens = new ChatTokens(() => host.server)
  }

  /** Starts a turn and returns its id. The first event follows after that, so that the page already knows the id. */
  start(view: View, pageRequest: Record<string, unknown>): { turnId: string } {
    const { server, needs } = this.#host
    const fileKey = needs.fileOf(view)
    if (!server?.url) throw new Error(t("The agents' server isn't running"))
    if (fileKey === null) throw new Error('agents:turn: the page shows no file')
    const request = sanitizeTurnRequest(pageRequest)
    const turn = this.#createTurn(view, fileKey, request)
    needs.reportPrompt(fileKey, request.prompt)
    setImmediate(
      () =>
        void this.#run(turn, request).catch((error: Error) =>
          turn.finish(t(explainSystemError(error.message))),
        ),
    )
    return { turnId: turn.id }
  }

  #createTurn(view: View, fileKey: string, request: CleanRequest): Turn {
    const { turns, managerNames } = this.#host
    const { chatId, role, managerTools = [], member } = request
    const id = randomUUID()
    const folder = this.#host.chatFolder(chatId)
    // design tools must stay available to all chats, even if a page lists one as a manager's tool
    for (const { name } of managerTools) if (!TOOL_BY_NAME.has(name)) managerNames.add(name)
    const ended = new AbortController()
    let [left, isStopped] = [false, false]
    let reason: string | undefined
    const emit = joinTextEvents(
      (event: AgentEvent) => {
        if (!left) sendEventToPages([view], agentCalls, 'onEvent', { turnId: id, event })
      },
      () => stop(t('The answer had no end and was stopped.')),
    )
    const givenBy = role === 'worker' ? this.#lastTurns.get(chatId) : undefined
    const turn: Turn = {
      id,
      chatId,
      fileKey,
      view,
      imageDirs: [],
      connectors: [],
      managerTools,
      cwd: role === 'worker' ? join(folder, 'tasks', id) : folder,
      ...(role && { role }),
      ...(givenBy && { givenBy }),
      ...(member?.tools && { denied: listDeniedTools(member) }),
      signal: ended.signal,
      emit,
      finish: (error) => {
        if (!this.#running.delete(id)) return
        if (this.#running.size === 0) clearInterval(this.#reviewTimer)
        for (const off of watched) off()
        turns.delete(id)
        // end tool calls and questions first, so that "done" is the last event for the page
        ended.abort()
        this.#tokens.endTurnAccess(id)
        if (error && !isStopped) emit({ type: 'error', message: error })
        emit({ type: 'done', ...(isStopped && !reason && { stopped: true }) })
      },
    }
    /**
     * Stops the turn. `why` is the reason if it wasn't stopped by the user. The agent can still report the used tokens
     * before the event "done".
     */
    const stop = (why?: string) => {
      if (isStopped) return
      isStopped = true
      reason = why
      // the agent may run on for a moment, but can't change the file any more
      turns.delete(id)
      ended.abort()
      this.#tokens.blockToken(id)
      if (why) emit({ type: 'error', message: why })
      if (turn.interrupt) turn.interrupt()
      else turn.finish()
    }
    // stop the turn if its page is reloaded or closed, because no page knows the turn any more
    const watched = (['navigated', 'gone', 'destroyed'] as const).map((end) =>
      view.on(end, () => {
        left = true
        stop()
      }),
    )
    turns.set(id, turn)
    if (role !== 'worker') this.#lastTurns.set(chatId, turn)
    if (this.#running.size === 0) this.#reviewTimer = setInterval(() => void this.review(), REVIEW_MS).unref()
    this.#running.set(id, { turn, stop })
    return turn
  }

  async #run(turn: Turn, request: CleanRequest): Promise<void> {
    for (const check of this.checks) {
      const refusal = await check(turn)
      if (refusal) return turn.finish(refusal)
      if (turn.signal.aborted) return
    }
    const [stored, note, known] = await Promise.all([
      this.#host.settings.read().then(toAgentSettings),
      this.messageNote().catch(() => ''),
      this.skills().catch(() => []),
    ])
    turn.connectors = await this.#host.connectors.filterEnabledIds(request.connectors)
    const { providerId, member } = request
    const opening = member ? createMemberPrompt(member, skillsOfMember(member, known)) : ''
    const offered = known.filter(
      ({ name, enabled }) =>
        enabled && name !== request.skill?.name && !request.skills.some((one) => one.name === name),
    )
    const model =
      request.model ?? (Object.hasOwn(stored.models, providerId) ? stored.models[providerId] : undefined)
    const full: CleanRequest = {
      ...request,
      ...(model && { model }),
      prompt: [note, opening, request.prompt].filter(Boolean).join('\n\n'),
      skills: [...request.skills, ...offered.map(({ name, description }) => ({ name, description }))],
    }
    if (turn.signal.aborted) return
    const spec = findCliSpec(providerId)
    const server = spec ? null : await this.#host.providers.serverRoute(providerId)
    if (turn.signal.aborted) return
    if (server) return runTurnWithServer(this.#host, turn, server, full)
    if (!spec) return turn.finish(t('Pick an agent first (the model menu under the message box).'))
    await runTurnWithProgram(this.#host, turn, spec, full, (client) =>
      this.#tokens.issueTurnToken(turn, client),
    )
  }

  /** Stops a turn. Only the page that has started it can do so. */
  stop(view: View, turnId: string): void {
    const running = this.#running.get(turnId)
    if (running?.turn.view === view) running.stop()
  }

  /** Stops all running turns if they are no longer allowed. */
  async review(): Promise<void> {
    const why = await this.whyForbidden().catch(() => null)
    if (why) for (const { stop } of [...this.#running.values()]) stop(why)
  }

  stopAll(): void {
    for (const { stop } of [...this.#running.values()]) stop()
  }

  forgetChat(chatId: string): void {
    for (const { turn, stop } of [...this.#running.values()]) if (turn.chatId === chatId) stop()
    this.#tokens.revokeChatToken(chatId)
    this.#lastTurns.delete(chatId)
  }
}

const skillsOfMember = ({ skills }: TeamMember, known: readonly Skill[]) =>
  skills.flatMap((name) => {
    const named = known.filter((skill) => skill.name === name)
    return named.find(({ enabled }) => enabled) ?? named[0] ?? []
  })
