/*
 * Makes posts out of templates, either as new ones or by turning existing posts and frames into
 * instances. The async functions load the template, the brand and the product's photo first and
 * wait until the editor is free; only then does a single synchronous writer step change the
 * document. In both ways the post's record is written before the brand is applied, and the picture
 * comes last. Messages about the photos are left until the step is done.
 */
import type { Brand } from '../../../../shared/brands/records.ts'
import type { Point } from '../../../../shared/geometry/matrix.ts'
import {
  formatById,
  formatOfVariant,
  isTextRole,
  nearestFormat,
  type PostData,
  pickVariant,
  postRecord,
  type SocialTemplate,
  type TemplateVariant,
  withPost,
} from '../../../../shared/social/index.ts'
import { brandOf } from '../../../brands/repo.ts'
import type { EditorController } from '../../controller/controller.ts'
import { keepingSelection } from '../../controller/select.ts'
import type { ImportedImage } from '../../images/import.ts'
import { arrangeNow } from '../arrange.ts'
import { boxOfNode, readBoard } from '../board.ts'
import { mustRun } from '../brand-library/run.ts'
import { newSlide } from '../carousels.ts'
import { spotFor } from '../places.ts'
import { readPost, type Writer, writePost } from '../records.ts'
import { applyBrandNow, fillSlotsNow, type SlotValues, wearLikeOthersNow } from './fill.ts'
import { ensureTemplate, templateVariants } from './list.ts'
import { productPhotos, tellPhotos } from './pictures.ts'
import { inferSlots, slotsOf } from './slots.ts'

/** Posts from templates. Those that end with `Now` work within an open step. */

/** The instance's id. What is selected changes. */
export const insertNow = (ed: EditorController, main: string, page: string, at: Point): string =>
  mustRun(ed, 'INSERT_INSTANCE', { main, parent: page, x: Math.round(at.x), y: Math.round(at.y) })[0]!

interface NewTemplatePost {
  key: string
  /** The template's component or set. */
  node: string
  data: SocialTemplate
  formatId?: string | null
  variant?: string | null
  at: Point
  /**
   * Written with the new post, except that its template is replaced and its format is only a
   * fallback; a group in it is kept.
   */
  record: PostData
  name?: string
}

/** The one that the template names, or the nearest to its size: without a format it would be no post. */
function formatOf(
  { engine }: EditorController,
  data: SocialTemplate,
  { id, value }: TemplateVariant,
): string {
  const size = engine.readNode(id, { fields: ['size'] })?.size
  return formatOfVariant(data, value) || (size && nearestFormat(size.x, size.y)?.id) || ''
}

/** What is selected changes. */
export function newTemplatePostNow(ed: EditorController, page: string, options: NewTemplatePost): string {
  const { key, node, data, formatId, at, record, name } = options
  const variant = pickVariant(templateVariants(ed, node, data), data, formatId, options.variant)
  if (!variant) throw new Error(`The template "${data.name}" has no variants`)
  const id = insertNow(ed, variant.id, page, at)
  // The first that isn't empty: the requested format, the variant's own, the record's, and last
  // the nearest to the variant's size.
  const given =
    formatId || formatOfVariant(data, variant.value) || record.formatId || formatOf(ed, data, variant)
  const post: PostData = {
    ...record,
    formatId: given,
    group: record.group ?? newSlide(given),
    template: { key, variant: variant.value },
  }
  // one write: hundreds may be made at once
  ed.engine.setProps([id], { ...(name && { name }), pluginData: withPost([], post) })
  return id
}

/** What is written in a post, by the roles of its layers. */
function textsOf(ed: EditorController, id: string): SlotValues {
  const tagged = slotsOf(ed, id).map(({ nodeId, data }) => ({ nodeId, role: data.role }))
  const texts: SlotValues = {}
  // Tagged layers are enough on their own: roles are inferred only if not one is tagged. If two
  // layers share a role, the text of the later one remains.
  for (const { nodeId, role } of tagged.length ? tagged : inferSlots(ed, id))
    if (isTextRole(role))
      texts[role] = ed.engine.readNode(nodeId, { fields: ['textData'] })?.textData?.characters ?? ''
  return texts
}

interface ApplyNow {
  key: string
  variant?: string | null
  productId?: string | null
  brand?: Brand | null
  picture?: ImportedImage | null
}

