/*
 * Shows a form for adding a model server and sends its name, address and optional key to the
 * service. The inputs live in local state until the form is submitted. After a success the form
 * closes and the providers are loaded again; after a failure it stays open with what the user
 * typed.
 */
import { useState } from 'react'
import { Button, TextInput, useT } from '../../../design/index.ts'
import { attempt } from '../../../reads.ts'
import { Field } from '../rows.tsx'
import type { AgentSettingsService } from '../service.ts'

export function AddServer({ service }: { service: AgentSettingsService }) {
  const t = useT()
  const [label, setLabel] = useState('')
  const [address, setAddress] = useState('')
  const [apiKey, setApiKey] = useState('')
  const [busy, setBusy] = useState(false)
  const baseUrl = address.trim()
  const add = async () => {
    setBusy(true)
    // A blank key leaves out `apiKey` altogether: spreading an empty string adds no property.
    const server = { label: label.trim(), baseUrl, ...(apiKey.trim() && { apiKey: apiKey.trim() }) }
    const done = await attempt(() => service.api!.addServer!(server))
    // Comes before the check of `done`, so that the button can be used again after a failure.
    setBusy(false)
    if (!done) return
    service.openSetting(null)
    // The server is already added at this point, so a failed refresh is ignored.
    await service.refreshProviders().catch(() => {})
  }
  return (
    <form
      className="agents-page"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault()
        void add()
      }}
    >
      <Field label={t('Name')}>
        <TextInput label={t('Name')} placeholder={t('Name')} value={label} onChange={setLabel} />
      </Field>
      <Field label={t('Base URL')}>
        <TextInput
          label={t('Base URL')}
          placeholder="http://localhost:8080/v1"
          value={address}
          onChange={setAddress}
        />
      </Field>
      <Field label={t('API key (optional)')}>
        <TextInput label={t('API key (optional)')} secret value={apiKey} onChange={setApiKey} />
      </Field>
      <div className="settings-actions">
        <Button variant="primary" type="submit" loading={busy} disabled={!/^https?:\/\//i.test(baseUrl)}>
          {t('Add server')}
        </Button>
      </div>
      <p className="agents-note">
        {t(
          'Any server with an OpenAI-compatible chat API (/v1/chat/completions) — vLLM, llama.cpp, a hosted service. The key is kept in your keychain.',
        )}
      </p>
    </form>
  )
}
