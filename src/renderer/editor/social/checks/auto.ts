import type { DocumentChange, NodeRecord } from '../../../../../engine/index.ts'
import { isComponent } from '../../../../shared/document/kinds.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isSocialFile } from '../../controller/modes.ts'
import { endAll } from '../../ends.ts'
import { whenIdle } from '../../session/idle.ts'
import { type BoardPost, canWritePosts, POST_FIELDS, postText, readBoard, socialOf } from '../board.ts'
import { checkPost, writeFindings } from './check.ts'

/** After the last change. */
const QUIET_MS = 800
const IDLE_MS = 300
/** Layers lie deeper only in files that nobody drew. */
const DEEPEST = 64

/** Photos that haven't come after so many looks are missing. */
const MOST_LOOKS = 20
const TINY = { imageType: 'PNG', constraint: { type: 'CONTENT_WIDTH', value: 8 } } as const

const PLACE = ['transform', 'editInfo']

/** Checks posts a moment after somebody changed them, one at a time. */
export function attachAutoCheck(ed: EditorController): () => void {
  const { engine } = ed
  const touched = new Set<string>()
  let due: string[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  let cancelIdle = () => {}
  /** Posts whose photos are still read, with the looks taken: words would be judged on white paper. */
  const unread = new Map<string, number>()

  const schedule = () => {
    clearTimeout(timer)
    timer = setTimeout(run, QUIET_MS)
  }
  const run = () => {
    timer = undefined
    if (engine.destroyed) return
    if (ed.handsBusy) return schedule()
    if (!canWritePosts(ed)) {
      touched.clear()
      unread.clear()
      due = []
      return
    }
    const hit = new Set([...due, ...unread.keys(), ...(postsOf(ed, touched) ?? allPosts(ed))])
    touched.clear()
    const shown = inViewFirst(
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
      // what comes meanwhile is checked together with what is left
      if (ed.handsBusy || timer) return timer ? undefined : schedule()
      const [id] = due
      if (!id) return
      const looks = unread.get(id) ?? 0
      if (looks < MOST_LOOKS && engine.exportNodes([id], TINY).status === 'busy') unread.set(id, looks + 1)
      else if (writeFindings(ed, id, checkPost(ed, id))) unread.delete(id)
      else return schedule()
      due.shift()
      next()
    }, IDLE_MS)
  }
  /** What lost layers: those themselves say no more where they were. */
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
      // a post looks the same wherever it stands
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
  return () => endAll(offs)
}

const FIELDS = ['parentIndex', 'styleType', ...POST_FIELDS]

/** The posts that these layers are or lie in, whichever page is shown. Null for all: what they are made of shows in any. */
function postsOf({ engine }: EditorController, touched: Iterable<string>): string[] | null {
  const parents = new Map<string, string | undefined>()
  const posts: string[] = []
  for (const id of touched) {
    let at: string | undefined = id
    for (let level = 0; at && level < DEEPEST && !parents.has(at); level++) {
      const node = engine.readNode(at, { fields: FIELDS })
      if (node && isShared(node)) return null
      if (node && postText(node)) posts.push(at)
      parents.set(at, node?.parentIndex?.guid)
      at = parents.get(at)
    }
  }
  // one that lies in another layer is none of a board's
  const pages = new Set(engine.pages().map(({ guid }) => guid))
  return posts.filter((id) => pages.has(parents.get(id) ?? ''))
}

const allPosts = (ed: EditorController): string[] =>
  ed.engine.pages().flatMap(({ guid }) => {
    const { posts } = guid === ed.store.page ? socialOf(ed).get() : readBoard(ed, guid)
    return posts.map(({ id }) => id)
  })

/** A template or another component, a style or a variable, such as a brand's colours. */
const isShared = (node: NodeRecord) =>
  isComponent(node) || !!node.styleType || /^VARIABLE/.test(node.type ?? '')

function inViewFirst({ engine }: EditorController, posts: readonly BoardPost[]): string[] {
  const { x, y } = engine.viewCenter()
  const far = (post: BoardPost) =>
    Math.max(
      Math.abs(post.x + post.width / 2 - x) - post.width / 2,
      Math.abs(post.y + post.height / 2 - y) - post.height / 2,
    )
  return [...posts].sort((a, b) => far(a) - far(b)).map(({ id }) => id)
}
