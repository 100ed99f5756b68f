import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { useIsOperator } from '../account/use-is-operator.ts'
import { IconButton, Portal, Tabs, useFocusScope, useT } from '../design/index.ts'
import { closeSettings, type SettingsTab, setSettingsTab, useSettingsState } from './state.ts'
import { SETTINGS_TABS } from './tabs.ts'
import './settings.css'

/**
 * Shows the settings dialog while settings are open. A page may contain this component several times, for example when
 * settings are opened before the page itself has loaded. Only the first one shows the dialog.
 */
export function SettingsHost() {
  const { open, tab } = useSettingsState()
  const isShown = useIsFirstHost()
  return open && isShown && <SettingsModal tab={tab} onTab={setSettingsTab} onClose={closeSettings} />
}

const hosts: object[] = []

function useIsFirstHost(): boolean {
  const [own] = useState(() => ({}))
  const [isShown, setShown] = useState(false)
  useEffect(() => {
    hosts.push(own)
    setShown(hosts[0] === own)
    return () => void hosts.splice(hosts.indexOf(own), 1)
  }, [own])
  return isShown
}

interface SettingsModalProps {
  tab: SettingsTab
  onTab: (tab: SettingsTab) => void
  onClose: () => void
}

function SettingsModal({ tab, onTab, onClose }: SettingsModalProps) {
  const t = useT()
  const panel = useRef<HTMLDivElement>(null)
  useFocusScope(panel, { trap: true, initialFocus: panel })
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // React events of dialogs opened from here bubble up to this handler, although their elements are outside
    // the panel
    if (event.key !== 'Escape' || event.defaultPrevented || !panel.current?.contains(event.target as Node))
      return
    event.stopPropagation()
    onClose()
  }
  const isOperator = useIsOperator()
  const tabs = SETTINGS_TABS.filter(({ id }) => id !== 'operator' || isOperator)
  const Page = tabs.find(({ id }) => id === tab)?.page
  return (
    <Portal>
      <div className="ds-scrim" onPointerDown={(event) => event.target === event.currentTarget && onClose()}>
        <div
          ref={panel}
          role="dialog"
          aria-modal
          aria-label={t('Settings')}
          tabIndex={-1}
          data-settings-modal=""
          className="settings-modal"
          onKeyDown={onKeyDown}
        >
          <header>
            <Tabs
              label={t('Settings')}
              idBase="settings"
              value={tab}
              tabs={tabs.map(({ id, label }) => ({ value: id, label: t(label) }))}
              onChange={onTab}
            />
            <IconButton
              icon="24.close.small"
              label={t('Close')}
              tooltip={false}
              data-settings-close=""
              onClick={onClose}
            />
          </header>
          <div
            // a new key per tab resets the scroll position
            key={tab}
            role="tabpanel"
            id={`settings-panel-${tab}`}
            aria-labelledby={`settings-tab-${tab}`}
            data-settings-panel={tab}
            className="settings-panel"
          >
            {Page && <Page />}
          </div>
        </div>
      </div>
    </Portal>
  )
}
