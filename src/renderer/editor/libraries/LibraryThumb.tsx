import { useEffect, useState } from 'react'
import type { LibraryVersion } from '../../../shared/store/index.ts'
import { Icon } from '../../design/index.ts'
import { PublishedThumbnail } from '../components/asset-previews.tsx'
import { useEditor } from '../controller/hooks.ts'
import { useLibraries } from './hooks.ts'
import { librariesOf } from './library-index.ts'

const isComponentKind = (kind: string) => kind === 'COMPONENT' || kind === 'COMPONENT_SET'

/** Returns the thumbnail that represents a library: that of its first component, or else of any other asset. */
const thumbnailOfLibrary = (manifest: LibraryVersion | null) => {
  const drawn = manifest?.assets.filter(({ thumbnail }) => thumbnail) ?? []
  return (drawn.find(({ kind }) => isComponentKind(kind)) ?? drawn[0])?.thumbnail
}

/** Shows a library's thumbnail, or an icon if it has none or can't be read. */
export function LibraryThumb({ library }: { library: string | null }) {
  const ed = useEditor()
  const [url, setUrl] = useState('')
  const version = useLibraries().manifests.get(library ?? '')?.version
  // Each published version may have another thumbnail.
  useEffect(() => {
    let wanted = true
    if (!library) setUrl('')
    else
      void librariesOf(ed)
        .manifest(library)
        .then((manifest) => {
          const picture = thumbnailOfLibrary(manifest)
          if (wanted) setUrl((picture && ed.source.libraries?.blobUrl(picture.sha1)) ?? '')
        })
    return () => {
      wanted = false
    }
  }, [ed, library, version])
  return url ? <PublishedThumbnail src={url} /> : <Icon name="24.library" />
}
