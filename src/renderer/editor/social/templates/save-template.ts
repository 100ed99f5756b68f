/*
 * Turns a frame into a template: a component set with one variant per format. The frame is
 * validated before anything changes, then becomes the first variant itself, so its id stays in use
 * throughout. Its slots are tagged before more variants are added from it, and the set is laid out
 * and moved only once the variants have their final sizes. The steps share the engine's node tree
 * and pass on ids, so their order matters. If the frame was a post, its data is taken off first
 * and written to a new instance at the end.
 */
import { escapeVariantValue } from '../../../../shared/components/variants.ts'
import { IDENTITY_MATRIX } from '../../../../shared/geometry/matrix.ts'
import { t } from '../../../../shared/i18n/index.ts'
import {
  FORMAT_PROPERTY,
  findFormat,
  isTextRole,
  PLATFORMS,
  type Platform,
  ROLE_LABEL,
  resolveFormat,
  type SlotData,
  type SlotRole,
  type SocialTemplate,
} from '../../../../shared/social/index.ts'
import { brandList } from '../../../brands/brands-repository.ts'
import type { EditorController } from '../../controller/controller.ts'
import { runKeepingSelection } from '../../controller/select.ts'
import { localAssets } from '../../variables/variable-index.ts'
import { arrangePosts } from '../arrange.ts'
import { isAnimated, isBoardShown, layerBounds, readBoard } from '../board.ts'
import { BRAND_COLLECTION } from '../brand-library/brand-modes.ts'
import { runCommandOrThrow } from '../brand-library/run-or-throw.ts'
import { FONT_BODY, FONT_HEADING } from '../brand-library/update-library.ts'
import { positionForNewPost } from '../new-post-position.ts'
import { readPost, writePost, writeSocial } from '../post-data.ts'
import { resizePostWithLayers } from '../posts.ts'
import { insertInstanceAt } from './posts-from-templates.ts'
import { guessSlots, validateSlot } from './slots.ts'
import { readTemplateData } from './template-list.ts'

/** Creates a template from a finished post, or from any frame. */

export interface SlotChoice {
  nodeId: string
  role: SlotRole
  locked?: boolean
  /**
   * Null sets no limit.
   */
  maxChars?: number | null
}
export interface SaveTemplateOptions {
  name: string
  /** The layers that differ from post to post, with their roles. If they are missing, the roles are guessed. */
  slots?: readonly SlotChoice[]
  /** Additional formats. The template gets a variant for each, with an adapted layout. */
  formats?: readonly string[]
  /**
   * If missing, they are derived from the formats that the template ends up with.
   */
  platforms?: readonly Platform[]
  origin?: SocialTemplate['origin']
}
/**
 * `set` is the id of the component set. `post` is the instance that took the frame's place, or
 * null if the frame wasn't a post.
 */
export type SaveTemplateResult = { key: string; set: string; post: string | null } | { error: string }

const PAD = 20
/**
 * Used between the variants in a set, and also between templates stacked beside the board.
 */
const GAP = 40
/** Distance between a board and the templates to the left of it, in page units. */
const TEMPLATE_DISTANCE = 320

/**
 * Returns the message for the first problem found, or null if the frame can become a template. It
 * only reads, so a refusal leaves the file as it was.
 */
export function validateTemplateFrame(
  ed: EditorController,
  nodeId: string,
  slots: readonly SlotChoice[],
): string | null {
  const node = ed.engine.readNode(nodeId, { fields: ['isStateGroup'] })
  if (!node) return t('No layer {id}', { id: nodeId })
  if (node.type === 'INSTANCE') return t('Detach the instance first: a template is made from a frame')
  const kind = ed.engine.componentInfo(nodeId)?.kind
  // A component outside a set passes this check, unless it has template data of its own.
  if (kind === 'VARIANT' || kind === 'COMPONENT_SET' || readTemplateData(ed, nodeId))
    return t('This is a template already')
  if (node.type !== 'FRAME' && node.type !== 'SYMBOL') return t('A template is made from a frame')
  if (!slots.length) return t('Tag at least one slot')
  for (const slot of slots) {
    const error = validateSlot(ed, slot.nodeId, slot.role)
    if (error) return error
  }
  return null
}

