import { useState } from 'react'
import type { AiSettingsView, ImageKeyProvider } from '../../../shared/ai/settings.ts'
import { Button, ignoreDoubleClick, showToast, TextInput, useT } from '../../design/index.ts'
import { SettingsRow } from '../SettingsRow.tsx'
import { getAiCalls } from './client.ts'

interface ImageApiKeyProps {
  provider: ImageKeyProvider
  label: string
  kept: boolean
  onChange: (settings: AiSettingsView) => void
}

/** Stores or removes the API key of a service that generates images. A stored key is never shown again. */
export function ImageApiKeyRow({ provider, label, kept: isKeySaved, onChange }: ImageApiKeyProps) {
  const t = useT()
  const [draft, setDraft] = useState('')
  const key = draft.trim()
  const saveKey = async (next?: string) => {
    try {
      const settings = await getAiCalls()!.setImageKey({ provider, ...(next && { key: next }) })
      onChange(settings)
      setDraft('')
      showToast({ message: next ? t('Key saved') : t('Key removed') })
    } catch (error) {
      showToast({ kind: 'error', message: (error as Error).message || t('Couldn’t save the key') })
    }
  }
  return (
    <SettingsRow label={label} value={isKeySaved ? t('Saved in your keychain') : t('Not set')}>
      {isKeySaved ? (
        // this button appears where "Save" was clicked: a double click must not remove the new key
        <Button onClick={ignoreDoubleClick(() => void saveKey())}>{t('Remove key')}</Button>
      ) : (
        <form
          className="settings-actions"
          onSubmit={(event) => {
            event.preventDefault()
            if (key) void saveKey(key)
          }}
        >
          <TextInput label={label} secret placeholder={t('Paste a key')} value={draft} onChange={setDraft} />
          <Button type="submit" disabled={!key}>
            {t('Save')}
          </Button>
        </form>
      )}
    </SettingsRow>
  )
}
