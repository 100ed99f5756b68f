import type { IconName } from '../../../design/index.ts'
import { AI_ACTION_LABEL, type AiForm, type AiTextAction, findImageAction, getAi } from '../../ai/service.ts'
import type { EditorController } from '../../controller/controller.ts'
import { IMAGE_TOOLS } from '../../image-tools/tool-list.ts'
import type { ActionItem } from '../../menus/index.ts'

export interface AiRow {
  id: string
  /** The name of the action in English. It is translated when it is shown. */
  label: string
  section: string
  action: string
  /** The form that the user has to fill in before the action starts. */
  form?: AiForm
  icon?: IconName
}

export const IMAGE_EDITING = 'Image editing'

const createAiRow = (action: AiTextAction, form?: AiForm): AiRow => ({
  id: `ai.${action}`,
  label: AI_ACTION_LABEL[action],
  section: 'AI',
  action,
  icon: '24.actions',
  ...(form && { form }),
})
const createAiRowWithForm = (form: AiForm) => createAiRow(form, form)
const AI_ROWS: readonly AiRow[] = [
  createAiRowWithForm('first-draft'),
  createAiRow('rename-layers'),
  createAiRowWithForm('rewrite'),
  createAiRow('shorten'),
  createAiRowWithForm('translate'),
  createAiRowWithForm('replace-content'),
  createAiRow('add-interactions'),
  ...IMAGE_TOOLS.flatMap(({ id, menu }): AiRow[] =>
    menu ? [{ id: `ai.${id}`, label: menu, section: IMAGE_EDITING, action: id, icon: '24.image' }] : [],
  ),
]
export const AI_ROW_BY_ID: ReadonlyMap<string, AiRow> = new Map(AI_ROWS.map((each) => [each.id, each]))

/**
 * Returns the AI actions for the Actions menu. Actions that can't run now are disabled, and image actions that aren't
 * available at all are left out.
 */
export function aiActionItems(ed: EditorController, enabled: boolean, outOfCredits: boolean): ActionItem[] {
  const service = getAi()
  // users who may only view the file can't run them, because all of them change the document
  const canRun = enabled && !ed.ui.get().viewOnly
  return AI_ROWS.flatMap(({ id, label, section, action }) => {
    const own = section === IMAGE_EDITING ? findImageAction(action) : undefined
    if (own === null) return []
    const disabled =
      !canRun || (outOfCredits && service?.costsCredits(action) === true) || own?.enabled?.(ed) === false
    return { id, label, section, disabled }
  })
}

/** Returns only the actions that edit images. For when no other AI actions are available. */
export const imageActionItems = (ed: EditorController): ActionItem[] =>
  aiActionItems(ed, true, false).filter(({ section }) => section === IMAGE_EDITING)
