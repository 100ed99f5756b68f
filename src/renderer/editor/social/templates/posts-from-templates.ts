import type { Brand } from '../../../../shared/brands/records.ts'
import type { Point } from '../../../../shared/geometry/matrix.ts'
import {
  chooseVariant,
  createPostData,
  findFormat,
  findFormatOfVariant,
  isTextRole,
  nearestFormat,
  type PostData,
  type SocialTemplate,
  type TemplateVariant,
  withPostData,
} from '../../../../shared/social/index.ts'
import { loadBrand } from '../../../brands/brands-repository.ts'
import type { EditorController } from '../../controller/controller.ts'
import { runKeepingSelection } from '../../controller/select.ts'
import type { ImportedImage } from '../../images/import-media.ts'
import { arrangePostsInStep } from '../arrange.ts'
import { layerBounds, readBoard } from '../board.ts'
import { runOrThrow } from '../brand-library/run-or-throw.ts'
import { newSlideGroup } from '../carousels.ts'
import { positionForNewPost } from '../new-post-position.ts'
import { readPost, type Writer, writePost } from '../post-data.ts'
import {
  applyBrandInStep,
  copyBrandFromOtherPostsInStep,
  fillSlotsInStep,
  type SlotValues,
} from './fill-posts.ts'
import { importProductPhotos, showPhotoProblems } from './product-photos.ts'
import { guessSlots, slotsOf } from './slots.ts'
import { ensureTemplate, templateVariants } from './template-list.ts'

/** Creates posts from templates. Functions whose names end with `Now` must be called in an open undo step. */

/** Inserts an instance of a component, and returns its id. This changes the selection. */
export const insertInstanceInStep = (ed: EditorController, main: string, page: string, at: Point): string =>
  runOrThrow(ed, 'INSERT_INSTANCE', { main, parent: page, x: Math.round(at.x), y: Math.round(at.y) })[0]!

interface NewTemplatePost {
  key: string
  /** Id of the template's component, or of its set of variants. */
  node: string
  data: SocialTemplate
  formatId?: string | null
  variant?: string | null
  at: Point
  record: PostData
  name?: string
}

/**
 * Returns the format that the template names for a variant, or else the one closest to its size. Every post needs a
 * format.
 */
function formatOfTemplateVariant(
  { engine }: EditorController,
  data: SocialTemplate,
  { id, value }: TemplateVariant,
): string {
  const size = engine.readNode(id, { fields: ['size'] })?.size
  return findFormatOfVariant(data, value) || (size && nearestFormat(size.x, size.y)?.id) || ''
}

/** Creates a post from a template, and returns its id. This changes the selection. */
export function createTemplatePostInStep(
  ed: EditorController,
  page: string,
  options: NewTemplatePost,
): string {
  const { key, node, data, formatId, at, record, name } = options
  const variant = chooseVariant(templateVariants(ed, node, data), data, formatId, options.variant)
  if (!variant) throw new Error(`The template "${data.name}" has no variants`)
  const id = insertInstanceInStep(ed, variant.id, page, at)
  const given =
    formatId ||
    findFormatOfVariant(data, variant.value) ||
    record.formatId ||
    formatOfTemplateVariant(ed, data, variant)
  const post: PostData = {
    ...record,
    formatId: given,
    group: record.group ?? newSlideGroup(given),
    template: { key, variant: variant.value },
  }
  // write all fields in one call, because an import may create hundreds of posts
  ed.engine.setProps([id], { ...(name && { name }), pluginData: withPostData([], post) })
  return id
}

/** Returns the texts of a post by their roles, such as "headline". */
function textsByRole(ed: EditorController, id: string): SlotValues {
  const tagged = slotsOf(ed, id).map(({ nodeId, data }) => ({ nodeId, role: data.role }))
  const texts: SlotValues = {}
  for (const { nodeId, role } of tagged.length ? tagged : guessSlots(ed, id))
    if (isTextRole(role))
      texts[role] = ed.engine.readNode(nodeId, { fields: ['textData'] })?.textData?.characters ?? ''
  return texts
}

interface TemplateValues {
  key: string
  variant?: string | null
  productId?: string | null
  brand?: Brand | null
  picture?: ImportedImage | null
}

