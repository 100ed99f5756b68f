/*
 * Lets the manager hand work to agents, wait for it and stop it, with the environment's task queue
 * as the shared state. Delegating checks the arguments, settles a route, queues a worker and
 * answers at once with a task id, which waiting and stopping take back. Bad arguments come back as
 * error results, but an unusable agent throws, so callers need the dispatcher's `catch`.
 */
import type { StudioTask } from '../../../../../shared/agents/chats.ts'
import {
  createErrorResult,
  createTextResult,
  type ToolResult,
} from '../../../../../shared/agents/tool-call.ts'
import type { AiRoute } from '../../../../../shared/ai/settings.ts'
import type { ManagerEnv } from '../manager-env.ts'
import { createWorkerPrompt } from '../posts/prompts.ts'
import { readText, readTexts } from './arguments.ts'
import { chooseRoute, createTask, findTeamMember, requireUsableAgent } from './routes.ts'

type Args = Record<string, unknown>

const formatRouteLabel = (label: string, { model }: AiRoute) => [label, model].filter(Boolean).join(' · ')

export function delegateTask(env: ManagerEnv, args: Args): ToolResult {
  const { kind, dependsOn } = args
  const [title, prompt, agent, model] = ['title', 'prompt', 'agent', 'model'].map((name) =>
    readText(args[name]),
  ) as [string, string, string, string]
  if (!title || !prompt) return createErrorResult('delegate_task needs a title and a prompt.')
  if (kind !== undefined && kind !== 'agent')
    return createErrorResult('Only kind "agent" can be delegated; pictures go through make_posts.')

  const wanted = readText(args.member)
  const member = findTeamMember(env, wanted)
  if (wanted && !member) {
    const team = env.team()
    const enabled = team.filter((each) => each.enabled).map(({ id }) => id)
    const known = team.length > 0 ? `: the team is ${enabled.join(', ')}` : ''
    return createErrorResult(`No team member “${wanted}”${known}. Leave member out for general work.`)
  }
  const usual = chooseRoute(env, member)
  // A named agent replaces the usual route completely, so the model of another provider isn't
  // carried over. With the usual route `{a, m1}`, the model `m2` alone gives `{a, m2}`, and the
  // agent `b` alone gives just `{b}`.
  const route = agent ? { providerId: agent, ...(model && { model }) } : model ? { ...usual, model } : usual
  // Check the final route: an agent from the arguments hasn't been checked yet, and `chooseRoute`
  // returns the general route unchecked.
  const { label } = requireUsableAgent(env, route.providerId)
  const needed = readTexts(dependsOn)
  // The queue would accept a task with an unknown dependency and then fail it, so refuse before a
  // task is recorded.
  const unknown = needed.filter((id) => !env.queue.get(id))
  if (unknown.length > 0) return createErrorResult(`No task ${unknown.join(', ')} to depend on.`)

  const social = env.social()
  const task = env.queue.add(
    createTask(env, {
      kind: 'agent',
      title,
      route,
      dependsOn: needed,
      prompt,
      ...(member && { member: member.name }),
      again: { kind: 'worker', social, ...(member && { member: member.id }) },
    }),
    (signal, own) => env.runWorker(own, createWorkerPrompt(prompt, { social }), signal, [], member),
  )
  // `add` returns the record as it was queued, even if the task has started meanwhile. Read it
  // again to report the current state.
  const { id: taskId, state } = env.queue.get(task.id) ?? task
  return createTextResult({
    taskId,
    state,
    agent: formatRouteLabel(label, route),
    ...(member && { member: member.name }),
  })
}

const DEFAULT_WAIT_SEC = 600
/**
 * Maximum time for which a tool call may wait for tasks, in seconds. The main process ends calls after half an hour.
 */
const MAX_WAIT_SEC = 1700

const describeTask = ({ id, kind, title, state, summary, error, nodeIds, credits }: StudioTask) => ({
  taskId: id,
  kind,
  title,
  state,
  ...(summary && { summary }),
  ...(error && { error }),
  ...(nodeIds && nodeIds.length > 0 && { nodeIds }),
  ...(credits !== undefined && { credits }),
})

export async function waitForTasks({ queue, signal }: ManagerEnv, args: Args): Promise<ToolResult> {
  const ids = readTexts(args.taskIds)
  if (ids.length === 0) return createErrorResult('wait_tasks needs taskIds.')
  const { timeoutSec } = args
  // Zero, negative numbers and other types fall back to the default. A request for 5000 passes
  // here and is then cut to 1700.
  const asked = typeof timeoutSec === 'number' && timeoutSec > 0 ? timeoutSec : DEFAULT_WAIT_SEC
  const seconds = Math.min(MAX_WAIT_SEC, asked)
  const tasks = await queue.waitFor(ids, seconds * 1000, signal)
  // The queue silently leaves out ids that it doesn't know, so list them separately.
  const unknown = ids.filter((id) => !queue.get(id))
  const left = tasks.filter(({ state }) => state === 'queued' || state === 'running').length
  return createTextResult({
    tasks: tasks.map(describeTask),
    ...(unknown.length > 0 && { unknown }),
    ...(left > 0 && { note: `${left} still running after ${seconds} s: wait_tasks again.` }),
  })
}

export function stopTask({ queue }: ManagerEnv, args: Args): ToolResult {
  const taskId = readText(args.taskId)
  if (!queue.get(taskId)) return createErrorResult(`No task ${taskId}.`)
  queue.stop(taskId)
  // Read the state back, because a task that had already ended keeps its `done` or `failed`.
  return createTextResult({ taskId, state: queue.get(taskId)?.state })
}
