import { useEffect, useState } from 'react'
import type { SearchHit } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'

/** The image of a design from the search index. Renders nothing until it is loaded. */
export function StoredThumbnail({ hit, className }: { hit: SearchHit; className?: string }) {
  const { fileKey, nodeId, version } = hit.doc
  const [address, setAddress] = useState<string | null>(null)
  // load the image again when `version` changes, because the design then looks different
  useEffect(() => {
    let made: string | null = null
    let gone = false
    getStoreClient()
      .search.thumb(fileKey, nodeId)
      .then(
        (png) => {
          if (gone || !png) return
          made = URL.createObjectURL(new Blob([png as Uint8Array<ArrayBuffer>], { type: 'image/png' }))
          setAddress(made)
        },
        () => {},
      )
    return () => {
      gone = true
      setAddress(null)
      if (made) URL.revokeObjectURL(made)
    }
  }, [fileKey, nodeId, version])
  return address ? <img className={className} src={address} alt="" draggable={false} /> : null
}
