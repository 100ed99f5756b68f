/*
 * Turns the selected problems of a review report into work, one frame at a time. `startFixes`
 * checks the brief and brand first, sorts each frame's problems by their fix, awaits the blurring,
 * and queues image and layout tasks without waiting for them to end. Image tasks look at the frame
 * again when they run, because it may have been deleted in the meantime. The result links each
 * task to the problems it covers and lists what is left for the manager.
 */
import type { ReviewProblem, ReviewReport, StudioTask } from '../../../../../shared/agents/chats.ts'
import { toOneLine } from '../../../../../shared/agents/one-line.ts'
import type { StudioBrief } from '../../../../../shared/agents/post-briefs.ts'
import { quoteForPrompt } from '../../../../../shared/agents/quote-for-prompt.ts'
import { closestAspectRatio, type Size } from '../../../../../shared/ai/images.ts'
import { type Brand, defaultFormats } from '../../../../../shared/brands/records.ts'
import { IDENTITY_MATRIX, invert, transformedBounds } from '../../../../../shared/geometry/matrix.ts'
import { t } from '../../../../../shared/i18n/index.ts'
import type { PostProblem } from '../../../../../shared/social/index.ts'
import type { ManagerEnv } from '../manager-env.ts'
import {
  findOrCreateImageLayer,
  generateImage,
  nodeToFrameTransform,
  placeImage,
} from '../pictures/place-image.ts'
import { type BuiltPrompt, buildImagePrompt, buildLabelFixPrompt } from '../pictures/prompts.ts'
import { formatIdToStore } from '../posts/formats.ts'
import { createWorkerPrompt } from '../posts/prompts.ts'
import { chooseRoute, createTask, findTeamMember, POST_DESIGNER_ID } from '../tools/routes.ts'
import { type Fix, fixOf } from './report.ts'
import { loadBriefWithBrand } from './show-frames.ts'

/**
 * Starts fixing the problems of posts that the user has selected:
 * - Text is blurred immediately.
 * - New images and layouts become tasks for other agents and image models.
 * - The manager does the rest itself.
 */

type Format = StudioBrief['formats'][number]
/**
 * Layout fixes need no more than the text and the place of a problem, so review problems fit here
 * as well.
 */
type Pinned = Pick<PostProblem, 'detail' | 'box'>

/**
 * Starts with a space because it directly follows the quoted detail. A box at x 12.4, y 80.6 is
 * written as “around x 12, y 81”; a problem without a box adds nothing.
 */
const describePosition = ({ box }: Pinned) =>
  box
    ? ` (around x ${Math.round(box.x)}, y ${Math.round(box.y)}, ${Math.round(box.width)} × ${Math.round(box.height)})`
    : ''

/**
 * Queues one agent task for all given problems of a frame, so that a single worker sees them
 * together. Without a brand, the prompt leaves out colours and fonts. The task's `nodeIds` are set
 * after the worker's outcome is spread, so they name this frame whatever the worker reports.
 */
export function relayoutTask(
  env: ManagerEnv,
  nodeId: string,
  frameName: string,
  problems: readonly Pinned[],
  brand: Brand | null,
): StudioTask {
  const designer = findTeamMember(env, POST_DESIGNER_ID)
  const wrong = problems
    .map((problem) => quoteForPrompt(problem.detail, 500) + describePosition(problem))
    .join('; ')
  // A brand without colours or fonts yields “as on the frame”, which tells the worker to keep the
  // present ones instead of showing it an empty list.
  const listed = (values: readonly string[]) => values.join(', ') || 'as on the frame'
  const look =
    brand &&
    ` The brand: ${quoteForPrompt(brand.name)}; colours ${listed(brand.colors.map(({ hex }) => hex))}; fonts ${listed(brand.fonts.map((font) => quoteForPrompt(font, 80)))}.`
  // The picture is off limits because `startFixes` may queue a new picture for the same frame,
  // with no dependency between the two tasks.
  const prompt = `Fix the frame ${quoteForPrompt(frameName)} (${nodeId}): ${wrong}.${look ?? ''} Keep the “Picture” layer as it is; move or restyle only the text and logo, inside the format's safe area.`
  return env.queue.add(
    createTask(env, {
      kind: 'agent',
      title: t('Relayout: {name}', { name: frameName }),
      route: chooseRoute(env, designer),
      prompt,
      ...(designer && { member: designer.name }),
      again: { kind: 'worker', ...(designer && { member: designer.id }) },
    }),
    async (signal, task) => ({
      ...(await env.runWorker(task, createWorkerPrompt(prompt), signal, [], designer)),
      nodeIds: [nodeId],
    }),
  )
}

export interface ImageTask {
  title: string
  brief: StudioBrief
  /**
   * If missing, the task finds the frame through the post record with the same frame name and
   * brief.
   */
  nodeId?: string
  frameName: string
  /** Whether to change the existing image instead of generating a new one. */
  edit: boolean
  built: BuiltPrompt
  size: Size
}

