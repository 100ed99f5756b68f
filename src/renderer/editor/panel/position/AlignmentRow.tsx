import { memo } from 'react'
import type { CommandName } from '../../../../../engine/index.ts'
import { Icon, IconButton, type IconName, MenuButton, useT } from '../../../design/index.ts'
import {
  COMMANDS_BY_ID,
  createCommandMenuItem,
  type EditorCommand,
  isEnabled,
  runEditorCommand,
  runEngineCommand,
  shortcutOf,
} from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useTopics } from '../../controller/hooks.ts'
import { childIds } from '../hooks.ts'

/**
 * Engine commands that the alignment buttons run while Shift is held: they align to the parent instead of the
 * selection.
 */
const ALIGN_TO_PARENT_COMMANDS: Readonly<Record<string, CommandName>> = {
  'arrange.align-left': 'ALIGN_LEFT',
  'arrange.align-horizontal-centers': 'ALIGN_HORIZONTAL_CENTER',
  'arrange.align-right': 'ALIGN_RIGHT',
  'arrange.align-top': 'ALIGN_TOP',
  'arrange.align-vertical-centers': 'ALIGN_VERTICAL_CENTER',
  'arrange.align-bottom': 'ALIGN_BOTTOM',
}

const ALIGNMENT_BUTTONS: readonly (readonly [id: string, icon: IconName][])[] = [
  [
    ['arrange.align-left', '24.align.left'],
    ['arrange.align-horizontal-centers', '24.align.center'],
    ['arrange.align-right', '24.align.right'],
  ],
  [
    ['arrange.align-top', '24.align.top'],
    ['arrange.align-vertical-centers', '24.align.middle'],
    ['arrange.align-bottom', '24.align.bottom'],
  ],
]

/**
 * Row with the alignment buttons. `single` says whether only one layer is selected. The row is rendered again when the
 * selection changes, but not at each step of a drag.
 */
export const AlignmentRow = memo(({ single }: { single: boolean }) => {
  const ed = useEditor()
  useTopics(ed.store, 'selection', 'structure')
  return (
    <div className="align-row">
      {ALIGNMENT_BUTTONS.map((group) => (
        <span key={group[0]?.[0]} className="align-group">
          {group.map(([id, icon]) => {
            const command = COMMANDS_BY_ID.get(id)
            return command && <CommandIconButton key={id} command={command} icon={icon} />
          })}
        </span>
      ))}
      <MoreAlignmentButton single={single} />
    </div>
  )
})

interface GroupButtonProps {
  command: EditorCommand
  icon: IconName
  disabled?: boolean
  /** Called instead of the command while the command is disabled. */
  run?: () => void
}

/** Buttons for flipping the selected layers horizontally or vertically. */
export const FlipButtons = memo(() => {
  const ed = useEditor()
  useTopics(ed.store, 'selection', 'structure')
  return (
    <span className="align-group">
      {(['horizontal', 'vertical'] as const).map((direction) => {
        const command = COMMANDS_BY_ID.get(`object.flip-${direction}`)
        return (
          command && (
            <CommandIconButton key={direction} command={command} icon={`24.flip.${direction}.small`} />
          )
        )
      })}
    </span>
  )
})

function CommandIconButton({ command, icon, disabled, run }: GroupButtonProps) {
  const t = useT()
  const ed = useEditor()
  return (
    <IconButton
      icon={icon}
      label={t(command.label)}
      shortcut={shortcutOf(command)}
      disabled={disabled ?? !isEnabled(ed, command)}
      onClick={(event) => {
        const engine = ALIGN_TO_PARENT_COMMANDS[command.id]
        if (run && !isEnabled(ed, command)) run()
        else if (event.shiftKey && engine) runEngineCommand(ed, engine, { toParent: true })
        else runEditorCommand(ed, command.id)
      }}
    />
  )
}

const MORE_COMMANDS = ['arrange.distribute-horizontal', 'arrange.distribute-vertical', 'arrange.tidy-up']

/**
 * Runs a command on the children of the selected layer, for example to distribute them, and then selects the layer
 * again.
 */
function runCommandOnChildren(ed: EditorController, commandId: string): void {
  const [ref] = ed.selection
  const inside = ref ? childIds(ed, ref) : []
  if (!ref || inside.length < 2) return
  ed.engine.setSelection(inside)
  try {
    runEditorCommand(ed, commandId)
  } finally {
    ed.engine.setSelection([ref])
  }
}

function MoreAlignmentButton({ single }: { single: boolean }) {
  const t = useT()
  const ed = useEditor()
  return (
    <MenuButton
      className="ds-icon-button"
      label={t('More actions')}
      tooltip
      align="end"
      entries={() =>
        MORE_COMMANDS.filter((id) => COMMANDS_BY_ID.has(id)).map((id) => ({
          ...createCommandMenuItem(ed, id),
          ...(single ? { disabled: false } : {}),
        }))
      }
      onSelect={(id) => (single ? runCommandOnChildren(ed, id) : runEditorCommand(ed, id))}
    >
      <Icon name="24.more" />
    </MenuButton>
  )
}
