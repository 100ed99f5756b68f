import { createEngine, loadEngine, probeWebGL2 } from '../../../../engine/index.ts'
import type { EditorBridge } from '../../../shared/bridge.ts'
import { encodeMessage, messageToKiwi } from '../../../shared/schema/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { fonts } from '../fonts/index.ts'
import { sampleNamed } from '../samples/index.ts'
import { whenIdle } from '../session/idle.ts'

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
  loadEngine()
    .then(practise)
    .catch((error: unknown) => console.warn('[spare] the engine could not be loaded ahead:', error))
  try {
    getStoreClient()
  } catch (error) {
    console.warn('[spare] no store client ahead:', error)
  }
  void fonts.list()
}

const PRACTICE = ['components', 'text', 'paints', 'variables', 'types', 'sample']
const ROUNDS = 60
const IDLE_MS = 2000

/**
 * Opens small documents time and again in idle moments: code runs slowly until the browser has seen it at work,
 * and the first file would pay for that. The fonts that most texts use come along.
 */
async function practise(): Promise<void> {
  // asked once a page, and slow to answer
  probeWebGL2()
  const engine = await createEngine(null, { wire: 'kiwi', fonts })
  for (const style of ['Semi Bold', 'Bold', 'Italic']) fonts.request('Inter', style)
  const documents = PRACTICE.map((name) => encodeMessage(messageToKiwi(sampleNamed(name).document)))
  let round = 0
  const go = () => {
    // a file that came meanwhile has the page for itself
    if (adopted || round === ROUNDS) return engine.destroy()
    const bytes = documents[round++ % documents.length] as Uint8Array
    engine.loadKiwi(bytes)
    engine.command('ZOOM_TO_FIT')
    whenIdle(go, IDLE_MS)
  }
  go()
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
