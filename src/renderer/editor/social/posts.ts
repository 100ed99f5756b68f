import { OK } from '../../../../engine/index.ts'
import type { Brand } from '../../../shared/brands/records.ts'
import { IDENTITY_MATRIX, moveCornerTo, type Point } from '../../../shared/geometry/matrix.ts'
import { NEW_LAYER_DEFAULTS } from '../../../shared/look/new-layer-defaults.ts'
import {
  adaptLayersToFormat,
  type BrandFormat,
  boundsInParent,
  type Campaign,
  createPostData,
  findFormat,
  isFromAutomaticCheck,
  normalizeHashtags,
  type PostData,
  type PostProblem,
  problemKey,
  safeAreaOf,
  withPostData,
} from '../../../shared/social/index.ts'
import { findLoadedBrand } from '../../brands/brands-repository.ts'
import type { EditorController } from '../controller/controller.ts'
import { createNode } from '../controller/create-layers.ts'
import { arrangePosts } from './arrange.ts'
import { isBoardShown, layerBounds, postsInOrder, readBoard } from './board.ts'
import { createSlideGroup, postDataInFormat } from './carousels.ts'
import { positionForNewPost } from './new-post-position.ts'
import { readCampaigns, readPost, type UndoStepRunner, writeCampaigns, writePost } from './post-data.ts'
import { switchTemplateFormat } from './templates/change-format.ts'
import { placeTemplatePost } from './templates/posts-from-templates.ts'
import { findImportedProductPhoto } from './templates/product-photos.ts'
import { hasImageFill } from './templates/slots.ts'
import { templateByKey } from './templates/template-list.ts'

/**
 * Functions that create and change posts. Each call is one undo step, which also moves the posts of a board into their
 * cells.
 */

type SizedFormat = Pick<BrandFormat, 'name' | 'width' | 'height'>

/**
 * Returns the name and size of a format. Formats that a brand defines aren't in the catalogue, so the caller has to
 * pass them.
 */
function requireFormat(id: string, format?: SizedFormat | null): SizedFormat {
  const found = format ?? findFormat(id)
  if (!found) throw new Error(`There is no format ${id}`)
  return found
}

export interface NewPostOptions {
  formatId: string
  format?: SizedFormat | null
  name?: string
  brandId?: string | null
  campaignId?: string | null
  productId?: string | null
  /**
   * For a post from a template: the brand whose colours and logo it shows. If it is missing, the brand with the id
   * `brandId` is used.
   */
  brand?: Brand | null
  /** A template that is already in this file. Without one, the post is blank. */
  template?: { key: string; variant?: string | null } | null
  /** The carousel data of the slide after which the new one is added. */
  behind?: PostData['group'] | undefined
  /** Position of the top left corner, in page units. */
  at?: Point
}

function createPostFromTemplate(
  ed: EditorController,
  runStep: UndoStepRunner,
  options: NewPostOptions,
): string {
  const { template, brandId, productId } = options
  const entry = templateByKey(ed, template!.key)
  if (!entry?.node) throw new Error(`The template ${template!.key} isn't in this file yet`)
  const { key, node, data } = entry
  const brand = options.brand ?? findLoadedBrand(brandId)
  const picture = findImportedProductPhoto(ed, productId)
  return runStep('New post', () =>
    placeTemplatePost(ed, { ...options, key, node, data, variant: template!.variant, brand, picture }),
  )
}

/** Creates a post on the shown page, blank or from a template. Returns its id. */
export function addPostToPage(
  ed: EditorController,
  runStep: UndoStepRunner,
  options: NewPostOptions,
): string {
  if (options.template) return createPostFromTemplate(ed, runStep, options)
  const { store } = ed
  const { formatId, brandId = null, campaignId = null, productId } = options
  const format = requireFormat(formatId, options.format)
  const { page } = store
  const at = options.at ?? positionForNewPost(ed, readBoard(ed, page), { campaignId, formatId, ...format })
  const record = {
    ...createPostData(formatId, { brandId, campaignId, productIds: productId ? [productId] : [] }),
    group: createSlideGroup(formatId, options.behind),
  }
  return runStep('New post', () => {
    const guid = createNode(ed, page, {
      ...NEW_LAYER_DEFAULTS.FRAME,
      name: options.name ?? format.name,
      size: { x: format.width, y: format.height },
      transform: { ...IDENTITY_MATRIX, m02: Math.round(at.x), m12: Math.round(at.y) },
      pluginData: withPostData([], record),
    })
    arrangePosts(ed)
    return guid
  })
}

