/** Icons and thumbnails of the cloud, each asked for once for the page's life. */
import { useEffect, useState } from 'react'

type Load = (path: string) => Promise<string | null>

let load: Load | null = null
const loaded = new Map<string, string>()
const loading = new Map<string, Promise<string | null>>()
/** Pictures take room: the one that was asked for first goes first. */
const MOST = 1000

export function setIconLoader(loader: Load): void {
  load = loader
}

export const iconSrc = (path: string | null | undefined): string | null =>
  !path ? null : path.startsWith('data:image/') ? path : (loaded.get(path) ?? null)

/** What failed or gave nothing is asked for again the next time. */
export function loadIcon(path: string | null | undefined): Promise<string | null> {
  const known = iconSrc(path)
  if (!path || known || !load) return Promise.resolve(known)
  const running = loading.get(path)
  if (running) return running
  const asked = load(path)
    .catch(() => null)
    .then((picture) => {
      loading.delete(path)
      if (picture) loaded.set(path, picture)
      if (loaded.size > MOST) loaded.delete(loaded.keys().next().value!)
      return picture
    })
  loading.set(path, asked)
  return asked
}

/** The picture once it is there. */
export function useIconSrc(path: string | null | undefined): string | null {
  const [, draw] = useState(0)
  const known = iconSrc(path)
  useEffect(() => {
    if (!path || known) return
    let isWanted = true
    void loadIcon(path).then((picture) => picture && isWanted && draw((count) => count + 1))
    return () => {
      isWanted = false
    }
  }, [path, known])
  return known
}
