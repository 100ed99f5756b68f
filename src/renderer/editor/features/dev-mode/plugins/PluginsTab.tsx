/*
 * Shows the plugins that can be used in Dev Mode, and above them the windows of running plugins
 * that are docked in the panel. The rows come from the plugin service's lists combined with the
 * pinned ids stored on the device. A click on a row runs the plugin through the service, and the
 * service's window store then tells the docked part what to show. Closing goes through the
 * handlers which that store keeps for each run.
 */
import { useEffect, useState, useSyncExternalStore } from 'react'
import { EmptyState, Icon, IconButton, MenuButton, tooltipProps, useT } from '../../../../design/index.ts'
import { onDeviceValueChangedElsewhere } from '../../../../device-storage.ts'
import { useEditor } from '../../../controller/hooks.ts'
import type { PluginEntry } from '../../../plugins/service.ts'
import type { PluginUiStore } from '../../../plugins/windows/ui-store.ts'
import { PluginFrame } from '../../plugins/PluginFrame.tsx'
import { editorPluginsOf } from '../../plugins/plugins.ts'
import {
  hasCapability,
  listDevModePlugins,
  loadPinnedPlugins,
  PINNED_KEY,
  togglePinnedPlugin,
} from './plugin-list.ts'
import './plugins.css'

/**
 * Lists the plugins for Dev Mode. Running plugins can be docked in this panel, and their windows are then shown above
 * the list.
 */
export function PluginsTab() {
  const t = useT()
  const service = editorPluginsOf(useEditor())
  const { development, organization } = useSyncExternalStore(service.subscribe, service.get)
  const [pinned, setPinned] = useState(loadPinnedPlugins)
  const listed = listDevModePlugins([...development, ...organization], pinned, service.manifestOf)
  // The toggle reads the stored list again and returns the new one, so the state also takes over
  // pins that were changed elsewhere.
  const pin = (id: string) => setPinned(togglePinnedPlugin(id))
  useEffect(() => onDeviceValueChangedElsewhere(PINNED_KEY, () => setPinned(loadPinnedPlugins())), [])
  const row = (entry: PluginEntry) => {
    const { ref, disabled } = entry
    const manifest = service.manifestOf(ref.id)
    const inspects = hasCapability(manifest, 'inspect')
    // A plugin with both capabilities can be started here in inspect mode. One that only generates
    // code is started by choosing its language, so its row just says where to do that.
    const writesOnly = hasCapability(manifest, 'codegen') && !inspects
    // The reason why the row can't be run, or null if it can. The button is only marked with
    // aria-disabled, which doesn't block clicks, so its click handler has to check this too.
    const why = disabled ? t(disabled) : writesOnly ? t('Choose its language in Inspect › Code') : null
    const isPinned = pinned.includes(ref.id)
    return (
      <li key={`${ref.source.type} ${ref.id}`} className="dev-link">
        <button
          type="button"
          aria-disabled={why !== null}
          onClick={() =>
            why === null && void service.run(ref, '', { mode: inspects ? 'inspect' : 'default' })
          }
          {...(why !== null && tooltipProps(why))}
        >
          <span>{ref.name}</span>
          {isPinned && <small>{t('Pinned')}</small>}
        </button>
        <MenuButton
          label={t('More options')}
          align="end"
          entries={[{ id: 'pin', label: isPinned ? t('Unpin') : t('Pin to top') }]}
          onSelect={() => pin(ref.id)}
        >
          <Icon name="16.more" />
        </MenuButton>
      </li>
    )
  }
  return (
    <>
      <DockedPlugins ui={service.ui} />
      {listed.length === 0 ? (
        <EmptyState
          title={t('No plugins for Dev Mode')}
          body={t('Plugins made for Dev Mode (editorType “dev”) show up here.')}
        />
      ) : (
        <ul className="dev-plugins">{listed.map(row)}</ul>
      )}
    </>
  )
}

function DockedPlugins({ ui }: { ui: PluginUiStore }) {
  const t = useT()
  const { windows } = useSyncExternalStore(ui.subscribe, ui.get)
  const close = (runId: string) => ui.handlers.get(runId)?.close()
  // The windows are read when the cleanup runs, so plugins that were docked after the panel opened
  // are closed as well.
  useEffect(
    () => () => {
      // Close the docked plugins when the panel closes, because their windows aren't shown anywhere else.
      for (const { runId, docked } of ui.get().windows) if (docked) ui.handlers.get(runId)?.close()
    },
    [ui],
  )
  // Sorting by run id keeps the sections in the same order however the store orders its windows. A
  // docked window that isn't visible is hidden but stays mounted, so its frame isn't recreated
  // when it is shown again.
  return windows
    .filter(({ docked }) => docked)
    .toSorted((a, b) => (a.runId < b.runId ? -1 : 1))
    .map((window) => (
      <section key={window.runId} className="dev-plugin" aria-label={window.title}>
        <header>
          <h3>{window.title}</h3>
          <IconButton icon="24.close.small" label={t('Close')} onClick={() => close(window.runId)} />
        </header>
        <div hidden={!window.visible} style={{ height: window.height }}>
          <PluginFrame window={window} ui={ui} />
        </div>
      </section>
    ))
}
