import { useEffect, useState } from 'react'
import { detectImageType } from '../../../shared/media/detect-file-type.ts'
import type { ImageStore } from '../source/document-source.ts'

/**
 * Returns an object URL for a stored image or another stored file. The URL is released when the component no longer
 * needs it. Null if there is no `hash`, and until the file has been read.
 */
export function useBlobUrl(
  images: ImageStore | null,
  hash: string | undefined,
  mime?: string,
): string | null {
  const [url, setUrl] = useState<string | null>(null)
  useEffect(() => {
    if (!images || !hash) return
    let made: string | null = null
    let isGone = false
    images.get(hash).then(
      (bytes) => {
        if (!bytes || isGone) return
        const type = mime ?? detectImageType(bytes) ?? ''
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
  }, [images, hash, mime])
  return url
}
