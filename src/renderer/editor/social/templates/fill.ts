import type { NodeRecord } from '../../../../../engine/index.ts'
import { modeName } from '../../../../shared/brands/colors.ts'
import type { Brand } from '../../../../shared/brands/records.ts'
import { IDENTITY, multiply, type Point, translation } from '../../../../shared/geometry/matrix.ts'
import { COVER, isTextRole, type SlotRole, type TextRole } from '../../../../shared/social/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { upFrom } from '../../controller/geometry.ts'
import type { ImportedImage } from '../../images/import.ts'
import { imagePaint } from '../../images/paints.ts'
import { assets } from '../../variables/variable-index.ts'
import { postOf, readBoard } from '../board.ts'
import { BRAND_PROPERTY } from '../brand-library/logos.ts'
import { BRAND_COLLECTION } from '../brand-library/modes.ts'
import { mustRun } from '../brand-library/run.ts'
import { keepNamed } from '../names.ts'
import { editorWriter, readPost, type Writer, writePost } from '../records.ts'
import { localTemplates } from './list.ts'
import { productPhotos, tellPhotos } from './pictures.ts'
import { type FoundSlot, hasPicture, isBrandLogo, logosIn, slotsOf } from './slots.ts'

/** What goes into posts: a brand, texts, pictures. Those that end with `Now` work within an open step. */

/** Posts show the brand's colours and fonts, and its logo where it has one. */
export function applyBrandNow(ed: EditorController, postIds: readonly string[], brand: Brand): void {
  if (!postIds.length) return
  wearNow(ed, postIds, modeName(brand))
  for (const id of postIds) {
    const post = readPost(ed, id)
    if (post && post.brandId !== brand.id) writePost(ed, id, { ...post, brandId: brand.id, productIds: [] })
  }
}

/** Of a brand that lies on another computer only the posts that wear it say how it looks. */
export function wearLikeOthersNow(ed: EditorController, postIds: readonly string[], brandId: string): void {
  const { lookup } = assets(ed)
  for (const { id, data } of readBoard(ed, ed.store.page).posts) {
    if (data.brandId !== brandId) continue
    for (const { collectionId, explicitModeId } of ed.engine.variableModes(id)) {
      const collection = explicitModeId === null ? undefined : lookup.collection(collectionId)
      const mode =
        collection?.name === BRAND_COLLECTION && collection.modes.find((each) => each.id === explicitModeId)
      if (mode) return wearNow(ed, postIds, mode.name)
    }
  }
}

/** `name`: what the brands library calls the brand. */
function wearNow(ed: EditorController, postIds: readonly string[], name: string): void {
  const { collections, library } = assets(ed)
  for (const { id, name: collection, modes } of [...collections, ...library.collections]) {
    const mode = collection === BRAND_COLLECTION && modes.find((each) => each.name === name)
    if (mode) mustRun(ed, 'SET_VARIABLE_MODE', { refs: [...postIds], collection: id, mode: mode.id })
  }
  const logos = postIds.flatMap((id) => logosIn(ed, id))
  const wearing = logos.filter((id) =>
    ed.engine
      .componentInfo(id)
      ?.properties.some(
        (property) => property.name === BRAND_PROPERTY && property.variantOptions?.includes(name),
      ),
  )
  if (wearing.length) {
    const before = ed.engine.readNodes(wearing, { fields: ['size', 'transform'] })
    mustRun(ed, 'SET_COMPONENT_PROPERTY', { refs: wearing, prop: BRAND_PROPERTY, value: name })
    for (const logo of before) fitLogo(ed, logo, sizeOf(ed, ed.engine.componentInfo(logo.guid)?.source))
  }
}

type Size = NodeRecord['size']
const sizeOf = ({ engine }: EditorController, id: string | undefined): Size =>
  id ? engine.readNode(id, { fields: ['size'] })?.size : undefined

const scaleInto = (room: Point, size: Point): number => Math.min(room.x / size.x, room.y / size.y)

/**
 * Runs what may give a brand's logo another shape: templates and posts go on showing the whole of it in its place, where
 * it would be cut off or cover what lies beside it.
 */
