import { E_BUSY, OK } from '../../../../engine/index.ts'
import { oneLine } from '../../../shared/agents/one-line.ts'
import { SOCIAL_FORMATS } from '../../../shared/social/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { deferredListener } from '../controller/hooks.ts'
import { endAll } from '../ends.ts'
import { canWritePosts, postOf } from './board.ts'
import { slotsOf } from './templates/slots.ts'

/** Files are named after their posts, and posts after their headlines, until somebody names them. */

/** In characters. */
const LONGEST_NAME = 60
/** Nobody writes into more posts than that at once. */
const MOST_FOLLOWED = 50

export const nameFor = (headline: string | undefined): string => oneLine(headline, LONGEST_NAME)

const headlineName = (ed: EditorController, post: string): string =>
  nameFor(slotsOf(ed, post).find(({ data }) => data.role === 'headline')?.characters)

/** Nobody chose the name: it is that of the headline or, as of a new post, of its format. */
function isGiven({ engine }: EditorController, post: string, headline: string): boolean {
  const name = engine.readNode(post, { fields: ['name'] })?.name
  return name === headline || SOCIAL_FORMATS.some((format) => format.name === name)
}

/** Runs what writes into the texts of posts. */
export function keepNamed(ed: EditorController, posts: readonly string[], write: () => void): void {
  const before = posts.map((post) => headlineName(ed, post))
  write()
  for (const [at, post] of posts.entries()) {
    const name = headlineName(ed, post)
    const old = before[at]
    if (old && name && name !== old && isGiven(ed, post, old)) ed.engine.setProps([post], { name })
  }
}

/** The same for what is typed on the canvas or into a panel: the name joins that step. */
export function attachPostNames(ed: EditorController): () => void {
  const { engine, store } = ed
  /** What the headlines of the posts that somebody works in gave as names when they were last looked at. */
  const headlines = new Map<string, string>()
  let isDue = false
  const look = () => {
    headlines.clear()
    for (const ref of ed.selection.slice(0, MOST_FOLLOWED)) {
      const post = postOf(ed, ref)?.id
      if (post && !headlines.has(post)) headlines.set(post, headlineName(ed, post))
    }
  }
  const amend = deferredListener(() => {
    isDue = false
    if (engine.destroyed || !headlines.size || !canWritePosts(ed)) return
    const renamed = [...headlines].flatMap(([post, before]) => {
      const name = headlineName(ed, post)
      return name && before && name !== before ? [{ post, name, isGiven: isGiven(ed, post, before) }] : []
    })
    const writes = renamed.filter((each) => each.isGiven)
    // busy: the step that is open tells of its end
    if (writes.length) {
      const begun = engine.txnBeginAmend(engine.undoState().undoLabel)
      isDue = begun === E_BUSY
      if (begun !== OK) return
      engine.setEach(writes.map(({ post, name }) => ({ refs: [post], fields: { name } })))
      engine.txnCommit()
    }
    for (const { post, name } of renamed) headlines.set(post, name)
  })
  const offs = [
    store.subscribe('selection', look),
    engine.on('DOCUMENT_CHANGED', ({ kind, actor }) => {
      if (kind === 'USER' && !actor) {
        isDue = true
        amend()
      }
      // a name that came with its headline goes with it, too; what was just typed still needs the words before
      else if (!isDue) look()
    }),
  ]
  return () => endAll(offs)
}
