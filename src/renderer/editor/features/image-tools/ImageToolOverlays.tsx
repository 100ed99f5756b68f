import { pageOf } from '../../components/read-components.ts'
import { useEditor, useStoreSlice } from '../../controller/hooks.ts'
import { imageToolsOf } from '../../image-tools/tools.ts'
import { ExpandImageHandles } from './ExpandImageHandles.tsx'
import { LassoOverlay } from './LassoOverlay.tsx'
import { overlayStyleForLayer, useLayerPositionVersion } from './layer-position.ts'
import './image-tools.css'

/**
 * What image tools show over the canvas: their progress on each image, the lasso, and the frame for expanding an image.
 */
export function ImageToolOverlays() {
  const tools = imageToolsOf(useEditor())
  const { busy, mode, target } = useStoreSlice(tools.state, (state) => state)
  if (busy)
    return (
      <div className="image-tools-layer" aria-hidden>
        {busy.ids.map((id) => (
          <ImageProgressOverlay key={id} id={id} progress={busy.progress} />
        ))}
      </div>
    )
  if (!target) return null
  if (mode === 'select-area') return <LassoOverlay tools={tools} target={target} />
  return mode === 'expand' ? <ExpandImageHandles tools={tools} target={target} /> : null
}

function ImageProgressOverlay({ id, progress }: { id: string; progress?: number }) {
  const ed = useEditor()
  useLayerPositionVersion()
  const size = ed.store.readNode(id)?.size
  // The user may have switched to another page in the meantime.
  if (!size || pageOf(ed, id)?.guid !== ed.store.page) return null
  return (
    <div className="image-tools-sweep" data-image-tool-sweep={id} style={overlayStyleForLayer(ed, id, size)}>
      {progress !== undefined && <div style={{ width: `${Math.round(progress * 100)}%` }} />}
    </div>
  )
}
