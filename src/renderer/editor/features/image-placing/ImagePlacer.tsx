import { useEffect, useRef, useState } from 'react'
import { useT } from '../../../design/index.ts'
import { useEditor, useImageUrl, useUi } from '../../controller/hooks.ts'
import { frameForDropAt, placeImages } from '../../controller/place-layers.ts'
import type { ImportedImage } from '../../images/import-media.ts'
import { replaceImageAt } from '../../social/templates/fill-posts.ts'
import { boxWithAspectRatio, DRAG_THRESHOLD, type PlacingBox } from './box.ts'
import { usePlacementUndoTracker } from './undone-images.ts'
import './image-placing.css'

interface Point {
  x: number
  y: number
}
/** Minimum width of the box that the user drags for an image, in px. A drag with a narrower box counts as a click. */
const MIN_BOX_WIDTH = 2

/**
 * Lets the user place imported images on the canvas one by one. A click places the next image, and a drag also sets its
 * size.
 */
export function ImagePlacer() {
  const queue = useUi((ui) => ui.placingImages) as ImportedImage[] | null
  const [image] = queue ?? []
  return image && queue ? <ImagePlacementOverlay image={image} queue={queue} /> : null
}

function ImagePlacementOverlay({ image, queue }: { image: ImportedImage; queue: readonly ImportedImage[] }) {
  const t = useT()
  const ed = useEditor()
  // Show a thumbnail, because a large photo couldn't follow the pointer smoothly.
  const url = useImageUrl((image.thumbnail ?? image).hash)
  const area = useRef<HTMLDivElement>(null)
  const press = useRef<Point | null>(null)
  const [pointer, setPointer] = useState<Point | null>(null)
  const [box, setBox] = useState<PlacingBox | null>(null)
  const putDown = usePlacementUndoTracker(queue)
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return
      event.preventDefault()
      event.stopImmediatePropagation()
      ed.ui.set({ placingImages: null })
    }
    // Forward the wheel to the canvas, so that the user can move to the right position.
    const onWheel = (event: WheelEvent) => {
      event.preventDefault()
      ed.canvas?.dispatchEvent(new WheelEvent('wheel', event))
    }
    const { current } = area
    window.addEventListener('keydown', onKeyDown, { capture: true })
    current?.addEventListener('wheel', onWheel, { passive: false })
    return () => {
      window.removeEventListener('keydown', onKeyDown, { capture: true })
      current?.removeEventListener('wheel', onWheel)
    }
  }, [ed])

  const pointOf = (event: React.PointerEvent): Point => {
    const rect = area.current?.getBoundingClientRect()
    return { x: event.clientX - (rect?.left ?? 0), y: event.clientY - (rect?.top ?? 0) }
  }
  const move = (event: React.PointerEvent) => {
    const at = pointOf(event)
    setPointer(at)
    const from = press.current
    if (!from || (!box && Math.hypot(at.x - from.x, at.y - from.y) < DRAG_THRESHOLD)) return
    setBox(boxWithAspectRatio(from, at, image))
  }
  const release = (event: React.PointerEvent) => {
    const from = press.current
    if (!from) return
    press.current = null
    const at = pointOf(event)
    const { zoom } = ed.engine.getCamera()
    // After a quick drag, `box` is outdated, so calculate it again.
    const isDrawn = box || Math.hypot(at.x - from.x, at.y - from.y) >= DRAG_THRESHOLD
    const drawn = isDrawn && boxWithAspectRatio(from, at, image)
    let layer: string | null
    if (drawn && drawn.width >= MIN_BOX_WIDTH) {
      // If a drag starts next to the corner of a frame, the image goes into the frame towards which the user drags.
      const start = { x: from.x + Math.sign(at.x - from.x), y: from.y + Math.sign(at.y - from.y) }
      const middle = { x: drawn.x + drawn.width / 2, y: drawn.y + drawn.height / 2 }
      layer = null
      placeImages(
        ed,
        [image],
        drawn,
        {
          x: Math.max(1, Math.round(drawn.width / zoom)),
          y: Math.max(1, Math.round(drawn.height / zoom)),
        },
        frameForDropAt(ed, start.x, start.y) ? start : middle,
      )
    } else {
      layer = replaceImageAt(ed, at, image)
      if (!layer) placeImages(ed, [image], at)
    }
    setBox(null)
    const rest = queue.slice(1)
    putDown(image, layer ?? ed.selection[0])
    ed.ui.set({ placingImages: rest.length > 0 ? rest : null })
    if (rest.length === 0) ed.focusCanvas()
  }
  return (
    <div
      ref={area}
      role="application"
      aria-label={t('Place image')}
      className="image-placer"
      onPointerDown={(event) => {
        if (event.button !== 0) return
        event.currentTarget.setPointerCapture(event.pointerId)
        press.current = pointOf(event)
      }}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={() => {
        press.current = null
        setBox(null)
      }}
      onPointerLeave={() => setPointer(null)}
    >
      {box && (
        <span
          className="image-placer-box"
          style={{ left: box.x, top: box.y, width: box.width, height: box.height }}
        >
          {url && <img src={url} alt="" />}
        </span>
      )}
      {pointer && !box && (
        <span className="image-placer-thumb" style={{ left: pointer.x + 12, top: pointer.y + 12 }}>
          {url && <img src={url} alt="" />}
          {queue.length > 1 && <b>{queue.length}</b>}
        </span>
      )}
    </div>
  )
}