/** Puts the variants of a template into one row, and fits the set around them. */
function layoutVariants({ engine }: EditorController, componentSetId: string): void {
  const ids = engine.readNode(componentSetId, { fields: [], childIds: true })?.childIds ?? []
  // Variants of 1080 × 1080 and 1080 × 1920 get x = 20 and x = 1140. After them x is 2260, so the
  // set becomes 2240 wide (2260 - 40 + 20) and 1960 high (1920 + 2 × 20).
  let x = PAD
  let tallest = 0
  for (const { guid, size, transform = IDENTITY_MATRIX } of engine.readNodes(ids, {
    fields: ['size', 'transform'],
  })) {
    if (!size) continue
    // Only the translation is replaced; the rest of the transform is kept.
    engine.setProps([guid], { transform: { ...transform, m02: x, m12: PAD } })
    x += size.x + GAP
    tallest = Math.max(tallest, size.y)
  }
  engine.setProps([componentSetId], { size: { x: x - GAP + PAD, y: tallest + 2 * PAD } })
}

/**
 * Moves a template to the left of the board, below the templates that are already there. Posts never cover that area.
 */
function moveTemplateBesideBoard(ed: EditorController, componentSetId: string): void {
  if (!isBoardShown(ed)) return
  const { engine, store } = ed
  const { size, transform = IDENTITY_MATRIX } =
    engine.readNode(componentSetId, { fields: ['size', 'transform'] }) ?? {}
  const ids = engine.readNode(store.page, { fields: [], childIds: true })?.childIds ?? []
  const others = engine.readNodes(ids, { fields: ['isStateGroup', 'transform', 'size'] })
  const bottoms = others.flatMap((node) =>
    node.isStateGroup && node.guid !== componentSetId
      ? [(node.transform?.m12 ?? 0) + (node.size?.y ?? 0) + GAP]
      : [],
  )
  // The right edge is always 320 units left of x = 0: a set 2240 wide goes to x = -2560. With
  // another template from y = 0 to 1960, it goes to y = 2000; with none, the 0 keeps it at the
  // top.
  const place = { m02: -TEMPLATE_DISTANCE - (size?.x ?? 0), m12: Math.max(0, ...bottoms) }
  engine.setProps([componentSetId], { transform: { ...transform, ...place } })
}

/**
 * Stores the slot's data on its layer. A text role also gets a text property on the set, with the
 * layer's current text as the default; for other roles `property` stays null.
 */
function createTemplateSlot(
  ed: EditorController,
  componentSetId: string,
  slot: SlotChoice,
  fontVariables: ReadonlyMap<string, string>,
): void {
  const { engine } = ed
  const { nodeId, role, locked = false, maxChars = null } = slot
  let property: string | null = null
  if (isTextRole(role)) {
    const text = engine.readNode(nodeId, { fields: ['textData'] })?.textData?.characters ?? ''
    const [id] = runCommandOrThrow(ed, 'ADD_COMPONENT_PROPERTY', {
      refs: [componentSetId],
      type: 'TEXT',
      name: ROLE_LABEL[role],
      defaultValue: text,
      bind: [nodeId],
    })
    // The command returns the property's id, but the slot data refers to it by its API name, so
    // that is looked up here.
    property =
      engine.componentInfo(componentSetId)?.properties.find((each) => each.id === id)?.apiName ?? null
    // Headlines and calls to action follow the heading font, other texts the body font. Without
    // such a variable, the layer keeps its font.
    const variable = fontVariables.get(role === 'headline' || role === 'cta' ? FONT_HEADING : FONT_BODY)
    if (variable) runCommandOrThrow(ed, 'BIND_VARIABLE', { refs: [nodeId], target: 'FONT_FAMILY', variable })
  }
  const data: SlotData & { v: 1 } = { v: 1, role, property, locked, maxChars }
  writeSocial(ed, nodeId, 'slot', data)
}

/**
 * Creates a template from a frame. Call it in an open undo step. If the frame is a post, an instance of the new
 * template replaces it.
 */
export function saveAsTemplate(
  ed: EditorController,
  nodeId: string,
  options: SaveTemplateOptions,
): SaveTemplateResult {
  // Only missing slots are guessed. An empty list is kept, and the validation refuses it.
  const slots = options.slots ?? guessSlots(ed, nodeId)
  const error = validateTemplateFrame(ed, nodeId, slots)
  if (error) return { error }
  const saved = runKeepingSelection(ed, () => createTemplate(ed, nodeId, slots, options))
  // For a plain frame `saved.post` is null, so its id is dropped and the other selected layers
  // stay selected.
  const { refs } = ed.engine.getSelection()
  // select the new post, because the frame that was selected is now part of the template
  if (!('error' in saved) && refs.includes(nodeId))
    ed.engine.setSelection(refs.flatMap((id) => (id === nodeId ? (saved.post ?? []) : id)))
  return saved
}

