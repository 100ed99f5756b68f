import type { StudioPost } from '../../../../../shared/agents/briefs.ts'
import type { StudioTask } from '../../../../../shared/agents/chats.ts'
import type { TurnAttachment } from '../../../../../shared/agents/files.ts'
import type { Size } from '../../../../../shared/ai/images.ts'
import { t, tp } from '../../../../../shared/i18n/index.ts'
import { bytesToBase64 } from '../../../../../shared/schema/index.ts'
import type { TaskOutcome } from '../../tasks/queue.ts'
import type { ManagerEnv, StudioImage } from '../env.ts'
import { answerOf, placePicture, referenceReader, runPicture } from '../pictures/place.ts'
import type { BuiltPrompt } from '../pictures/prompts.ts'
import { memberOf, newId, POST_DESIGNER, REELS_MAKER, routeOf, taskOf } from '../tools/routes.ts'
import { type PlannedPost, productsLabel, type Request } from './brief.ts'
import { drawFrame, findFrame } from './drawn.ts'
import { postFormatId } from './formats.ts'
import { animatePrompt, workerPrompt } from './prompts.ts'

/** A post with all that its tasks are made of. */
export interface Begun {
  plan: PlannedPost
  built: BuiltPrompt
  /** For the worker who lays it out. */
  prompt: string
  /** None yet for one that is still to be drawn. */
  nodeId?: string
  isTemplate: boolean
  /** Where it is to be drawn. */
  at?: { x: number; y: number }
}

/** Everything that the posts of one call have in common. */
export interface Batch extends Request {
  env: ManagerEnv
  pageId: string
  logo: TurnAttachment | null
  animate: { seconds: number | null; style: string }
}

const sizeOf = ({ width, height }: Size): Size => ({ width, height })

/** Notes the posts in the chat, and then starts what they need. The review comes last. */
export function startTasks(batch: Batch, begun: readonly Begun[]): StudioTask[] {
  const { env, brief, brand, pageId, products } = batch
  const posts = begun.map(
    ({ plan, built, nodeId }): StudioPost => ({
      ...{ frameName: plan.name, briefId: brief.id, formatId: postFormatId(brand, plan.format) },
      ...{ variation: plan.variation, pageId, frameTaskId: newId(), imageTaskId: newId() },
      ...(nodeId && { frameNodeId: nodeId }),
      prompt: built.prompt,
    }),
  )
  env.setData((chat) => ({
    briefs: [...(chat.briefs ?? []), brief],
    posts: [...(chat.posts ?? []), ...posts],
  }))
  const read = referenceReader(env)
  const started = begun.map((each, i) => startPost(batch, each, posts[i]!, read))
  const tasks = started.flatMap((each) => each.tasks)
  const review = env.queue.add(
    taskOf(env, {
      ...{
        kind: 'review',
        title: t('Review: {name}', { name: productsLabel(products) }),
        route: env.settings().manager,
      },
    }),
    () => readyForReview(env, begun, posts, { tasks, placed: started.map(({ placed }) => placed) }),
  )
  return [...tasks, review]
}

/** What the chat knows of a post by now. */
const postNow = (env: ManagerEnv, post: StudioPost): StudioPost =>
  env.data().posts?.find(({ imageTaskId }) => imageTaskId === post.imageTaskId) ?? post
const notePost = (env: ManagerEnv, post: StudioPost, patch: Partial<StudioPost>) =>
  env.setData(({ posts = [] }) => ({
    posts: posts.map((each) => (each.imageTaskId === post.imageTaskId ? { ...each, ...patch } : each)),
  }))

