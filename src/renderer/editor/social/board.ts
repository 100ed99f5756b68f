import { useSyncExternalStore } from 'react'
import type { NodeRecord } from '../../../../engine/index.ts'
import {
  type Box,
  boundsOfLayer,
  extendBox,
  IDENTITY_MATRIX,
  type Matrix,
  type Point,
} from '../../../shared/geometry/matrix.ts'
import {
  BOARD_ORDER,
  type BoardLayout,
  type Campaign,
  createPostData,
  findFormat,
  isFromAutomaticCheck,
  layOutBoard,
  type PostData,
  readPageBrandId,
  readPostWithProblems,
  readSocialCampaigns,
  readSocialText,
} from '../../../shared/social/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { layerAndAncestors } from '../controller/geometry.ts'
import { debounceToMicrotask, useEditor } from '../controller/hooks.ts'
import { isSocialFile, isViewOnly, modeOf } from '../controller/modes.ts'
import { perFileService } from '../file-services.ts'

/**
 * A post on a board. `x`, `y`, `width` and `height` are its bounds on the page, which are larger than the post if it is
 * rotated.
 */
export interface BoardPost extends Box {
  readonly id: string
  /** The post's own width and height, without rotation. */
  readonly size: Point
  readonly transform: Matrix
  readonly name: string
  readonly data: PostData
  readonly campaignId: string | null
  /** Whether the post has an animation or sound. Determined only when this is read. */
  readonly animated: boolean
  /** Id of another post whose data is exactly the same, if this post is an unchanged copy of it. Otherwise null. */
  readonly duplicateOf: string | null
}
/** The posts and campaigns of a page. */
export interface SocialBoard {
  readonly page: string
  readonly campaigns: readonly Campaign[]
  /** The posts of each campaign. Posts without a campaign come last. */
  readonly groups: readonly { campaign: Campaign | null; posts: readonly BoardPost[] }[]
  /** All posts in the stacking order of the page, from back to front. */
  readonly posts: readonly BoardPost[]
  /** Bounds of all layers on the page that aren't posts. */
  readonly others: Box | null
  /**
   * The brand chosen for the page, or else the most common one among its posts. Empty if the user chose to have no
   * brand.
   */
  readonly brandId: string | null
}
export const EMPTY_BOARD: SocialBoard = {
  page: '',
  campaigns: [],
  groups: [],
  posts: [],
  others: null,
  brandId: null,
}

/** Types of layers that can be posts: frames, and the components and instances that were made from them. */
export const POST_TYPES: readonly string[] = ['FRAME', 'INSTANCE', 'SYMBOL']

type HasEngine = Pick<EditorController, 'engine'>

/** Whether a frame's timeline has an animation or sound. */
export function isAnimated({ engine }: HasEngine, id: string): boolean {
  try {
    const model = engine.destroyed ? null : engine.motionTimeline(id)
    if (!model || model.root !== id) return false
    return (
      model.audio.length > 0 ||
      model.layers.some(({ tracks, clips, instance }) => tracks.length > 0 || clips.length > 0 || !!instance)
    )
  } catch {
    return false
  }
}

/** Returns the most common id, ignoring null. If several are equally common, the first one wins. */
function mostCommon(ids: readonly (string | null)[]): string | null {
  const votes = new Map<string, number>()
  for (const id of ids) if (id) votes.set(id, (votes.get(id) ?? 0) + 1)
  let best: string | null = null
  for (const [id, count] of votes) if (count > (best ? votes.get(best)! : 0)) best = id
  return best
}

/** The fields that `postDataText` needs. */
export const POST_FIELDS = ['pluginData', 'isStateGroup']
const FIELDS = [...POST_FIELDS, 'name', 'size', 'transform']

const NO_SIZE = { x: 0, y: 0 }

