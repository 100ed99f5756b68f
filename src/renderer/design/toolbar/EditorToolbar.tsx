/*
 * Draws the editor's tool bar from the groups that belong to the current mode, one button per
 * group, followed by an optional slot, the Actions button and a switch between modes. The bar
 * keeps no state of its own: tool, mode and remembered tools come in as props, and a choice goes
 * out through onTool or onMode. The parent must pass the new value back before the bar shows it.
 * Each group is reduced to the tools on offer, and one of them becomes the face of its button
 * while the others wait in its menu.
 */
import type { KeyboardEvent, ReactNode } from 'react'
import { formatShortcut } from '../../../shared/design/keys.ts'
import {
  EDITOR_MODES,
  type EditorModeId,
  type ModeEntry,
  type ToolGroup,
  toolGroupOf,
  toolGroups,
} from '../../../shared/design/tool-groups.ts'
import { TOOLS, type ToolId } from '../../../shared/design/tools.ts'
import { useT } from '../../boot/locale.ts'
import { Icon } from '../icons/Icon.tsx'
import { moveFocusByKey } from '../lists/roving-focus.ts'
import { tooltipProps } from '../overlay/Tooltip.tsx'
import { ToolButton, Toolbar, ToolbarDivider } from './Toolbar.tsx'

export interface EditorToolbarProps {
  tool: ToolId
  /** The tool last used in each group, by the group's id. */
  groupTools?: Readonly<Record<string, ToolId>>
  onTool: (tool: ToolId) => void
  /** Opens the Actions menu. Without this function, the toolbar has no button for the menu. */
  onActions?: () => void
  actionsActive?: boolean
  mode: EditorModeId
  onMode: (mode: EditorModeId) => void
  /**
   * Modes listed here stay visible in the switch but can't be chosen, unlike modes missing from
   * `modes`, which aren't drawn.
   */
  disabledModes?: readonly EditorModeId[]
  /** The modes to offer. By default, these are all modes. */
  modes?: readonly EditorModeId[]
  /**
   * These tools keep their place in the menu, greyed out, while missingTools removes them.
   */
  disabledTools?: readonly ToolId[]
  /** Tools to leave out. Groups without any other tool are left out, too. */
  missingTools?: readonly ToolId[]
  floating?: boolean
  offset?: number
  /** Shortcuts to show instead of the default ones, by tool or "actions"; null shows none. */
  shortcuts?: Readonly<Partial<Record<ToolId | 'actions', string | null>>>
  slot?: ReactNode
}

export function EditorToolbar({
  tool,
  groupTools = {},
  onTool,
  onActions,
  actionsActive = false,
  mode,
  onMode,
  disabledModes = [],
  modes,
  disabledTools = [],
  missingTools = [],
  floating,
  offset,
  shortcuts = {},
  slot,
}: EditorToolbarProps) {
  const t = useT()
  // The order is that of EDITOR_MODES, whatever the order in `modes`. An empty `modes` array
  // leaves nothing here, so the switch and its divider disappear.
  const shown = EDITOR_MODES.filter(({ id }) => !modes || modes.includes(id))
  const current = toolGroupOf(tool, mode)
  // The test is for the key and not the value, so that a null entry hides a shortcut instead of
  // falling back to the default. Null then becomes undefined, which is what the buttons expect for
  // no shortcut.
  const shortcutOf = (id: ToolId | 'actions', own?: string) =>
    (id in shortcuts ? shortcuts[id] : own) ?? undefined

  const button = ({ tools: all, ...group }: ToolGroup) => {
    const tools = all.filter((each) => !missingTools.includes(each))
    const [first] = tools
    if (!first) return null
    const active = group.id === current
    const remembered = groupTools[group.id]
    // The active group shows the current tool. Another group shows its remembered tool if that is
    // still offered, or else its first. With tools a, b and c and b remembered, the button shows
    // b; once b is in missingTools, it shows a.
    const id = active ? tool : remembered && tools.includes(remembered) ? remembered : first
    const entry = TOOLS[id]
    const menu = tools.map((each) => ({
      id: each,
      label: t(TOOLS[each].label),
      icon: (TOOLS[each].menuIcon ?? TOOLS[each].icon) as never,
      shortcut: shortcutOf(each, TOOLS[each].shortcut),
      checked: each === id,
      radio: true,
      disabled: disabledTools.includes(each),
    }))
    return (
      <ToolButton
        key={group.id}
        icon={entry.icon}
        label={t(entry.label)}
        shortcut={shortcutOf(id, entry.shortcut)}
        active={active}
        disabled={disabledTools.includes(id)}
        onSelect={() => onTool(id)}
        {...(tools.length > 1 && {
          menu,
          menuLabel: t(group.label),
          menuWidth: group.menuWidth,
          menuDisabled: tools.every((each) => disabledTools.includes(each)),
          // A group with a single remaining tool gets no menu. The menu is disabled only if all
          // its tools are, so a disabled tool on the button still leaves the others within reach.
          onMenuSelect: (picked: string) => onTool(picked as ToolId),
        })}
      />
    )
  }
  return (
    <Toolbar data-ds="EditorToolbar" data-mode={mode} floating={floating} offset={offset}>
      {toolGroups(mode).map(button)}
      {slot && (
        <>
          <ToolbarDivider />
          {slot}
          <ToolbarDivider />
        </>
      )}
      {mode !== 'dev' && onActions && (
        <ToolButton
          name="actions"
          icon="24.actions"
          label={t('Actions')}
          shortcut={shortcutOf('actions', formatShortcut(['mod', 'k']))}
          active={actionsActive}
          onSelect={onActions}
        />
      )}
      {shown.length > 0 && (
        <>
          <ToolbarDivider />
          <ModeSwitch modes={shown} mode={mode} disabled={disabledModes} onMode={onMode} />
        </>
      )}
    </Toolbar>
  )
}

interface ModeSwitchProps {
  modes: readonly ModeEntry[]
  mode: EditorModeId
  disabled: readonly EditorModeId[]
  onMode: (mode: EditorModeId) => void
}

function ModeSwitch({ modes, mode, disabled, onMode }: ModeSwitchProps) {
  const t = useT()
  const enabled = (index: number) => {
    const id = modes[index]?.id
    return id !== undefined && !disabled.includes(id)
  }
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // An index outside the list gives undefined here, and the mode then stays as it is.
    const wanted = modes[moveFocusByKey(event, '[role="radio"]', enabled, 'horizontal')]
    if (wanted) onMode(wanted.id)
  }
  return (
    <div
      role="radiogroup"
      aria-label={t('Mode')}
      data-ds="ModeSwitch"
      className="ds-modes"
      onKeyDown={onKeyDown}
    >
      {modes.map(({ id, label, icon, shortcut, badge }, index) => (
        <button
          key={id}
          type="button"
          role="radio"
          aria-checked={id === mode}
          aria-label={t(label)}
          aria-disabled={!enabled(index) || undefined}
          tabIndex={id === mode ? 0 : -1}
          onClick={() => enabled(index) && onMode(id)}
          {...tooltipProps(t(label), shortcut, 'top', undefined, badge && t(badge))}
        >
          <Icon name={icon} />
        </button>
      ))}
    </div>
  )
}
