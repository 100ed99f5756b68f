import type { TurnAttachment } from '../../../../../shared/agents/attachments.ts'
import type { StudioTask } from '../../../../../shared/agents/chats.ts'
import type { StudioPost } from '../../../../../shared/agents/post-briefs.ts'
import type { Size } from '../../../../../shared/ai/images.ts'
import { t, tp } from '../../../../../shared/i18n/index.ts'
import type { FlushReason } from '../../../controller/controller.ts'
import type { TaskOutcome } from '../../tasks/queue.ts'
import type { ManagerEnv, StudioImage } from '../manager-env.ts'
import { createReferenceImageLoader, generateImage } from '../pictures/place-image.ts'
import type { BuiltPrompt } from '../pictures/prompts.ts'
import {
  chooseRoute,
  createId,
  createTask,
  findTeamMember,
  POST_DESIGNER_ID,
  REELS_MAKER_ID,
} from '../tools/routes.ts'
import { formatIdToStore } from './formats.ts'
import { PostFrame } from './post-frame.ts'
import { type PlannedPost, type PostRequest, productsLabel } from './post-request.ts'
import { createAnimationPrompt, createWorkerPrompt } from './prompts.ts'

/** A planned post with everything that its tasks need. */
export interface PreparedPost {
  plan: PlannedPost
  built: BuiltPrompt
  /** The prompt for the agent that designs the layout. */
  prompt: string
  /** Id of the post's frame; missing if the frame still has to be drawn. */
  nodeId?: string
  isTemplate: boolean
  /** Position at which the frame has to be drawn. */
  at?: { x: number; y: number }
}

/** What all posts of one request have in common. */
export interface PostBatch extends PostRequest {
  env: ManagerEnv
  pageId: string
  logo: TurnAttachment | null
  animate: { seconds: number | null; style: string }
}

const pickSize = ({ width, height }: Size): Size => ({ width, height })

/**
 * Records the posts in the chat, and starts their tasks. The last task waits for the others, and then reports which
 * posts can be reviewed.
 */
export function startPostTasks(batch: PostBatch, preparedPosts: readonly PreparedPost[]): StudioTask[] {
  const { env, brief, brand, pageId, products } = batch
  const posts = preparedPosts.map(
    ({ plan, built, nodeId, at }): StudioPost => ({
      frameName: plan.name,
      briefId: brief.id,
      formatId: formatIdToStore(brand, plan.format),
      variation: plan.variation,
      pageId,
      frameTaskId: createId(),
      imageTaskId: createId(),
      ...(nodeId && { frameNodeId: nodeId }),
      ...(at && { place: { ...at, ...pickSize(plan.format) } }),
      prompt: built.prompt,
    }),
  )
  env.setData((chat) => ({
    briefs: [...(chat.briefs ?? []), brief],
    posts: [...(chat.posts ?? []), ...posts],
  }))
  const read = createReferenceImageLoader(env)
  const started = preparedPosts.map((each, i) => startTasksOfPost(batch, each, posts[i]!, read))
  const tasks = started.flatMap((each) => each.tasks)
  const review = env.queue.add(
    createTask(env, {
      kind: 'review',
      title: t('Review: {name}', { name: productsLabel(products) }),
      route: env.settings().manager,
    }),
    () => waitForPosts(env, started),
  )
  return [...tasks, review]
}

interface StartedPost {
  name: string
  frame: PostFrame
  tasks: StudioTask[]
  /** Resolves when the image is in its post. Rejects if it couldn't be placed. */
  placed: Promise<void>
}

