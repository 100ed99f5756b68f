// Runs the store process and simulates colleagues who change all its files all the time, as if their changes came from
// the cloud.
import { composeSessionId, encodeMessage } from '../../src/shared/schema/index.ts'
import { openParentChannel } from '../../src/store/channel.ts'
import { isStoreWorkerThread, runStoreWorkerThread } from '../../src/store/files/compactor.ts'
import { runStoreProcess } from '../../src/store/process.ts'
import type { LocalStore } from '../../src/store/root.ts'

const ROOM_DEVICE = 2
const PAUSE_MS = 4

async function simulateRemoteChanges(store: LocalStore, fileKey: string) {
  const sessionID = composeSessionId(ROOM_DEVICE, store.info().generation)
  for (let localID = 1; ; localID++) {
    const name = `room ${sessionID}:${localID}`
    const message = encodeMessage({
      type: 'NODE_CHANGES',
      sessionID,
      ackID: 0,
      nodeChanges: [{ guid: { sessionID, localID }, phase: 'CREATED', type: 'RECTANGLE', name }],
    })
    try {
      const { seq } = await store.documents.journal.appendStoreChange(fileKey, message, { kind: 'remote' })
      process.send?.({ type: 'room', fileKey, seq, node: `${sessionID}:${localID}`, name })
    } catch (error) {
      const { code } = error as { code?: string }
      if (code === 'shutting-down') return
      // send the failed change again, as the cloud service would. A full disk must not lose it
      localID--
      await new Promise((resolve) => setTimeout(resolve, 50))
    }
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
  }
}

if (isStoreWorkerThread()) runStoreWorkerThread()
else
  runStoreProcess(openParentChannel(), (store) => {
    for (const fileKey of store.ws.files.keys()) void simulateRemoteChanges(store, fileKey)
    store.ws.events.on((event) => {
      if (event.type === 'file.created') void simulateRemoteChanges(store, event.file.fileKey)
    })
  })
