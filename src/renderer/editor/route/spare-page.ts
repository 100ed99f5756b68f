import type { EditorBridge } from '../../../shared/bridge.ts'
import { allocateMemoryReserve } from '../../../shared/memory-reserve.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { fonts } from '../fonts/index.ts'
import { prepareEngineCanvas } from '../shell/prepared-canvas.ts'
import { warmUpEngine } from './warm-up.ts'

export interface AssignedFile {
  fileKey: string
  tabId: string
}

/** Returns the interface to the desktop application, or null if this page isn't one of its editors. */
export function editorBridge(): EditorBridge | null {
  const bridge = window.quorix
  return bridge?.role === 'editor' ? bridge : null
}

/**
 * Prepares a spare page, which is loaded in advance and doesn't have a file yet. Loads what every file needs: the
 * engine, the connection to the store, memory and fonts.
 */
export function prepareSparePage(): void {
  prepareEngineCanvas()
    .then((stage) => warmUpEngine(stage, () => hasFile))
    .catch((error: unknown) => console.warn('[spare] the engine could not be loaded ahead:', error))
  try {
    getStoreClient()
  } catch (error) {
    console.warn('[spare] no store client ahead:', error)
  }
  allocateMemoryReserve()
  void fonts.list()
}

let hasFile = false
let assignment: Promise<AssignedFile> | undefined

/** Waits until the desktop application assigns a file and a tab to this spare page. */
export function waitForAssignedFile(bridge: Pick<EditorBridge, 'init' | 'tab'>): Promise<AssignedFile> {
  assignment ??= new Promise((resolve) => {
    const take = (given: AssignedFile) => {
      hasFile = true
      resolve(given)
    }
    bridge.tab.onAttach(({ fileKey, tabId }) => take({ fileKey, tabId }))
    // the file may have been assigned before this listener was added, and then only `init` returns it
    bridge.init().then(
      ({ fileKey, tabId }) => {
        if (fileKey && tabId) take({ fileKey, tabId })
      },
      () => {},
    )
  })
  return assignment
}
