import { E_BUSY, OK } from '../../../../engine/index.ts'
import { toOneLine } from '../../../shared/agents/one-line.ts'
import { SOCIAL_FORMATS } from '../../../shared/social/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { debounceToMicrotask } from '../controller/hooks.ts'
import { runCleanups } from '../run-cleanups.ts'
import { canWritePosts, postContaining } from './board.ts'
import { slotsOf } from './templates/slots.ts'

/** Names posts after their headlines, unless the user has named them. Exported files are named after the posts. */

/** Maximum length of a generated name, in characters. */
const LONGEST_NAME = 60
/** Maximum number of selected layers whose posts are renamed. */
const MAX_RENAMED = 50

export const nameFromHeadline = (headline: string | undefined): string => toOneLine(headline, LONGEST_NAME)

const nameFromPostHeadline = (ed: EditorController, post: string): string =>
  nameFromHeadline(slotsOf(ed, post).find(({ data }) => data.role === 'headline')?.characters)

/** Whether a post still has a generated name. That is its headline or the name of its format. */
function isNameGenerated({ engine }: EditorController, post: string, headline: string): boolean {
  const name = engine.readNode(post, { fields: ['name'] })?.name
  return name === headline || SOCIAL_FORMATS.some((format) => format.name === name)
}

/**
 * Runs `write`, which changes texts of posts. Afterwards, posts whose headline has changed are renamed, unless the user
 * has named them.
 */
export function writeAndRenamePosts(
  ed: EditorController,
  postIds: readonly string[],
  write: () => void,
): void {
  const before = postIds.map((post) => nameFromPostHeadline(ed, post))
  write()
  for (const [at, post] of postIds.entries()) {
    const name = nameFromPostHeadline(ed, post)
    const old = before[at]
    if (old && name && name !== old && isNameGenerated(ed, post, old)) ed.engine.setProps([post], { name })
  }
}

/**
 * Renames a post when the user edits its headline on the canvas or in a panel. The new name becomes part of the same
 * undo step.
 */
export function syncPostNamesWithHeadlines(ed: EditorController): () => void {
  const { engine, store } = ed
  /**
   * The names that follow from the headlines of the selected posts, by post id. Comparing them after a change shows
   * which headlines the user has edited.
   */
  const headlines = new Map<string, string>()
  let isDue = false
  const look = () => {
    headlines.clear()
    for (const ref of ed.selection.slice(0, MAX_RENAMED)) {
      const post = postContaining(ed, ref)?.id
      if (post && !headlines.has(post)) headlines.set(post, nameFromPostHeadline(ed, post))
    }
  }
  const amend = debounceToMicrotask(() => {
    isDue = false
    if (engine.destroyed || !headlines.size || !canWritePosts(ed)) return
    const renamed = [...headlines].flatMap(([post, before]) => {
      const name = nameFromPostHeadline(ed, post)
      return name && before && name !== before
        ? [{ post, name, isGiven: isNameGenerated(ed, post, before) }]
        : []
    })
    const writes = renamed.filter((each) => each.isGiven)
    // if another change is in progress, its end starts this function again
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
      // Undo changes a headline and the post's name together, so only read the headlines again. Don't do this while a
      // typed headline still has to be compared with the previous one.
      else if (!isDue) look()
    }),
  ]
  return () => runCleanups(offs)
}
