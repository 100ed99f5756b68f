import { useEffect, useState } from 'react'
import type { ImageRouteEntry } from '../../../../../shared/ai/images.ts'
import { aiClient } from '../../../../settings/ai/client.ts'

let asked: Promise<ImageRouteEntry[]> | null = null
const NONE: readonly ImageRouteEntry[] = []

/** Who can make pictures, by names that don't change: the page asks once, however many cards name them. */
export function useImageRoutes(): readonly ImageRouteEntry[] {
  const [routes, setRoutes] = useState(NONE)
  useEffect(() => {
    asked ??= aiClient()?.imageRoutes() ?? null
    asked?.then(setRoutes, () => {
      asked = null
    })
  }, [])
  return routes
}
