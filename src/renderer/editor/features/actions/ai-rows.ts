import type { IconName } from '../../../design/index.ts'
import { type AiForm, ai, imageAction } from '../../ai/service.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { ActionItem } from '../../menus/index.ts'

export interface AiRow {
  id: string
  /** English, as is the section. */
  label: string
  section: string
  action: string
  /** What it asks before it starts. */
  form?: AiForm
  icon?: IconName
}

export const IMAGE_EDITING = 'Image editing'

const row = (action: string, label: string, form?: AiForm): AiRow => ({
  id: `ai.${action}`,
  label,
  section: 'AI',
  action,
  icon: '24.actions',
  ...(form && { form }),
})
const image = (action: string, label: string): AiRow => ({
  ...row(action, label),
  section: IMAGE_EDITING,
  icon: '24.image',
})

export const AI_ROWS: readonly AiRow[] = [
  row('first-draft', 'First draft', 'first-draft'),
  row('rename-layers', 'Rename layers'),
  row('rewrite', 'Rewrite text', 'rewrite'),
  row('shorten', 'Shorten text'),
  row('translate', 'Translate text', 'translate'),
  row('replace-content', 'Replace content', 'replace-content'),
  row('add-interactions', 'Add interactions'),
  image('make-image', 'Make an image'),
  image('edit-image', 'Edit image'),
  image('remove-background', 'Remove background'),
  image('isolate-object', 'Isolate object'),
  image('erase-object', 'Erase object'),
  image('expand-image', 'Expand image'),
  image('boost-resolution', 'Boost resolution'),
  image('vectorize', 'Vectorize'),
]
export const AI_ROW_BY_ID: ReadonlyMap<string, AiRow> = new Map(AI_ROWS.map((each) => [each.id, each]))

/** Those that can't run now are greyed. */
export function aiItems(ed: EditorController, enabled: boolean, outOfCredits: boolean): ActionItem[] {
  const service = ai()
  return AI_ROWS.map(({ id, label, section, action }) => {
    const own = section === IMAGE_EDITING ? imageAction(action) : undefined
    const disabled =
      !enabled ||
      (outOfCredits && service?.costsCredits(action) === true) ||
      own === null ||
      own?.enabled?.(ed) === false
    return { id, label, section, disabled }
  })
}

/** The same where nobody brings the other AI actions; nothing when pictures can't be changed either. */
export const imageItems = (ed: EditorController): ActionItem[] =>
  AI_ROWS.flatMap(({ id, label, section, action }) => {
    const own = section === IMAGE_EDITING ? imageAction(action) : null
    return own ? [{ id, label, section, disabled: own.enabled?.(ed) === false }] : []
  })
