import { t } from '../../shared/i18n/index.ts'
import type { KeyStore } from '../platform/types.ts'
import { sealAsync, unsealAsync } from '../secrets.ts'
import type { PrivateFile } from './private-file.ts'

/** Keys of servers and connectors: sealed in one file, and never anywhere in clear. */
export class SealedKeys {
  constructor(
    private readonly file: PrivateFile,
    private readonly keys: KeyStore,
  ) {}

  async get(name: string): Promise<string | null> {
    const kept = await this.file.read()
    return Object.hasOwn(kept, name) ? unsealAsync(kept[name], { keys: this.keys }) : null
  }

  async has(name: string): Promise<boolean> {
    return Object.hasOwn(await this.file.read(), name)
  }

  /** Null forgets it. */
  async set(name: string, secret: string | null): Promise<void> {
    const sealed =
      secret === null
        ? undefined
        : await sealAsync(secret, { keys: this.keys }).catch(() => {
            throw new Error(t("This computer's keychain isn't available: the key wasn't kept"))
          })
    await this.file.change(({ [name]: _, ...others }) => (sealed ? { ...others, [name]: sealed } : others))
  }
}
