import { join } from 'node:path'
import type { AiModelState } from '../../../shared/ai/models.ts'
import type { Platform } from '../../platform/types.ts'
import { readCatalogue } from './catalogue.ts'
import { ModelStore } from './store.ts'

/**
 * Opens the store for AI models on this device, and serves their files to pages. `cataloguePathOrUrl` is the path or
 * URL of a list that replaces our own list of models.
 */
export function openModelStore(
  { app, models }: Pick<Platform, 'app' | 'models'>,
  onStateChange: (state: AiModelState) => void,
  cataloguePathOrUrl?: string,
): ModelStore {
  const store = new ModelStore({
    folder: join(app.paths.userData, 'models'),
    catalogue: () => readCatalogue(cataloguePathOrUrl),
    tell: onStateChange,
  })
  models.serve((id, path) => store.findFilePath(id, path))
  return store
}
