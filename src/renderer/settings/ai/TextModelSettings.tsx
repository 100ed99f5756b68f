/*
 * Chooses who writes texts through up to three menus: agent, model and effort. The stored route,
 * settings.text, is null for the automatic choice. From it and the loaded providers, each render
 * derives the provider, the model in use, and the option and effort that the menus show. Choosing
 * an agent saves only its id, which drops the earlier model and effort, while the other two menus
 * save through chooseModel. These two appear only when they have more than one entry.
 */
import { selectDefaultProvider } from '../../../shared/ai/default-provider.ts'
import { modelForOption, modelOptions, resolveModelOption } from '../../../shared/ai/model-menu.ts'
import type { AiRoute, AiSettingsView } from '../../../shared/ai/settings.ts'
import { Button, Select, useT } from '../../design/index.ts'
import { useLoadedData } from '../../load-and-run.ts'
import { getSetupApi, modelToUse } from '../agents/service.ts'
import { SettingsRow } from '../SettingsRow.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { setSettingsTab } from '../state.ts'

/**
 * Menu value that stands for a null route, since the agent menu identifies its entries by strings.
 */
const AUTOMATIC = ''

interface TextSettingsProps {
  settings: AiSettingsView
  change: (patch: Partial<AiSettingsView>) => void
}

/** Sets the provider and model that write texts, such as layer names and first drafts. */
export function TextModelSettings({ settings, change: updateSettings }: TextSettingsProps) {
  const t = useT()
  // Without a setup API `data` stays empty, and the note that nothing is connected isn't shown,
  // since it waits for loaded data.
  const { data } = useLoadedData(async () => {
    const api = getSetupApi()
    return api && Promise.all([api.providers({}), api.settings()])
  })
  const { text } = settings
  // show the menus with empty lists until the providers are loaded, so that the page doesn't jump
  const [providers, chats] = data ?? [[], null]
  // Its name labels the automatic entry. If no provider is found once the data is loaded, the note
  // with the link to the agents tab appears.
  const automatic = selectDefaultProvider(providers)
  // Stays empty when the stored provider isn't in the list, which is also the case while the list
  // is loading. The agent menu then shows the stored id as a disabled entry, and the other menus
  // are hidden.
  const provider = text && providers.find(({ id }) => id === text.providerId)
  const choose = (next: AiRoute | null) => updateSettings({ text: next })
  const options = provider ? modelOptions(provider) : []
  // Waits for the chat settings too, because modelToUse takes them along with the stored model,
  // which may be absent.
  const model = provider && chats ? modelToUse(chats, provider, text.model) : undefined
  const { option, effort } = provider ? resolveModelOption(provider, model, text.effort) : {}
  // Saves the chosen model and effort. Some providers have a separate model for each effort. The model's name then
  // contains the effort, so it isn't saved separately.
  const chooseModel = (key: string, wished?: string) => {
    // The assertions on `provider` hold because the menus that call this appear only with an
    // option, which is resolved only for a listed provider. An empty model or effort is left out
    // of the saved route.
    const { model, effort: chosen } = modelForOption(provider!, key, wished)
    choose({
      providerId: provider!.id,
      ...(model && { model }),
      ...(chosen && !option?.inSlug && { effort: chosen }),
    })
  }
  return (
    <SettingsSection title={t('Text')} name="ai-text">
      {data && !automatic && (
        <p data-ai-nobody="">
          {t('Nothing is connected yet.')}{' '}
          <Button variant="link" onClick={() => setSettingsTab('agents')}>
            {t('Connect an agent or a model server')}
          </Button>
        </p>
      )}
      <SettingsRow label={t('Agent')} value={t('Names layers and writes texts')}>
        <Select
          label={t('Agent')}
          variant="outlined"
          width={240}
          value={text?.providerId ?? AUTOMATIC}
          options={[
            {
              value: AUTOMATIC,
              label: automatic ? t('Automatic ({name})', { name: automatic.label }) : t('Automatic'),
            },
            ...providers.map(({ id, label, available }) => ({ value: id, label, disabled: !available })),
            ...(text && !provider
              ? [{ value: text.providerId, label: text.providerId, disabled: true }]
              : []),
          ]}
          onChange={(providerId) => choose(providerId === AUTOMATIC ? null : { providerId })}
        />
      </SettingsRow>
      {option && options.length > 1 && (
        <SettingsRow label={t('Model')} value="">
          <Select
            label={t('Model')}
            variant="outlined"
            width={240}
            value={option.key}
            options={options.map(({ key, label }) => ({ value: key, label }))}
            onChange={(key) => chooseModel(key, effort?.id)}
          />
        </SettingsRow>
      )}
      {option && effort && option.efforts.length > 1 && (
        <SettingsRow label={t('Effort')} value="">
          <Select
            label={t('Effort')}
            variant="outlined"
            width={240}
            value={effort.id}
            options={option.efforts.map(({ id, label }) => ({ value: id, label }))}
            onChange={(id) => chooseModel(option.key, id)}
          />
        </SettingsRow>
      )}
    </SettingsSection>
  )
}
