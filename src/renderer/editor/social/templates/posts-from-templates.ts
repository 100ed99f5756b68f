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
import { arrangePosts } from '../arrange.ts'
import { layerBounds, readBoard } from '../board.ts'
import { runCommandOrThrow } from '../brand-library/run-or-throw.ts'
import { createSlideGroup } from '../carousels.ts'
import { positionForNewPost } from '../new-post-position.ts'
import { readPost, type UndoStepRunner, writePost } from '../post-data.ts'
import { applyBrandToPosts, copyBrandFromOtherPosts, fillPostSlots, type SlotValues } from './fill-posts.ts'
import { importProductPhotos, showPhotoProblems } from './product-photos.ts'
import { guessSlots, slotsOf } from './slots.ts'
import { ensureTemplateInFile, templateVariants } from './template-list.ts'

/** Creates posts from templates. Functions without a `runStep` parameter must be called in an open undo step. */

/** Inserts an instance of a component, and returns its id. This changes the selection. */
export const insertInstanceAt = (
  ed: EditorController,
  componentId: string,
  pageId: string,
  position: Point,
): string =>
  runCommandOrThrow(ed, 'INSERT_INSTANCE', {
    main: componentId,
    parent: pageId,
    x: Math.round(position.x),
    y: Math.round(position.y),
  })[0]!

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
 * Returns the format for a variant of a template. If the template doesn't name one, this is the format with the closest
 * size, because every post needs a format.
 */
function findVariantFormatId(
  { engine }: EditorController,
  data: SocialTemplate,
  { id, value }: TemplateVariant,
): string {
  const size = engine.readNode(id, { fields: ['size'] })?.size
  return findFormatOfVariant(data, value) || (size && nearestFormat(size.x, size.y)?.id) || ''
}

/** Creates a post from a template, and returns its id. This changes the selection. */
export function createTemplatePost(ed: EditorController, pageId: string, options: NewTemplatePost): string {
  const { key, node, data, formatId, at, record, name } = options
  const variant = chooseVariant(templateVariants(ed, node, data), data, formatId, options.variant)
  if (!variant) throw new Error(`The template "${data.name}" has no variants`)
  const id = insertInstanceAt(ed, variant.id, pageId, at)
  const given =
    formatId ||
    findFormatOfVariant(data, variant.value) ||
    record.formatId ||
    findVariantFormatId(ed, data, variant)
  const post: PostData = {
    ...record,
    formatId: given,
    group: record.group ?? createSlideGroup(given),
    template: { key, variant: variant.value },
  }
  // write all fields in one call, because an import may create hundreds of posts
  ed.engine.setProps([id], { ...(name && { name }), pluginData: withPostData([], post) })
  return id
}

