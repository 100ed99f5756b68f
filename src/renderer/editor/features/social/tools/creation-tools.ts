/*
 * Lets agents create posts, apply templates, fill slots and save layers as templates. The
 * functions check their arguments and wait for libraries, templates and pictures first, and then
 * make their change in a synchronous callback of `env.write`. Wrong arguments end the call through
 * `rejectCall`, so later code relies on the checks before it. Creating a post or applying a
 * template also returns the slots, with the layer ids and roles that an agent needs for filling
 * them.
 */
import { isImageArg } from '../../../../../shared/agents/attachments.ts'
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import type { Brand } from '../../../../../shared/brands/records.ts'
import { isObject } from '../../../../../shared/json.ts'
import { type Campaign, SLOT_ROLES, type SlotRole, TEXT_ROLES } from '../../../../../shared/social/index.ts'
import { errorText } from '../../../../brands/brands-repository.ts'
import {
  agentPageOf,
  normalizeLayerId,
  rejectCall,
  requireLayer,
  type ToolEnv,
} from '../../../agents/calls/tool-env.ts'
import type { ImportedImage } from '../../../images/import-media.ts'
import { librariesOf } from '../../../libraries/library-index.ts'
import { carouselSlideIds } from '../../../social/export/plan-export.ts'
import { newSocialId, openStepRunner, readPost } from '../../../social/post-data.ts'
import { addPostToPage, saveOrRemoveCampaign } from '../../../social/posts.ts'
import { fillPostSlots, type SlotValues } from '../../../social/templates/fill-posts.ts'
import { applyLoadedTemplate } from '../../../social/templates/posts-from-templates.ts'
import { importBase64Image, importProductPhotos } from '../../../social/templates/product-photos.ts'
import { type SlotChoice, saveAsTemplate } from '../../../social/templates/save-template.ts'
import { slotsOf } from '../../../social/templates/slots.ts'
import {
  ensureTemplateInFile,
  type TemplateInFile,
  templateByKey,
} from '../../../social/templates/template-list.ts'
import {
  type Args,
  brandArg,
  campaignArg,
  describeSlots,
  formatArg,
  layerIdsArg,
  nameArg,
  postsArg,
} from './args.ts'

/** Everything that is needed for creating a post from a template. It's loaded before anything is written. */
interface PreparedTemplate {
  template: TemplateInFile
  brand: Brand | null
  picture: ImportedImage | null
  /** Why the product's photo couldn't be loaded, or null. */
  problem: string | null
}

/**
 * Shared by creating a post and applying a template. The brand is looked up before the template is
 * brought into the file, so an unknown brand ends the call early. A problem with the photo is
 * returned instead of thrown, because the two callers treat it differently.
 */
async function importTemplateAndPhoto(
  { ed }: ToolEnv,
  args: Args,
  toolName: string,
): Promise<PreparedTemplate> {
  const key = nameArg(args.templateKey)
  // If the template is unknown, reload the libraries first: one may have been added only a moment ago.
  if (!templateByKey(ed, key)) await librariesOf(ed).refresh()
  if (!templateByKey(ed, key)) rejectCall(`${toolName}: no template ${key} (list_templates lists them).`)
  const brand = await brandArg(args.brandId, toolName)
  const productId = nameArg(args.productId)
  const template = await ensureTemplateInFile(ed, key).catch((error) =>
    rejectCall(`${toolName}: ${errorText(error)}`),
  )
  // A photo is requested only if there are both a brand and a product id. A product id alone leads
  // to an empty request.
  const { photos, problems } = await importProductPhotos(
    ed,
    brand && productId ? [{ brandId: brand.id, productId }] : [],
  )
  const picture = photos.get(productId) ?? null
  // The request holds one product at most, so the first problem is enough for the message.
  const problem = problems.length > 0 ? `The product's photo couldn't be read. ${problems[0]}` : null
  return { template, brand, picture, problem }
}

/** Returns the last slide of the carousel to which the new post is added, or null if it isn't added to a carousel. */
function lastSlideOfCarouselArg(env: ToolEnv, args: Args, formatId: string) {
  if (!nameArg(args.behind)) return null
  const [{ id, data }] = postsArg(env, { nodeId: args.behind }, 'new_post') as [
    ReturnType<typeof postsArg>[0],
  ]
  if (!data.group || data.formatId !== formatId)
    rejectCall(`new_post: behind is a slide of a carousel in the same format; ${id} isn't one.`)
  // The given slide can be any slide of its carousel, as the last id in the list is used. With
  // slides a, b and c and `behind` set to a, the result is the data of c.
  return readPost(env.ed, carouselSlideIds(env.ed, id, data).at(-1)!)
}