export function keepLogosFitted(ed: EditorController, write: () => void): void {
  const { engine } = ed
  // posts follow their templates
  const roots = [
    ...localTemplates(ed).flatMap(({ node }) => node ?? []),
    ...engine.pages().flatMap(({ guid }) => readBoard(ed, guid).posts.map(({ id }) => id)),
  ]
  const logos = engine
    .readNodes([...new Set(roots.flatMap((root) => logosIn(ed, root)))], { fields: ['size', 'transform'] })
    .map((logo) => {
      const { main, source } = engine.componentInfo(logo.guid) ?? {}
      const natural = sizeOf(ed, main?.ref)
      const room = sizeOf(ed, source)
      // somebody may have made it smaller than its template has it
      const part = natural && room && logo.size ? logo.size.x / (natural.x * scaleInto(room, natural)) : 1
      return { logo, source, natural, room, part }
    })
  write()
  const fitted = new Set<string>()
  for (const { logo, source, natural, room, part } of logos) {
    const now = sizeOf(ed, engine.componentInfo(logo.guid)?.main?.ref)
    if (!now || (now.x === natural?.x && now.y === natural.y)) continue
    fitted.add(logo.guid)
    // that of a library's template took the logo's new size
    fitLogo(ed, logo, source && fitted.has(source) ? sizeOf(ed, source) : room, part)
  }
}

/**
 * One brand's logo is a line, another's a square. In a template's post it stays within the room that the template gives
 * it; elsewhere it covers as much as the one before, about the same middle. Both lead back to where they came from.
 */
function fitLogo(ed: EditorController, { guid, size, transform }: NodeRecord, room: Size, part = 1): void {
  const { engine } = ed
  const natural = sizeOf(ed, engine.componentInfo(guid)?.main?.ref)
  if (!size || !natural?.x || !natural.y) return
  const scale = room
    ? part * scaleInto(room, natural)
    : Math.sqrt((size.x * size.y) / (natural.x * natural.y))
  const next = { x: Math.round(natural.x * scale), y: Math.round(natural.y * scale) }
  const now = sizeOf(ed, guid)
  if (!next.x || !next.y || (now?.x === next.x && now.y === next.y)) return
  const corner = translation((size.x - next.x) / 2, (size.y - next.y) / 2)
  engine.setProps([guid], {
    size: next,
    ...(!room && { transform: multiply(transform ?? IDENTITY, corner) }),
  })
}

export interface FillReport {
  filled: SlotRole[]
  locked: SlotRole[]
  over: { role: SlotRole; chars: number; maxChars: number }[]
  /** The post has no slot for these. */
  missing: SlotRole[]
}
export type SlotValues = Partial<Record<TextRole, string>>

const showPictureNow = ({ engine }: EditorController, layer: string, picture: ImportedImage) =>
  engine.setProps([layer], { fillPaints: [imagePaint(picture.hash, picture, picture.name)] })

export function fillSlotsNow(
  ed: EditorController,
  postId: string,
  values: SlotValues,
  picture?: ImportedImage | null,
): FillReport {
  const slots = slotsOf(ed, postId)
  const properties = ed.engine.componentInfo(postId)?.properties ?? []
  const report: FillReport = { filled: [], locked: [], over: [], missing: [] }
  const write = ({ nodeId, data: { role, property, maxChars } }: FoundSlot, text: string) => {
    const chars = [...text].length
    if (maxChars !== null && chars > maxChars) report.over.push({ role, chars, maxChars })
    const name = property?.slice(0, Math.max(0, property.lastIndexOf('#'))) || property
    const own = properties.filter((each) => each.type === 'TEXT')
    const bound =
      property && (own.find(({ apiName }) => apiName === property) ?? own.find((each) => each.name === name))
    if (bound) mustRun(ed, 'SET_COMPONENT_PROPERTY', { refs: [postId], prop: bound.id, value: text })
    else ed.engine.setProps([nodeId], { textData: { characters: text } })
  }
  const roles = Object.keys(values).filter((role) => isTextRole(role) && typeof values[role] === 'string')
  for (const role of [...(roles as TextRole[]), ...(picture ? (['picture'] as const) : [])]) {
    const own = slots.filter(({ data }) => data.role === role)
    if (!own.length) report.missing.push(role)
    else if (own.some(({ data }) => data.locked)) report.locked.push(role)
    else {
      for (const slot of own)
        if (role === 'picture') showPictureNow(ed, slot.nodeId, picture!)
        else if (role === 'headline') keepNamed(ed, [postId], () => write(slot, values[role]!))
        else write(slot, values[role]!)
      report.filled.push(role)
    }
  }
  return report
}

