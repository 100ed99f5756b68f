import { lazy, Suspense, useEffect, useState } from 'react'
import { readDeviceValue } from '../device-storage.ts'

const Panel = lazy(() => import('./dev/DevPanel.tsx').then(({ DevPanel }) => ({ default: DevPanel })))

/**
 * Storage key for the changes that were made in the developer panel. If there are none, pages don't load the panel's
 * code.
 */
const STORAGE_KEY = 'mirelo-dev-panel'

const isWanted = (): boolean =>
  new URLSearchParams(location.search).has('tokens') || readDeviceValue(STORAGE_KEY) !== null

/** Loads the developer panel when its keyboard shortcut is first pressed, or when it has stored changes to apply. */
export function DevTools() {
  const [wanted, setWanted] = useState(isWanted)
  const [opened, setOpened] = useState<string>()
  useEffect(() => {
    if (wanted) return
    const onKeyDown = (event: KeyboardEvent) => {
      const held = event.altKey && event.shiftKey && (event.metaKey || event.ctrlKey)
      if (!held || (event.code !== 'KeyD' && event.code !== 'KeyC')) return
      event.preventDefault()
      setOpened(event.code)
      setWanted(true)
    }
    window.addEventListener('keydown', onKeyDown, true)
    return () => window.removeEventListener('keydown', onKeyDown, true)
  }, [wanted])
  return wanted ? (
    <Suspense fallback={null}>
      <Panel first={opened} />
    </Suspense>
  ) : null
}