const postsWithData = (ed: EditorController, ids: readonly string[]) =>
  ids.flatMap((id) => {
    const data = readPost(ed, id)
    return data ? [{ id, data }] : []
  })

/** Changes the data of posts. Ids of other layers are ignored. */
export function updatePostData(
  ed: EditorController,
  runStep: UndoStepRunner,
  ids: readonly string[],
  patch: Partial<PostData>,
): void {
  const posts = postsWithData(ed, ids)
  if (!posts.length) return
  const fields = patch.hashtags ? { ...patch, hashtags: normalizeHashtags(patch.hashtags) } : patch
  const write = () => {
    for (const { id, data } of posts) {
      const isExported = fields.status === 'exported' && data.status !== 'exported'
      writePost(ed, id, { ...data, ...fields, ...(isExported && { exportedAt: Date.now() }) })
    }
  }
  runStep('Edit post', () => ed.engine.together(write))
}

/** Marks problems of a post as ignored by the user. */
export function ignoreProblems(
  ed: EditorController,
  runStep: UndoStepRunner,
  postId: string,
  problemIds: readonly string[],
): void {
  const data = readPost(ed, postId)
  if (!data) return
  const isLeft = (problem: PostProblem) => problemIds.includes(problem.id)
  const gone = data.problems.filter(isLeft)
  if (!gone.length) return
  updatePostData(ed, runStep, [postId], {
    problems: data.problems.filter((problem) => !isLeft(problem)),
    // the automatic check must not report these problems again
    ignored: [...data.ignored, ...gone.filter(isFromAutomaticCheck).map(problemKey)],
  })
}

/** Changes the size of a post and rearranges its layers. Returns false if the layers can't be rearranged. */
export function resizePostWithLayers(
  { engine }: Pick<EditorController, 'engine'>,
  id: string,
  target: { width: number; height: number; formatId: string },
  fromFormatId: string,
): boolean {
  const post = engine.readNode(id, { fields: ['size'], childIds: true })
  if (!post?.size) return false
  const { x: w, y: h } = post.size
  const layers = engine
    .readNodes(post.childIds ?? [], { fields: ['transform', 'size', 'fillPaints'] })
    .flatMap((node) => {
      const { guid, transform, size } = node
      return transform && size
        ? [{ id: guid, ...boundsInParent(transform, size.x, size.y), isPhoto: hasImageFill(node) }]
        : []
    })
  const steps = adaptLayersToFormat(
    layers,
    { w, h },
    { w: target.width, h: target.height },
    safeAreaOf(fromFormatId, w, h).insets,
    safeAreaOf(target.formatId, target.width, target.height).insets,
  )
  return engine.adaptFrame(id, { x: target.width, y: target.height }, steps) === OK
}

/** Duplicates a post on the same page, and keeps the present selection. Returns the id of the copy. */
function duplicateFrame({ engine }: EditorController, id: string): string | null {
  const { refs } = engine.getSelection()
  const { created } = engine.runCommand('DUPLICATE', { refs: [id] })
  const copies = created.length ? created : engine.getSelection().refs
  engine.setSelection(refs)
  const [copy] = copies
  return copy && copy !== id ? copy : null
}

interface ResizeOptions {
  duplicate?: boolean
  format?: SizedFormat | null
  /** Whether the user has dropped the posts into the grid of the new format. */
  isPlaced?: boolean
}

/**
 * Changes the format of posts, or creates copies of them in another format. Returns the ids of the posts that have the
 * new format, in the order of the board.
 */
