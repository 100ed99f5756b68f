/*
 * Answers an agent's questions about social posts: what a page holds, which formats exist and
 * which templates fit. Each handler turns its loose arguments into usable values, gathers records
 * from the board, the brand repository or the libraries, and returns a trimmed copy of them as a
 * text result. A failed check ends in `rejectCall`, which leaves the handler, so the code after a
 * check relies on it having passed.
 */
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import type { Brand } from '../../../../../shared/brands/records.ts'
import {
  brandFormatId,
  formatsOfPlatform,
  matchesTemplateFilter,
  PLATFORMS,
  type PostData,
  resolveFormat,
  SOCIAL_FORMATS,
} from '../../../../../shared/social/index.ts'
import { brandsRepository } from '../../../../brands/brands-repository.ts'
import {
  agentPageOf,
  normalizeLayerId,
  rejectCall,
  requireLayer,
  type ToolEnv,
} from '../../../agents/calls/tool-env.ts'
import { librariesOf } from '../../../libraries/library-index.ts'
import { type BoardPost, readBoard } from '../../../social/board.ts'
import { allTemplates, slotsOfTemplate } from '../../../social/templates/template-list.ts'
import { type Args, nameArg } from './args.ts'

/**
 * Spreading an undefined `box` adds no key, so a problem without a box doesn't mention one.
 */
const describeProblem = ({ id, kind, detail, fix, box }: PostData['problems'][number]) => ({
  id,
  kind,
  detail,
  fix,
  ...(box && { box }),
})
export const describeProblems = (problems: PostData['problems']) => problems.map(describeProblem)

/**
 * `formatId` is reported even when `resolveFormat` finds no format for it. A format that has no
 * `platform` field gets `brand` as its platform.
 */
function describePost({ ed }: ToolEnv, brands: readonly Brand[], post: BoardPost) {
  const { id: nodeId, name, data, duplicateOf, animated } = post
  const { formatId, brandId, productIds, template, group, status, caption, hashtags, altText } = data
  const format = resolveFormat(formatId, brands)
  // The timeline is read only for animated posts; for others the duration is null. Microseconds
  // become seconds with two decimals: 2,345,678 / 10,000 rounds to 235, and 235 / 100 gives 2.35.
  const timeline = animated ? ed.engine.motionTimeline(nodeId) : null
  return {
    nodeId,
    name,
    formatId,
    format: format && {
      name: format.name,
      width: format.width,
      height: format.height,
      platform: 'platform' in format ? format.platform : 'brand',
    },
    brandId,
    productIds,
    template,
    group,
    status,
    caption,
    hashtags,
    altText,
    animated,
    durationSec: timeline && Math.round(timeline.durationUs / 10_000) / 100,
    problems: data.problems.map((problem) => ({ ...describeProblem(problem), source: problem.source })),
    ...(duplicateOf && { duplicateOf }),
  }
}

export async function getBoardTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  const { ed } = env
  // A page id in the arguments comes first, then the agent's own page. Without either, the call is
  // rejected.
  const page = normalizeLayerId(args.pageId) || agentPageOf(env) || rejectCall('get_board: no page.')
  if (requireLayer(env, page, []).type !== 'CANVAS')
    rejectCall(`get_board: ${page} isn't a page (get_metadata lists them).`)
  const brands = await brandsRepository().list()
  const board = readBoard(ed, page)
  // The brand of the board wins over the one in the UI state. If the id isn't among the listed
  // brands, the answer says `brand: null`.
  const brandId = board.brandId ?? ed.ui.get().socialBrandId
  const brand = brands.find(({ id }) => id === brandId)
  const view = (posts: readonly BoardPost[]) => posts.map((post) => describePost(env, brands, post))
  // A group without a campaign counts as null, so `postsOf(null)` finds the posts that are outside
  // all campaigns. A campaign without a group gives an empty list.
  const postsOf = (campaign: string | null) =>
    view(board.groups.find((group) => (group.campaign?.id ?? null) === campaign)?.posts ?? [])
  return createTextResult({
    pageId: page,
    brand: brand ? { id: brand.id, name: brand.name } : null,
    campaigns: board.campaigns.map((campaign) => ({
      id: campaign.id,
      name: campaign.name,
      brandId: campaign.brandId,
      posts: postsOf(campaign.id),
    })),
    unplaced: postsOf(null),
  })
}

export async function listFormatsTool(_env: ToolEnv, args: Args): Promise<ToolResult> {
  const platform = nameArg(args.platform)
  // An absent platform passes this check and later selects all of `SOCIAL_FORMATS`.
  if (platform && !PLATFORMS.some((each) => each === platform))
    rejectCall(`list_formats: platform is one of ${PLATFORMS.join(', ')}.`)
  const brandId = nameArg(args.brandId)
  const brand = brandId && (await brandsRepository().get(brandId))
  if (brandId && !brand) rejectCall(`list_formats: no brand ${brandId} in the library.`)
  // The optional parts are taken out and put back only if they hold something, which keeps the
  // answer short: an empty `unverified` list leaves no key.
  const formats = (platform ? formatsOfPlatform(platform) : SOCIAL_FORMATS).map(
    ({ image, video, items, unverified, tier, ...format }) => ({
      ...format,
      ...(image && { image }),
      ...(video && { video }),
      ...(items && { items }),
      tier,
      ...(unverified.length > 0 && { unverified }),
    }),
  )
  return createTextResult({
    formats,
    ...(brand && {
      brand: brand.formats.map(({ id, name, width, height }) => ({
        id: brandFormatId(brand.id, id),
        name,
        width,
        height,
      })),
    }),
  })
}

export async function listTemplatesTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  // Awaited before the templates are read, so that the list is built from the refreshed libraries.
  await librariesOf(env.ed).refresh()
  const all = allTemplates(env.ed)
  // Only a real boolean filters by animation; the string `true` becomes null.
  const filter = {
    platform: nameArg(args.platform),
    formatId: nameArg(args.formatId),
    animated: typeof args.animated === 'boolean' ? args.animated : null,
  }
  const found = all.filter(({ data }) => matchesTemplateFilter(data, filter))
  // With no match, the answer is an object with a note instead of a bare array. `all` is
  // unfiltered, so the note can tell filters that match nothing from a file that has no templates
  // yet.
  if (found.length === 0)
    return createTextResult({
      templates: [],
      note:
        all.length > 0
          ? 'No template fits these filters.'
          : 'No templates in this file or its libraries yet: draw the post with the design tools, then offer save_as_template.',
    })
  return createTextResult(
    found.map((entry) => {
      const { key, name, library, libraryName, data } = entry
      return {
        key,
        name,
        source: library ? libraryName || library : 'local',
        formats: data.formats,
        animated: data.animated,
        slots: slotsOfTemplate(env.ed, entry).map(({ role, property, locked, maxChars }) => ({
          role,
          property,
          locked,
          maxChars,
        })),
      }
    }),
  )
}
