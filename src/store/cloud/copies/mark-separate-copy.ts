import { t } from '../../../shared/i18n/index.ts'
import type { WorkspaceModel } from '../../workspace/model.ts'

/**
 * Marks a local copy of a shared file as a separate file with the user's own changes. The copy gets a name such as
 * "Plan (your copy)". Its record refers to the shared file, whose key at the service is `originalRoomKey`.
 */
export const markAndRenameCopy = (
  ws: WorkspaceModel,
  fileKey: string,
  originalRoomKey: string,
): Promise<void> =>
  ws.queue.run(async () => {
    const meta = ws.files.get(fileKey)
    // Skip the copy if it is already marked for this shared file. A copy of a copy can have a mark for another file,
    // which is replaced.
    if (!meta || meta.copyOf?.key === originalRoomKey) return
    const taken = new Set([...ws.files.values()].map((file) => file.name))
    let own = t('{name} (your copy)', { name: meta.name })
    for (let n = 2; taken.has(own); n++) own = t('{name} (your copy {n})', { name: meta.name, n })
    await ws.patchFile(fileKey, { name: own, copyOf: { key: originalRoomKey, name: meta.name } })
  })