function startTasksOfPost(
  batch: PostBatch,
  { plan, built, prompt, nodeId, isTemplate }: PreparedPost,
  post: StudioPost,
  loadReference: ReturnType<typeof createReferenceImageLoader>,
): StartedPost {
  const { env, brief, logo } = batch
  const { name, format } = plan
  const social = nodeId !== undefined
  const designer = findTeamMember(env, POST_DESIGNER_ID)
  const files = logo && !isTemplate ? [logo] : []
  const member = designer && { member: designer.name }
  const drawn = new PostFrame(env, post)

  const frame = env.queue.add(
    createTask(env, {
      id: post.frameTaskId,
      kind: 'agent',
      title: t('Frame: {name}', { name }),
      route: chooseRoute(env, designer),
      ...member,
      prompt,
      again: {
        kind: 'worker',
        social,
        ...(files.length > 0 && { files }),
        ...(designer && { member: designer.id }),
      },
    }),
    async (signal, task) => {
      const run = env.runWorker(task, createWorkerPrompt(prompt, { social }), signal, files, designer)
      // Look for the frame even if the agent has failed. It may have drawn the frame already, and the image needs it.
      const outcome = await run.finally(() => drawn.findFrameId())
      const found = drawn.findFrameId()
      if (found) return { ...outcome, nodeIds: [found] }
      throw new Error(
        social
          ? t('The post “{name}” isn’t on the board any more.', { name })
          : t('The frame “{name}” isn’t on the canvas any more.', { name }),
      )
    },
  )

  let picture: StudioImage | null = null
  const { beforeFlush } = env.ed
  let filling: Promise<void> | null = null
  /**
   * Places the image only once, although this may be called twice when the user leaves the file: by `leaving`, and
   * because the agent is stopped, which ends the layout task.
   */
  const fill = (made: StudioImage, mayDraw: boolean) => (filling ??= drawn.fill(made, { mayDraw }))
  /**
   * If the user closes the file while an agent is still designing the layout, place the image anyway. It was already
   * paid for.
   */
  const leaving = async (why: FlushReason) => {
    if (picture && why === 'leave') await fill(picture, true)
  }
  const image = env.queue.add(
    createTask(env, {
      id: post.imageTaskId,
      kind: 'image',
      title: t('Picture: {name}', { name }),
      route: brief.imageRoute,
      ...member,
      prompt: built.prompt,
      post: name,
      again: { kind: 'picture', briefId: brief.id, frameName: name, ...(nodeId && { nodeId }) },
    }),
    async (signal) => {
      picture = await generateImage(
        env,
        { route: brief.imageRoute, built, size: pickSize(format) },
        signal,
        loadReference,
      )
      beforeFlush.add(leaving)
      await drawn.storeImage(picture).catch((error) => console.error('agents: a picture isn’t kept', error))
      const { width, height, credits } = picture
      return { summary: t('A {width} × {height} picture', { width, height }), credits }
    },
  )

  const place = async () => {
    const [laidOut] = await Promise.all([frame, image].map(({ id }) => env.queue.whenEnded(id)))
    beforeFlush.delete(leaving)
    // The image was paid for, so place it even if the layout has failed.
    if (picture) await fill(picture, laidOut?.worker?.state !== 'done')
  }
  const placed = place()
  // `waitForPosts` handles errors. This only keeps the browser from reporting an unhandled rejection.
  placed.catch(() => {})
  const animation = nodeId ? startAnimationTask(batch, plan, nodeId, [frame.id, image.id], placed) : null
  return { name, frame: drawn, placed, tasks: [frame, image, ...(animation ? [animation] : [])] }
}

/** Length of an animation in seconds, if the request doesn't name one. */
const DEFAULT_SECONDS = 6

/**
 * Starts a task that animates a post, if necessary. Video formats are always animated. Other formats that support video
 * are animated only if the request asks for it.
 */
function startAnimationTask(
  { env, animate }: PostBatch,
  { name, format }: PlannedPost,
  nodeId: string,
  dependsOn: string[],
  imagePlaced: Promise<void>,
): StudioTask | null {
  const { video, kind } = format
  if (!video || !(animate.seconds || kind === 'video')) return null
  const seconds = Math.min(video.maxSec, Math.max(video.minSec, animate.seconds ?? DEFAULT_SECONDS))
  const maker = findTeamMember(env, REELS_MAKER_ID)
  const prompt = createAnimationPrompt({ name, nodeId, seconds, style: animate.style })
  return env.queue.add(
    createTask(env, {
      kind: 'agent',
      title: t('Animate: {name}', { name }),
      route: chooseRoute(env, maker),
      dependsOn,
      prompt,
      ...(maker && { member: maker.name }),
      again: { kind: 'worker', social: true, ...(maker && { member: maker.id }) },
    }),
    async (signal, task) => {
      await imagePlaced.catch(() => {})
      signal.throwIfAborted()
      const outcome = await env.runWorker(
        task,
        createWorkerPrompt(prompt, { social: true }),
        signal,
        [],
        maker,
      )
      return { ...outcome, nodeIds: [nodeId] }
    },
  )
}

/**
 * Waits until all tasks have ended. Returns the posts that can be reviewed, and a list of the tasks that failed or were
 * stopped.
 */
async function waitForPosts(
  { queue }: Pick<ManagerEnv, 'queue'>,
  posts: readonly StartedPost[],
): Promise<TaskOutcome> {
  const ended = await Promise.all(posts.flatMap(({ tasks }) => tasks.map(({ id }) => queue.whenEnded(id))))
  const lacking = ended.flatMap(({ title, state, error }) => {
    if (state === 'done') return []
    if (state === 'stopped') return [t('“{title}” was stopped', { title })]
    return [t('“{title}” failed: {error}', { title, error: error ?? '' })]
  })
  const nodeIds: string[] = []
  for (const { name, frame, placed } of posts) {
    await placed.catch(({ message: reason }: Error) =>
      lacking.push(t('A picture couldn’t go into its post: {name}: {reason}', { name, reason })),
    )
    const found = frame.findFrameId()
    if (found) nodeIds.push(found)
    else lacking.push(t('“{name}” isn’t there any more', { name }))
  }
  const missing = lacking.join('; ')
  if (nodeIds.length === 0) throw new Error(missing)
  const ready = tp(nodeIds.length, '{n} post ready for review', '{n} posts ready for review')
  return { nodeIds, summary: missing ? `${ready}. ${t('Not ready: {missing}', { missing })}` : ready }
}