/** Converts posts and plain frames to instances of a template, and keeps their texts. Returns the ids of the posts. */
export function applyTemplateInStep(
  ed: EditorController,
  ids: readonly string[],
  main: string,
  template: SocialTemplate,
  { key, variant: value, productId, brand, picture }: TemplateValues,
): string[] {
  const { engine } = ed
  const variants = templateVariants(ed, main, template)
  return ids.flatMap((id) => {
    const post = readPost(ed, id)
    const variant = chooseVariant(variants, template, post?.formatId, value)
    const node = engine.readNode(id, { fields: ['transform', 'size', 'parentIndex', 'name'] })
    const parent = node?.parentIndex?.guid
    if (!variant || !node || !parent) return []
    const isNew = post?.template?.key !== key
    const texts = isNew ? textsByRole(ed, id) : {}
    let made = id
    if (node.type === 'INSTANCE') runOrThrow(ed, 'SWAP_INSTANCE', { refs: [id], main: variant.id })
    else
      runKeepingSelection(ed, () => {
        made = insertInstanceInStep(ed, variant.id, parent, layerBounds(node))
        const siblings = engine.readNode(parent, { fields: [], childIds: true })?.childIds ?? []
        engine.moveNodes([made], parent, siblings.indexOf(id) + 1, {
          keepLocal: true,
          inPlaceOf: id,
        })
        if (node.name) engine.setProps([made], { name: node.name })
        runOrThrow(ed, 'DELETE', { refs: [id] })
      })
    fillSlotsInStep(ed, made, texts)
    const record = post ?? createPostData(formatOfTemplateVariant(ed, template, variant))
    writePost(ed, made, {
      ...record,
      template: { key, variant: variant.value },
      ...(productId && { productIds: [productId] }),
    })
    if (brand) applyBrandInStep(ed, [made], brand)
    if (picture) fillSlotsInStep(ed, made, {}, picture)
    return [made]
  })
}

interface ApplyOptions {
  key: string
  variant?: string | null
  brandId?: string | null
  productId?: string | null
}

export async function applyTemplate(
  ed: EditorController,
  writer: Writer,
  ids: readonly string[],
  { key, variant, brandId, productId }: ApplyOptions,
): Promise<string[]> {
  const { node, data } = await ensureTemplate(ed, key)
  const brand = brandId ? await loadBrand(brandId) : null
  const found = await importProductPhotos(ed, brandId && productId ? [{ brandId, productId }] : [])
  const picture = productId ? found.photos.get(productId) : null
  if (!(await ed.whenFree())) return []
  const made = writer('Apply template', () =>
    applyTemplateInStep(ed, ids, node, data, { key, variant, productId, brand, picture }),
  )
  showPhotoProblems(found)
  return made
}

interface PlaceOptions
  extends Pick<NewTemplatePost, 'key' | 'node' | 'data' | 'formatId' | 'variant' | 'name'> {
  /** Id of the post's brand, also if the brand isn't on this device and `brand` is therefore missing. */
  brandId?: string | null
  brand?: Brand | null
  picture?: ImportedImage | null
  productId?: string | null
  campaignId?: string | null
  /** The carousel data of the slide after which the new one is added. */
  behind?: PostData['group'] | undefined
  /** Position on the page. If it is missing, the board chooses one. */
  at?: Point | null
}

/** Creates a post from a template on the shown page, with its brand and product photo. The selection stays the same. */
export function placeTemplatePostInStep(ed: EditorController, options: PlaceOptions): string {
  const { node, data, formatId, brandId, brand, picture, productId, campaignId = null } = options
  return runKeepingSelection(ed, () => {
    const { page } = ed.store
    const variant = chooseVariant(templateVariants(ed, node, data), data, formatId, options.variant)
    const given = formatId || (variant && formatOfTemplateVariant(ed, data, variant)) || ''
    const size = variant && ed.engine.readNode(variant.id, { fields: ['size'] })?.size
    const format = findFormat(given)
    const { width, height } = format ?? { width: size?.x ?? 1080, height: size?.y ?? 1080 }
    const at =
      options.at ??
      positionForNewPost(ed, readBoard(ed, page), { campaignId, formatId: given, width, height })
    const productIds = productId ? [productId] : []
    const record = {
      ...createPostData(given, { brandId: brand?.id ?? brandId, campaignId, productIds }),
      group: newSlideGroup(given, options.behind),
    }
    const name = options.name ?? format?.name
    const id = createTemplatePostInStep(ed, page, { ...options, at, record, name })
    if (brand) applyBrandInStep(ed, [id], brand)
    else if (brandId) copyBrandFromOtherPostsInStep(ed, [id], brandId)
    if (picture) fillSlotsInStep(ed, id, {}, picture)
    arrangePostsInStep(ed)
    return id
  })
}

interface InsertOptions extends ApplyOptions, Pick<PlaceOptions, 'campaignId' | 'behind' | 'at'> {
  formatId?: string | null
}

/**
 * Loads a template and the product's photo, and creates a post from them on the shown page. Returns the post's id, or
 * null if the file was closed in the meantime.
 */
export async function addPostFromTemplate(
  ed: EditorController,
  writer: Writer,
  { key, variant: value, formatId, brandId, productId, campaignId = null, behind, at }: InsertOptions,
): Promise<string | null> {
  const { node, data } = await ensureTemplate(ed, key)
  const brand = brandId ? await loadBrand(brandId).catch(() => null) : null
  const found = await importProductPhotos(ed, brand && productId ? [{ brandId: brand.id, productId }] : [])
  const picture = productId ? found.photos.get(productId) : null
  if (!(await ed.whenFree())) return null
  const post = { formatId, variant: value, brandId, brand, productId, picture, campaignId, behind, at }
  const id = writer('New post', () => placeTemplatePostInStep(ed, { key, node, data, ...post }))
  showPhotoProblems(found)
  return id
}
