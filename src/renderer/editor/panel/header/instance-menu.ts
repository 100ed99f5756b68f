import type { NodeRecord } from '../../../../../engine/index.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { type MenuEntry, type MenuItem, removeExtraSeparators } from '../../../design/index.ts'
import { COMMANDS_BY_ID, createCommandMenuItem, runEditorCommand } from '../../commands/index.ts'
import { overrideKindsOf, resetOverrides } from '../../components/actions.ts'
import { componentSetOf, mainComponentOf, readLayerRecord } from '../../components/read-components.ts'
import type { EditorController } from '../../controller/controller.ts'
import { booleanMenuEntries } from './booleans.tsx'

const RESET_ALL = 'object.reset-all-changes'
const RESET_NAME = 'reset-name'

/**
 * Returns the default name of an instance: that of its main component, or of the component set if the main component is
 * a variant. Returns null if the main component is missing.
 */
function defaultInstanceName(ed: EditorController, instance: NodeRecord): string | null {
  const main = mainComponentOf(ed, instance)
  return main && ((componentSetOf(ed, main) ?? main).name ?? '')
}

function isRenamedInstance(ed: EditorController, instance: NodeRecord): boolean {
  const given = defaultInstanceName(ed, instance)
  return given !== null && (instance.name ?? '') !== given
}

function resetInstanceName(ed: EditorController, instance: NodeRecord): void {
  const change = overrideKindsOf(ed, instance.guid).find(({ fields }) => fields.includes('name'))
  if (change) return void resetOverrides(ed, instance.guid, change.kind)
  const name = defaultInstanceName(ed, instance)
  if (name !== null) ed.setProps([instance.guid], { name }, 'Reset name')
}

/** Returns the entries of the menu "More actions" while an instance is selected. */
export function instanceMenuEntries(ed: EditorController, instance: NodeRecord): MenuEntry[] {
  const renamed = isRenamedInstance(ed, instance)
  const commandEntries = (id: string, label?: string): MenuItem[] =>
    COMMANDS_BY_ID.has(id) ? [createCommandMenuItem(ed, id, label)] : []
  const groups: MenuEntry[][] = [
    commandEntries('object.mark-ready-for-dev', 'Toggle ready for dev status'),
    [
      ...commandEntries('object.create-component'),
      ...commandEntries('object.detach-instance'),
      ...commandEntries(RESET_ALL, 'Reset instance').map((item) => ({
        ...item,
        disabled: item.disabled && !renamed,
      })),
      ...(renamed ? [{ id: RESET_NAME, label: t('Reset name') }] : []),
      ...commandEntries('object.push-changes'),
    ],
    commandEntries('object.use-as-mask'),
    booleanMenuEntries(ed, false, t),
  ]
  const enabled = (entry: MenuEntry) => typeof entry !== 'object' || !('id' in entry) || !entry.disabled
  return removeExtraSeparators(groups.flatMap((group): MenuEntry[] => ['-', ...group.filter(enabled)]))
}

export function runInstanceMenuEntry(ed: EditorController, instance: NodeRecord, entryId: string): void {
  if (entryId === RESET_NAME) return resetInstanceName(ed, instance)
  if (entryId !== RESET_ALL) return void runEditorCommand(ed, entryId)
  ed.batch('Reset instance', () => {
    runEditorCommand(ed, entryId)
    // the command only resets a changed name if the name is recorded as an override, so reset other changed names here
    const now = readLayerRecord(ed, instance.guid)
    if (now && isRenamedInstance(ed, now)) resetInstanceName(ed, now)
  })
}