/** Returns the bounds of a layer that is directly on the page. */
export const layerBounds = ({
  transform = IDENTITY_MATRIX,
  size = NO_SIZE,
}: Pick<NodeRecord, 'transform' | 'size'>): Box => boundsOfLayer(transform, size)

interface CachedPost {
  /**
   * The layer's record from which the post was read. Unchanged fields are the same objects in the next record, so a
   * comparison by identity is enough.
   */
  node: NodeRecord
  /** All values from which the post was created, as one text. If it is the same, the post hasn't changed. */
  key: string
  text: string
  post: BoardPost
}

const isSameRecord = (a: NodeRecord, b: NodeRecord): boolean =>
  a.pluginData === b.pluginData &&
  a.transform === b.transform &&
  a.size === b.size &&
  a.name === b.name &&
  a.isStateGroup === b.isStateGroup

/**
 * Reads the posts and campaigns of a page. `cachedPosts` contains the posts from the previous call. For posts that
 * haven't changed, the same objects are returned again.
 */
export function readBoard(
  ed: HasEngine,
  pageId: string,
  cachedPosts: Map<string, CachedPost> = new Map(),
): SocialBoard {
  const { engine } = ed
  if (engine.destroyed) return EMPTY_BOARD
  const node = engine.readNode(pageId, { fields: ['pluginData'], childIds: true })
  if (!node) return { ...EMPTY_BOARD, page: pageId }
  const campaigns = readSocialCampaigns(node.pluginData)
  const posts: BoardPost[] = []
  const firsts = new Map<string, string>()
  const before = new Map(cachedPosts)
  cachedPosts.clear()
  let others: Box | null = null
  for (const child of engine.readNodes(node.childIds ?? [], { fields: FIELDS, glance: true })) {
    const old = before.get(child.guid)
    const read = old && isSameRecord(old.node, child) ? old : readPostNode(ed, child, old)
    if (!read) {
      others = extendBox(others, layerBounds(child))
      continue
    }
    const { guid: id } = child
    const { text } = read
    let { post } = read
    // blank posts have the same data, but aren't copies of each other
    const duplicateOf = isBlank(post.data) ? null : (firsts.get(text) ?? null)
    if (!firsts.has(text)) firsts.set(text, id)
    if (post.duplicateOf !== duplicateOf) post = { ...withAnimatedGetter(ed, post), duplicateOf }
    cachedPosts.set(id, post === read.post ? read : { ...read, post })
    posts.push(post)
  }
  const brands = [...posts.map(({ data }) => data.brandId), ...campaigns.map(({ brandId }) => brandId)]
  return {
    page: pageId,
    campaigns,
    groups: groupByCampaign(posts, campaigns),
    posts,
    others,
    brandId: readPageBrandId(node.pluginData) ?? mostCommon(brands),
  }
}

/** Returns the stored data of a post as text, or null if the layer isn't a post. */
export const postDataText = ({ type, pluginData, isStateGroup }: NodeRecord): string | null =>
  POST_TYPES.includes(type) && !isStateGroup ? readSocialText(pluginData, 'post') || null : null

/** Reads a post from its layer. Returns null if the layer isn't a post. */
function readPostNode(ed: HasEngine, node: NodeRecord, previous: CachedPost | undefined): CachedPost | null {
  const { guid: id, name = '', pluginData, size = NO_SIZE, transform = IDENTITY_MATRIX } = node
  const text = postDataText(node)
  if (!text) return null
  const found = readSocialText(pluginData, 'checks')
  const { m00, m01, m02, m10, m11, m12 } = transform
  const key = [name, m00, m01, m02, m10, m11, m12, size.x, size.y, text, found].join('\0')
  if (previous?.key === key) return { ...previous, node }
  const data = readPostWithProblems(pluginData)
  if (!data) return null
  const { campaignId } = data
  const post = { id, name, data, campaignId, size, transform, ...layerBounds(node), duplicateOf: null }
  return { node, key, text, post: withAnimatedGetter(ed, post) }
}

