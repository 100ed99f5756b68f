import type { PostData } from '../../../../shared/social/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { runKeepingSelection } from '../../controller/select.ts'
import { runCommandOrThrow } from '../brand-library/run-or-throw.ts'
import { readTemplateData, templateVariants } from './template-list.ts'

interface PostInFormat {
  id: string
  template: PostData['template']
  /** Whether the post already has the size and layout of the new format. If not, the caller has to resize it. */
  isDone: boolean
}

/**
 * Converts a post from a template to another format. Such a post is an instance, whose layers can't be rearranged, so
 * it switches to the template's variant for the format. If there is none, the post is detached and becomes a normal
 * frame.
 */
export function switchTemplateFormat(
  ed: EditorController,
  postId: string,
  template: PostData['template'],
  formatId: string,
): PostInFormat {
  const { engine } = ed
  if (engine.readNode(postId, { fields: [] })?.type !== 'INSTANCE')
    return { id: postId, template, isDone: false }
  const main = engine.componentInfo(postId)?.main
  const own = main?.set ?? main?.ref
  const data = own ? readTemplateData(ed, own) : null
  const value = Object.entries(data?.formats ?? {}).find(([, each]) => each === formatId)?.[0]
  const variant = data && templateVariants(ed, own!, data).find((each) => each.value === value)
  if (variant) {
    runCommandOrThrow(ed, 'SWAP_INSTANCE', { refs: [postId], main: variant.id })
    return { id: postId, template: template && { ...template, variant: variant.value }, isDone: true }
  }
  const [frame] = runKeepingSelection(ed, () => runCommandOrThrow(ed, 'DETACH_INSTANCE', { refs: [postId] }))
  return { id: frame ?? postId, template: null, isDone: false }
}