export function changePostFormat(
  ed: EditorController,
  runStep: UndoStepRunner,
  ids: readonly string[],
  formatId: string,
  { duplicate = false, format: given, isPlaced = false }: ResizeOptions = {},
): string[] {
  const { engine, store } = ed
  const order = new Map(postsInOrder(readBoard(ed, store.page)).map((id, at) => [id, at]))
  const placeOf = ({ id }: { id: string }) => order.get(id) ?? order.size
  const posts = postsWithData(ed, ids).sort((a, b) => placeOf(a) - placeOf(b))
  if (!posts.length) return []
  const format = requireFormat(formatId, given)
  const { name, width, height } = format
  /**
   * Changes the size of a post. Returns the post's id, which is a new one if it had to be detached from its template.
   */
  const adapt = (id: string, data: PostData): Pick<PostData, 'template'> & { id: string } => {
    const own = switchTemplateFormat(ed, id, data.template, formatId)
    if (!own.isDone && !resizePostWithLayers(ed, own.id, { width, height, formatId }, data.formatId))
      engine.setProps([own.id], { size: { x: width, y: height } })
    return own
  }
  return runStep(duplicate ? 'Duplicate post' : 'Resize post', () => {
    const done = posts.flatMap(({ id, data }) => {
      const problems = data.problems.slice(0, 0)
      if (!duplicate) {
        const now = adapt(id, data)
        // the post is named after its old format, so name it after the new one
        if (engine.readNode(now.id, { fields: ['name'] })?.name === findFormat(data.formatId)?.name)
          engine.setProps([now.id], { name })
        writePost(ed, now.id, { ...postDataInFormat(data, formatId), template: now.template, problems })
        return [now.id]
      }
      const made = duplicateFrame(ed, id)
      if (!made) return []
      const board = readBoard(ed, store.page)
      const others = { ...board, posts: board.posts.filter((post) => post.id !== made) }
      const spot = positionForNewPost(ed, others, { campaignId: data.campaignId, formatId, width, height })
      const { id: copy, template } = adapt(made, data)
      const { transform = IDENTITY_MATRIX, size = { x: width, y: height } } =
        engine.readNode(copy, { fields: ['transform', 'size'] }) ?? {}
      engine.setProps([copy], { name, transform: moveCornerTo(transform, size, spot) })
      writePost(ed, copy, {
        ...data,
        template,
        formatId,
        problems,
        ignored: [],
        status: 'draft',
        exportedAt: null,
        publishedAt: null,
        group: null,
      })
      return [copy]
    })
    if (isBoardShown(ed) && !duplicate && !isPlaced) gatherAtFirstPost(ed, done)
    arrangePosts(ed)
    return done
  })
}

/**
 * Moves posts to the position of the first one, each slightly further right. The grid of the new format then takes them
 * in this order. At their old positions, posts that become taller would overlap the rows below, and several rows would
 * count as one.
 */
function gatherAtFirstPost({ engine }: EditorController, ids: readonly string[]): void {
  const nodes = engine.readNodes(ids, { fields: ['transform', 'size'] })
  const [first] = nodes
  if (!first) return
  const { x, y } = layerBounds(first)
  for (const [at, { guid, transform = IDENTITY_MATRIX, size = { x: 0, y: 0 } }] of nodes.entries())
    if (at) engine.setProps([guid], { transform: moveCornerTo(transform, size, { x: x + at, y }) })
}

/** Adds, replaces or removes a campaign. The posts of a removed campaign stay on the board. */
export function saveOrRemoveCampaign(
  ed: EditorController,
  runStep: UndoStepRunner,
  pageId: string,
  campaign: Campaign | { id: string; remove: true },
): void {
  const list = readCampaigns(ed, pageId)
  const { id } = campaign
  if ('remove' in campaign) {
    return runStep('Remove campaign', () => {
      writeCampaigns(
        ed,
        pageId,
        list.filter((each) => each.id !== id),
      )
      for (const post of readBoard(ed, pageId).posts)
        if (post.campaignId === id) writePost(ed, post.id, { ...post.data, campaignId: null })
    })
  }
  const isKnown = list.some((each) => each.id === id)
  const next = isKnown ? list.map((each) => (each.id === id ? campaign : each)) : [...list, campaign]
  runStep('Edit campaign', () => writeCampaigns(ed, pageId, next))
}
