import type { AiModelCalls } from '../../shared/ai/models.ts'
import type { Line } from './line.ts'
import { text } from './plain.ts'

export const aiMembers = (line: Line): AiModelCalls => ({
  models: () => line.request('ai:models'),
  modelDownload: (id) => line.request('ai:model-download', { id: text(id) }),
  modelStop: (id) => line.request('ai:model-stop', { id: text(id) }),
  modelRemove: (id) => line.request('ai:model-remove', { id: text(id) }),
  onModelState: (run) => line.onPush('ai:model-state', run),
})
