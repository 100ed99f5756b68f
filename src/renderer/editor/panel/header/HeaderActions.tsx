/*
 * Draws the row of action buttons in the selection header. The caller decides with `row` which
 * actions appear and in what order, and `draw` turns each one into a button, a registered panel
 * part or nothing. Most buttons look up a command by id, take their label, shortcut and enabled
 * state from it and run it on click. The menu "More actions" offers enabled commands that have no
 * button in the same row, or a separate set of entries for a single instance.
 */
import { memo } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { isShape } from '../../../../shared/document/layer-kinds.ts'
import {
  Icon,
  IconButton,
  type IconName,
  MenuButton,
  type MenuEntry,
  removeExtraSeparators,
  ToggleIconButton,
  useT,
} from '../../../design/index.ts'
import { COMMANDS_BY_ID, isEnabled, runEditorCommand, shortcutOf } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor } from '../../controller/hooks.ts'
import { buildMenu } from '../../menus/index.ts'
import { panelPartForSlot } from '../../registry.ts'
import type { SectionProps } from '../places.ts'
import { BooleanOperationButtons, isCommandEnabled } from './booleans.tsx'
import { instanceMenuEntries, runInstanceMenuEntry } from './instance-menu.ts'
import { setMultiEdit, useMultiEdit } from './multi-edit.ts'
import { type HeaderAction, type HeaderKind, hasEditablePath } from './selection-kinds.ts'

interface Props {
  nodes: readonly NodeRecord[]
  kind: HeaderKind
  row: readonly HeaderAction[]
  set: string | null
  /**
   * Increases when the selection or the layer tree changes. The buttons are then rendered again, because their commands
   * may have become available or unavailable.
   */
  version: number
}

/**
 * Fields that decide which buttons are shown and enabled. Other changes, for example of a layer's position, don't
 * render the buttons again.
 */
const BUTTON_FIELDS = ['type', 'mask', 'hyperlink', 'booleanOperation', 'isSlot', 'isStateGroup'] as const

/**
 * Nodes are compared by position and only by `BUTTON_FIELDS`, with `===`, so a layer that merely
 * moved counts as equal. A field that a button newly depends on must be added to that list, or the
 * button goes stale. `row` and the ids of the nodes aren't compared: when one of them changes,
 * `version`, `kind` or `set` has to change too, or the buttons keep acting on the earlier layers.
 */
const haveEqualButtons = (a: Props, b: Props) =>
  a.version === b.version &&
  a.kind === b.kind &&
  a.set === b.set &&
  a.nodes.length === b.nodes.length &&
  a.nodes.every((node, at) => BUTTON_FIELDS.every((field) => node[field] === b.nodes[at]?.[field]))

/** Commands that have their own button in the header, by button. The menu "More actions" leaves them out. */
const COMMANDS_OF_BUTTONS: Partial<Record<HeaderAction, readonly string[]>> = {
  create: ['object.create-component'],
  mask: ['object.use-as-mask'],
  boolean: ['vector.union', 'vector.subtract', 'vector.intersect', 'vector.exclude', 'vector.flatten'],
  edit: ['edit-object'],
}

export const HeaderActions = memo(({ nodes, kind, row, set }: Props) => {
  const t = useT()
  const ed = useEditor()
  const first = nodes[0]
  const editable = nodes.length === 1 && first !== undefined && hasEditablePath(first.type)
  // Draws a part that is looked up in the panel registry by slot name. If none is registered for
  // the slot, nothing is drawn.
  const part = (name: 'header.status' | 'header.text-variable') => {
    const Found = panelPartForSlot(name)
    const props: SectionProps = { nodes, paintNodes: nodes, mode: 'design', onPick: () => {} }
    return Found && <Found key={name} {...props} />
  }
  const draw = (action: HeaderAction) => {
    switch (action) {
      case 'slot':
        // With `hide`, this button disappears while the command is disabled, whereas the other
        // command buttons stay visible and are greyed out.
        return <CommandButton key={action} id="object.convert-to-slot" icon="24.convert-to-slot" hide />
      case 'ready':
        return part('header.status')
      case 'create':
        return <CommandButton key={action} id="object.create-component" icon="24.component.small" />
      case 'mask':
        return (
          <CommandButton
            key={action}
            id="object.use-as-mask"
            icon="24.mask"
            pressed={nodes.every(({ mask }) => mask === true)}
          />
        )
      case 'boolean':
        return <BooleanOperationButtons key={action} nodes={nodes} />
      case 'edit':
        return (
          <IconButton
            key={action}
            icon="24.edit.object.small"
            label={t('Edit object')}
            shortcut="Enter"
            disabled={!editable}
            onClick={() => first && ed.vector.start(first.guid)}
          />
        )
      case 'matching':
        // Several layers that are all shapes get no button here. A selection of a shape and a
        // layer of another type keeps it.
        if (kind === 'multi' && nodes.every(({ type }) => isShape(type))) return null
        return <CommandButton key={action} id="edit.select-matching" icon="24.select-matching.small" />
      case 'multiedit':
        return set && <MultiEditToggle key={action} set={set} />
      case 'link':
        // Shown as pressed only if every layer has a link, either to a URL or to a guid. One layer
        // without a link is enough to show it unpressed.
        return (
          <CommandButton
            key={action}
            id="text.create-link"
            icon="24.link"
            pressed={nodes.every(({ hyperlink }) => !!(hyperlink?.url || hyperlink?.guid))}
          />
        )
      case 'variable':
        return part('header.text-variable')
      case 'more':
        // Actions without an entry in `COMMANDS_OF_BUTTONS` add nothing to `omit`. For example, a
        // row of "mask", "link" and "more" omits only "object.use-as-mask".
        return (
          <MoreActionsButton
            key={action}
            nodes={nodes}
            omit={row.flatMap((other) => COMMANDS_OF_BUTTONS[other] ?? [])}
          />
        )
    }
  }
  return <span className="design-actions">{row.map(draw)}</span>
}, haveEqualButtons)

