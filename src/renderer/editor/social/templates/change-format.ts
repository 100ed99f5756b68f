import type { PostData } from '../../../../shared/social/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { runKeepingSelection } from '../../controller/select.ts'
import { runOrThrow } from '../brand-library/run-or-throw.ts'
import { readTemplateData, templateVariants } from './template-list.ts'

interface PostInFormat {
  id: string
  template: PostData['template']
  /** Whether the post already has the size and layout of the format. */
  isDone: boolean
}

/**
 * Converts a post from a template to another format. Such a post is an instance, whose layers can't be rearranged, so
 * it switches to the template's variant for the format. If there is none, the post is detached and becomes a normal
 * frame.
 */
export function switchToFormat(
  ed: EditorController,
  id: string,
  template: PostData['template'],
  formatId: string,
): PostInFormat {
  const { engine } = ed
  if (engine.readNode(id, { fields: [] })?.type !== 'INSTANCE') return { id, template, isDone: false }
  const main = engine.componentInfo(id)?.main
  const own = main?.set ?? main?.ref
  const data = own ? readTemplateData(ed, own) : null
  const value = Object.entries(data?.formats ?? {}).find(([, each]) => each === formatId)?.[0]
  const variant = data && templateVariants(ed, own!, data).find((each) => each.value === value)
  if (variant) {
    runOrThrow(ed, 'SWAP_INSTANCE', { refs: [id], main: variant.id })
    return { id, template: template && { ...template, variant: variant.value }, isDone: true }
  }
  const [frame] = runKeepingSelection(ed, () => runOrThrow(ed, 'DETACH_INSTANCE', { refs: [id] }))
  return { id: frame ?? id, template: null, isDone: false }
}