/** Posts and plain frames become instances of the template, with the texts that they had. Answers their ids. */
export function applyTemplateNow(
  ed: EditorController,
  ids: readonly string[],
  main: string,
  template: SocialTemplate,
  { key, variant: value, productId, brand, picture }: ApplyNow,
): string[] {
  const { engine } = ed
  const variants = templateVariants(ed, main, template)
  // An id is left out if its node or parent is gone or no variant fits, so the answer can be
  // shorter than ids.
  return ids.flatMap((id) => {
    const post = readPost(ed, id)
    const variant = pickVariant(variants, template, post?.formatId, value)
    const node = engine.readNode(id, { fields: ['transform', 'size', 'parentIndex', 'name'] })
    const parent = node?.parentIndex?.guid
    if (!variant || !node || !parent) return []
    // Also true for a plain frame, which has no post. If the post already uses this template, its
    // texts are neither read nor filled in again.
    const isNew = post?.template?.key !== key
    const texts = isNew ? textsOf(ed, id) : {}
    // A swapped instance keeps its id, while anything else gets a new one, so callers have to go
    // on with the returned ids.
    let made = id
    if (node.type === 'INSTANCE') mustRun(ed, 'SWAP_INSTANCE', { refs: [id], main: variant.id })
    else
      keepingSelection(ed, () => {
        made = insertNow(ed, variant.id, parent, boxOfNode(node))
        const siblings = engine.readNode(parent, { fields: [], childIds: true })?.childIds ?? []
        // The instance goes right behind the original in the list of siblings: if that is at index
        // 2, it gets 3, which becomes 2 once the original is deleted. The deletion has to be last,
        // since place and name are taken from the original.
        engine.moveNodes([made], parent, siblings.indexOf(id) + 1, {
          keepLocal: true,
          inPlaceOf: id,
        })
        if (node.name) engine.setProps([made], { name: node.name })
        mustRun(ed, 'DELETE', { refs: [id] })
      })
    fillSlotsNow(ed, made, texts)
    // A post keeps its record, its format included, even if the variant is of another one; a plain
    // frame gets a new record here and thereby becomes a post.
    const record = post ?? postRecord(formatOf(ed, template, variant))
    writePost(ed, made, {
      ...record,
      template: { key, variant: variant.value },
      ...(productId && { productIds: [productId] }),
    })
    if (brand) applyBrandNow(ed, [made], brand)
    if (picture) fillSlotsNow(ed, made, {}, picture)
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
  // A failure to load the brand goes on to the caller here and nothing is applied, unlike in
  // insertTemplate.
  const brand = brandId ? await brandOf(brandId) : null
  const found = await productPhotos(ed, brandId && productId ? [{ brandId, productId }] : [])
  const picture = productId ? found.photos.get(productId) : null
  // The file may have been closed while loading. Nothing is awaited after this, so the writer step
  // runs on the state found here.
  if (!(await ed.whenFree())) return []
  const made = writer('Apply template', () =>
    applyTemplateNow(ed, ids, node, data, { key, variant, productId, brand, picture }),
  )
  tellPhotos(found)
  return made
}

interface PlaceOptions
  extends Pick<NewTemplatePost, 'key' | 'node' | 'data' | 'formatId' | 'variant' | 'name'> {
  /** Also one that isn't on this computer, and so has no `brand`. */
  brandId?: string | null
  brand?: Brand | null
  picture?: ImportedImage | null
  productId?: string | null
  campaignId?: string | null
  /** The slide that it comes behind, in the same carousel. */
  behind?: PostData['group'] | undefined
  /** Without it the board says where. */
  at?: Point | null
}

/** A post of a template on the shown page, in its brand and with its product. The selection stays. */
export function placeTemplatePostNow(ed: EditorController, options: PlaceOptions): string {
  const { node, data, formatId, brandId, brand, picture, productId, campaignId = null } = options
  return keepingSelection(ed, () => {
    const { page } = ed.store
    const variant = pickVariant(templateVariants(ed, node, data), data, formatId, options.variant)
    const given = formatId || (variant && formatOf(ed, data, variant)) || ''
    const size = variant && ed.engine.readNode(variant.id, { fields: ['size'] })?.size
    const format = formatById(given)
    // Used to look for a spot: the format's size, or the variant's own, or 1080 by 1080 if neither
    // is known.
    const { width, height } = format ?? { width: size?.x ?? 1080, height: size?.y ?? 1080 }
    const at = options.at ?? spotFor(ed, readBoard(ed, page), { campaignId, formatId: given, width, height })
    const productIds = productId ? [productId] : []
    const record = {
      ...postRecord(given, { brandId: brand?.id ?? brandId, campaignId, productIds }),
      group: newSlide(given, options.behind),
    }
    const name = options.name ?? format?.name
    // The values worked out above come after the spread, so they replace what the options hold.
    const id = newTemplatePostNow(ed, page, { ...options, at, record, name })
    // With only an id there is no brand data to apply, so the other call gets the id alone; the
    // record has it in both cases.
    if (brand) applyBrandNow(ed, [id], brand)
    else if (brandId) wearLikeOthersNow(ed, [id], brandId)
    if (picture) fillSlotsNow(ed, id, {}, picture)
    // Still within the open step, so one undo takes back the post together with the moves it
    // caused.
    arrangeNow(ed)
    return id
  })
}

interface InsertOptions extends ApplyOptions, Pick<PlaceOptions, 'campaignId' | 'behind' | 'at'> {
  formatId?: string | null
}

/** A new post on the shown page. Answers its id; null when the file was closed meanwhile. */
export async function insertTemplate(
  ed: EditorController,
  writer: Writer,
  { key, variant: value, formatId, brandId, productId, campaignId = null, behind, at }: InsertOptions,
): Promise<string | null> {
  const { node, data } = await ensureTemplate(ed, key)
  // A brand that can't be loaded doesn't stop the insert: it becomes null, but brandId still goes
  // into the record. No photo is looked up then, though productId is recorded as well.
  const brand = brandId ? await brandOf(brandId).catch(() => null) : null
  const found = await productPhotos(ed, brand && productId ? [{ brandId: brand.id, productId }] : [])
  const picture = productId ? found.photos.get(productId) : null
  if (!(await ed.whenFree())) return null
  const post = { formatId, variant: value, brandId, brand, productId, picture, campaignId, behind, at }
  const id = writer('New post', () => placeTemplatePostNow(ed, { key, node, data, ...post }))
  tellPhotos(found)
  return id
}
