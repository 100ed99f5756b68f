/*
 * Starts an ended task a second time, as a new task, from the recipe kept in its `again` field. A
 * worker recipe goes straight to the queue, while a picture recipe first reloads the brief and
 * finds the frame on the canvas. Checks that fail throw a translated reason before anything is
 * queued.
 */
import type { StudioTask } from '../../../../../shared/agents/chats.ts'
import { closestAspectRatio } from '../../../../../shared/ai/images.ts'
import { t } from '../../../../../shared/i18n/index.ts'
import type { ManagerEnv } from '../manager-env.ts'
import { buildImagePrompt, buildLabelFixPrompt } from '../pictures/prompts.ts'
import { createWorkerPrompt } from '../posts/prompts.ts'
import { findPostFormat, startImageTask } from '../review/fixes.ts'
import { loadBriefWithBrand } from '../review/show-frames.ts'
import { createTask, findTeamMember, requireUsableAgent } from './routes.ts'

/**
 * Runs an ended task again, with the prompt as the user has edited it. Throws with the reason if that isn't possible.
 */
export async function runAgain(env: ManagerEnv, task: StudioTask, editedPrompt: string): Promise<StudioTask> {
  const prompt = editedPrompt.trim()
  if (!prompt) throw new Error(t('The prompt is empty.'))
  const { again, title, route } = task
  if (!again) throw new Error(t("This task can't run again."))
  if (again.kind === 'worker') {
    requireUsableAgent(env, route.providerId)
    // This is undefined if the member has been disabled or removed since; the work then still
    // runs, on the task's old route.
    const member = findTeamMember(env, again.member)
    const { social = false, files = [] } = again
    return env.queue.add(
      createTask(env, {
        kind: 'agent',
        title,
        route,
        prompt,
        again,
        ...(task.member && { member: task.member }),
      }),
      (signal, own) => env.runWorker(own, createWorkerPrompt(prompt, { social }), signal, files, member),
    )
  }

  const { briefId, frameName, edit = false } = again
  const { brief, brand, products } = await loadBriefWithBrand(env, briefId)
  if (!brief || !brand) throw new Error(t('The brief of this picture isn’t in this chat any more.'))
  const post = env.data().posts?.find((each) => each.frameName === frameName && each.briefId === briefId)
  // The node id in the recipe wins; the post with the same brief and frame name is the fallback.
  const nodeId = again.nodeId ?? post?.frameNodeId
  const frame = nodeId ? env.read(nodeId) : null
  if (!nodeId || !frame)
    throw new Error(t('The frame “{name}” isn’t on the canvas any more.', { name: frameName }))
  const { format, variation } = findPostFormat(env, nodeId, brief, brand)
  // An edit keeps the frame's present size, whereas a new picture takes that of the post format.
  const { width, height } = edit ? frame.size : format
  const size = { width, height }
  const built = edit
    ? { ...buildLabelFixPrompt(brand, products, []), aspectRatio: closestAspectRatio(size) ?? '1:1' }
    : buildImagePrompt(brief, brand, products, format, variation)
  // Only the text is replaced. The rest of what was built, such as the aspect ratio of an edit,
  // still applies.
  const own = { ...built, prompt }
  return startImageTask(env, { title, brief, nodeId, frameName, edit, built: own, size })
}
