/*
 * Runs tasks as single agent requests and turns the events of each response into a log and a final
 * outcome. `run` sends the request and then waits on a promise, while the events arrive separately
 * through `onEvent`, which finds the worker by turn id in a shared map and folds the event into
 * its log. The `done` event takes the worker out of the map and resolves the promise, after which
 * `run` returns a summary or throws. A worker can be registered only when its turn id is known, so
 * events that came earlier are replayed from `starting`.
 */
import type { TurnAttachment } from '../../../../shared/agents/attachments.ts'
import type { StudioTask, WorkerLog } from '../../../../shared/agents/chats.ts'
import type { ProviderInfo } from '../../../../shared/agents/providers.ts'
import type { TeamMember } from '../../../../shared/agents/team.ts'
import type { AgentEvent, TurnEvent } from '../../../../shared/agents/turns.ts'
import { creditsFor } from '../../../../shared/ai/actions.ts'
import { t } from '../../../../shared/i18n/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { Store } from '../../controller/store.ts'
import type { ToolCalls } from '../calls/tool-calls.ts'
import { chosenModel, storeUsageLimits } from '../chats/agent-choice.ts'
import type { AgentsApi } from '../chats/api.ts'
import { answerChangesOf } from '../chats/conversations.ts'
import { applyAgentEvent, finishParts, textOfParts } from '../chats/responses.ts'
import { type AgentsState, removeQuestionsOfTurn } from '../chats/state.ts'
import { type AiUsageStore, addTokens, recordResponseUsage } from '../chats/usage-and-skills.ts'
import type { PendingTurns } from '../turns/pending-turns.ts'
import type { AgentTurns } from '../turns/turns.ts'
import type { TaskDetails, TaskOutcome } from './queue.ts'

/** How many characters of an agent's response are kept as the task's summary. */
const MAX_SUMMARY_CHARS = 300
/** How many changed layers are recorded for a task. */
const MAX_RECORDED_LAYERS = 50

export interface WorkerParts {
  ed: EditorController
  api: AgentsApi | null
  state: Store<AgentsState>
  ai: AiUsageStore
  turns: AgentTurns
  calls: ToolCalls
  starting: PendingTurns
  /** Adds data to the task's record. */
  note(taskId: string, patch: TaskDetails): void
  /**
   * Called when the turn is registered, before its early events are replayed, so it comes before
   * `left` even if the turn has already ended.
   */
  joined(task: StudioTask): void
  left(taskId: string): void
}

interface WorkerTurn {
  task: StudioTask
  provider: ProviderInfo
  /**
   * Starts as the requested model and is replaced when a status event names the one that responds.
   * Usage is recorded under the latest value.
   */
  model?: string
  /**
   * Replaced by a new object on each change, so a reference taken earlier goes stale.
   */
  log: WorkerLog
  end(end: WorkerResult): void
  ended: Promise<WorkerResult>
}

interface WorkerResult {
  log: WorkerLog
  stopped: boolean
  nodeIds: readonly string[]
}

export interface WorkerJob {
  task: StudioTask
  prompt: string
  /**
   * Aborting makes `run` reject once the turn has ended, even if the agent finished its response.
   */
  signal: AbortSignal
  attachments?: readonly TurnAttachment[]
  member?: TeamMember
}

/**
 * Lets agents work on tasks. Each task is a separate request to an agent, whose response isn't shown as a message in
 * the chat.
 */
export class TaskAgents {
  /**
   * The turns that are still working, by turn id. An entry stays from `#onStarted` until the
   * turn's `done` event.
   */
  readonly #turns = new Map<string, WorkerTurn>()

  constructor(private readonly parts: WorkerParts) {}

  /**
   * Undefined for turns that aren't tasks, and also for a task whose turn has ended.
   */
  taskOf = (turnId: string): StudioTask | undefined => this.#turns.get(turnId)?.task

  /** Runs a task, and resolves with its result. */
  async run({ task, prompt, signal, attachments = [], member }: WorkerJob): Promise<TaskOutcome> {
    const { api, state, ed, starting } = this.parts
    if (!api) throw new Error('Agents run in the desktop app.')
    const { providerId, effort } = task.route
    // A provider that is listed but not available counts as not connected.
    const provider = state.get().providers.find(({ id, available }) => available && id === providerId)
    if (!provider) throw new Error(t("{agent} isn't connected (Agent settings).", { agent: providerId }))
    const model = chosenModel(state.get(), provider, undefined, task.route)
    const page = ed.store.pages.find(({ guid }) => guid === ed.store.page)
    // History and selection are empty, so the agent learns about its job from the prompt, the
    // attachments and the names of the file and page. An effort that the provider doesn't list is
    // left out.
    const request = {
      chatId: task.chatId,
      providerId,
      prompt,
      history: [],
      skills: [],
      connectors: [],
      context: { fileName: ed.ui.get().fileName, pageName: page?.name ?? '', selection: [] },
      attachments: attachments.map(({ path, name }) => ({ path, name })),
      ...(model && { model }),
      ...(effort && provider.efforts?.includes(effort) && { effort }),
      role: 'worker',
      ...(member && { member }),
    }
    // Stays empty until `api.turn` resolves. Until then `stop` has no turn to stop and does
    // nothing.
    let turnId = ''
    const stop = () => {
      if (turnId) api.stop({ turnId }).catch(() => {})
    }
    signal.addEventListener('abort', stop, { once: true })
    try {
      // `start` hands `ended` to the worker although it is created inside this promise's own
      // executor. That works because it is read after an `await`, when the constant has been
      // assigned; reading it earlier would throw.
      const ended = new Promise<WorkerResult>((end, fail) => {
        const start = async () => {
          ;({ turnId } = await api.turn(request))
          const log: WorkerLog = { turnId, provider: provider.label, parts: [], state: 'running' }
          this.#onStarted({ task, provider, log, end, ended, ...(model && { model }) })
          // An abort that came before the turn id was known had no effect, and the listener fires
          // once at most. Without this check the agent would go on working.
          if (signal.aborted) stop()
        }
        // If the request can't be started, no `done` event will follow, so the failure has to
        // reject the promise here.
        starting.run(start).catch(fail)
      })
      const { log, stopped, nodeIds } = await ended
      if (signal.aborted || stopped) throw new Error(t('Stopped'))
      if (log.state === 'error') throw new Error(log.error || t('{agent} failed.', { agent: provider.label }))
      // The summary is the end of the response, where 1000 characters of text leave the last 300.
      // A response without text gives "Done".
      return {
        summary: textOfParts(log.parts).trim().slice(-MAX_SUMMARY_CHARS) || t('Done'),
        ...(nodeIds.length > 0 && { nodeIds: nodeIds.slice(0, MAX_RECORDED_LAYERS) }),
        ...(log.usage && { credits: creditsFor('agent', log.usage) }),
      }
    } finally {
      // The signal can outlive this task, so the listener is removed however the run ends.
      signal.removeEventListener('abort', stop)
    }
  }

