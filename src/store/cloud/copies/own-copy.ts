import { t } from '../../../shared/i18n/index.ts'
import type { WorkspaceModel } from '../../workspace/model.ts'

/** Beside the shared file, its copy with somebody's own work says whose it is and where the other one is. */
export const markCopy = (ws: WorkspaceModel, fileKey: string, key: string): Promise<void> =>
  ws.queue.run(async () => {
    const meta = ws.files.get(fileKey)
    // a copy of one file may have been shared since, and be left behind by its own room now
    if (!meta || meta.copyOf?.key === key) return
    const taken = new Set([...ws.files.values()].map((file) => file.name))
    let own = t('{name} (your copy)', { name: meta.name })
    for (let n = 2; taken.has(own); n++) own = t('{name} (your copy {n})', { name: meta.name, n })
    await ws.patchFile(fileKey, { name: own, copyOf: { key, name: meta.name } })
  })
