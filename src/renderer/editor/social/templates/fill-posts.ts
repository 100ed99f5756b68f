import type { NodeRecord } from '../../../../../engine/index.ts'
import { brandModeName } from '../../../../shared/brands/colors.ts'
import type { Brand } from '../../../../shared/brands/records.ts'
import { IDENTITY_MATRIX, multiply, type Point, translation } from '../../../../shared/geometry/matrix.ts'
import {
  isTextRole,
  MIN_COVERING_FRACTION,
  type SlotRole,
  type TextRole,
} from '../../../../shared/social/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { layerAndAncestors } from '../../controller/geometry.ts'
import type { ImportedImage } from '../../images/import-media.ts'
import { createImagePaint } from '../../images/paints.ts'
import { localAssets } from '../../variables/variable-index.ts'
import { postContaining, readBoard } from '../board.ts'
import { BRAND_COLLECTION } from '../brand-library/brand-modes.ts'
import { BRAND_PROPERTY } from '../brand-library/logos.ts'
import { runCommandOrThrow } from '../brand-library/run-or-throw.ts'
import { newStepRunner, readPost, type UndoStepRunner, writePost } from '../post-data.ts'
import { writeAndRenamePosts } from '../post-names.ts'
import { importProductPhotos, showPhotoProblems } from './product-photos.ts'
import { findLogos, hasImageFill, isBrandLogo, type SlotLayer, slotsOf } from './slots.ts'
import { localTemplates } from './template-list.ts'

/**
 * Fills posts with a brand, texts and images. Call `applyBrandToPosts`, `copyBrandFromOtherPosts`, `writeAndRefitLogos`
 * and `fillPostSlots` in an open undo step.
 */

/** Assigns a brand to posts. They then show its colours, its fonts and its logo, if it has one. */
export function applyBrandToPosts(ed: EditorController, postIds: readonly string[], brand: Brand): void {
  if (!postIds.length) return
  switchPostsToBrand(ed, postIds, brandModeName(brand))
  for (const id of postIds) {
    const post = readPost(ed, id)
    if (post && post.brandId !== brand.id) writePost(ed, id, { ...post, brandId: brand.id, productIds: [] })
  }
}

/**
 * Gives posts the appearance of a brand that isn't on this device. The appearance is copied from posts on the same page
 * that already have this brand.
 */
export function copyBrandFromOtherPosts(
  ed: EditorController,
  postIds: readonly string[],
  brandId: string,
): void {
  const { lookup } = localAssets(ed)
  for (const { id, data } of readBoard(ed, ed.store.page).posts) {
    if (data.brandId !== brandId) continue
    for (const { collectionId, explicitModeId } of ed.engine.variableModes(id)) {
      const collection = explicitModeId === null ? undefined : lookup.collection(collectionId)
      const mode =
        collection?.name === BRAND_COLLECTION && collection.modes.find((each) => each.id === explicitModeId)
      if (mode) return switchPostsToBrand(ed, postIds, mode.name)
    }
  }
}

/** Switches posts to a brand's colours, fonts and logo. `brandName` is the brand's name in the brand library. */
function switchPostsToBrand(ed: EditorController, postIds: readonly string[], brandName: string): void {
  const { collections, library } = localAssets(ed)
  for (const { id, name: collection, modes } of [...collections, ...library.collections]) {
    const mode = collection === BRAND_COLLECTION && modes.find((each) => each.name === brandName)
    if (mode)
      runCommandOrThrow(ed, 'SET_VARIABLE_MODE', { refs: [...postIds], collection: id, mode: mode.id })
  }
  const logos = postIds.flatMap((id) => findLogos(ed, id))
  const wearing = logos.filter((id) =>
    ed.engine
      .componentInfo(id)
      ?.properties.some(
        (property) => property.name === BRAND_PROPERTY && property.variantOptions?.includes(brandName),
      ),
  )
  if (wearing.length) {
    const before = ed.engine.readNodes(wearing, { fields: ['size', 'transform'] })
    runCommandOrThrow(ed, 'SET_COMPONENT_PROPERTY', { refs: wearing, prop: BRAND_PROPERTY, value: brandName })
    for (const logo of before) fitLogo(ed, logo, sizeOf(ed, ed.engine.componentInfo(logo.guid)?.source))
  }
}

type Size = NodeRecord['size']
const sizeOf = ({ engine }: EditorController, id: string | undefined): Size =>
  id ? engine.readNode(id, { fields: ['size'] })?.size : undefined

const scaleToFit = (space: Point, size: Point): number => Math.min(space.x / size.x, space.y / size.y)

/**
 * Runs a function that may change the shape of a brand's logo, and then adjusts the logo's size in templates and posts.
 * Otherwise it would be cropped, or cover the layers next to it.
 */
