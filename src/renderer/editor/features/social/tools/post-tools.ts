/*
 * Lets agents edit the data of posts, change their format, manage campaigns and run checks.
 * Arguments are resolved and checked before `env.write`, so a refused call leaves the document as
 * it was. Campaigns and boards are looked up on the agent's page. Checking writes too: it stores
 * the problems it finds with the posts, if posts can be written.
 */
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import {
  type Campaign,
  checkCaption,
  createPostData,
  findFormat,
  POST_STATUSES,
  type PostData,
} from '../../../../../shared/social/index.ts'
import {
  agentPageOf,
  normalizeLayerId,
  rejectCall,
  requireLayers,
  type ToolEnv,
} from '../../../agents/calls/tool-env.ts'
import { canWritePosts, POST_TYPES, readBoard } from '../../../social/board.ts'
import { postDataInFormat } from '../../../social/carousels.ts'
import { checkPost, storeProblemsWithUndo } from '../../../social/checks/check-post.ts'
import { newSocialId, openStepRunner, readPost, writePost } from '../../../social/post-data.ts'
import { changePostFormat, saveOrRemoveCampaign, updatePostData } from '../../../social/posts.ts'
import {
  type Args,
  campaignArg,
  formatArg,
  layerIdsArg,
  nameArg,
  notPostsText,
  postsArg,
  textsArg,
} from './args.ts'
import { describeProblems } from './reading-tools.ts'

/**
 * A field that isn't among the arguments stays out of the patch and so keeps its value, while an
 * empty one clears it: a `brandId` of "" gives null. For the lists, anything that isn't an array
 * gives an empty list. A caption or alt text that isn't a text is ignored.
 */
function postPatchFromArgs(env: ToolEnv, args: Args): Partial<PostData> {
  const patch: Partial<PostData> = {}
  if (args.brandId !== undefined) patch.brandId = nameArg(args.brandId) || null
  if (args.productIds !== undefined) patch.productIds = textsArg(args.productIds)
  if (args.campaignId !== undefined) {
    const id = nameArg(args.campaignId)
    if (id)
      campaignArg(
        env,
        agentPageOf(env),
        id,
        `set_post: no campaign ${id} on this page (set_campaign makes one).`,
      )
    patch.campaignId = id || null
  }
  if (typeof args.caption === 'string') patch.caption = args.caption
  if (typeof args.altText === 'string') patch.altText = args.altText
  if (args.hashtags !== undefined) patch.hashtags = textsArg(args.hashtags)
  if (args.status !== undefined)
    patch.status =
      POST_STATUSES.find((each) => each === args.status) ??
      rejectCall(`set_post: status is one of ${POST_STATUSES.join(', ')}.`)
  return patch
}

/**
 * A limit that is 0 or absent is reported as null, so that an agent doesn't take 0 for the number
 * of characters allowed.
 */
const describeCaption = ({ caption, hashtags: tags, formatId }: PostData) => {
  const { count, max, unit, fold, over, hashtags, mentions } = checkCaption(
    caption,
    tags,
    findFormat(formatId),
  )
  return { caption: { count, max: max || null, unit, fold, over }, hashtags, mentions }
}

export async function setPostTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  const { ed } = env
  const ids = layerIdsArg(env, args, 'set_post')
  const formatId = nameArg(args.formatId)
  // Awaited only to refuse an unknown format before anything is written. The writing below needs
  // just the id.
  if (formatId) await formatArg(formatId, 'set_post')
  // Layers that aren't posts yet can become posts only with a format. For existing posts, the
  // format is optional.
  const fresh = ids.filter((id) => !readPost(ed, id))
  if (fresh.length > 0 && !formatId)
    rejectCall(
      `set_post: ${notPostsText(fresh)} — pass formatId to make ${fresh.length === 1 ? 'it one' : 'them posts'}.`,
    )
  const page = agentPageOf(env)
  // Only the layers that are to become posts are tested. They must be direct children of the
  // agent's page, so a frame inside another frame is refused.
  for (const node of requireLayers(env, fresh, ['parentIndex', 'isStateGroup']))
    if (!POST_TYPES.includes(node.type) || node.isStateGroup || node.parentIndex?.guid !== page)
      rejectCall(
        `set_post: ${node.guid} isn't a top-level frame of the current page — only those can be posts.`,
      )
  const patch = postPatchFromArgs(env, args)
  env.write(
    'Edit post',
    () => {
      if (formatId)
        for (const id of ids) {
          // An existing post is converted from its present data; only a layer without any gets new
          // data.
          const known = readPost(ed, id)
          writePost(ed, id, known ? postDataInFormat(known, formatId) : createPostData(formatId))
        }
      // This has to follow the loop, because new posts get their data only there. If only a format
      // was given, the patch is empty and the step is skipped.
      if (Object.keys(patch).length > 0) updatePostData(ed, openStepRunner, ids, patch)
    },
    ids,
  )
  return {
    ...createTextResult({
      posts: ids.flatMap((nodeId) => {
        const data = readPost(ed, nodeId)
        return data
          ? [{ nodeId, formatId: data.formatId, status: data.status, ...describeCaption(data) }]
          : []
      }),
    }),
    touched: ids,
  }
}

