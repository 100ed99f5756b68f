/*
 * Collects the name, address and optional key of a model server and hands them to
 * `service.api.addServer`. `AddForm` supplies the layout, the focus and the submit handling, while
 * this component keeps the state and decides when the form is complete. A failed request leaves
 * the form open with its inputs; a successful one closes it and refreshes the providers and
 * settings.
 */
import { useState } from 'react'
import { useT } from '../../../design/index.ts'
import { runOrShowError } from '../../../load-and-run.ts'
import { AddForm, TextField } from '../forms.tsx'
import { addUrlScheme, isWebUrl } from '../server-url.ts'
import type { AgentSettingsService } from '../service.ts'

export function AddServerForm({ service }: { service: AgentSettingsService }) {
  const t = useT()
  const [label, setLabel] = useState('')
  const [address, setAddress] = useState('')
  const [apiKey, setApiKey] = useState('')
  const [busy, setBusy] = useState(false)
  // Derived on each render and used both for the check that enables the button and for the
  // request, so what is sent is what was checked.
  const baseUrl = addUrlScheme(address)
  const add = async () => {
    setBusy(true)
    // `apiKey` is present only if something other than spaces was typed.
    const server = { label: label.trim(), baseUrl, ...(apiKey.trim() && { apiKey: apiKey.trim() }) }
    const done = await runOrShowError(() => service.api!.addServer(server))
    setBusy(false)
    if (!done) return
    service.openSetting(null)
    // A failed refresh doesn't undo the added server, so it is ignored.
    await service.refreshProvidersAndSettings().catch(() => {})
  }
  return (
    <AddForm
      label={t('Add server')}
      busy={busy}
      disabled={!isWebUrl(baseUrl)}
      onAdd={add}
      note={t(
        'Any server with an OpenAI-compatible chat API (/v1/chat/completions) — vLLM, llama.cpp, a hosted service. The key is kept in your keychain.',
      )}
    >
      <TextField label={t('Name')} placeholder={t('Name')} value={label} onChange={setLabel} />
      <TextField
        label={t('Base URL')}
        placeholder="http://localhost:8080/v1"
        value={address}
        onChange={setAddress}
      />
      <TextField label={t('API key (optional)')} secret value={apiKey} onChange={setApiKey} />
    </AddForm>
  )
}