/**
 * Queues a picture task that either edits the frame's image or replaces it. The route is settled
 * before queuing, while the frame is looked up when the task runs.
 */
export function startImageTask(env: ManagerEnv, imageTask: ImageTask): StudioTask {
  const { title, brief, nodeId, frameName, edit, built, size } = imageTask
  // The brief's own model wins over the chat's, and the chat's over the general setting.
  const route = brief.imageRoute ?? env.data().imageRoute ?? env.settings().image
  // Written for the manager, who can act on the tool name, so it isn't translated.
  if (!route) throw new Error('No image model is chosen: ask_choice {imageRoute: true}.')
  const designer = findTeamMember(env, POST_DESIGNER_ID)
  // The name alone isn't enough, since posts of different briefs may share it.
  const isPost = (post: { frameName: string; briefId: string }) =>
    post.frameName === frameName && post.briefId === brief.id
  return env.queue.add(
    createTask(env, {
      kind: 'image',
      title,
      route,
      prompt: built.prompt,
      post: frameName,
      ...(designer && { member: designer.name }),
      again: {
        kind: 'picture',
        briefId: brief.id,
        frameName,
        ...(nodeId && { nodeId }),
        ...(edit && { edit }),
      },
    }),
    async (signal) => {
      // Read when the task runs, so a frame id recorded after queuing is still found.
      const frameId = nodeId ?? env.data().posts?.find(isPost)?.frameNodeId
      // Checked before generating, so that no picture is made for a frame that is gone.
      if (!frameId || !env.read(frameId))
        throw new Error(t('The frame “{name}” isn’t on the canvas any more.', { name: frameName }))
      const image = edit ? await env.pictureOf(await findOrCreateImageLayer(env, frameId)) : null
      // Without a source image, `generateImage` would get the label prompt but no picture to
      // change.
      if (edit && !image) throw new Error(t("The frame's picture isn't there to fix."))
      const picture = await generateImage(env, { route, built, size, ...(image && { image }) }, signal)
      const layer = await placeImage(env, frameId, picture)
      // Maps the posts handed to the updater, not those read before generation, which may have
      // taken a while. With a given `nodeId` the records stay as they are.
      if (!nodeId)
        env.setData(({ posts = [] }) => ({
          posts: posts.map((post) => (isPost(post) ? { ...post, pictureNodeId: layer } : post)),
        }))
      const { width, height, credits } = picture
      const summary = edit
        ? t('Fixed the label ({width} × {height})', { width, height })
        : t('Made the picture again ({width} × {height})', { width, height })
      return { summary, credits, nodeIds: [layer] }
    },
  )
}

/**
 * Returns the format in which a frame was created. If the chat has no record of the frame, returns the requested format
 * with the most similar aspect ratio.
 */
export function findPostFormat(
  env: Pick<ManagerEnv, 'data' | 'read'>,
  nodeId: string,
  brief: StudioBrief,
  brand: Brand,
): { format: Format; variation: number } {
  const post = env.data().posts?.find(({ frameNodeId }) => frameNodeId === nodeId)
  // A recorded post may have a format that this brief doesn't contain; then the aspect ratio
  // decides.
  const own = post && brief.formats.find((format) => formatIdToStore(brand, format) === post.formatId)
  if (own) return { format: own, variation: post.variation }
  const size = env.read(nodeId)?.size
  // The minimum of 1 prevents a division by zero. A frame that can't be read counts as square.
  const aspect = size ? size.width / Math.max(1, size.height) : 1
  // For a 1080 × 1350 frame (0.8), a 1080 × 1080 format is 0.2 away and a 1080 × 1920 one about
  // 0.24, so the square one is chosen.
  const far = ({ width, height }: Format) => Math.abs(width / height - aspect)
  const [first = defaultFormats()[0]!, ...others] = brief.formats
  // On a tie the earlier format stays, because the comparison is strict. The variation isn't known
  // here, so it is 1.
  return { format: others.reduce((best, one) => (far(one) < far(best) ? one : best), first), variation: 1 }
}

export interface StartedFixes {
  tasks: { taskId: string; title: string; kind: StudioTask['kind']; nodeId: string }[]
  /** Ids of the problems that each task solves, by the task's id. */
  solves: Map<string, string[]>
  /** Ids of the frames in whose images text was blurred. */
  blurred: string[]
  /** Ids of the problems that blurring has solved. */
  solved: string[]
  /**
   * Ids of the frames that were blurred or have a task, each listed once. Their tasks may still be
   * running.
   */
  changed: string[]
  /** Problems that the manager has to fix itself. */
  yours: { id: string; nodeId: string; name: string; detail: string; fix: Fix }[]
}

const BRIEF_MISSING = 'The brief of these frames isn’t in this chat: make_posts again.'

/**
 * Problems are handled in a fixed order of precedence: a new picture makes blurring and label
 * fixes on that frame unnecessary, while layout fixes are started independently.
 */
