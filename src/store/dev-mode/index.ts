import { defineService } from '../service.ts'
import { DevModeService } from './service.ts'

/** Links and code mappings that developers add to layers. */
export const devMode = defineService({
  name: 'devMode',
  open({ fileTextStorage, ws }, emitEvent) {
    const own = new DevModeService({
      resources: fileTextStorage('dev-resources'),
      mappings: fileTextStorage('code-connect'),
      fileOf: (fileKey) => ws.files.get(fileKey) ?? null,
      // The author isn't stored, since only the user of this device sees these records. In shared files, the service
      // knows who wrote them.
      userId: () => '',
      now: Date.now,
      newId: () => crypto.randomUUID(),
    })
    own.events.on(emitEvent)
    return own
  },
  calls: (own) => own.createRepository(),
})
