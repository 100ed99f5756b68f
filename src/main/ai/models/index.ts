import { join } from 'node:path'
import type { AiModelState } from '../../../shared/ai/models.ts'
import type { Platform, Role, View } from '../../platform/types.ts'
import { readCatalogue } from './catalogue.ts'
import { ModelStore } from './store.ts'

const PAGES: Role[] = ['editor', 'home']

/** Downloads models for the pages' AI tools and serves them. `catalogue` names another one than our own. */
export function startModels(platform: Platform, catalogue?: string): { store: ModelStore; stop(): void } {
  const { channels, app } = platform
  const store = new ModelStore({
    folder: join(app.paths.userData, 'models'),
    catalogue: () => readCatalogue(catalogue),
    tell(state: AiModelState) {
      for (const view of platform.views()) if (PAGES.includes(view.role)) view.push('ai:model-state', state)
    },
  })
  platform.models.serve((id, path) => store.filePath(id, path))

  const handle = <Answer>(name: string, run: (id: string) => Promise<Answer>) =>
    channels.handle(`ai:${name}`, PAGES, (_view: View, arg) => {
      const { id } = (arg ?? {}) as { id?: unknown }
      if (typeof id !== 'string' || id.length > 100) throw new Error(`ai:${name}: a model's id`)
      return run(id)
    })
  channels.handle('ai:models', PAGES, () => store.list())
  handle('model-download', (id) => store.download(id))
  handle('model-stop', (id) => store.stop(id))
  handle('model-remove', (id) => store.remove(id))
  return { store, stop: () => store.end() }
}
