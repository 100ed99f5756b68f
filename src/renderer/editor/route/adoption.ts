import type { EditorBridge } from '../../../shared/bridge.ts'
import { prepareMemoryReserve } from '../../../shared/reserve.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { fonts } from '../fonts/index.ts'
import { prepareStage } from '../shell/stage.ts'
import { practise } from './practice.ts'

export interface Adoption {
  fileKey: string
  tabId: string
}

/** Returns the interface to the desktop application, or null if this page isn't one of its editors. */
export function editorBridge(): EditorBridge | null {
  const bridge = window.quorix
  return bridge?.role === 'editor' ? bridge : null
}

/**
 * Loads what every file needs while this spare page waits for one: the engine, the connection to the store, memory and
 * fonts.
 */
export function prewarm(): void {
  prepareStage()
    .then((stage) => practise(stage, () => hasFile))
    .catch((error: unknown) => console.warn('[spare] the engine could not be loaded ahead:', error))
  try {
    getStoreClient()
  } catch (error) {
    console.warn('[spare] no store client ahead:', error)
  }
  prepareMemoryReserve()
  void fonts.list()
}

let hasFile = false
let assignment: Promise<Adoption> | undefined

/** Waits until the desktop application assigns a file and a tab to this spare page. */
export function awaitAdoption(bridge: Pick<EditorBridge, 'init' | 'tab'>): Promise<Adoption> {
  assignment ??= new Promise((resolve) => {
    const take = (given: Adoption) => {
      hasFile = true
      resolve(given)
    }
    bridge.tab.onAttach(({ fileKey, tabId }) => take({ fileKey, tabId }))
    // if the file was assigned while the page was loading, only `init` says so
    bridge.init().then(
      ({ fileKey, tabId }) => {
        if (fileKey && tabId) take({ fileKey, tabId })
      },
      () => {},
    )
  })
  return assignment
}