  /** Resolves when all agents that are working now have ended and reported how many tokens they used. */
  async whenAllEnded(): Promise<void> {
    // Waits for the turns that are in the map at the time of the call. Tasks that start later
    // aren't included.
    await Promise.all([...this.#turns.values()].map((worker) => worker.ended))
  }

  /**
   * Registers the worker and then replays its early events. The map entry must exist before the
   * replay, because `onEvent` drops events of unknown turns. If `done` is among the early events,
   * the task ends within this call.
   */
  #onStarted(worker: WorkerTurn) {
    const { turnId } = worker.log
    const { turns, starting } = this.parts
    turns.getOrStartTurn(turnId, worker.provider.label)
    this.#turns.set(turnId, worker)
    // The empty patch writes the initial log to the task's record, before any event has changed
    // it.
    this.#log(worker, {})
    this.parts.joined(worker.task)
    for (const event of starting.takeEarlyEvents(turnId)) this.onEvent({ turnId, event })
  }

  #log(worker: WorkerTurn, patch: Partial<WorkerLog>) {
    worker.log = { ...worker.log, ...patch }
    this.parts.note(worker.task.id, { worker: worker.log })
  }

  /** Handles an event from an agent. Returns false if the agent isn't working on a task. */
  onEvent({ turnId, event }: TurnEvent): boolean {
    const worker = this.#turns.get(turnId)
    if (!worker) return false
    this.#follow(worker, event)
    return true
  }

  #follow(worker: WorkerTurn, event: AgentEvent) {
    const { log, provider } = worker
    // Ignore the id for continuing the conversation, because a task consists of a single request.
    if (event.type === 'session') return
    // Usage can be reported several times in a turn, so the numbers are added up and not replaced.
    if (event.type === 'usage') return this.#log(worker, { usage: addTokens(log.usage, event.usage) })
    if (event.type === 'limits') return storeUsageLimits(this.parts.state, provider.id, event.windows)
    if (event.type === 'done') return this.#onEnded(worker, event.stopped === true)
    // There is no return here, since a status event also goes into the log below.
    if (event.type === 'status' && event.model) this.#recordModel(worker, event.model)
    this.#log(worker, applyAgentEvent(log, event))
  }

  /** Records which model actually responds. If a server no longer has the requested model, it uses another one. */
  #recordModel(worker: WorkerTurn, model: string) {
    const { id, route } = worker.task
    worker.model = model
    // The route changes only if the task named a model and a different one responds. A route
    // without a model stays that way.
    if (route.model && route.model !== model) this.parts.note(id, { route: { ...route, model } })
  }

  #onEnded(worker: WorkerTurn, stopped: boolean) {
    const { ed, turns, calls, ai } = this.parts
    const { log, task, provider, model } = worker
    // Removed first, so `onEvent` returns false for anything that still arrives for this turn.
    this.#turns.delete(log.turnId)
    this.parts.left(task.id)
    removeQuestionsOfTurn(this.parts.state, log.turnId)
    const record = turns.finishTurn(log.turnId)
    const nodeIds = calls.forgetTurn(log.turnId)
    const changes = record && answerChangesOf(record, nodeIds.length)
    // An error in the log outranks a stop: a turn that failed and was then stopped is logged as
    // "error", though `run` still throws "Stopped" for it.
    const state = log.state === 'error' ? 'error' : stopped ? 'stopped' : 'done'
    this.#log(worker, { state, parts: finishParts(log.parts, stopped), ...(changes && { changes }) })
    const asked = { providerId: provider.id, ...(model && { model }) }
    recordResponseUsage(ai, asked, log.usage, {
      fileKey: ed.source.fileKey ?? null,
      provider,
      ok: state !== 'error',
    })
    // Comes last, so that whoever waits on `ended` finds the final log written and the usage
    // recorded. It passes `worker.log`, because the local `log` is from before the last patch.
    worker.end({ log: worker.log, stopped, nodeIds })
  }
}
