/*
 * Draws the buttons that switch the left panel's tab, and one that opens or closes the variables.
 * Both kinds write to the editor's UI state, from which the highlighted button is then derived.
 */
import { RailItem, RailSeparator, useT } from '../../../design/index.ts'
import { COMMAND_BY_ID, shortcutOf } from '../../commands/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import type { PlaceName } from '../../places.ts'
import { componentIn } from '../../registry.ts'

interface RailTab {
  tab: string
  icon: string
  label: string
  /** Offered only while somebody stands there. */
  place?: PlaceName
  /** Whose keys the tooltip shows. */
  command?: string
}

const RAIL_TABS: readonly RailTab[] = [
  { tab: 'file', icon: '24.rail.file', label: 'File', command: 'view.layers-panel' },
  { tab: 'assets', icon: '24.component', label: 'Assets', place: 'tab.assets', command: 'view.assets-panel' },
  { tab: 'agents', icon: '24.agents', label: 'Agents', place: 'tab.agents' },
]

/**
 * Gives undefined for a missing id or an unknown command, so the tooltip shows no keys.
 */
const keysOf = (id: string | undefined) => {
  const found = id && COMMAND_BY_ID.get(id)
  return found ? shortcutOf(found) : undefined
}

export function RailTabs() {
  const t = useT()
  const ed = useEditor()
  const tab = useUi((ui) => ui.railTab)
  const variables = useUi((ui) => ui.variablesOpen)
  const mode = useUi((ui) => ui.mode)
  // A tab without a `place` is kept in every mode. The others need a component registered for
  // their place and are dropped in Dev Mode, which leaves only 'file' there.
  const tabs = RAIL_TABS.filter(({ place }) => (place ? mode !== 'dev' && componentIn(place) : true))
  return (
    <>
      {tabs.map((each) => (
        <RailItem
          key={each.tab}
          icon={each.icon}
          label={t(each.label)}
          shortcut={keysOf(each.command)}
          active={each.tab === tab && !variables}
          onClick={() =>
            ed.ui.set({
              railTab: each.tab,
              variablesOpen: false,
              ...(each.tab === 'file' ? {} : { find: null }),
            })
          }
        />
      ))}
      {mode !== 'dev' && componentIn('over.variables') && (
        <>
          <RailSeparator />
          <RailItem
            icon="24.rail.variables"
            label={t('Variables')}
            active={variables}
            onClick={() => ed.ui.set({ variablesOpen: !variables })}
          />
        </>
      )}
    </>
  )
}