export async function startFixes(
  env: ManagerEnv,
  report: ReviewReport,
  selectedIds: readonly string[],
): Promise<StartedFixes> {
  const { brief, brand, products } = await loadBriefWithBrand(env, report.briefId)
  // Keeps the selected problems and drops frames that have none. Selected ids that aren't in the
  // report have no effect.
  const items = report.items.flatMap((item) => {
    const problems = item.problems.filter(({ id }) => selectedIds.includes(id))
    return problems.length > 0 ? [{ ...item, problems }] : []
  })
  // These two build their image prompts from the brief and brand. Blurring and layout fixes work
  // without them.
  const needsBrief = (problem: ReviewProblem) => ['regenerate', 'fix-label'].includes(fixOf(problem))
  // Check this before starting any fix. Otherwise some problems would be fixed and others not.
  if (!(brief && brand) && items.some(({ problems }) => problems.some(needsBrief)))
    throw new Error(BRIEF_MISSING)

  const fixing: StartedFixes = {
    tasks: [],
    solves: new Map(),
    blurred: [],
    solved: [],
    changed: [],
    yours: [],
  }
  for (const { nodeId, problems, name: given } of items) {
    const frame = env.read(nodeId)
    // `||` also replaces an empty name with the one from the report.
    const name = frame?.name || given
    const of = (...fixes: Fix[]) => problems.filter((problem) => fixes.includes(fixOf(problem)))
    const start = (task: StudioTask, solved: readonly ReviewProblem[]) => {
      const { id: taskId, title, kind } = task
      fixing.tasks.push({ taskId, title, kind, nodeId })
      fixing.solves.set(
        taskId,
        solved.map(({ id }) => id),
      )
    }
    const again = of('regenerate')
    // Blurring a picture that is about to be replaced would be wasted. Because the list is then
    // empty, these problems don't reach the manager's list below either.
    const soft = again.length > 0 ? [] : of('blur')
    const boxed = soft.flatMap(({ box }) => box ?? [])
    if (boxed.length > 0) {
      const layer = await findOrCreateImageLayer(env, nodeId)
      // The boxes are in the frame's coordinates, but the blur works in the layer's, hence the
      // inverse. For an unscaled layer at (100, 50), a box at (140, 90) moves to (40, 40).
      const inLayer = invert(nodeToFrameTransform(env, nodeId, layer) ?? IDENTITY_MATRIX)
      await env.blur(
        layer,
        boxed.map(({ x, y, width, height }) => transformedBounds(inLayer, x, y, width, height)),
      )
      fixing.blurred.push(nodeId)
      // Problems without a box weren't blurred, so they aren't counted as solved; they go to
      // `yours`.
      fixing.solved.push(...soft.flatMap(({ id, box }) => (box ? [id] : [])))
    }
    const labels = of('fix-label')
    if (brief && brand && again.length > 0) {
      const { format, variation } = findPostFormat(env, nodeId, brief, brand)
      const built = buildImagePrompt(brief, brand, products, format, variation)
      // Includes the label problems, because the new picture has to get those right too.
      const wrong = toOneLine([...again, ...labels].map(({ detail }) => detail).join('; '), 1500)
      built.prompt += `\n\nThe last picture went wrong: ${wrong}. Make sure that doesn't happen again.`
      const { width, height } = format
      const title = t('Picture again: {name}', { name })
      const wanted = { title, brief, nodeId, frameName: name, edit: false, built, size: { width, height } }
      // A new image also solves problems with label texts and small print, because it replaces them, too.
      start(startImageTask(env, wanted), of('regenerate', 'fix-label', 'blur'))
    } else if (brief && brand && labels.length > 0) {
      // The edited picture has to fit the frame as it is now, so its real size is used instead of
      // the format's.
      const size = frame?.size ?? { width: 1080, height: 1080 }
      const built = buildLabelFixPrompt(brand, products, labels)
      // Keeps the ratio from the prompt builder if there is no close match for the size.
      built.aspectRatio = closestAspectRatio(size) ?? built.aspectRatio
      const title = t('Fix label: {name}', { name })
      start(startImageTask(env, { title, brief, nodeId, frameName: name, edit: true, built, size }), labels)
    }
    const layout = of('relayout')
    if (layout.length > 0) start(relayoutTask(env, nodeId, name, layout, brand), layout)
    const left = [...soft.filter(({ box }) => !box), ...of('rewrite', 'retime')]
    fixing.yours.push(
      ...left.map((problem) => {
        const { id, detail } = problem
        return { id, nodeId, name, detail, fix: fixOf(problem) }
      }),
    )
    // Searches all tasks so far, including those of an earlier item for the same frame. The second
    // check keeps such a frame from being listed twice.
    const isChanged = boxed.length > 0 || fixing.tasks.some((task) => task.nodeId === nodeId)
    if (isChanged && !fixing.changed.includes(nodeId)) fixing.changed.push(nodeId)
  }
  return fixing
}
