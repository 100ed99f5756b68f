import type { DocumentChange, NodeRecord } from '../../../../../engine/index.ts'
import { isComponent } from '../../../../shared/document/layer-kinds.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isSocialFile } from '../../controller/modes.ts'
import { runCleanups } from '../../run-cleanups.ts'
import { whenIdle } from '../../session/scheduling.ts'
import { type BoardPost, canWritePosts, POST_FIELDS, postDataText, readBoard, socialOf } from '../board.ts'
import { checkPost, storeProblemsWithoutUndo } from './check-post.ts'

/** Delay between the last change and the check, in ms. */
const QUIET_MS = 800
const IDLE_MS = 300
/** Maximum number of ancestors to follow. Only damaged or artificial files have deeper layers. */
const MAX_ANCESTORS = 64

/** Number of attempts after which an image that is still loading counts as missing. */
const MAX_IMAGE_ATTEMPTS = 20
const TINY_EXPORT = { imageType: 'PNG', constraint: { type: 'CONTENT_WIDTH', value: 8 } } as const

const PLACE = ['transform', 'editInfo']

/** Checks posts a short time after they were changed, one after the other. */
export function attachAutoCheck(ed: EditorController): () => void {
  const { engine } = ed
  const touched = new Set<string>()
  let due: string[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  let cancelIdle = () => {}
  /**
   * Posts whose images are still loading, with the number of attempts. Without its image, the background of a text
   * would be white, and the contrast wrong.
   */
  const unread = new Map<string, number>()

  const schedule = () => {
    clearTimeout(timer)
    timer = setTimeout(run, QUIET_MS)
  }
  const run = () => {
    timer = undefined
    if (engine.destroyed) return
    if (ed.isUserDragging) return schedule()
    if (!canWritePosts(ed)) {
      touched.clear()
      unread.clear()
      due = []
      return
    }
    const hit = new Set([...due, ...unread.keys(), ...(postIdsAffectedBy(ed, touched) ?? allPosts(ed))])
    touched.clear()
    const shown = postIdsByDistanceToView(
      ed,
      socialOf(ed)
        .get()
        .posts.filter(({ id }) => hit.delete(id)),
    )
    due = [...shown, ...hit]
    cancelIdle()
    next()
  }
  const next = () => {
    if (!due.length) return unread.size ? schedule() : undefined
    cancelIdle = whenIdle(() => {
      if (engine.destroyed) return
      // if posts have changed since, stop here: the next check starts soon and includes the remaining posts
      if (ed.isUserDragging || timer) return timer ? undefined : schedule()
      const [id] = due
      if (!id) return
      const looks = unread.get(id) ?? 0
      if (looks < MAX_IMAGE_ATTEMPTS && engine.exportNodes([id], TINY_EXPORT).status === 'busy')
        unread.set(id, looks + 1)
      else if (storeProblemsWithoutUndo(ed, id, checkPost(ed, id))) unread.delete(id)
      else return schedule()
      due.shift()
      next()
    }, IDLE_MS)
  }
  /**
   * The parents of added and removed layers. They are collected because a removed layer no longer tells which post it
   * was in. Null if the parents are unknown.
   */
  let parents: string[] | null = []
  const follow = (event: DocumentChange & { type: 'DOCUMENT_CHANGED' }) => {
    const [changed, isOwn] = [parents, event.kind !== 'SYSTEM' && isSocialFile(ed)]
    parents = []
    if (!isOwn) return
    for (const { guid, phase, ...fields } of engine.changesOf(event)) {
      if (phase === 'REMOVED')
        for (const id of changed ??
          socialOf(ed)
            .get()
            .posts.map((post) => post.id))
          touched.add(id)
      // moving a post doesn't change how it looks
      const isMoved = !phase && Object.keys(fields).every((field) => PLACE.includes(field))
      if (guid && !(isMoved && socialOf(ed).post(guid))) touched.add(guid)
    }
    if (touched.size) schedule()
  }
  const offs = [
    engine.on('STRUCTURE_CHANGED', (event) => {
      parents = parents && event.parents && [...parents, ...event.parents]
    }),
    engine.on('DOCUMENT_CHANGED', follow),
    () => clearTimeout(timer),
    () => cancelIdle(),
  ]
  return () => runCleanups(offs)
}

const FIELDS = ['parentIndex', 'styleType', ...POST_FIELDS]

/**
 * Returns the ids of the posts that contain the changed layers, on any page. Null means all posts: a component, style
 * or variable was changed, which any post may use.
 */
function postIdsAffectedBy({ engine }: EditorController, changedLayerIds: Iterable<string>): string[] | null {
  const parents = new Map<string, string | undefined>()
  const posts: string[] = []
  for (const id of changedLayerIds) {
    let at: string | undefined = id
    for (let level = 0; at && level < MAX_ANCESTORS && !parents.has(at); level++) {
      const node = engine.readNode(at, { fields: FIELDS })
      if (node && mayAffectAllPosts(node)) return null
      if (node && postDataText(node)) posts.push(at)
      parents.set(at, node?.parentIndex?.guid)
      at = parents.get(at)
    }
  }
  // a post inside another layer doesn't belong to a board
  const pages = new Set(engine.pages().map(({ guid }) => guid))
  return posts.filter((id) => pages.has(parents.get(id) ?? ''))
}

const allPosts = (ed: EditorController): string[] =>
  ed.engine.pages().flatMap(({ guid }) => {
    const { posts } = guid === ed.store.page ? socialOf(ed).get() : readBoard(ed, guid)
    return posts.map(({ id }) => id)
  })

/**
 * Whether several posts may use the node: a component such as a template, a style, or a variable such as a brand's
 * colour.
 */
const mayAffectAllPosts = (node: NodeRecord) =>
  isComponent(node) || !!node.styleType || /^VARIABLE/.test(node.type ?? '')

function postIdsByDistanceToView({ engine }: EditorController, posts: readonly BoardPost[]): string[] {
  const { x, y } = engine.viewCenter()
  const far = (post: BoardPost) =>
    Math.max(
      Math.abs(post.x + post.width / 2 - x) - post.width / 2,
      Math.abs(post.y + post.height / 2 - y) - post.height / 2,
    )
  return [...posts].sort((a, b) => far(a) - far(b)).map(({ id }) => id)
}