/** Makes `animated` a getter. Otherwise every change of a board would read the timelines of all its posts. */
const withAnimatedGetter = (ed: HasEngine, post: Omit<BoardPost, 'animated'>): BoardPost =>
  Object.defineProperty({ ...post }, 'animated', {
    get: () => isAnimated(ed, post.id),
    enumerable: false,
    configurable: true,
  }) as BoardPost

const blanks = new WeakMap<PostData, boolean>()

function isBlank(post: PostData): boolean {
  let blank = blanks.get(post)
  if (blank === undefined) {
    const { problems, ignored, group } = post
    const fresh = { ...createPostData(post.formatId, post), problems, ignored, group }
    blank = problems.every(isFromAutomaticCheck) && JSON.stringify(post) === JSON.stringify(fresh)
    blanks.set(post, blank)
  }
  return blank
}

function groupByCampaign(posts: readonly BoardPost[], campaigns: readonly Campaign[]): SocialBoard['groups'] {
  const ids = new Set(campaigns.map(({ id }) => id))
  const inOrder = (list: BoardPost[]) => list.sort((a, b) => a.y - b.y || a.x - b.x)
  const groups = campaigns.map((campaign) => ({
    campaign: campaign as Campaign | null,
    posts: inOrder(posts.filter(({ campaignId }) => campaignId === campaign.id)),
  }))
  const rest = posts.filter(({ campaignId }) => !campaignId || !ids.has(campaignId))
  return rest.length ? [...groups, { campaign: null, posts: inOrder(rest) }] : groups
}

const byIds = new WeakMap<SocialBoard, ReadonlyMap<string, BoardPost>>()

/** Returns the board's posts by their ids. The result is cached, because every change of the selection needs it. */
function postsById(board: SocialBoard): ReadonlyMap<string, BoardPost> {
  let byId = byIds.get(board)
  if (!byId) byIds.set(board, (byId = new Map(board.posts.map((post) => [post.id, post]))))
  return byId
}

const layouts = new WeakMap<SocialBoard, BoardLayout>()

export function layoutOfBoard(board: SocialBoard): BoardLayout {
  let layout = layouts.get(board)
  if (!layout) {
    const items = board.posts.map(({ id, x, y, width, height, data }) => ({
      id,
      x,
      y,
      width,
      height,
      formatId: data.formatId,
      carousel: findFormat(data.formatId)?.items && data.group?.id,
    }))
    layouts.set(board, (layout = layOutBoard(items, BOARD_ORDER)))
  }
  return layout
}
export const readBoardLayout = (ed: EditorController, page: string = ed.store.page): BoardLayout =>
  layoutOfBoard(readBoard(ed, page))

/** Returns the ids of all posts in reading order: section by section, and in each section grid by grid. */
export const postsInOrder = (board: SocialBoard): string[] =>
  layoutOfBoard(board).sections.flatMap(({ grids }) => grids.flatMap(({ ids }) => ids))

/**
 * Whether two readings of a board are equal. Unchanged posts are the same objects, so they are compared by identity.
 */
function isSameBoard(a: SocialBoard, b: SocialBoard): boolean {
  const rest = ({ page, campaigns, others, brandId }: SocialBoard) =>
    JSON.stringify([page, campaigns, others, brandId])
  return (
    a.posts.length === b.posts.length &&
    a.posts.every((post, i) => post === b.posts[i]) &&
    rest(a) === rest(b)
  )
}

/** The board of the page that is shown. It is read again only after changes that may affect it. */
class SocialIndex {
  #board: SocialBoard | null = null
  /**
   * The last board that was read. Most changes are inside posts and don't affect the board. Then this same object is
   * returned again, so that components don't render again.
   */
  #last = EMPTY_BOARD
  readonly #known = new Map<string, CachedPost>()
  readonly #listeners = new Set<() => void>()
  #offs: (() => void)[] | null = null
  readonly #tell = debounceToMicrotask(() => {
    for (const listener of [...this.#listeners]) listener()
  })

