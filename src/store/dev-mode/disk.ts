import { randomUUID } from 'node:crypto'
import { textsBeside } from '../disk/beside.ts'
import type { WorkspaceDirs } from '../workspace/local.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import { DevModeService } from './service.ts'

/** What developers keep beside the files of a workspace folder. */
export const devModeOnDisk = (
  { files, tmp }: Pick<WorkspaceDirs, 'files' | 'tmp'>,
  ws: WorkspaceModel,
): DevModeService =>
  new DevModeService({
    resources: textsBeside(files, tmp, 'dev-resources.json'),
    mappings: textsBeside(files, tmp, 'code-connect.json'),
    fileOf: (fileKey) => ws.files.get(fileKey) ?? null,
    // files that others see too are kept by the server, which knows who writes
    userId: () => '',
    now: Date.now,
    newId: randomUUID,
  })
