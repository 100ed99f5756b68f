/*
 * Contains two sections: one chooses the image model and holds the API key rows, the other lists
 * models for this computer. The first gets its settings from the parent and reports each new view
 * through onChange, but loads the available routes itself. The second takes no settings and keeps
 * the models apart from their states, since states also arrive as events. Both ignore failed
 * loads, and responses that come after they have been removed from the page.
 */
import { useEffect, useState } from 'react'
import type { ImageRouteEntry } from '../../../shared/ai/images.ts'
import type { AiModelInfo, AiModelState } from '../../../shared/ai/models.ts'
import type { AiSettingsView } from '../../../shared/ai/settings.ts'
import { Select, useT } from '../../design/index.ts'
import { SettingsRow } from '../SettingsRow.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { getAiCalls } from './client.ts'
import { ImageApiKeyRow } from './ImageApiKeyRow.tsx'
import { imageModelOptions, optionIdOfRoute, parseOptionId } from './image-routes.ts'
import { ModelRow } from './ModelRow.tsx'

/**
 * Menu value that stands for a null image route. It must differ from every id that optionIdOfRoute
 * returns.
 */
const AUTOMATIC = 'auto'

interface ImageSettingsProps {
  settings: AiSettingsView
  onChange: (settings: AiSettingsView) => void
}

/** Sets the model that generates images, and the API keys for such models. */
export function ImageModelSettings({ settings, onChange }: ImageSettingsProps) {
  const t = useT()
  const [routes, setRoutes] = useState<ImageRouteEntry[]>([])
  // a new API key can make other models available: read the list again
  const keys = `${settings.imageKeys.openai} ${settings.imageKeys.gemini}`
  useEffect(() => {
    let shown = true
    // `keys` is only a trigger, which the request doesn't use. Saving the Gemini key turns it from
    // "false false" into "false true", and the effect runs again.
    void keys
    getAiCalls()
      ?.imageRoutes()
      .then((found) => shown && setRoutes(found))
      .catch(() => {})
    return () => {
      shown = false
    }
  }, [keys])
  const { options, disabled } = imageModelOptions(routes)
  const value = settings.image ? optionIdOfRoute(settings.image) : AUTOMATIC
  // A stored route can be missing from the options, as it is before the routes have loaded. It
  // then gets an entry of its own, labelled with its model or else its provider's id, so that the
  // menu can show the current value.
  const known = value === AUTOMATIC || options.some(({ id }) => id === value)
  // Turns the menu value back into a route, with null for automatic. The menu shows the choice
  // only once the response has reached the parent through onChange, because its value comes from
  // `settings`.
  const choose = (id: string) =>
    void getAiCalls()
      ?.setSettings({ patch: { image: id === AUTOMATIC ? null : parseOptionId(id) } })
      .then(onChange)
  return (
    <SettingsSection title={t('Images')} name="ai-images">
      <SettingsRow label={t('Image model')} value={t('Makes and edits pictures')}>
        <Select
          label={t('Image model')}
          variant="outlined"
          width={240}
          value={value}
          options={[
            { value: AUTOMATIC, label: t('Automatic') },
            ...(known ? [] : [{ value, label: settings.image!.model ?? settings.image!.providerId }]),
            ...options.map(({ id, label }) => ({ value: id, label, disabled: disabled.includes(id) })),
          ]}
          onChange={choose}
        />
      </SettingsRow>
      <ImageApiKeyRow
        provider="gemini"
        label={t('Gemini API key')}
        kept={settings.imageKeys.gemini}
        onChange={onChange}
      />
      <ImageApiKeyRow
        provider="openai"
        label={t('OpenAI API key')}
        kept={settings.imageKeys.openai}
        onChange={onChange}
      />
    </SettingsSection>
  )
}

/** Lists AI models that can be downloaded to this device, with their size and status. */
export function LocalModels() {
  const t = useT()
  const [models, setModels] = useState<AiModelInfo[]>([])
  const [states, setStates] = useState<Record<string, AiModelState>>({})
  useEffect(() => {
    const client = getAiCalls()
    if (!client) return undefined
    let shown = true
    // Subscribes before asking for the models, so that a change between request and response isn't
    // missed. Each event replaces the state of one model and keeps the others.
    const off = client.onModelState((state) => setStates((now) => ({ ...now, [state.id]: state })))
    client
      .models()
      .then(({ info, state }) => {
        if (!shown) return
        setModels(info)
        // states that arrived by events in the meantime are newer than the response
        setStates((now) => ({ ...Object.fromEntries(state.map((one) => [one.id, one])), ...now }))
      })
      .catch(() => {})
    return () => {
      shown = false
      off()
    }
  }, [])
  // Covers the time before the response, a failed request and an empty list: the whole section is
  // left out.
  if (models.length === 0) return null
  return (
    <SettingsSection title={t('Models on this computer')} name="ai-models">
      {models.map((model) => (
        <ModelRow key={model.id} model={model} state={states[model.id]} />
      ))}
    </SettingsSection>
  )
}