  constructor(readonly ed: EditorController) {}

  #listen() {
    if (this.#offs) return
    const { engine, store } = this.ed
    const changed = () => {
      if (!this.#board) return
      this.#board = null
      this.#tell()
    }
    this.#offs = [
      engine.on('DOCUMENT_CHANGED', changed),
      engine.on('PEER_CHANGED', changed),
      ...(['page', 'structure', 'undo'] as const).map((topic) => store.subscribe(topic, changed)),
    ]
  }

  get = (): SocialBoard => {
    this.#listen()
    return this.#board?.page === this.ed.store.page ? this.#board : this.#read()
  }

  /**
   * Reads the board again immediately. Needed during an open undo step, because its changes are only reported at the
   * end.
   */
  now(): SocialBoard {
    this.#listen()
    return this.#read()
  }

  #read(): SocialBoard {
    const next = readBoard(this.ed, this.ed.store.page, this.#known)
    if (!isSameBoard(this.#last, next)) this.#last = next
    this.#board = this.#last
    return this.#board
  }

  post(id: string): BoardPost | null {
    return postsById(this.get()).get(id) ?? null
  }

  subscribe = (listener: () => void): (() => void) => {
    this.#listen()
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  dispose() {
    for (const off of this.#offs ?? []) off()
    this.#listeners.clear()
  }
}

export const socialOf = perFileService((ed: EditorController) => new SocialIndex(ed))

/**
 * Returns the id of the page that a post is on. It needn't be the shown page, because agents work on other pages too.
 */
export const pageOfPost = ({ engine }: HasEngine, id: string): string =>
  engine.readNode(id, { fields: ['parentIndex'] })?.parentIndex?.guid ?? ''

export function boardOfPost(ed: EditorController, id: string): SocialBoard {
  const page = pageOfPost(ed, id)
  return page === ed.store.page ? socialOf(ed).get() : readBoard(ed, page)
}

export function useSocialBoard(): SocialBoard {
  const index = socialOf(useEditor())
  return useSyncExternalStore(index.subscribe, index.get)
}

// ---------------------------------------------------------------- permissions and the selection

export const canWritePosts = (ed: EditorController): boolean => !ed.engine.destroyed && !isViewOnly(ed)

/**
 * Whether the shown page is a board, which arranges its posts in grids. In a design file, posts stay where the user put
 * them.
 */
export const isBoardShown = (ed: EditorController): boolean => isSocialFile(ed) && modeOf(ed) === 'social'

/**
 * Returns the post that a layer is, or that contains it. Reads the board only if there is one, so this is fast in files
 * without posts.
 */
export function postContaining(ed: EditorController, layerId: string): BoardPost | null {
  for (const node of layerAndAncestors(ed, layerId)) {
    const post = postDataText(node) && socialOf(ed).post(node.guid)
    if (post) return post
  }
  return null
}

/** Returns the ids of the posts that contain the given layers, on any page. */
export function postIdsContaining(ed: EditorController, layerIds: readonly string[]): string[] {
  const posts = new Set<string>()
  const seen = new Set<string>()
  for (const ref of layerIds)
    for (const node of layerAndAncestors(ed, ref)) {
      if (seen.has(node.guid)) break
      seen.add(node.guid)
      if (postDataText(node)) posts.add(node.guid)
    }
  return [...posts]
}

export function selectedPosts(ed: EditorController): string[] {
  const posts = postsById(socialOf(ed).get())
  return ed.selection.filter((id) => posts.has(id))
}

/** Returns the post that contains everything that is selected, or null if there is no such post. */
export function postContainingSelection(ed: EditorController): BoardPost | null {
  let found: BoardPost | null = null
  for (const id of ed.selection) {
    const post = postContaining(ed, id)
    if (!post || (found && found.id !== post.id)) return null
    found = post
  }
  return found
}