/**
 * Button that runs an editor command. It isn't shown if no feature provides the command. With `hide`, it isn't shown
 * while the command is disabled either.
 */
export function CommandButton(props: { id: string; icon: IconName; pressed?: boolean; hide?: boolean }) {
  const { id, icon, pressed, hide = false } = props
  const t = useT()
  const ed = useEditor()
  const command = COMMANDS_BY_ID.get(id)
  const enabled = command !== undefined && isEnabled(ed, command)
  if (!command || (hide && !enabled)) return null
  // A pressed toggle stays clickable even while its command is disabled, so a state that is on
  // isn't greyed out.
  const shared = {
    icon,
    label: t(command.label),
    shortcut: shortcutOf(command),
    disabled: !enabled && pressed !== true,
    onClick: () => void runEditorCommand(ed, id),
  }
  // Undefined and false differ here: without `pressed` this is a plain button, while false gives a
  // toggle that is currently off.
  return pressed === undefined ? (
    <IconButton {...shared} />
  ) : (
    <ToggleIconButton {...shared} pressed={pressed} />
  )
}

/**
 * Switches multi-edit on or off for one component set. The click sets the state directly, and the
 * command is only looked up for its label and shortcut, so the toggle still works with a fallback
 * label if the command isn't registered.
 */
export function MultiEditToggle({ set }: { set: string }) {
  const t = useT()
  const ed = useEditor()
  const on = useMultiEdit(set)
  const command = COMMANDS_BY_ID.get('object.multi-edit-variants')
  return (
    <ToggleIconButton
      icon="24.multi-edit.small"
      label={t(command?.label ?? 'Multi-edit variants')}
      shortcut={command && shortcutOf(command)}
      pressed={on}
      onPressedChange={(next) => setMultiEdit(ed, set, next)}
    />
  )
}

// ---------------------------------------------------------------- menu "More actions"

const MORE_ACTIONS: readonly (readonly string[])[] = [
  ['object.create-component', 'object.create-multiple-components'],
  ['object.use-as-mask'],
  ['vector.union', 'vector.subtract', 'vector.intersect', 'vector.exclude', 'vector.flatten'],
]

/**
 * Returns the entries of the menu "More actions": all enabled commands that have no button of their own in the header.
 */
function createMoreActionsMenu(
  ed: EditorController,
  nodes: readonly NodeRecord[],
  omittedCommandIds: readonly string[],
  t: (text: string) => string,
): MenuEntry[] {
  const [node, more] = nodes
  // Editing needs exactly one layer, because `more` is set as soon as a second one is selected.
  const edit = node && !more && hasEditablePath(node.type) && !omittedCommandIds.includes('edit-object')
  // Each group starts with a separator, even if all its commands are filtered out.
  // `removeExtraSeparators` clears up the surplus ones at the end.
  const entries = MORE_ACTIONS.flatMap((ids): MenuEntry[] => [
    '-',
    ...buildMenu(
      ed,
      ids.filter((id) => !omittedCommandIds.includes(id) && isCommandEnabled(ed, id)),
      'more.',
    ),
  ])
  if (edit) entries.push('-', { id: 'edit-object', label: t('Edit object') })
  return removeExtraSeparators(entries)
}

export function MoreActionsButton(props: { nodes: readonly NodeRecord[]; omit?: readonly string[] }) {
  const { nodes, omit = [] } = props
  const t = useT()
  const ed = useEditor()
  const [first] = nodes
  const instance = nodes.length === 1 && first?.type === 'INSTANCE' ? first : null
  // An empty menu gets one disabled entry, so that opening it still shows something. For a single
  // instance, `omit` has no effect.
  const entries = () => {
    const found = instance ? instanceMenuEntries(ed, instance) : createMoreActionsMenu(ed, nodes, omit, t)
    return found.length > 0 ? found : [{ id: 'none', label: t('No actions'), disabled: true }]
  }
  return (
    <MenuButton
      className="ds-icon-button"
      label={t('More actions')}
      tooltip
      align="end"
      entries={entries}
      onSelect={(id) => {
        // The choice must mirror the one in `entries`, because ids from the instance menu are
        // understood only by `runInstanceMenuEntry`. "edit-object" isn't run as a command either
        // but starts vector editing on the layer.
        if (instance) runInstanceMenuEntry(ed, instance, id)
        else if (id === 'edit-object' && first) ed.vector.start(first.guid)
        else runEditorCommand(ed, id)
      }}
    >
      <Icon name="24.more" />
    </MenuButton>
  )
}