export function writeAndRefitLogos(ed: EditorController, write: () => void): void {
  const { engine } = ed
  // templates come first, because their posts depend on them
  const roots = [
    ...localTemplates(ed).flatMap(({ node }) => node ?? []),
    ...engine.pages().flatMap(({ guid }) => readBoard(ed, guid).posts.map(({ id }) => id)),
  ]
  const logos = engine
    .readNodes([...new Set(roots.flatMap((root) => findLogos(ed, root)))], { fields: ['size', 'transform'] })
    .map((logo) => {
      const { main, source } = engine.componentInfo(logo.guid) ?? {}
      const natural = sizeOf(ed, main?.ref)
      const room = sizeOf(ed, source)
      // the user may have made the logo smaller than in the template, so keep this proportion
      const part = natural && room && logo.size ? logo.size.x / (natural.x * scaleToFit(room, natural)) : 1
      return { logo, source, natural, room, part }
    })
  write()
  const fitted = new Set<string>()
  for (const { logo, source, natural, room, part } of logos) {
    const now = sizeOf(ed, engine.componentInfo(logo.guid)?.main?.ref)
    if (!now || (now.x === natural?.x && now.y === natural.y)) continue
    fitted.add(logo.guid)
    // If the logo's template is in this file, this loop has already adjusted it, so use its new size. A template from a
    // library has changed its size together with the logo, so use the size from before.
    fitLogo(ed, logo, source && fitted.has(source) ? sizeOf(ed, source) : room, part)
  }
}

/**
 * Adjusts the size of a logo to its new shape, because one brand's logo may be wide and another's square. In a post
 * from a template, the logo stays within the space that it has there (`availableSize`). Elsewhere it covers the same
 * area as before, with the same centre. In both cases, switching back restores the original size.
 */
function fitLogo(
  ed: EditorController,
  { guid, size, transform }: NodeRecord,
  availableSize: Size,
  relativeScale = 1,
): void {
  const { engine } = ed
  const natural = sizeOf(ed, engine.componentInfo(guid)?.main?.ref)
  if (!size || !natural?.x || !natural.y) return
  const scale = availableSize
    ? relativeScale * scaleToFit(availableSize, natural)
    : Math.sqrt((size.x * size.y) / (natural.x * natural.y))
  const next = { x: Math.round(natural.x * scale), y: Math.round(natural.y * scale) }
  const now = sizeOf(ed, guid)
  if (!next.x || !next.y || (now?.x === next.x && now.y === next.y)) return
  const corner = translation((size.x - next.x) / 2, (size.y - next.y) / 2)
  engine.setProps([guid], {
    size: next,
    ...(!availableSize && { transform: multiply(transform ?? IDENTITY_MATRIX, corner) }),
  })
}

/** Reports which texts and images were written into a post, by their roles, and which weren't. */
export interface FillReport {
  filled: SlotRole[]
  locked: SlotRole[]
  over: { role: SlotRole; chars: number; maxChars: number }[]
  /** Roles for which the post has no layer. */
  missing: SlotRole[]
}
export type SlotValues = Partial<Record<TextRole, string>>

const setLayerImage = ({ engine }: EditorController, layer: string, picture: ImportedImage) =>
  engine.setProps([layer], { fillPaints: [createImagePaint(picture.hash, picture, picture.name)] })

/** Writes texts and an image into the layers of a post that have the matching roles. */
export function fillPostSlots(
  ed: EditorController,
  postId: string,
  values: SlotValues,
  picture?: ImportedImage | null,
): FillReport {
  const slots = slotsOf(ed, postId)
  const properties = ed.engine.componentInfo(postId)?.properties ?? []
  const report: FillReport = { filled: [], locked: [], over: [], missing: [] }
  const write = ({ nodeId, data: { role, property, maxChars } }: SlotLayer, text: string) => {
    const chars = [...text].length
    if (maxChars !== null && chars > maxChars) report.over.push({ role, chars, maxChars })
    const name = property?.slice(0, Math.max(0, property.lastIndexOf('#'))) || property
    const own = properties.filter((each) => each.type === 'TEXT')
    const bound =
      property && (own.find(({ apiName }) => apiName === property) ?? own.find((each) => each.name === name))
    if (bound)
      runCommandOrThrow(ed, 'SET_COMPONENT_PROPERTY', { refs: [postId], prop: bound.id, value: text })
    else ed.engine.setProps([nodeId], { textData: { characters: text } })
  }
  const roles = Object.keys(values).filter((role) => isTextRole(role) && typeof values[role] === 'string')
  for (const role of [...(roles as TextRole[]), ...(picture ? (['picture'] as const) : [])]) {
    const own = slots.filter(({ data }) => data.role === role)
    if (!own.length) report.missing.push(role)
    else if (own.some(({ data }) => data.locked)) report.locked.push(role)
    else {
      for (const slot of own)
        if (role === 'picture') setLayerImage(ed, slot.nodeId, picture!)
        else if (role === 'headline') writeAndRenamePosts(ed, [postId], () => write(slot, values[role]!))
        else write(slot, values[role]!)
      report.filled.push(role)
    }
  }
  return report
}

