/*
 * Shows the manager in two places: a link that tells whether it is on, and a page with its
 * settings. Both read the values from the service on each render. The page has no save button: a
 * changed control passes a patch with just its own field to updateManagerSettings. The team list
 * is the exception, as it gets the service and no change handler.
 */
import {
  DEFAULT_MANAGER_NAME,
  MANAGER_NAME_MAX,
  type ManagerSettings,
} from '../../../../shared/agents/manager-settings.ts'
import { Checkbox, Select, Switch, TextInput, useT } from '../../../design/index.ts'
import { runOrShowError } from '../../../load-and-run.ts'
import { Field, SettingsLink, SettingsLinkGroup, Subsection } from '../rows.tsx'
import type { AgentSettingsService } from '../service.ts'
import { useSetup } from '../use-setup.ts'
import { ImageModelField } from './ImageModelField.tsx'
import { ProviderAndModelFields } from './ProviderAndModelFields.tsx'
import { TeamMembers } from './TeamSection.tsx'

interface ServiceProps {
  service: AgentSettingsService
}

/** Links to the settings of the manager, an agent that gives tasks to other agents. */
export function ManagerGroup({ service }: ServiceProps) {
  const t = useT()
  // The return value isn't needed here. The settings come from managerSettings(), a plain read
  // that can't make React render again by itself.
  useSetup(service)
  const { enabled } = service.managerSettings()
  return (
    <SettingsLinkGroup title={t('Studio')} name="studio">
      <SettingsLink
        icon="24.agents"
        label={t('Manager')}
        status={enabled ? t('On') : t('Off')}
        on={enabled}
        item="manager"
        onOpen={service.openSetting}
      />
    </SettingsLinkGroup>
  )
}

export function ManagerPage({ service }: ServiceProps) {
  const t = useT()
  const { providers } = useSetup(service)
  const { enabled, name, manager, general, parallel, image, allowed } = service.managerSettings()
  // The service merges a patch one level deep, so a list such as `allowed` is replaced as a whole
  // and its handler has to build the complete new list.
  const change = (patch: Partial<ManagerSettings>) =>
    void runOrShowError(() => service.updateManagerSettings(patch))
  // The name is saved on commit, and blank text becomes DEFAULT_MANAGER_NAME. An allowed provider
  // stays listed while it is unavailable, so that it can still be unchecked. If `allowed` is
  // ["a"], checking b saves ["a", "b"], whereas unchecking a saves [], which means everybody and
  // not nobody.
  return (
    <>
      <Field label={t('Chats talk with it')}>
        <Switch
          label={t('Chats talk with it')}
          checked={enabled}
          onChange={(on) => change({ enabled: on })}
        />
      </Field>
      <Field label={t('Name')}>
        <TextInput
          label={t('Name')}
          maxLength={MANAGER_NAME_MAX}
          value={name}
          onCommit={(text) => change({ name: text.trim() || DEFAULT_MANAGER_NAME })}
        />
      </Field>
      <ProviderAndModelFields
        label={t('Manager')}
        route={manager}
        service={service}
        withEffort
        onChange={(route) => change({ manager: route })}
      />
      <ProviderAndModelFields
        label={t('General work')}
        route={general}
        service={service}
        withEffort
        onChange={(route) => change({ general: route })}
      />
      <Field label={t('Tasks at once')}>
        <Select
          label={t('Tasks at once')}
          variant="outlined"
          width={80}
          value={parallel}
          options={[1, 2, 3, 4].map((value) => ({ value, label: String(value) }))}
          onChange={(value) => change({ parallel: value })}
        />
      </Field>
      <ImageModelField
        image={image}
        none={t('Ask in the chat')}
        note={t('Members without a model of their own make their pictures with this one.')}
        onChange={(next) => change({ image: next })}
      />
      <Subsection title={t('Who may be given work')} note={t('Nobody chosen means everybody.')}>
        {providers
          .filter(({ id, available }) => available || allowed.includes(id))
          .map(({ id, label }) => (
            <Checkbox
              key={id}
              label={label}
              checked={allowed.includes(id)}
              onChange={(on) =>
                change({ allowed: on ? [...allowed, id] : allowed.filter((each) => each !== id) })
              }
            />
          ))}
      </Subsection>
      <Subsection title={t('Team')}>
        <TeamMembers service={service} />
      </Subsection>
    </>
  )
}
