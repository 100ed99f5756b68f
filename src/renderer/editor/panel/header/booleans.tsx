/*
 * Draws the split button for boolean operations: the main part runs one operation, and the arrow
 * opens a menu with all of them, flatten and the pathfinder commands. Both parts end in
 * `runBooleanCommand`, which either changes the operation of the selected layers or runs the
 * editor command. If only boolean groups are selected, the operations stay enabled regardless of
 * their commands, because choosing one then switches the groups to it.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import { isIdInsideInstance } from '../../../../shared/document/layer-kinds.ts'
import {
  Icon,
  IconButton,
  type IconName,
  MenuButton,
  type MenuEntry,
  removeExtraSeparators,
  useT,
} from '../../../design/index.ts'
import { COMMANDS_BY_ID, isEnabled, runEditorCommand, shortcutOf } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor } from '../../controller/hooks.ts'
import { buildMenu } from '../../menus/index.ts'
import { commonValue } from '../mixed.ts'

type Operation = NonNullable<NodeRecord['booleanOperation']>
/** The boolean operations, which combine shapes, with their commands and icons. */
const BOOLEAN_OPERATIONS: readonly { id: string; operation: Operation; icon: IconName }[] = [
  { id: 'vector.union', operation: 'UNION', icon: '16.boolean.union' },
  { id: 'vector.subtract', operation: 'SUBTRACT', icon: '16.boolean.subtract' },
  { id: 'vector.intersect', operation: 'INTERSECT', icon: '16.boolean.intersect' },
  { id: 'vector.exclude', operation: 'XOR', icon: '16.boolean.exclude' },
]
const PATHFINDER_COMMANDS = ['divide', 'trim', 'merge', 'crop', 'outline', 'minus-back'].map(
  (name) => `vector.pathfinder-${name}`,
)

export const isCommandEnabled = (ed: EditorController, id: string): boolean => {
  const command = COMMANDS_BY_ID.get(id)
  return command !== undefined && isEnabled(ed, command)
}
/**
 * Cuts " selection" out of the command's label to keep the entries short. If the command isn't
 * registered, its id serves as the label.
 */
const operationLabel = (id: string): string => (COMMANDS_BY_ID.get(id)?.label ?? id).replace(' selection', '')

export function booleanMenuEntries(
  ed: EditorController,
  areBooleanGroups: boolean,
  t: (text: string) => string,
): MenuEntry[] {
  return removeExtraSeparators([
    ...BOOLEAN_OPERATIONS.map(({ id, icon }) => {
      const command = COMMANDS_BY_ID.get(id)
      const shortcut = command && shortcutOf(command)
      const disabled = !areBooleanGroups && !isCommandEnabled(ed, id)
      return { id, icon, label: t(operationLabel(id)), disabled, ...(shortcut ? { shortcut } : {}) }
    }),
    ...buildMenu(
      ed,
      ['vector.flatten', '-', { label: 'Pathfinder', items: PATHFINDER_COMMANDS }],
      'boolean.',
    ),
  ])
}

/**
 * Runs a boolean command. Selected boolean groups change their operation, and any other layers are combined into a new
 * group.
 */
function runBooleanCommand(ed: EditorController, commandId: string): void {
  // Flatten and the pathfinder commands aren't in `BOOLEAN_OPERATIONS`, so `item` is undefined for
  // them and they run as commands even inside an instance.
  const item = BOOLEAN_OPERATIONS.find((one) => one.id === commandId)
  // Inside an instance, change only the operation. The command may also rename boolean groups, which isn't possible
  // there.
  if (item && ed.selection.some(isIdInsideInstance))
    ed.setProps(ed.selection, { booleanOperation: item.operation }, operationLabel(commandId))
  else runEditorCommand(ed, commandId)
  ed.focusCanvas()
}

export function BooleanOperationButtons({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const booleans = nodes.length > 0 && nodes.every(({ type }) => type === 'BOOLEAN_OPERATION')
  // A group without a stored operation counts as UNION. Other layers give null, which matches no
  // operation, so the main button falls back to the first one, union. For groups that all use XOR,
  // it shows the exclude icon.
  const operation = booleans ? commonValue(nodes, (node) => node.booleanOperation ?? 'UNION') : null
  const item = BOOLEAN_OPERATIONS.find((one) => one.operation === operation) ?? BOOLEAN_OPERATIONS[0]
  if (!item) return null
  const command = COMMANDS_BY_ID.get(item.id)
  // This list only serves to find out whether the menu has anything to offer. The menu builds its
  // entries anew through its own callback.
  const entries = booleanMenuEntries(ed, booleans, t)
  // Separators and entries without an id are passed over, so the arrow is disabled when no entry
  // with an id is enabled.
  const nothing = entries.every((entry) => typeof entry !== 'object' || !('id' in entry) || entry.disabled)
  return (
    <span className="design-split" role="group" aria-label={t('Boolean operations')}>
      <IconButton
        icon={item.icon}
        label={t(operationLabel(item.id))}
        shortcut={command && shortcutOf(command)}
        disabled={!booleans && !isCommandEnabled(ed, item.id)}
        onClick={() => runBooleanCommand(ed, item.id)}
      />
      <MenuButton
        label={t('Boolean operations')}
        align="end"
        entries={() => booleanMenuEntries(ed, booleans, t)}
        disabled={nothing}
        onSelect={(id) => runBooleanCommand(ed, id)}
      >
        <Icon name="16.chevron.down.small" />
      </MenuButton>
    </span>
  )
}
