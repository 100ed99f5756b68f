import { service } from '../service.ts'
import { DevModeService } from './service.ts'

/** What developers keep beside files. */
export const devMode = service({
  name: 'devMode',
  open({ beside, ws }, tell) {
    const own = new DevModeService({
      resources: beside('dev-resources'),
      mappings: beside('code-connect'),
      fileOf: (fileKey) => ws.files.get(fileKey) ?? null,
      // files that others see too are kept by the server, which knows who writes
      userId: () => '',
      now: Date.now,
      newId: () => crypto.randomUUID(),
    })
    own.events.on(tell)
    return own
  },
  calls: (own) => own.api(),
})