/**
 * Finds the image of a post that a new photo replaces, in a post from a template. `layerIds` are the layers on which
 * the user has put the photo, the foremost first. An image among them is preferred, otherwise this is the post's first
 * image that isn't locked. Returns null if the post's images must stay, and undefined if there is no such post or
 * image.
 */
function findReplaceableImage(ed: EditorController, layerIds: readonly string[]): string | null | undefined {
  const post = layerIds[0] && postContaining(ed, layerIds[0])
  if (!post || ed.engine.readNode(post.id, { fields: [] })?.type !== 'INSTANCE') return undefined
  const slots = new Map(slotsOf(ed, post.id).map(({ nodeId, data }) => [nodeId, data]))
  const pictures = [...slots].filter(([, { role }]) => role === 'picture')
  // at a point of the canvas, there may also be layers behind the post
  const inside = layerIds.filter((layer) => postContaining(ed, layer)?.id === post.id)
  let isLogo = false
  for (const layer of inside) {
    const way: NodeRecord[] = []
    for (const node of layerAndAncestors(ed, layer)) {
      if (node.guid === post.id) break
      way.push(node)
    }
    if (way.some((node) => slots.get(node.guid)?.role === 'logo' || isBrandLogo(ed, node))) {
      isLogo = true
      continue
    }
    const photo = way.find((node) => slots.get(node.guid)?.role === 'picture' || hasImageFill(node))
    if (!photo) continue
    const slot = slots.get(photo.guid)
    // an image that covers the whole post is usually the background, which users rarely want to replace, so continue
    // with the next layer
    const isGround = inside.length > 1 && pictures.length > 0 && !slot && coversPost(photo, post.size)
    if (!isGround) return slot?.locked ? null : photo.guid
  }
  const free = pictures.find(([, { locked }]) => !locked)
  return free ? free[0] : pictures.length > 0 || isLogo ? null : undefined
}

const coversPost = ({ size }: NodeRecord, whole: Point) =>
  !!size && size.x >= MIN_COVERING_FRACTION * whole.x && size.y >= MIN_COVERING_FRACTION * whole.y

/** Whether a photo put on this layer must not replace anything, because the image is locked or is the brand's logo. */
export const isImageLocked = (ed: EditorController, layer: string): boolean =>
  findReplaceableImage(ed, [layer]) === null

/** Whether a photo put on this layer replaces an image of its post. */
export const canReplaceImage = (ed: EditorController, layer: string): boolean =>
  typeof findReplaceableImage(ed, [layer]) === 'string'

/**
 * Replaces an image of a post with a photo, as an undo step. Returns the id of its layer, or null if no image can be
 * replaced.
 */
function replacePostImage(
  ed: EditorController,
  layerIds: readonly string[],
  picture: ImportedImage,
): string | null {
  const photo = picture.video ? null : findReplaceableImage(ed, layerIds)
  if (!photo) return null
  newStepRunner(ed)('Place image', () => setLayerImage(ed, photo, picture))
  return photo
}

/**
 * Puts a photo into a post from a template. New layers can't be added to such a post, so the photo replaces one of its
 * images. `layerIds` are the layers on which the user has put the photo, the foremost first. Returns false if no image
 * can be replaced.
 */
export const replaceImageInPost = (
  ed: EditorController,
  layerIds: readonly string[],
  picture: ImportedImage,
): boolean => replacePostImage(ed, layerIds, picture) !== null

/**
 * Puts a photo into a post at a point of the canvas, if the post is from a template. The photo replaces one of the
 * post's images. Returns the id of the layer that shows it, or null if no image can be replaced.
 */
export const replaceImageAt = (ed: EditorController, at: Point, picture: ImportedImage): string | null =>
  replacePostImage(ed, ed.engine.hitTest(at.x, at.y), picture)

/**
 * Assigns a product to posts, or none if `productId` is null. The product's photo replaces all images that aren't
 * locked.
 */
export async function setProductOfPosts(
  ed: EditorController,
  runStep: UndoStepRunner,
  postIds: readonly string[],
  brandId: string | null,
  productId: string | null,
): Promise<void> {
  const found = await importProductPhotos(ed, brandId && productId ? [{ brandId, productId }] : [])
  const picture = productId && found.photos.get(productId)
  if (!(await ed.whenFree())) return
  runStep('Edit post', () => {
    for (const id of postIds) {
      const post = readPost(ed, id)
      if (!post) continue
      writePost(ed, id, { ...post, productIds: productId ? [productId] : [] })
      if (picture) fillPostSlots(ed, id, {}, picture)
    }
  })
  showPhotoProblems(found)
}
