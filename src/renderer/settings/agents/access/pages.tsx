/*
 * Connects the access settings to the settings navigation. `AccessGroup` lists a link for each
 * offered capability and one for the log, with items such as "access:web"; `accessSettingsPage`
 * turns the matching kind "access" and id "web" into a title and a body. The two must agree on
 * these ids, or a link opens no page.
 */
import { t } from '../../../../shared/i18n/index.ts'
import { Spinner, useT } from '../../../design/index.ts'
import { SettingsLink, SettingsLinkGroup, type SettingsPageContent } from '../rows.tsx'
import type { AgentSettingsService } from '../service.ts'
import { AccessLog } from './AccessLog.tsx'
import { getAccessCalls, useAccessSettings } from './access-settings.ts'
import { CapabilityPage } from './CapabilityPage.tsx'
import { CAPABILITIES, effectivePolicy, effectivePolicyLabel, offeredCapabilities } from './capabilities.ts'

/** Lists what agents may access outside the open file. */
export function AccessGroup({ service }: { service: AgentSettingsService }) {
  const t = useT()
  const { view, error } = useAccessSettings()
  // Without the calls no view can ever load, and the spinner below would turn forever. The check
  // follows the hooks, because React needs them to run in the same order on each render.
  if (!getAccessCalls()) return null
  return (
    <SettingsLinkGroup title={t('Access')} name="access">
      {error && <p className="settings-failure">{error}</p>}
      {!view && !error && <Spinner />}
      {view &&
        offeredCapabilities(view).map(({ id, label, icon }) => {
          // Uses the effective policy, so a capability the organisation has turned off looks off
          // even if the user chose "Always allow".
          const on = effectivePolicy(view, id) !== 'off'
          return (
            <SettingsLink
              key={id}
              icon={icon}
              label={t(label)}
              status={t(effectivePolicyLabel(view, id))}
              on={on}
              dimmed={!on}
              item={`access:${id}`}
              onOpen={service.openSetting}
            />
          )
        })}
      {view && (
        <SettingsLink
          icon="24.lock.small"
          label={t('Access log')}
          item="access:log"
          onOpen={service.openSetting}
        />
      )}
    </SettingsLinkGroup>
  )
}

/**
 * Gives null for a kind or id it doesn't know. It isn't a component, so it translates with the
 * plain `t` and not with the `useT` hook.
 */
export function accessSettingsPage(
  kind: string,
  id: string,
  _service: AgentSettingsService,
): SettingsPageContent | null {
  if (kind !== 'access') return null
  if (id === 'log') return { title: t('Access log'), body: <AccessLog /> }
  // Searches all capabilities, not just the offered ones. The id also serves as the page's key, so
  // moving from one capability to another starts with fresh state.
  const capability = CAPABILITIES.find((each) => each.id === id)
  return capability
    ? { title: t(capability.label), body: <CapabilityPage key={id} capability={capability} /> }
    : null
}
