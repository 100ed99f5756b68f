/*
 * Chooses between two previews: a style or variable is drawn from its loaded node, and anything
 * else, or a node that isn't there yet, falls back to the general asset preview.
 */
import { useEffect, useState } from 'react'
import type { LibraryAsset } from '../../../shared/store/index.ts'
import { LibraryAssetPreview, PreviewBox, StyleOrVariablePreview } from '../components/asset-previews.tsx'
import { useEditor } from '../controller/hooks.ts'
import { librariesOf } from './library-index.ts'

/**
 * Previews an asset of a library in its latest version. Components show their thumbnail, styles and variables their
 * value.
 */
export function PublishedThumb({
  library,
  asset,
  size,
}: {
  library: string
  asset: LibraryAsset
  size: number
}) {
  const libraries = librariesOf(useEditor())
  // Starting with payloads that are already loaded avoids showing the fallback first.
  const [payloads, setPayloads] = useState(() => libraries.previews.get(library))
  const wanted = asset.kind === 'STYLE' || asset.kind === 'VARIABLE'
  useEffect(() => {
    if (!wanted) return
    let shown = true
    // A result that arrives after unmounting or a change of library is ignored.
    void libraries.loadPreviewNodes(library).then((found) => shown && setPayloads(found))
    return () => {
      shown = false
    }
  }, [libraries, library, wanted])
  const node = wanted && payloads?.get(asset.key)
  // Payloads are stored by asset key, so an id is first matched to a `guid` in the manifest.
  const find = (id: string) => {
    const named = libraries
      .get()
      .manifests.get(library)
      ?.assets.find(({ guid }) => guid === id)
    return named && payloads?.get(named.key)
  }
  if (!node) return <LibraryAssetPreview asset={asset} size={size} />
  return (
    <PreviewBox size={size}>
      <StyleOrVariablePreview kind={asset.kind} node={node} size={size} find={find} />
    </PreviewBox>
  )
}