export async function newPostTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  const { ed } = env
  const format = await formatArg(args.formatId, 'new_post')
  const formatId = nameArg(args.formatId)
  const [wanted, named] = [nameArg(args.campaignId), nameArg(args.campaign)]
  const brandId = nameArg(args.brandId) || null
  // Without a campaign id this gives an empty text and checks nothing. Otherwise it returns the
  // campaign or ends the call.
  const knownCampaign = (page: string) =>
    wanted &&
    campaignArg(
      env,
      page,
      wanted,
      `new_post: no campaign ${wanted} on this page (get_board lists them; campaign: "‹name›" makes one).`,
    )
  // A wrong campaign id fails here, before any time is spent on loading the template.
  knownCampaign(agentPageOf(env))
  const prepared = nameArg(args.templateKey) ? await importTemplateAndPhoto(env, args, 'new_post') : null
  // An id beats a name: if both are given, no campaign is created and the name is ignored. A new
  // campaign gets its id here but is stored only during the write.
  const campaign: Campaign | null =
    named && !wanted ? { id: newSocialId(), name: named, brandId, created: Date.now() } : null
  const campaignId = campaign?.id ?? (wanted || null)
  // Called only for its check, so that a wrong `behind` fails before the write. The slide is read
  // again during the write, when its data is needed.
  lastSlideOfCarouselArg(env, args, formatId)
  const { x, y } = args
  const nodeId = env.write('New post', () => {
    const { page } = ed.store
    // the current page may have changed while the template was loading, so check the campaign again
    knownCampaign(page)
    // The campaign is stored before the post, so the post never refers to a campaign that doesn't
    // exist yet. If no campaign was asked for, the post takes over the one of the slide before it.
    if (campaign) saveOrRemoveCampaign(ed, openStepRunner, page, campaign)
    const slide = lastSlideOfCarouselArg(env, args, formatId)
    return addPostToPage(ed, openStepRunner, {
      formatId,
      format,
      brandId,
      campaignId: campaignId ?? slide?.campaignId ?? null,
      behind: slide?.group,
      productId: nameArg(args.productId) || null,
      ...(nameArg(args.name) && { name: nameArg(args.name) }),
      ...(prepared && {
        template: { key: prepared.template.key, variant: nameArg(args.variant) || null },
        brand: prepared.brand,
      }),
      ...(typeof x === 'number' && typeof y === 'number' && { at: { x, y } }),
    })
  })
  // The layer is read back after the write to report its actual name and size. The format's
  // dimensions stand in if the layer has no size.
  const { name, size } = requireLayer(env, nodeId, ['name', 'size'])
  return {
    ...createTextResult({
      nodeId,
      name,
      campaignId,
      size: { width: size?.x ?? format.width, height: size?.y ?? format.height },
      slots: describeSlots(env, nodeId),
      ...(prepared?.problem && { note: prepared.problem }),
    }),
    touched: [nodeId],
  }
}

export async function applyTemplateTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  const ids = postsArg(env, args, 'apply_template').map(({ id }) => id)
  if (!nameArg(args.templateKey)) rejectCall('apply_template: templateKey (list_templates lists them).')
  const { template, brand, picture, problem } = await importTemplateAndPhoto(env, args, 'apply_template')
  // For a new post a missing photo is only a note in the result. Here it ends the call before the
  // existing posts are changed.
  if (problem) rejectCall(`apply_template: ${problem}`)
  const { key, node, data } = template
  const [variant, productId] = [nameArg(args.variant) || null, nameArg(args.productId) || null]
  // The result is built from the ids that the write returns, not from the ids that were passed in.
  const made = env.write(
    'Apply template',
    () => applyLoadedTemplate(env.ed, ids, node, data, { key, variant, productId, brand, picture }),
    ids,
  )
  return {
    ...createTextResult({ posts: made.map((nodeId) => ({ nodeId, slots: describeSlots(env, nodeId) })) }),
    touched: made,
  }
}

/**
 * Checks all the wanted roles before writing, so a call with one locked or missing slot fills none
 * of them.
 */
