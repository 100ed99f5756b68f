/*
 * Narrows a set of pins step by step. Each usable problem is pinned before the question card
 * appears; then the pins of problems that were not picked, were solved at once or were handed back
 * to the manager come off, and the rest go when their task ends as done. The pins live in
 * env.posts, and both helpers change them through its update callbacks. Pinning has to come before
 * the question, because each later step only removes pins.
 */
import type { ReviewCard, ReviewReport } from '../../../../../shared/agents/chats.ts'
import {
  createErrorResult,
  createTextResult,
  type ToolResult,
} from '../../../../../shared/agents/tool-call.ts'
import type { PostProblem } from '../../../../../shared/social/index.ts'
import type { ManagerEnv } from '../manager-env.ts'
import { createCardId } from '../tools/cards.ts'
import { type StartedFixes, startFixes } from './fixes.ts'
import { type Fix, fixOf, parseReviewReport } from './report.ts'

/**
 * Handles the manager's review of posts: pins the problems to the posts, asks the user which of them to fix, and starts
 * the fixes.
 */

async function pinProblems({ posts }: Pick<ManagerEnv, 'posts'>, { items }: ReviewReport) {
  for (const { nodeId, problems } of items) {
    if (problems.length === 0) continue
    const ids = new Set(problems.map(({ id }) => id))
    const pins = problems.map(
      (problem): PostProblem => ({ ...problem, fix: fixOf(problem), source: 'review' }),
    )
    // Drops pins with the same ids first, so that reporting a problem again replaces its pin
    // instead of doubling it. With a and b pinned, a report of b and c leaves a, the new b and c.
    await posts.setProblems(nodeId, (now) => [...now.filter(({ id }) => !ids.has(id)), ...pins])
  }
}

async function unpinProblems(
  { posts }: Pick<ManagerEnv, 'posts'>,
  { items }: ReviewReport,
  problemIds: readonly string[],
) {
  for (const { nodeId } of items) {
    // Frames without any of these pins are skipped, which saves a needless write.
    if (posts.problems(nodeId).some(({ id }) => problemIds.includes(id)))
      await posts.setProblems(nodeId, (now) => now.filter(({ id }) => !problemIds.includes(id)))
  }
}

export async function presentReviewAndFix(
  env: ManagerEnv,
  args: Record<string, unknown>,
): Promise<ToolResult> {
  // Some models pass the fields of the report directly as arguments instead of inside `report`.
  const report = parseReviewReport(args.report ?? args)
  // The parser drops items without a usable nodeId, so a malformed report ends here too.
  if (report.items.length === 0)
    return createErrorResult('report_review needs report.items (each frame with ok or its problems).')
  for (const item of report.items) item.name ||= env.read(item.nodeId)?.name || item.nodeId
  const all = report.items.flatMap(({ problems }) => problems.map(({ id }) => id))
  const card: ReviewCard = { id: createCardId(), kind: 'review', report }
  // Nobody has to answer here, so the card goes out with an empty answer already in it and the
  // tool doesn't wait.
  if (all.length === 0) {
    env.suggest({ ...card, answer: { fix: [] } })
    return createTextResult({ answer: 'Nothing to fix' })
  }
  await pinProblems(env, report)
  const { fix: picked, cancelled } = await env.ask(card)
  // An empty fix list is not a cancellation: it is truthy, so it passes here and ends below, after
  // the unpicked problems have lost their pins.
  if (cancelled || !picked) {
    await unpinProblems(env, report, all)
    const note = 'The owner left the frames as they are: the loop ends.'
    return createTextResult({ answer: 'Leave as is', note })
  }
  await unpinProblems(
    env,
    report,
    all.filter((id) => !picked.includes(id)),
  )
  if (picked.length === 0) return createTextResult({ answer: 'Nothing to fix' })
  const fixing = await startFixes(env, report, picked)
  const { tasks, solves, blurred, solved, changed, yours } = fixing
  // Text without a known position can't be blurred, so its problem stays pinned.
  const taken = yours.filter(({ fix }) => fix !== 'blur').map(({ id }) => id)
  await unpinProblems(env, report, [...solved, ...taken])
  // Not awaited, so the tool answers while the tasks still run. Pins come off only for a task that
  // ends as done; after any other end they stay.
  for (const { taskId } of tasks)
    env.queue
      .whenEnded(taskId)
      .then(({ state }) =>
        state === 'done' ? unpinProblems(env, report, solves.get(taskId) ?? []) : undefined,
      )
      .catch((error) => console.warn('agents: a mended problem keeps its pin', error))
  return createTextResult({
    answer: 'Fix selected',
    tasks,
    blurred,
    changed,
    yours,
    next: describeNextSteps(fixing),
  })
}

const FIX_HINTS: Partial<Record<Fix, string>> = {
  rewrite: 'set_post',
  retime: 'set_timeline',
  blur: 'it has no box: report_review again with one',
}

function describeNextSteps({ tasks, changed, yours }: StartedFixes): string {
  const frames = changed.join(', ')
  const look =
    tasks.length > 0
      ? `wait_tasks on these, then review the changed frames again: ${frames}.`
      : `Review the changed frames again: ${frames}.`
  const own = yours.map(({ name, detail, fix }) => `${name} — ${detail} (${FIX_HINTS[fix]})`).join('; ')
  return own ? `${look} Do these yourself now: ${own}.` : look
}
