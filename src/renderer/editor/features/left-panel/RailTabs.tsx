import type { ComponentProps } from 'react'
import { isBrandLibraryAvailable } from '../../../brands/brands-repository.ts'
import { type IconName, RailItem, RailSeparator, useT } from '../../../design/index.ts'
import { isWaitingForUser } from '../../agents/chats/state.ts'
import { agentsOf } from '../../agents/index.ts'
import { COMMANDS_BY_ID, shortcutOf } from '../../commands/index.ts'
import { useEditor, useStoreSlice, useUi } from '../../controller/hooks.ts'
import { isSocialFile } from '../../controller/modes.ts'
import type { EditorMode } from '../../controller/ui-state.ts'
import { componentForSlot } from '../../registry.ts'
import type { SlotName } from '../../screen-slots.ts'
import { setSocialView } from '../../social/board-camera.ts'

interface RailTab {
  tab: string
  icon: IconName
  label: string
  /** The part of the editor that this tab opens. If no feature provides it, the tab is hidden. */
  place?: SlotName
  /** Whether the tab is useful for this file in the given mode. */
  when?: (mode: EditorMode | undefined) => boolean
  /** The command whose shortcut is shown in the tooltip. */
  command?: string
}

const RAIL_TABS: readonly RailTab[] = [
  { tab: 'file', icon: '24.rail.file', label: 'File', command: 'view.layers-panel' },
  { tab: 'assets', icon: '24.component', label: 'Assets', place: 'tab.assets', command: 'view.assets-panel' },
  { tab: 'agents', icon: '24.agents', label: 'Agents', place: 'tab.agents' },
  {
    tab: 'templates',
    icon: '24.window.layout',
    label: 'Templates',
    place: 'left.social-templates',
    when: (mode) => mode === 'social',
  },
  { tab: 'brands', icon: '24.palette', label: 'Brands', place: 'over.brands', when: isBrandLibraryAvailable },
]

const shortcutOfCommand = (id: string | undefined) => {
  const found = id && COMMANDS_BY_ID.get(id)
  return found ? shortcutOf(found) : undefined
}

/** Returns the buttons of the navigation rail. The strip that replaces the minimised rail shows the same ones. */
export function useRailItems() {
  const t = useT()
  const ed = useEditor()
  const shown = useUi((ui) => ui.railTab)
  const variablesOpen = useUi((ui) => ui.variablesOpen)
  const mode = useUi((ui) => ui.mode)
  const offered = (place?: SlotName) => !place || (mode !== 'dev' && componentForSlot(place))
  const tabs = RAIL_TABS.filter(({ place, when }) => offered(place) && when?.(mode) !== false).map(
    ({ tab, icon, label, command }) => ({
      icon,
      label: t(label),
      shortcut: shortcutOfCommand(command),
      active: tab === shown && !variablesOpen,
      onClick: () =>
        ed.ui.set({ railTab: tab, variablesOpen: false, ...(tab === 'file' ? {} : { find: null }) }),
    }),
  )
  const plugins = useUi((ui) => ui.devTab === 'plugins')
  // In Dev Mode, the rail has only two buttons: one for the file's layers, and one for the plugins in the right panel.
  if (mode === 'dev') {
    const [file] = tabs
    return {
      tabs: [
        {
          ...file!,
          active: !plugins,
          onClick: () => ed.ui.set({ railTab: 'file', devTab: 'inspect' as const }),
        },
      ],
      more: [
        {
          icon: '24.plugin' as const,
          label: t('Plugins'),
          active: plugins,
          onClick: () => ed.ui.set({ devTab: plugins ? ('inspect' as const) : ('plugins' as const) }),
        },
      ],
    }
  }
  const variables = {
    icon: '24.rail.variables' as const,
    label: t('Variables'),
    active: variablesOpen,
    onClick: () => ed.ui.set({ variablesOpen: !variablesOpen }),
  }
  return { tabs, more: offered('over.variables') ? [variables] : [] }
}

/** Returns buttons that switch between all posts of a social media file and a single one. */
function useSocialViewItems(): ComponentProps<typeof RailItem>[] {
  const t = useT()
  const ed = useEditor()
  const alone = useUi((ui) => ui.socialView === 'asset')
  const social = useUi((ui) => ui.mode === 'social')
  if (!social || !isSocialFile(ed) || !componentForSlot('left.social-assets')) return []
  return [
    {
      icon: '24.view.asset',
      label: t('Asset view'),
      active: alone,
      onClick: () => setSocialView(ed, 'asset'),
    },
    { icon: '24.view.grid', label: t('Grid view'), active: !alone, onClick: () => setSocialView(ed, 'grid') },
  ]
}

/**
 * Whether an agent is waiting for an answer. The rail shows this, because a question that isn't answered for some
 * minutes counts as refused.
 */
function useIsAgentWaiting(): boolean {
  const agents = agentsOf(useEditor())
  return useStoreSlice(agents.state, (state) => isWaitingForUser(state, agents.studio.isCardOpen))
}

export function RailTabs() {
  const t = useT()
  const { tabs, more } = useRailItems()
  const views = useSocialViewItems()
  const waits = useIsAgentWaiting()
  const item = (each: ComponentProps<typeof RailItem>) => (
    <RailItem
      key={each.icon}
      {...each}
      {...(waits &&
        each.icon === '24.agents' && {
          badge: true,
          tooltip: `${each.label} · ${t('Waiting for approval')}`,
        })}
    />
  )
  return (
    <>
      {views.map(item)}
      {views.length > 0 && <RailSeparator />}
      {tabs.map(item)}
      {more.length > 0 && <RailSeparator />}
      {more.map(item)}
    </>
  )
}
