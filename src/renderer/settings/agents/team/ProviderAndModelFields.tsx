/*
 * Renders up to three menus that edit one AiRoute: provider, model and effort. The route belongs
 * to the caller: the component shows the one passed in and reports each choice as a whole new
 * route through onChange. Choosing a provider passes on only its id, since model and effort were
 * chosen for the previous one, while the other two menus copy the route and replace one field. A
 * provider that isn't in the list stays visible as a disabled entry.
 */
import type { ProviderInfo } from '../../../../shared/agents/providers.ts'
import { effortLabel, modelOptions } from '../../../../shared/ai/model-menu.ts'
import type { AiRoute } from '../../../../shared/ai/settings.ts'
import { Select, useT } from '../../../design/index.ts'
import { Field } from '../rows.tsx'
import type { AgentSettingsService } from '../service.ts'
import { useSetup } from '../use-setup.ts'

interface RouteFieldsProps {
  label: string
  route: AiRoute
  service: AgentSettingsService
  onChange: (route: AiRoute) => void
  /**
   * Without this flag the effort menu is left out, but an effort already in the route is kept when
   * the model changes.
   */
  withEffort?: boolean
}

/** Returns a model's name as it appears in the provider's menu of models. */
function modelLabel(provider: ProviderInfo | undefined, model: string): string {
  // Looks in the provider's menu options first, then in its modelLabels, and falls back to the
  // model's id. Providers of kind "antigravity" skip the first step.
  const option =
    provider && provider.kind !== 'antigravity' && modelOptions(provider).find(({ key }) => key === model)
  return (option && option.label) || provider?.modelLabels?.[model] || model
}

/** Lets the user choose which provider runs an agent, with which model and how much effort. */
export function ProviderAndModelFields({
  label,
  route,
  service,
  onChange,
  withEffort = false,
}: RouteFieldsProps) {
  const t = useT()
  const { providers } = useSetup(service)
  const { providerId, effort } = route
  const provider = providers.find(({ id }) => id === providerId)
  const { models = [], efforts = [] } = provider ?? {}
  const model = provider ? service.modelOf(provider, route.model) : route.model
  // Adds the current model when the provider doesn't list it, so that the menu can show it: with
  // models a and b and current model c, the entries are a, b, c. If the list is still empty, the
  // model menu is hidden.
  const listed = model && !models.includes(model) ? [...models, model] : models
  return (
    <>
      <Field label={label}>
        <Select
          label={label}
          variant="outlined"
          width={220}
          value={providerId}
          options={[
            ...providers.map(({ id, label: name, available }) => ({
              value: id,
              label: name,
              disabled: !available,
            })),
            ...(provider ? [] : [{ value: providerId, label: providerId, disabled: true }]),
          ]}
          onChange={(id) => onChange({ providerId: id })}
        />
      </Field>
      {listed.length > 0 && (
        <Field label={t('Model')}>
          <Select
            label={t('{label} model', { label })}
            variant="outlined"
            width={220}
            value={model ?? ''}
            options={listed.map((value) => ({ value, label: modelLabel(provider, value) }))}
            onChange={(value) => onChange({ ...route, model: value })}
          />
        </Field>
      )}
      {withEffort && efforts.length > 0 && (
        <Field label={t('Effort')}>
          <Select
            label={t('{label} effort', { label })}
            variant="outlined"
            width={220}
            value={effort && efforts.includes(effort) ? effort : efforts[0]!}
            options={efforts.map((value) => ({ value, label: effortLabel(value) }))}
            onChange={(value) => onChange({ ...route, effort: value })}
          />
        </Field>
      )}
    </>
  )
}