export async function fillSlotsTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  const { ed } = env
  const [post] = postsArg(env, { nodeId: args.nodeId }, 'fill_slots')
  const { id } = post!
  const given = isObject(args.values) ? args.values : {}
  const values: SlotValues = {}
  // Only the known text roles are taken over; other keys and values that aren't texts are dropped.
  // An empty text counts as a value, because the filter below compares with undefined.
  for (const role of TEXT_ROLES) {
    const text = given[role]
    if (typeof text === 'string') values[role] = text
  }
  const { picture } = args
  const image = isImageArg(picture) ? picture : null
  const filled = TEXT_ROLES.filter((role) => values[role] !== undefined)
  // The picture joins the texts here so that the checks for locked and missing slots cover it too.
  // A headline and a picture give ["headline", "picture"].
  const roles: SlotRole[] = [...filled, ...(image ? (['picture'] as const) : [])]
  if (roles.length === 0) rejectCall('fill_slots: values ({headline, body, cta, label}) or a picture.')
  const slots = slotsOf(ed, id).map(({ data }) => data)
  // One locked slot is enough to refuse its role, even if another slot with the same role isn't
  // locked.
  const locked = slots.filter((slot) => slot.locked && roles.includes(slot.role)).map(({ role }) => role)
  if (locked.length > 0)
    rejectCall([...new Set(locked)].map((role) => `${role} is locked in this template`).join('; '))
  const missing = roles.filter((role) => !slots.some((slot) => slot.role === role))
  if (missing.length > 0) {
    const has = [...new Set(slots.map(({ role }) => role))].join(', ')
    rejectCall(
      `fill_slots: ${id} has no slot for ${missing.join(', ')} (${has ? `it has ${has}` : 'it has none: update_nodes changes its layers'}).`,
    )
  }
  // The picture is imported only after the checks, so a refused call leaves no imported image
  // behind. Without a picture, `imported` is null.
  const { data = '', name } = image ?? {}
  const imported = image && (await importBase64Image(ed, { data, ...(name && { name }) }))
  // Texts above a slot's limit don't end the call. They come back in `over`, and the result lists
  // them with their length and limit so that the agent can shorten them.
  const { over } = env.write('Fill slots', () => fillPostSlots(ed, id, values, imported), [id])
  const overMaxChars = over.map(({ role, chars, maxChars }) => ({ role, characters: chars, maxChars }))
  return {
    ...createTextResult({
      nodeId: id,
      filled,
      ...(image && { picture: true }),
      ...(over.length > 0 && { overMaxChars, note: 'Written as asked; shorten these so they fit.' }),
    }),
    touched: [id],
  }
}

/**
 * If the arguments contain no list of slots, the option is left out altogether. An empty list is
 * passed on as such, so `saveAsTemplate` can tell the two cases apart.
 */
export function saveTemplateTool(env: ToolEnv, args: Args): ToolResult {
  const { ed } = env
  const [nodeId = ''] = layerIdsArg(env, { nodeId: args.nodeId }, 'save_as_template')
  const name = nameArg(args.name)
  if (!name) rejectCall("save_as_template: the template's name.")
  const slots = Array.isArray(args.slots)
    ? args.slots.map((slot: unknown): SlotChoice => {
        // An entry that isn't an object becomes an empty one, fails for lack of a role and so
        // refuses the whole call. A `locked` or `maxChars` of the wrong type is merely left out.
        const { nodeId: layer, role: asked, locked, maxChars } = isObject(slot) ? slot : {}
        const role = SLOT_ROLES.find((each) => each === asked)
        if (!role || !normalizeLayerId(layer))
          return rejectCall(`save_as_template: each slot is {nodeId, role: ${SLOT_ROLES.join(' | ')}}.`)
        return {
          nodeId: normalizeLayerId(layer),
          role,
          ...(typeof locked === 'boolean' && { locked }),
          ...(typeof maxChars === 'number' && { maxChars }),
        }
      })
    : undefined
  const saved = env.write('Save as template', () => {
    const result = saveAsTemplate(ed, nodeId, { name, ...(slots && { slots }) })
    return 'error' in result ? rejectCall(result.error) : result
  }, [nodeId])
  return { ...createTextResult({ templateKey: saved.key, name }), touched: [saved.post ?? saved.set] }
}