/**
 * Only a `duplicate` of exactly true makes copies; a text such as "true" doesn't. The result is
 * built from the ids that the write returns, since copies have other ids than the posts they were
 * made from.
 */
export async function resizePostTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  const { ed } = env
  const ids = postsArg(env, args, 'resize_post').map(({ id }) => id)
  const format = await formatArg(args.formatId, 'resize_post')
  const formatId = nameArg(args.formatId)
  const duplicate = args.duplicate === true
  const done = env.write(
    duplicate ? 'Duplicate post' : 'Resize post',
    () => changePostFormat(ed, openStepRunner, ids, formatId, { duplicate, format }),
    ids,
  )
  return {
    ...createTextResult({
      posts: requireLayers(env, done, ['name', 'size']).map(({ guid, name, size }) => ({
        nodeId: guid,
        name,
        formatId,
        width: size?.x,
        height: size?.y,
      })),
      duplicate,
      next: 'check_posts on them: a resize can push text into the safe area.',
    }),
    touched: done,
  }
}

/**
 * Covers three cases: `remove` with an id removes the campaign, an id without it edits the
 * campaign, and a name without an id creates one.
 */
export function setCampaignTool(env: ToolEnv, args: Args): ToolResult {
  const { ed } = env
  const id = nameArg(args.campaignId)
  const page = agentPageOf(env)
  // Without an id this is an empty text, which counts as no campaign below. An unknown id ends the
  // call, so a mistyped id never creates a campaign.
  const known =
    id && campaignArg(env, page, id, `set_campaign: no campaign ${id} on this page (get_board lists them).`)
  if (args.remove === true) {
    if (!known) return rejectCall('set_campaign: remove needs the campaignId.')
    env.write('Remove campaign', () => saveOrRemoveCampaign(ed, openStepRunner, page, { id, remove: true }))
    return createTextResult({ removed: id, note: 'Its posts stay where they are, without a campaign.' })
  }
  const name = nameArg(args.name)
  if (!known && !name) rejectCall('set_campaign: a new campaign needs its name.')
  const before: Campaign = known || { id: newSocialId(), name, brandId: null, created: Date.now() }
  // Only the given fields replace the earlier ones. An id with the name "Spring" renames the
  // campaign and keeps its brand and creation time, while a `brandId` of "" removes the brand.
  const campaign = {
    ...before,
    ...(name && { name }),
    ...(args.brandId !== undefined && { brandId: nameArg(args.brandId) || null }),
  }
  env.write(known ? 'Edit campaign' : 'New campaign', () =>
    saveOrRemoveCampaign(ed, openStepRunner, page, campaign),
  )
  return createTextResult({ campaignId: campaign.id, name: campaign.name, brandId: campaign.brandId })
}

/**
 * Checks the named posts or, if no ids are given, all the posts on the agent's page.
 */
export function checkPostsTool(env: ToolEnv, args: Args): ToolResult {
  const { ed } = env
  const given: readonly unknown[] = Array.isArray(args.nodeIds) ? args.nodeIds : []
  // Duplicates are removed after the ids are normalized, so two spellings of the same id count
  // once.
  const named = [...new Set(textsArg(given).map(normalizeLayerId).filter(Boolean))]
  // Without this check, a list with nothing but unusable ids would look like no list at all, and
  // the whole page would be checked instead.
  if (given.length > 0 && named.length === 0)
    rejectCall('check_posts: no nodes given — the ids aren\'t layer ids ("123:456").')
  const others = named.filter((id) => !readPost(ed, id))
  if (others.length > 0) rejectCall(`check_posts: ${notPostsText(others)}.`)
  const ids = named.length > 0 ? named : readBoard(ed, agentPageOf(env)).posts.map(({ id }) => id)
  if (ids.length === 0) return createTextResult({ posts: [], note: 'No posts on this page.' })
  const names = new Map(requireLayers(env, ids, ['name']).map(({ guid, name }) => [guid, name]))
  // All the posts are checked before the first result is stored, so storing can't influence a
  // later check.
  const found = ids.map((id) => ({ id, problems: checkPost(ed, id) }))
  // Where posts can't be written, the problems are still reported but not stored. Each post is
  // passed to the write by itself, as the only layer concerned.
  if (canWritePosts(ed))
    for (const { id, problems } of found)
      storeProblemsWithUndo(ed, (label, change) => env.write(label, change, [id]), id, problems)
  return createTextResult({
    posts: found.map(({ id, problems }) => ({
      nodeId: id,
      name: names.get(id),
      problems: describeProblems(problems),
    })),
    ok: found.every(({ problems }) => problems.length === 0),
  })
}
