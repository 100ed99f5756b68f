import { useCallback, useEffect, useState } from 'react'
import type { CreateOptions, Engine } from '../../../engine/index.ts'
import { IS_MAC } from '../../shared/design/keys.ts'
import { EngineStore } from '../editor/controller/engine-store.ts'
import { SAMPLE_DOCUMENT } from '../editor/samples/sample.ts'
import { EngineCanvas } from './EngineCanvas.tsx'
import './playground.css'
import { Toolbar } from './Toolbar.tsx'

declare global {
  interface Window {
    /** The last engine that was created, for tests and the browser's console. */
    __quorixEngine?: Engine
  }
}

const OPTIONS: CreateOptions = { sessionID: 1, theme: 'DARK' }
const KEY = IS_MAC ? '⌘' : 'Ctrl'

/** Shows the engine alone on a canvas, without a store or a file, to try it out during development. */
export default function Playground() {
  const [store, setStore] = useState<EngineStore | null>(null)
  const [error, setError] = useState<string | null>(null)
  const ready = useCallback((engine: Engine) => {
    window.__quorixEngine = engine
    setStore(new EngineStore(engine))
  }, [])
  const fail = useCallback((reason: Error) => setError(reason.message), [])
  useEffect(() => () => store?.dispose(), [store])
  useEffect(() => {
    // Pinching should zoom the canvas, not the whole page. Browsers report it as a wheel event with Control.
    const stop = (event: WheelEvent) => {
      if (event.ctrlKey || event.metaKey) event.preventDefault()
    }
    window.addEventListener('wheel', stop, { passive: false })
    return () => window.removeEventListener('wheel', stop)
  }, [])
  return (
    <div className="playground">
      <EngineCanvas document={SAMPLE_DOCUMENT} options={OPTIONS} onReady={ready} onError={fail} />
      {error === null ? (
        <p className="playground-hint">
          Engine playground · drag to select or move · {KEY}-click selects deep · scroll to pan, pinch or{' '}
          {KEY}
          -scroll to zoom · Space-drag pans · ⇧0 ⇧1 ⇧2
        </p>
      ) : (
        <p className="playground-error">The engine could not start: {error}</p>
      )}
      {store && <Toolbar store={store} />}
    </div>
  )
}