function createTemplate(
  ed: EditorController,
  frameId: string,
  slots: readonly SlotChoice[],
  { name, formats: more = [], platforms, origin = 'owner' }: SaveTemplateOptions,
): SaveTemplateResult {
  const { engine, store } = ed
  // Read now, because the data is removed below and is needed again for the new instance.
  const post = readPost(ed, frameId)
  const format = post && resolveFormat(post.formatId, brandList.get().brands)
  const first = escapeVariantValue(format?.name ?? '') || 'Default'
  const animated = isAnimated(ed, frameId)
  // Must be read before the conversion, because `layoutVariants` later overwrites the frame's
  // position.
  const before = engine.readNode(frameId, { fields: ['name', 'transform', 'size'] })
  // remove the post's data: the template's variants are copies of this frame, and aren't posts
  if (post) writePost(ed, frameId, null)
  if (engine.readNode(frameId, { fields: [] })?.type !== 'SYMBOL')
    runCommandOrThrow(ed, 'CREATE_COMPONENT', { refs: [frameId] })
  const [set] = runCommandOrThrow(ed, 'COMBINE_AS_VARIANTS', { refs: [frameId] }) as [string]
  engine.setProps([set], { name })
  // The set's variant property gets the name that the added variants use below, and its first
  // value becomes the format's name.
  const own = engine.componentInfo(set)?.properties.find(({ type }) => type === 'VARIANT')
  if (own)
    runCommandOrThrow(ed, 'EDIT_COMPONENT_PROPERTY', {
      refs: [set],
      prop: own.id || own.name,
      name: FORMAT_PROPERTY,
      oldValue: String(own.defaultValue),
      newValue: first,
    })

  const { variables, library, lookup } = localAssets(ed)
  // Local variables come last, so they win over library variables of the same name.
  const fonts = new Map(
    [...library.variables, ...variables].flatMap((variable) =>
      lookup.collection(variable.collection)?.name === BRAND_COLLECTION
        ? [[variable.name, variable.id] as const]
        : [],
    ),
  )
  for (const slot of slots) createTemplateSlot(ed, set, slot, fonts)

  // Maps each variant's value to its format id. The id is empty if the frame wasn't a post.
  const formats = new Map([[first, post?.formatId ?? '']])
  const from = engine.readNode(frameId, { fields: ['size'] })?.size
  for (const id of more) {
    const next = findFormat(id)
    // Skips unknown formats and repeated ids or names, because the name is what tells the variants
    // apart.
    if (!next || [...formats.values()].includes(id) || formats.has(next.name)) continue
    const [variant] = runCommandOrThrow(ed, 'ADD_VARIANT', { refs: [frameId] }) as [string]
    runCommandOrThrow(ed, 'SET_VARIANT_PROPERTIES', {
      refs: [variant],
      values: { [FORMAT_PROPERTY]: next.name },
    })
    // If the layers can't be adapted to the new format, the variant still gets its size.
    const { width, height } = next
    if (!from || !resizePostWithLayers(ed, variant, { width, height, formatId: id }, post?.formatId ?? ''))
      engine.setProps([variant], { size: { x: width, y: height } })
    formats.set(next.name, id)
  }
  layoutVariants(ed, set)
  moveTemplateBesideBoard(ed, set)
  // Used only if the caller names no platforms; the filter keeps the order of `PLATFORMS`.
  const known = new Set([...formats.values()].map((id) => findFormat(id)?.platform))
  const template: SocialTemplate = {
    v: 1,
    name,
    formats: Object.fromEntries(formats),
    animated,
    origin,
    platforms: platforms ?? PLATFORMS.filter((platform) => known.has(platform)),
  }
  writeSocial(ed, set, 'template', template)
  const key = engine.ensureAssetKeys([set])[0]?.key ?? ''
  if (!post) return { key, set, post: null }

  const { page } = store
  const { x: width, y: height } = from ?? { x: 1080, y: 1080 }
  const { campaignId, formatId } = post
  // on a board, the template was moved aside, so the new post can have the old position
  const at =
    isBoardShown(ed) && before
      ? layerBounds(before)
      : positionForNewPost(ed, readBoard(ed, page), { campaignId, formatId, width, height })
  // The frame is the first variant by now, so this instance shows the same design.
  const made = insertInstanceAt(ed, frameId, page, at)
  if (before?.name) engine.setProps([made], { name: before.name })
  writePost(ed, made, { ...post, template: { key, variant: first } })
  arrangePosts(ed)
  return { key, set, post: made }
}
