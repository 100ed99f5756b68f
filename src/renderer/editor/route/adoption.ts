import type { EditorBridge } from '../../../shared/bridge.ts'
import { keepReserve } from '../../../shared/reserve.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { fonts } from '../fonts/index.ts'
import { prepareStage } from '../shell/stage.ts'
import { practise } from './practice.ts'

export interface Adoption {
  fileKey: string
  tabId: string
}

/** The bridge of an editor view of the desktop application. */
export function editorBridge(): EditorBridge | null {
  const bridge = window.quorix
  return bridge?.role === 'editor' ? bridge : null
}

/** Loads what every file needs, while this page waits for one. */
export function prewarm(): void {
  prepareStage()
    .then((stage) => practise(stage, () => adopted))
    .catch((error: unknown) => console.warn('[spare] the engine could not be loaded ahead:', error))
  try {
    getStoreClient()
  } catch (error) {
    console.warn('[spare] no store client ahead:', error)
  }
  keepReserve()
  void fonts.list()
}

let adopted = false
let adoption: Promise<Adoption> | undefined

/** The file and tab that this spare page is given. */
export function awaitAdoption(bridge: Pick<EditorBridge, 'init' | 'tab'>): Promise<Adoption> {
  adoption ??= new Promise((resolve) => {
    const take = (given: Adoption) => {
      adopted = true
      resolve(given)
    }
    bridge.tab.onAttach(({ fileKey, tabId }) => take({ fileKey, tabId }))
    // a view that was adopted while it loaded learns it from its start facts
    bridge.init().then(
      ({ fileKey, tabId }) => {
        if (fileKey && tabId) take({ fileKey, tabId })
      },
      () => {},
    )
  })
  return adoption
}
