/*
 * Turns one tool call into a set of posts and the tasks that finish them. Conditions that can
 * refuse the call are checked first, then the request is read and planned. After that, a board
 * gets its frames at once, while a design file only gets positions reserved for frames that agents
 * draw later. Each plan is combined with an image prompt and a layout prompt, and the whole batch
 * goes to `startPostTasks`. Frames or positions must exist before the prompts are written, because
 * the prompts contain node ids or coordinates.
 */
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { findMissingItems } from '../../../../../shared/brands/missing.ts'
import { IMAGE_TASKS_AT_ONCE } from '../../tasks/queue.ts'
import type { ManagerEnv } from '../manager-env.ts'
import { attachLogoFile } from '../pictures/place-image.ts'
import { buildImagePrompt } from '../pictures/prompts.ts'
import { readText } from '../tools/arguments.ts'
import { findUsableAgentOrReason } from '../tools/routes.ts'
import { addPostsToBoard } from './add-to-board.ts'
import { formatIdToStore } from './formats.ts'
import { reserveRowPositions } from './frame-rows.ts'
import { defaultCampaignName, planPosts, readPostRequest } from './post-request.ts'
import { createExistingFramePrompt, createNewFramePrompt } from './prompts.ts'
import { type PostBatch, type PreparedPost, startPostTasks } from './tasks.ts'

type Args = Record<string, unknown>

/**
 * Creates the posts of a request, and starts tasks for their layouts and images. Returns without waiting for the tasks.
 */
export async function makePosts(env: ManagerEnv, args: Args): Promise<ToolResult> {
  // Check this before starting anything that costs money. Nothing could be added to a read-only file.
  if (env.ed.ui.get().viewOnly) throw new Error('make_posts: the owner may only view this file.')
  // A string here is the reason why no agent can run. It is checked before `readPostRequest`,
  // which may ask the user to choose an image model, so nobody has to answer that for a call that
  // fails anyway.
  const general = findUsableAgentOrReason(env, env.settings().general.providerId)
  if (typeof general === 'string') throw new Error(`The general agent can't run: ${general}`)
  const request = await readPostRequest(env, args)
  // Null means that the user chose no image model. Nothing has been created yet, so this is a
  // normal result and not an error.
  if (!request) return createTextResult('cancelled')
  const { brief, brand, products } = request
  const plans = planPosts(request)
  const { libraryFileKey } = brand
  // A brand may name a library that this file can't use. Null then makes the prompts fall back to
  // the logo file.
  const library = libraryFileKey && (await env.hasLibrary(libraryFileKey)) ? libraryFileKey : null
  // Provide the logo as a file even if there is a library, because the file may be newer.
  const logo = await attachLogoFile(env, brand)
  const isOnBoard = env.social()
  // The second check excludes null, whose `typeof` is also 'object'.
  const given = typeof args.animate === 'object' && args.animate ? (args.animate as Args) : {}
  // Zero, negative numbers and NaN become null. There is no upper limit here, so 4000 passes
  // unchanged.
  const seconds = typeof given.seconds === 'number' && given.seconds > 0 ? given.seconds : null
  const batch: PostBatch = {
    ...request,
    env,
    logo,
    pageId: env.page(),
    animate: { seconds, style: readText(given.style) },
  }

  const template = isOnBoard ? readText(args.template) : ''
  // `products[0]` exists because `readPostRequest` rejects an empty list.
  const made = isOnBoard
    ? await addPostsToBoard(env, {
        brand,
        template,
        productId: products[0]!.id,
        campaign: readText(args.campaign) || defaultCampaignName(products),
        posts: plans.map(({ name, format }) => ({ name, format, formatId: formatIdToStore(brand, format) })),
      })
    : null
  const places = made ? [] : reserveRowPositions(env, batch.pageId, plans)
  // Plans, `made.posts` and `places` are matched by index, so all of them must keep the order of
  // the plans.
  const begun = plans.map((plan, i): PreparedPost => {
    const built = buildImagePrompt(brief, brand, products, plan.format, plan.variation)
    const about = { request: brief.request, brand, products, name: plan.name, format: plan.format, library }
    const post = made?.posts[i]
    if (post) {
      const { id: nodeId, isTemplate } = post
      // `createExistingFramePrompt` looks up the safe area by format id, so it gets the id that is
      // stored with the post.
      const format = { ...plan.format, id: formatIdToStore(brand, plan.format) }
      const own = { ...about, format, nodeId, isTemplate, logo: isTemplate ? null : logo }
      return { plan, built, nodeId, isTemplate, prompt: createExistingFramePrompt(own) }
    }
    const at = places[i]!
    const prompt = createNewFramePrompt({ ...about, ...at, page: batch.pageId, logo })
    return { plan, built, at, isTemplate: false, prompt }
  })
  const tasks = startPostTasks(batch, begun)
  // The review must stay the last task, since its id is what the manager waits for.
  const reviewTaskId = tasks.at(-1)!.id
  const missing = findMissingItems(brand, products)
  return createTextResult({
    briefId: brief.id,
    imageRoute: brief.imageRoute,
    ...(made && { campaignId: made.campaignId }),
    posts: begun.map(({ plan, nodeId }) => ({
      ...(nodeId && { nodeId }),
      name: plan.name,
      formatId: formatIdToStore(brand, plan.format),
    })),
    ...(template && {
      template: begun.some(({ isTemplate }) => isTemplate)
        ? template
        : `not used: ${template} can't be applied yet — the posts are drawn`,
    }),
    ...(made?.photoProblem && { note: `The product's photo couldn't be read. ${made.photoProblem}` }),
    tasks: tasks.map(({ id, title, kind }) => ({ taskId: id, title, kind })),
    reviewTaskId,
    ...(missing.length > 0 && { missing }),
    next: describeNextSteps(reviewTaskId, brief.id, { isOnBoard, captions: args.captions !== false }),
    limits: { agentsAtOnce: env.settings().parallel, imagesAtOnce: IMAGE_TASKS_AT_ONCE },
  })
}

/**
 * In a design file the posts have no node ids yet, so the manager is told to take them from the
 * result of the review task.
 */
function describeNextSteps(
  reviewTaskId: string,
  briefId: string,
  { isOnBoard, captions }: { isOnBoard: boolean; captions: boolean },
): string {
  const wait = `wait_tasks {taskIds: ["${reviewTaskId}"]}`
  const review = `then review {nodeIds, briefId: "${briefId}"} and report_review.`
  if (!isOnBoard) return `${wait}, whose nodeIds are the frames, ${review}`
  const words =
    ", then write each post's caption, hashtags and alt text with set_post (the brand's tone, within each format's limits)"
  return `${wait}${captions ? words : ''}, then check_posts {nodeIds}, ${review}`
}