/**
 * Where a photo goes that is meant for these layers of a template's post, the foremost first: into the photo that one of
 * them is or lies in, else into the post's picture. Null when what is meant stays as it is, undefined for other layers.
 */
function meantPicture(ed: EditorController, layers: readonly string[]): string | null | undefined {
  const post = layers[0] && postOf(ed, layers[0])
  if (!post || ed.engine.readNode(post.id, { fields: [] })?.type !== 'INSTANCE') return undefined
  const slots = new Map(slotsOf(ed, post.id).map(({ nodeId, data }) => [nodeId, data]))
  const pictures = [...slots].filter(([, { role }]) => role === 'picture')
  // a point of the canvas also meets what lies behind the post
  const inside = layers.filter((layer) => postOf(ed, layer)?.id === post.id)
  let isLogo = false
  for (const layer of inside) {
    const way: NodeRecord[] = []
    for (const node of upFrom(ed, layer)) {
      if (node.guid === post.id) break
      way.push(node)
    }
    if (way.some((node) => slots.get(node.guid)?.role === 'logo' || isBrandLogo(ed, node))) {
      isLogo = true
      continue
    }
    const photo = way.find((node) => slots.get(node.guid)?.role === 'picture' || hasPicture(node))
    if (!photo) continue
    const slot = slots.get(photo.guid)
    // what lies behind all of the post is rarely meant by a drop on it
    const isGround = inside.length > 1 && pictures.length > 0 && !slot && covers(photo, post.size)
    if (!isGround) return slot?.locked ? null : photo.guid
  }
  const free = pictures.find(([, { locked }]) => !locked)
  return free ? free[0] : pictures.length > 0 || isLogo ? null : undefined
}

const covers = ({ size }: NodeRecord, whole: Point) =>
  !!size && size.x >= COVER * whole.x && size.y >= COVER * whole.y

/** A locked picture and a brand's logo stay, whatever is put on them. */
export const keepsPicture = (ed: EditorController, layer: string): boolean =>
  meantPicture(ed, [layer]) === null

/** Whether a photo that is meant for a layer becomes a picture of its post. */
export const hasPictureFor = (ed: EditorController, layer: string): boolean =>
  typeof meantPicture(ed, [layer]) === 'string'

/** Answers the layer that shows it. */
function putPicture(ed: EditorController, layers: readonly string[], picture: ImportedImage): string | null {
  const photo = picture.video ? null : meantPicture(ed, layers)
  if (!photo) return null
  editorWriter(ed)('Place image', () => showPictureNow(ed, photo, picture))
  return photo
}

/**
 * A template's post takes no layers: a photo that is meant for it, or for anything in it, becomes one of its pictures.
 * False for other layers. `layers` are those that are meant, the foremost first.
 */
export const fillPicture = (
  ed: EditorController,
  layers: readonly string[],
  picture: ImportedImage,
): boolean => putPicture(ed, layers, picture) !== null

/** The same for a photo that is put down at a point of the canvas. Answers the layer that shows it. */
export const fillPictureAt = (ed: EditorController, at: Point, picture: ImportedImage): string | null =>
  putPicture(ed, ed.engine.hitTest(at.x, at.y), picture)

/** Null for none. Its photo comes into every picture that isn't locked. */
export async function setProduct(
  ed: EditorController,
  writer: Writer,
  postIds: readonly string[],
  brandId: string | null,
  productId: string | null,
): Promise<void> {
  const found = await productPhotos(ed, brandId && productId ? [{ brandId, productId }] : [])
  const picture = productId && found.photos.get(productId)
  if (!(await ed.whenFree())) return
  writer('Edit post', () => {
    for (const id of postIds) {
      const post = readPost(ed, id)
      if (!post) continue
      writePost(ed, id, { ...post, productIds: productId ? [productId] : [] })
      if (picture) fillSlotsNow(ed, id, {}, picture)
    }
  })
  tellPhotos(found)
}
