/*
 * Turns a provider's models into a menu and stores the choice as that provider's default model.
 * The menu works with option keys, which `modelForOption` maps back to a model when the user
 * chooses.
 */
import type { ProviderInfo } from '../../../../shared/agents/providers.ts'
import { modelForOption, modelOptions, resolveModelOption } from '../../../../shared/ai/model-menu.ts'
import { Select, useT } from '../../../design/index.ts'
import { runOrShowError } from '../../../load-and-run.ts'
import { Field } from '../rows.tsx'
import type { AgentSettingsService } from '../service.ts'
import { useSetup } from '../use-setup.ts'

interface ProviderModelProps {
  service: AgentSettingsService
  provider: ProviderInfo
}

/** Lets the user choose the model with which a provider's new chats start. */
export function ProviderModelSelect({ service, provider }: ProviderModelProps) {
  const t = useT()
  useSetup(service)
  const options = modelOptions(provider)
  // `option` may be missing. A single entry is then still shown, since choosing it changes
  // something; with a current option it takes two entries. An empty list hides the menu in both
  // cases.
  const { option } = resolveModelOption(provider, service.modelOf(provider))
  // hide the menu if the current model is the only one
  if (options.length < (option ? 2 : 1)) return null
  // A failure is shown to the user by `runOrShowError`, so nothing waits for the result.
  const choose = (key: string) =>
    void runOrShowError(() => service.setDefaultModel(provider.id, modelForOption(provider, key).model))
  return (
    <Field label={t('Model')}>
      <Select
        label={t('Model')}
        variant="outlined"
        width={220}
        value={option?.key ?? ''}
        options={options.map(({ key, label }) => ({ value: key, label }))}
        onChange={choose}
      />
    </Field>
  )
}
