/*
 * Derives a progress summary from a chat's last answer, its tasks and the open permission
 * requests, without storing anything. `computeProgress` first decides whether work is still going
 * on, then takes one of two paths: an agent's own answer is measured in tool steps, a manager's
 * answer in tasks. Both paths choose an index into a list of five phases, which `toProgressPhases`
 * turns into states for display.
 */
import type { AgentChat, AnswerMessage, MessagePart, StudioTask } from '../../../../../shared/agents/chats.ts'
import type { ConsentRequest } from '../../../../../shared/agents/questions.ts'
import { t, tx } from '../../../../../shared/i18n/index.ts'
import { finishedToolLabel, runningToolLabel, thinkingLabel } from './labels.ts'
import type { ToolPart } from './segments.ts'

/** Computes the summary of a chat's last answer, which is shown between the messages and the message field. */

export interface ProgressPhase {
  label: string
  state: 'done' | 'now' | 'next' | 'ended'
}
export interface ProgressRow {
  taskId: string
  kind: StudioTask['kind']
  providerId?: string
  title: string
  state: StudioTask['state']
  /** Whether the task is waiting for the user's permission. */
  waiting: boolean
  step: string
  /** The number of finished steps. */
  steps: number
  startedAt?: number
  endedAt?: number
  live: boolean
}
export type Outcome = 'running' | 'stopped' | 'error' | 'done'
export interface RunProgress {
  messageId: string
  manager: boolean
  live: boolean
  outcome: Outcome
  providerId?: string
  label: string
  phases: ProgressPhase[]
  /**
   * Counts steps or tasks, depending on `unit`. Those that failed or were stopped count too, since
   * it only matters that they have ended.
   */
  done: number
  /** The total number of steps or tasks; null while it isn't known. */
  total: number | null
  unit: 'steps' | 'tasks'
  /** The progress in per cent, from 0 to 100; null while it isn't known. */
  pct: number | null
  rows: ProgressRow[]
  working: number
  waiting: number
  startedAt: number
  endedAt?: number
}

/**
 * Both lists need the same length and order of meaning, because the indexes below are used for
 * either of them. `ANSWERING` therefore points to "Check".
 */
const AGENT_PHASES = ['Read', 'Work', 'Ask', 'Check', 'Done'] as const
const MANAGER_PHASES = ['Plan', 'Work', 'Ask', 'Check', 'Done'] as const
const WORKING = 1
const WAITING = 2
const ANSWERING = 3
const FINISHED = 4

const CHECKING_TOOLS: ReadonlySet<string> = new Set([
  'get_screenshot',
  'get_motion_frames',
  'get_sound_mix',
  'review',
])
/**
 * Names that match don't count as changes to the file. The tools in `CHECKING_TOOLS` match as
 * well, so an earlier screenshot alone doesn't make a later one count as a check.
 */
const READING_TOOLS =
  /^(?:get|list|find|read|describe)_|^(?:Read|view_file|review|library_(?:find|get|missing|image))$/

export const toolStepsOf = (parts: readonly MessagePart[]) =>
  parts.filter((part): part is ToolPart => part.kind === 'tool')
const hasEnded = ({ state }: ToolPart) => state !== 'running'

const isLive = ({ state }: StudioTask) => state === 'queued' || state === 'running'

/**
 * Finds the phase from the parts so far. Text after the last tool means that the agent is
 * answering. A checking tool counts as a check only after some other step that wasn't mere
 * reading: `get_screenshot` running after `create_nodes` gives 3, but as the first step it gives
 * 1.
 */
export function agentPhaseIndex(parts: readonly MessagePart[]): 0 | 1 | 3 {
  const steps = toolStepsOf(parts)
  if (steps.length === 0) return 0
  const last = parts.at(-1)
  if (last?.kind === 'text' && last.text.trim()) return ANSWERING
  const running = steps.findLast((step) => !hasEnded(step))
  const hasChanged = steps.some((step) => step !== running && !READING_TOOLS.test(step.name))
  return running && hasChanged && CHECKING_TOOLS.has(running.name) ? ANSWERING : WORKING
}

/**
 * Waiting for approval takes precedence over the task's state. For a finished task, the last
 * successful step is described and failed ones are skipped.
 */
export function currentStepLabel(task: StudioTask, isAwaitingApproval: boolean): string {
  const steps = toolStepsOf(task.worker?.parts ?? [])
  if (isAwaitingApproval) return t('Waiting for approval')
  switch (task.state) {
    case 'queued':
      return t('Queued')
    case 'running': {
      const running = steps.findLast((step) => !hasEnded(step))
      return running ? runningToolLabel(running.name) : thinkingLabel()
    }
    case 'failed':
      return t('Failed')
    case 'stopped':
      return t('Stopped')
    default: {
      const last = steps.findLast(({ state }) => state === 'done')
      return last ? finishedToolLabel(last.name) : t('Done')
    }
  }
}

