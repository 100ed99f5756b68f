import { useEffect, useState } from 'react'
import { sniffImage } from '../../../shared/media/sniff.ts'
import type { ImageStore } from '../source/contract.ts'

/** An address for a blob's bytes while somebody shows them; null until they are read, and without an id. */
export function useBlobUrl(images: ImageStore | null, id: string | undefined, mime?: string): string | null {
  const [url, setUrl] = useState<string | null>(null)
  useEffect(() => {
    if (!images || !id) return
    let made: string | null = null
    let isGone = false
    images.get(id).then(
      (bytes) => {
        if (!bytes || isGone) return
        const type = mime ?? sniffImage(bytes) ?? ''
        made = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type }))
        setUrl(made)
      },
      () => {},
    )
    return () => {
      isGone = true
      setUrl(null)
      if (made) URL.revokeObjectURL(made)
    }
  }, [images, id, mime])
  return url
}
