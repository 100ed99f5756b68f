/*
 * Lists the shared skills as links that open their pages through the service, followed by a link
 * for adding one. If the last read failed, the message takes the place of all these links,
 * although the shared list still holds the skills read before.
 */
import { Spinner, useT } from '../../../design/index.ts'
import { SettingsLink, SettingsLinkGroup } from '../rows.tsx'
import type { AgentSettingsService } from '../service.ts'
import { useSkills } from './skills-list.ts'

/**
 * Keyed by a skill's origin. Skills without an origin get no badge. The texts are passed to t()
 * when shown.
 */
const BADGES = { default: 'Default', override: 'Default · edited' } as const

export function SkillsGroup({ service }: { service: AgentSettingsService }) {
  const t = useT()
  const { list, loading, error } = useSkills()
  return (
    <SettingsLinkGroup title={t('Skills')} name="skills">
      {loading && (
        <p className="settings-actions">
          <Spinner /> {t('Reading skills…')}
        </p>
      )}
      {error && <p className="settings-failure">{error}</p>}
      {!error &&
        list.map(({ id, name, enabled, origin }) => (
          <SettingsLink
            key={id}
            icon="24.agents"
            label={`/${name}`}
            on={enabled}
            dimmed={!enabled}
            {...(origin && { badge: t(BADGES[origin]) })}
            status={enabled ? t('On') : t('Off')}
            item={`skill:${id}`}
            onOpen={service.openSetting}
          />
        ))}
      {!error && (
        <SettingsLink icon="24.plus" label={t('Add skill')} item="add-skill" onOpen={service.openSetting} />
      )}
    </SettingsLinkGroup>
  )
}
