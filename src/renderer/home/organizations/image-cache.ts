/** Loads icons and thumbnails from the cloud service. Each image is loaded once and then kept in memory. */
import { useEffect, useState } from 'react'

type Load = (path: string) => Promise<string | null>

let load: Load | null = null
const loaded = new Map<string, string>()
const loading = new Map<string, Promise<string | null>>()
/** Maximum number of images to keep in memory. When there are more, the oldest one is removed. */
const MAX_IMAGES = 1000

export function setImageLoader(loader: Load): void {
  load = loader
}

export const loadedImage = (path: string | null | undefined): string | null =>
  !path ? null : path.startsWith('data:image/') ? path : (loaded.get(path) ?? null)

/** Returns an image, which is loaded if necessary. Returns null if that fails; the next call then tries again. */
export function loadImage(path: string | null | undefined): Promise<string | null> {
  const known = loadedImage(path)
  if (!path || known || !load) return Promise.resolve(known)
  const running = loading.get(path)
  if (running) return running
  const asked = load(path)
    .catch(() => null)
    .then((picture) => {
      loading.delete(path)
      if (picture) loaded.set(path, picture)
      if (loaded.size > MAX_IMAGES) loaded.delete(loaded.keys().next().value!)
      return picture
    })
  loading.set(path, asked)
  return asked
}

/** Returns an image as soon as it has been loaded, and null until then. */
export function useImage(path: string | null | undefined): string | null {
  const [, draw] = useState(0)
  const known = loadedImage(path)
  useEffect(() => {
    if (!path || known) return
    let isWanted = true
    void loadImage(path).then((picture) => picture && isWanted && draw((count) => count + 1))
    return () => {
      isWanted = false
    }
  }, [path, known])
  return known
}
