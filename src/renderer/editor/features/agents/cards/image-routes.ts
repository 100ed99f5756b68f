import { useEffect, useState } from 'react'
import type { ImageRouteEntry } from '../../../../../shared/ai/images.ts'
import { getAiCalls } from '../../../../settings/ai/client.ts'

let loadingRoutes: Promise<ImageRouteEntry[]> | null = null
const NONE: readonly ImageRouteEntry[] = []

/**
 * Returns the services and models that can generate images, to show their names. They are loaded only once, because
 * they don't change while the page is open.
 */
export function useImageRoutes(): readonly ImageRouteEntry[] {
  const [routes, setRoutes] = useState(NONE)
  useEffect(() => {
    loadingRoutes ??= getAiCalls()?.imageRoutes() ?? null
    loadingRoutes?.then(setRoutes, () => {
      loadingRoutes = null
    })
  }, [])
  return routes
}
