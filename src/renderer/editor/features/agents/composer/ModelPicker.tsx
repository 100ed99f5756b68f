/*
 * Shows the manager and the models in one select, with a second select for the effort of the
 * chosen model. Each entry's value packs an agent id and a model key into one string, which is
 * split again when the user picks it. The manager has a reserved value and is switched by a
 * setting, whereas a model is passed to `chooseAgent`. While the manager is answering, its entry
 * is shown as chosen and the effort select is hidden. The social menu uses the same list of
 * options.
 */
import type { ReactElement } from 'react'
import { managerNameOf } from '../../../../../shared/agents/manager-settings.ts'
import type { ProviderInfo } from '../../../../../shared/agents/providers.ts'
import { modelForOption } from '../../../../../shared/ai/model-menu.ts'
import { Select, type SelectOption, type SelectProps, useT } from '../../../../design/index.ts'
import { type AgentsService, agentsOf } from '../../../agents/index.ts'
import { useEditor, useStoreSlice } from '../../../controller/hooks.ts'
import { agentSettingsOf } from '../settings/service.ts'
import { AgentIcon } from '../steps/AgentIcon.tsx'
import {
  effortOptions,
  joinModelValue,
  MANAGER_VALUE,
  modelMenuEntries,
  splitModelValue,
} from './model-menu.ts'

/** Only names with more characters than this are shortened in the middle. */
const MIN_LENGTH_TO_SHORTEN = 12

/**
 * Shows a name that is shortened in the middle if there isn't enough space, because the end often contains the version
 * of a model.
 */
function MiddleTruncatedText({ text }: { text: string }) {
  // A text of 15 characters is split into 9 and 6, whereas one of 12 stays whole. The check for a
  // tail of 0 below matters, because `slice(-0)` returns the whole text and the name would appear
  // twice.
  const tail = text.length > MIN_LENGTH_TO_SHORTEN ? 6 : 0
  return (
    <span className="agent-middle" aria-label={text}>
      <span>{text.slice(0, text.length - tail)}</span>
      {tail > 0 && <span>{text.slice(-tail)}</span>}
    </span>
  )
}

const modelButtonContent = (mark: ReactElement, label: string) => (
  <span className="agent-model">
    {mark}
    <MiddleTruncatedText text={label} />
  </span>
)

/** Returns the menu of all models. The manager comes first if it is available. */
export function modelSelectOptions(agents: AgentsService): SelectOption[] {
  // Reads the state once without subscribing, so the calling component has to render again for the
  // list to change.
  const { providers, resolved } = agents.get()
  const entries = modelMenuEntries(providers, resolved).map((entry): SelectOption => {
    // Separators have no value to split and are passed on unchanged.
    if (entry === '-') return entry
    const mark = <AgentIcon providerId={splitModelValue(entry.value).providerId} />
    return { ...entry, mark, image: modelButtonContent(mark, entry.label) }
  })
  // Without a provider for the studio the manager can't run, so neither its entry nor the
  // separator below it is added.
  if (!agents.studio.provider) return entries
  const label = managerNameOf(agents.managerSettings())
  const mark = <AgentIcon manager />
  return [{ value: MANAGER_VALUE, label, mark, image: modelButtonContent(mark, label) }, '-', ...entries]
}

interface PickerProps extends Pick<SelectProps<string>, 'variant' | 'width' | 'className'> {
  provider: ProviderInfo | undefined
  withEffort?: boolean
}

/** Lets the user choose the agent and the model that answer in the chat. */
export function ModelPicker({
  provider,
  variant = 'ghost',
  width = 'hug',
  withEffort = true,
  className,
}: PickerProps) {
  const t = useT()
  const ed = useEditor()
  const agents = agentsOf(ed)
  const settings = agentSettingsOf(ed)
  // The result isn't used. The subscription renders the picker again when settings change, because
  // the calls below read the state directly.
  useStoreSlice(agents.state, ({ settings }) => settings)
  // if the manager can't run, the chosen agent answers instead
  const managing = agents.managerSettings().enabled && agents.studio.provider !== undefined
  // Without a provider, both stay undefined and the select gets an empty value.
  const { option, effort } = provider ? agents.currentModel(provider) : {}
  const value = managing ? MANAGER_VALUE : provider ? joinModelValue(provider.id, option?.key) : ''
  const pick = (next: string) => {
    // Returns before `chooseAgent`, so switching to the manager doesn't choose another agent.
    if (next === MANAGER_VALUE) return void settings.updateManagerSettings({ enabled: true })
    const { providerId, key } = splitModelValue(next)
    const { providers, resolved } = agents.get()
    const picked = providers.find(({ id }) => id === providerId)
    if (!picked) return
    // Comes after the check for an unknown agent, so that a stale entry doesn't turn off the
    // manager. If the manager stayed on, it would go on answering instead of the chosen model.
    if (managing) void settings.updateManagerSettings({ enabled: false })
    // Passes on the current effort so that it can be kept for the new model. It is dropped if the
    // picked agent has no efforts, and an empty model becomes undefined.
    const { model, effort: kept } = modelForOption(picked, key, effort?.id, resolved)
    agents.chooseAgent(providerId, model || undefined, picked.efforts?.length ? kept : undefined)
  }
  return (
    <>
      <Select
        variant={variant}
        width={width}
        className={className}
        value={value}
        label={t('Model')}
        options={modelSelectOptions(agents)}
        onChange={pick}
      />
      {withEffort && !managing && <EffortPicker provider={provider} variant={variant} width={width} />}
    </>
  )
}

function EffortPicker({ provider, variant = 'ghost', width = 'hug', className }: PickerProps) {
  const t = useT()
  const agents = agentsOf(useEditor())
  const { option, effort } = provider ? agents.currentModel(provider) : {}
  const options = effortOptions(option)
  // An agent without a current model, or a model without efforts, gets no second select.
  if (!provider || !option || options.length === 0) return null
  return (
    <Select
      variant={variant}
      width={width}
      className={className}
      options={options}
      label={t('Effort')}
      value={effort?.id ?? ''}
      onChange={(id) => {
        // An effort can bring its own model, so picking one may change the model too. With
        // `inSlug`, that model is all that is passed, and the effort argument stays undefined.
        const picked = option.efforts.find((each) => each.id === id)
        if (picked) agents.chooseAgent(provider.id, picked.model || undefined, option.inSlug ? undefined : id)
      }}
    />
  )
}
