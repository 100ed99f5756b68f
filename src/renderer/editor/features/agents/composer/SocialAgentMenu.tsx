/*
 * Offers the same entries as the model picker but stores the choice separately, through
 * `chooseInSocial`, so the manager setting isn't touched. Null stands for the manager, and an
 * object names a single agent with an optional model and effort. The `socialDirect` slice decides
 * which of the two is shown as chosen.
 */
import type { ProviderInfo } from '../../../../../shared/agents/providers.ts'
import { modelForOption } from '../../../../../shared/ai/model-menu.ts'
import { Select, useT } from '../../../../design/index.ts'
import { agentsOf } from '../../../agents/index.ts'
import { useEditor, useStoreSlice } from '../../../controller/hooks.ts'
import { modelSelectOptions } from './ModelPicker.tsx'
import { joinModelValue, MANAGER_VALUE, splitModelValue } from './model-menu.ts'

/**
 * Lets the user choose who answers in a social file: the manager, which gives tasks to other agents, or a single agent.
 */
export function SocialAgentMenu({ provider }: { provider: ProviderInfo | undefined }) {
  const t = useT()
  const agents = agentsOf(useEditor())
  const isDirect = useStoreSlice(agents.state, ({ socialDirect }) => socialDirect)
  // if the manager can't run, the chosen agent answers instead
  const isManaging = !isDirect && agents.studio.provider !== undefined
  const { option, effort } = provider ? agents.currentModel(provider) : {}
  const pick = (value: string) => {
    if (value === MANAGER_VALUE) return agents.chooseInSocial(null)
    const { providerId, key } = splitModelValue(value)
    const { providers, resolved } = agents.get()
    const picked = providers.find(({ id }) => id === providerId)
    // An agent that has gone from the list since the menu was built leaves the choice as it was.
    if (!picked) return
    const { model, effort: kept } = modelForOption(picked, key, effort?.id, resolved)
    // Spreading an empty string, 0 or undefined adds nothing, so a missing model or effort leaves
    // its key out.
    agents.chooseInSocial({
      providerId,
      ...(model && { model }),
      ...(kept && picked.efforts?.length && { effort: kept }),
    })
  }
  // Without a provider there is no agent to name, so the manager's value is used even after a
  // direct choice.
  return (
    <Select
      variant="ghost"
      width="hug"
      label={t('Agent')}
      value={isManaging || !provider ? MANAGER_VALUE : joinModelValue(provider.id, option?.key)}
      options={modelSelectOptions(agents)}
      onChange={pick}
    />
  )
}
