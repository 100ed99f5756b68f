import { t } from '../../../shared/i18n/index.ts'
import type { WorkspaceModel } from '../../workspace/model.ts'

/**
 * Marks a local copy that becomes a separate file with the user's own changes. It gets a name such as "Plan (your
 * copy)", and its record tells the shared file that it comes from. `key` is that file's key at the service.
 */
export const markAndRenameCopy = (
  ws: WorkspaceModel,
  fileKey: string,
  originalRoomKey: string,
): Promise<void> =>
  ws.queue.run(async () => {
    const meta = ws.files.get(fileKey)
    // compare the key, since a marked copy may have been shared itself and now be separated from that file
    if (!meta || meta.copyOf?.key === originalRoomKey) return
    const taken = new Set([...ws.files.values()].map((file) => file.name))
    let own = t('{name} (your copy)', { name: meta.name })
    for (let n = 2; taken.has(own); n++) own = t('{name} (your copy {n})', { name: meta.name, n })
    await ws.patchFile(fileKey, { name: own, copyOf: { key: originalRoomKey, name: meta.name } })
  })