function toProgressPhases(
  labels: readonly string[],
  currentIndex: number,
  outcome: Outcome,
): ProgressPhase[] {
  // Only the current phase depends on the outcome. With index 1 and the outcome "error", the
  // states are done, ended, next, next, next.
  const here = outcome === 'running' ? 'now' : outcome === 'done' ? 'done' : 'ended'
  return labels.map((label, i) => ({
    label: tx('phase', label),
    state: i < currentIndex ? 'done' : i === currentIndex ? here : 'next',
  }))
}

export interface ProgressOptions {
  running: boolean
  consents: readonly ConsentRequest[]
  /** Returns whether a question of the manager is still waiting for the user's answer. */
  cardOpen?: (cardId: string) => boolean
}

export function computeProgress(
  chat: AgentChat | undefined,
  options: ProgressOptions,
): RunProgress | undefined {
  const answer = chat?.messages.findLast((message): message is AnswerMessage => message.role === 'assistant')
  if (!chat || !answer) return undefined
  const tasks = answer.manager ? (chat.tasks ?? []).filter(({ messageId }) => messageId === answer.id) : []
  // tasks that the manager gave to other agents may continue after the manager's answer has ended
  const live = (options.running && answer.state === 'running') || tasks.some(isLive)
  // Work that is still live hides how the answer itself ended: a stopped answer with a queued task
  // is still "running".
  const outcome: Outcome = live
    ? 'running'
    : answer.state === 'stopped' || answer.state === 'error'
      ? answer.state
      : 'done'
  const steps = toolStepsOf(answer.parts)
  if (!live && steps.length === 0 && tasks.length === 0) return undefined

  // Workers run in turns of their own, so their requests are matched by these ids in addition to
  // the chat or the answer's turn.
  const workers = new Set(tasks.flatMap(({ worker }) => (worker ? [worker.turnId] : [])))
  const questions = options.consents.filter(
    ({ chatId, turnId }) => (chatId ? chatId === chat.id : turnId === answer.turnId) || workers.has(turnId),
  )
  const shared = { messageId: answer.id, live, outcome, label: answer.provider, startedAt: answer.startedAt }
  if (!answer.manager) {
    const waiting = live ? questions.length : 0
    const done = steps.filter(hasEnded).length
    // A finished answer ignores open questions; otherwise a waiting question takes precedence over
    // the phase found from the steps.
    const phase = outcome === 'done' ? FINISHED : waiting > 0 ? WAITING : agentPhaseIndex(answer.parts)
    return {
      ...shared,
      manager: false,
      phases: toProgressPhases(AGENT_PHASES, phase, outcome),
      rows: [],
      waiting,
      done,
      total: live ? null : done,
      unit: 'steps',
      pct: live ? null : 100,
      working: live ? 1 : 0,
      ...(answer.providerId && { providerId: answer.providerId }),
      ...(answer.endedAt !== undefined && { endedAt: answer.endedAt }),
    }
  }

  const rows = tasks.map((task) =>
    toProgressRow(task, live && questions.some(({ turnId }) => turnId === task.worker?.turnId)),
  )
  const working = rows.filter((row) => row.live).length
  // Several open cards count as one thing to wait for.
  const cards = answer.cards?.some(({ id }) => options.cardOpen?.(id)) ? 1 : 0
  const waiting = live ? questions.length + cards : 0
  // Without tasks the manager is still planning; once no task is live, it is checking the results.
  const going = working > 0 ? WORKING : tasks.length > 0 ? ANSWERING : 0
  const phase = outcome === 'done' ? FINISHED : waiting > 0 ? WAITING : going
  // With three tasks, one of them still running, this is 2 and the percentage below is 67.
  const done = rows.length - working
  // Tasks can end after the answer, so the latest end counts. Zero means that no end is known or
  // work continues, and `endedAt` is then left out.
  const ended = live ? 0 : Math.max(answer.endedAt ?? 0, ...tasks.map((task) => task.endedAt ?? 0))
  // A single task gets no row of its own, but it still counts in `done`, `total` and `working`.
  return {
    ...shared,
    manager: true,
    phases: toProgressPhases(MANAGER_PHASES, phase, outcome),
    working,
    waiting,
    done,
    total: tasks.length || null,
    unit: 'tasks',
    rows: rows.length > 1 ? rows : [],
    pct: live ? (tasks.length > 0 ? Math.round((done / tasks.length) * 100) : null) : 100,
    ...(ended > 0 && { endedAt: ended }),
  }
}

/**
 * Optional fields are left out instead of being set to undefined, and only tasks of the kind
 * "agent" name a provider.
 */
function toProgressRow(task: StudioTask, isAwaitingApproval: boolean): ProgressRow {
  const { id, kind, title, state, route, startedAt, endedAt, worker } = task
  return {
    taskId: id,
    kind,
    title,
    state,
    waiting: isAwaitingApproval,
    step: currentStepLabel(task, isAwaitingApproval),
    steps: toolStepsOf(worker?.parts ?? []).filter(hasEnded).length,
    live: isLive(task),
    ...(kind === 'agent' && { providerId: route.providerId }),
    ...(startedAt !== undefined && { startedAt }),
    ...(endedAt !== undefined && { endedAt }),
  }
}