/** Returns the texts of a post by their roles, such as "headline". */
function readTextsByRole(ed: EditorController, postId: string): SlotValues {
  const tagged = slotsOf(ed, postId).map(({ nodeId, data }) => ({ nodeId, role: data.role }))
  const texts: SlotValues = {}
  for (const { nodeId, role } of tagged.length ? tagged : guessSlots(ed, postId))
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
export function applyLoadedTemplate(
  ed: EditorController,
  postIds: readonly string[],
  componentId: string,
  template: SocialTemplate,
  { key, variant: value, productId, brand, picture }: TemplateValues,
): string[] {
  const { engine } = ed
  const variants = templateVariants(ed, componentId, template)
  return postIds.flatMap((id) => {
    const post = readPost(ed, id)
    const variant = chooseVariant(variants, template, post?.formatId, value)
    const node = engine.readNode(id, { fields: ['transform', 'size', 'parentIndex', 'name'] })
    const parent = node?.parentIndex?.guid
    if (!variant || !node || !parent) return []
    const isNew = post?.template?.key !== key
    const texts = isNew ? readTextsByRole(ed, id) : {}
    let made = id
    if (node.type === 'INSTANCE') runCommandOrThrow(ed, 'SWAP_INSTANCE', { refs: [id], main: variant.id })
    else
      runKeepingSelection(ed, () => {
        made = insertInstanceAt(ed, variant.id, parent, layerBounds(node))
        const siblings = engine.readNode(parent, { fields: [], childIds: true })?.childIds ?? []
        engine.moveNodes([made], parent, siblings.indexOf(id) + 1, {
          keepLocal: true,
          inPlaceOf: id,
        })
        if (node.name) engine.setProps([made], { name: node.name })
        runCommandOrThrow(ed, 'DELETE', { refs: [id] })
      })
    fillPostSlots(ed, made, texts)
    const record = post ?? createPostData(findVariantFormatId(ed, template, variant))
    writePost(ed, made, {
      ...record,
      template: { key, variant: variant.value },
      ...(productId && { productIds: [productId] }),
    })
    if (brand) applyBrandToPosts(ed, [made], brand)
    if (picture) fillPostSlots(ed, made, {}, picture)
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
  runStep: UndoStepRunner,
  postIds: readonly string[],
  { key, variant, brandId, productId }: ApplyOptions,
): Promise<string[]> {
  const { node, data } = await ensureTemplateInFile(ed, key)
  const brand = brandId ? await loadBrand(brandId) : null
  const found = await importProductPhotos(ed, brandId && productId ? [{ brandId, productId }] : [])
  const picture = productId ? found.photos.get(productId) : null
  if (!(await ed.whenFree())) return []
  const made = runStep('Apply template', () =>
    applyLoadedTemplate(ed, postIds, node, data, { key, variant, productId, brand, picture }),
  )
  showPhotoProblems(found)
  return made
}

interface PlaceOptions
  extends Pick<NewTemplatePost, 'key' | 'node' | 'data' | 'formatId' | 'variant' | 'name'> {
  /** Id of the post's brand. It is set even if the brand isn't on this device and `brand` is therefore missing. */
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
export function placeTemplatePost(ed: EditorController, options: PlaceOptions): string {
  const { node, data, formatId, brandId, brand, picture, productId, campaignId = null } = options
  return runKeepingSelection(ed, () => {
    const { page } = ed.store
    const variant = chooseVariant(templateVariants(ed, node, data), data, formatId, options.variant)
    const given = formatId || (variant && findVariantFormatId(ed, data, variant)) || ''
    const size = variant && ed.engine.readNode(variant.id, { fields: ['size'] })?.size
    const format = findFormat(given)
    const { width, height } = format ?? { width: size?.x ?? 1080, height: size?.y ?? 1080 }
    const at =
      options.at ??
      positionForNewPost(ed, readBoard(ed, page), { campaignId, formatId: given, width, height })
    const productIds = productId ? [productId] : []
    const record = {
      ...createPostData(given, { brandId: brand?.id ?? brandId, campaignId, productIds }),
      group: createSlideGroup(given, options.behind),
    }
    const name = options.name ?? format?.name
    const id = createTemplatePost(ed, page, { ...options, at, record, name })
    if (brand) applyBrandToPosts(ed, [id], brand)
    else if (brandId) copyBrandFromOtherPosts(ed, [id], brandId)
    if (picture) fillPostSlots(ed, id, {}, picture)
    arrangePosts(ed)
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
  runStep: UndoStepRunner,
  { key, variant: value, formatId, brandId, productId, campaignId = null, behind, at }: InsertOptions,
): Promise<string | null> {
  const { node, data } = await ensureTemplateInFile(ed, key)
  const brand = brandId ? await loadBrand(brandId).catch(() => null) : null
  const found = await importProductPhotos(ed, brand && productId ? [{ brandId: brand.id, productId }] : [])
  const picture = productId ? found.photos.get(productId) : null
  if (!(await ed.whenFree())) return null
  const post = { formatId, variant: value, brandId, brand, productId, picture, campaignId, behind, at }
  const id = runStep('New post', () => placeTemplatePost(ed, { key, node, data, ...post }))
  showPhotoProblems(found)
  return id
}
