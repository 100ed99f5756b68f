import type { AiImageCalls } from './images.ts'
import type { AiModelCalls } from './models.ts'
import type { AiSettings, AiSettingsView, ImageKeyProvider } from './settings.ts'

/** What pages ask of the main process about AI: `window.quorix.ai`. */
export interface AiCalls extends AiModelCalls, AiImageCalls {
  settings(): Promise<AiSettingsView>
  setSettings(patch: Partial<AiSettings>): Promise<AiSettingsView>
  /** Null forgets it. */
  setImageKey(provider: ImageKeyProvider, key: string | null): Promise<AiSettingsView>
}
