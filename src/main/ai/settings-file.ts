/*
 * Keeps the settings and the encrypted image keys in two separate JSON files of the data folder.
 * Settings are sanitized both when read and before they are written, and each change returns a
 * fresh view from disk. That view tells only whether a key exists; `imageKey` is the way to its
 * text.
 */
import {
  type AiSettings,
  type AiSettingsView,
  IMAGE_KEY_PROVIDERS,
  type ImageKeyProvider,
  sanitizeAiSettings,
} from '../../shared/ai/settings.ts'
import { t } from '../../shared/i18n/index.ts'
import type { DataFolder } from '../data-folder.ts'
import type { KeyStore } from '../platform/types.ts'
import { decryptSecret, encryptSecret } from '../secrets.ts'

const SETTINGS = 'ai/settings.json'
const KEYS = 'ai/keys.json'
/** File mode that lets only the user read and write a file. */
const PRIVATE_MODE = 0o600
const MAX_KEY = 4000

/** Stores the user's AI settings, and the API keys of image services. Pages never receive the keys. */
export class AiSettingsFile {
  constructor(
    private readonly data: DataFolder,
    private readonly keys: KeyStore,
  ) {}

  read(): AiSettingsView {
    const keys = this.#keys()
    return {
      ...sanitizeAiSettings(this.data.readJson(SETTINGS)),
      imageKeys: { openai: Boolean(keys.openai), gemini: Boolean(keys.gemini) },
    }
  }

  change(patch: unknown): AiSettingsView {
    // `imageKeys` is derived from the other file and must not end up among the stored settings.
    const { imageKeys: _, ...now } = this.read()
    // A patch of null also passes the `typeof` test, but spreading null adds nothing.
    const next: AiSettings = sanitizeAiSettings({ ...now, ...(typeof patch === 'object' ? patch : {}) }, now)
    this.data.writeJson(SETTINGS, next, PRIVATE_MODE)
    return this.read()
  }

  #keys(): Partial<Record<ImageKeyProvider, string>> {
    const kept = this.data.readJson(KEYS)
    return typeof kept === 'object' && kept !== null ? kept : {}
  }

  async setImageKey(provider: unknown, key: unknown): Promise<AiSettingsView> {
    if (!IMAGE_KEY_PROVIDERS.includes(provider as ImageKeyProvider))
      throw new Error('ai:set-image-key: openai or gemini')
    // Empty text, or a value that isn't a string, removes the key: `sealed` stays undefined, and
    // JSON leaves such a property out.
    const text = typeof key === 'string' ? key.trim() : ''
    if (text.length > MAX_KEY) throw new Error('ai:set-image-key: the key is too long')
    const sealed = text
      ? await encryptSecret(text, { keys: this.keys }).catch(() => {
          throw new Error(t("This computer's keychain isn't available: the key wasn't kept"))
        })
      : undefined
    // The keys are read again after the encryption, so that a key stored in the meantime isn't
    // lost.
    this.data.writeJson(KEYS, { ...this.#keys(), [provider as ImageKeyProvider]: sealed }, PRIVATE_MODE)
    return this.read()
  }

  imageKey(provider: ImageKeyProvider): Promise<string | null> {
    return decryptSecret(this.#keys()[provider], { keys: this.keys })
  }
}
