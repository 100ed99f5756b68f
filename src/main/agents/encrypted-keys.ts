import { t } from '../../shared/i18n/index.ts'
import type { KeyStore } from '../platform/types.ts'
import { decryptSecret, encryptSecret } from '../secrets.ts'
import type { PrivateFile } from './private-file.ts'

/** Stores the API keys of model servers and connectors in one file, encrypted by the system's key store. */
export class EncryptedKeys {
  constructor(
    private readonly file: PrivateFile,
    private readonly keys: KeyStore,
  ) {}

  async get(name: string): Promise<string | null> {
    const kept = await this.file.read()
    return Object.hasOwn(kept, name) ? decryptSecret(kept[name], { keys: this.keys }) : null
  }

  async has(name: string): Promise<boolean> {
    return Object.hasOwn(await this.file.read(), name)
  }

  /** Stores a key, or deletes it if `secret` is null. */
  async set(name: string, secret: string | null): Promise<void> {
    const sealed =
      secret === null
        ? undefined
        : await encryptSecret(secret, { keys: this.keys }).catch(() => {
            throw new Error(t("This computer's keychain isn't available: the key wasn't kept"))
          })
    await this.file.change(({ [name]: _, ...others }) => (sealed ? { ...others, [name]: sealed } : others))
  }
}