function startPost(
  batch: Batch,
  { plan, built, prompt, nodeId, isTemplate, at }: Begun,
  post: StudioPost,
  read: ReturnType<typeof referenceReader>,
): { tasks: StudioTask[]; placed: Promise<void> } {
  const { env, brief, logo, pageId } = batch
  const { name, format } = plan
  const social = nodeId !== undefined
  const designer = memberOf(env, POST_DESIGNER)
  const files = logo && !isTemplate ? [logo] : []
  const member = designer && { member: designer.name }

  const frame = env.queue.add(
    taskOf(env, {
      ...{
        id: post.frameTaskId,
        kind: 'agent',
        title: t('Frame: {name}', { name }),
        route: routeOf(env, designer),
      },
      ...{ ...member, prompt },
      again: {
        ...{ kind: 'worker', social },
        ...(files.length > 0 && { files }),
        ...(designer && { member: designer.id }),
      },
    }),
    async (signal, task) => {
      const before = new Set(env.read(pageId)?.childIds)
      const findDrawn = () => {
        const found = at && findFrame(env, pageId, { name, ...at, ...sizeOf(format) }, before)
        if (found) notePost(env, post, { frameNodeId: found })
      }
      // also of one who failed half-way: the picture has to find the frame
      const run = env.runWorker(task, workerPrompt(prompt, { social }), signal, files, designer)
      const outcome = await run.finally(findDrawn)
      const { frameNodeId } = postNow(env, post)
      if (frameNodeId && env.read(frameNodeId)) return { ...outcome, nodeIds: [frameNodeId] }
      throw new Error(
        social
          ? t('The post “{name}” isn’t on the board any more.', { name })
          : t('The frame “{name}” isn’t on the canvas any more.', { name }),
      )
    },
  )

  let picture: StudioImage | null = null
  const image = env.queue.add(
    taskOf(env, {
      ...{
        id: post.imageTaskId,
        kind: 'image',
        title: t('Picture: {name}', { name }),
        route: brief.imageRoute,
      },
      ...{ ...member, prompt: built.prompt, post: name },
      again: { kind: 'picture', briefId: brief.id, frameName: name, ...(nodeId && { nodeId }) },
    }),
    async (signal) => {
      picture = await runPicture(env, { route: brief.imageRoute, built, size: sizeOf(format) }, signal, read)
      const { width, height, credits } = picture
      return { summary: t('A {width} × {height} picture', { width, height }), credits }
    },
  )

  const place = async () => {
    const [laidOut] = await Promise.all([frame, image].map(({ id }) => env.queue.ended(id)))
    if (!picture) return
    const known = postNow(env, post).frameNodeId
    // it was paid for, so it goes in also when the layout failed; what somebody deleted doesn't come back
    const isDrawn = known || laidOut?.worker?.state === 'done'
    const frameId = at && !isDrawn ? await drawFrame(env, pageId, { name, ...at, ...sizeOf(format) }) : known
    if (!frameId || !env.read(frameId)) return
    if (!known) notePost(env, post, { frameNodeId: frameId })
    if (isTemplate && env.pictureSlot(frameId)) {
      const filling = { data: bytesToBase64(picture.data), scaleMode: 'FILL' }
      await answerOf(env.tool('fill_slots', { nodeId: frameId, picture: filling }), "The slot wasn't filled.")
    } else notePost(env, post, { pictureNodeId: await placePicture(env, frameId, picture) })
  }
  const placed = place()
  // whoever waits for it hears of it
  placed.catch(() => {})
  const animation = nodeId ? startAnimation(batch, plan, nodeId, [frame.id, image.id], placed) : null
  return { tasks: [frame, image, ...(animation ? [animation] : [])], placed }
}

/** Of one whose length nobody said, in seconds. */
const USUAL_SECONDS = 6

/** Films need one, and whatever may move does when it was asked for. */
function startAnimation(
  { env, animate }: Batch,
  { name, format }: PlannedPost,
  nodeId: string,
  dependsOn: string[],
  placed: Promise<void>,
): StudioTask | null {
  const { video, kind } = format
  if (!video || !(animate.seconds || kind === 'video')) return null
  const seconds = Math.min(video.maxSec, Math.max(video.minSec, animate.seconds ?? USUAL_SECONDS))
  const maker = memberOf(env, REELS_MAKER)
  const prompt = animatePrompt({ name, nodeId, seconds, style: animate.style })
  return env.queue.add(
    taskOf(env, {
      ...{
        kind: 'agent',
        title: t('Animate: {name}', { name }),
        route: routeOf(env, maker),
        dependsOn,
        prompt,
      },
      ...(maker && { member: maker.name }),
      again: { kind: 'worker', social: true, ...(maker && { member: maker.id }) },
    }),
    async (signal, task) => {
      await placed.catch(() => {})
      signal.throwIfAborted()
      const outcome = await env.runWorker(task, workerPrompt(prompt, { social: true }), signal, [], maker)
      return { ...outcome, nodeIds: [nodeId] }
    },
  )
}

/** Waits until nothing is under way any more, and says what is there and what isn't. */
async function readyForReview(
  env: ManagerEnv,
  begun: readonly Begun[],
  posts: readonly StudioPost[],
  under: { tasks: readonly StudioTask[]; placed: readonly Promise<void>[] },
): Promise<TaskOutcome> {
  const ended = await Promise.all(under.tasks.map(({ id }) => env.queue.ended(id)))
  const placings = await Promise.allSettled(under.placed)
  const lacking = ended.flatMap(({ title, state, error }) => {
    if (state === 'done') return []
    if (state === 'stopped') return [t('“{title}” was stopped', { title })]
    return [t('“{title}” failed: {error}', { title, error: error ?? '' })]
  })
  const nodeIds: string[] = []
  for (const [i, { plan }] of begun.entries()) {
    const { name } = plan
    const frameId = postNow(env, posts[i]!).frameNodeId
    if (frameId && env.read(frameId)) nodeIds.push(frameId)
    else lacking.push(t('“{name}” isn’t there any more', { name }))
    const placing = placings[i]!
    if (placing.status === 'rejected') {
      const reason = (placing.reason as Error).message
      lacking.push(t('A picture couldn’t go into its post: {name}: {reason}', { name, reason }))
    }
  }
  const missing = lacking.join('; ')
  if (nodeIds.length === 0) throw new Error(missing)
  const ready = tp(nodeIds.length, '{n} post ready for review', '{n} posts ready for review')
  return { nodeIds, summary: missing ? `${ready}. ${t('Not ready: {missing}', { missing })}` : ready }
}
