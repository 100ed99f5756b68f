import { useEffect, useMemo, useRef, useState } from 'react'
import type { EditorController } from '../../controller/controller.ts'
import { topLevelLayerOf } from '../../controller/geometry.ts'
import { useDocumentVersion } from '../../controller/hooks.ts'
import type { Paint } from '../../images/paints.ts'
import type { PaintField } from '../variables/field-bindings.ts'
import { writePaints } from './paint-edits.ts'

const PREVIEW_SIZE = 412

/** Renders the layer that a pattern repeats, as a data URL for the colour picker's preview. */
export function useLayerPreviewUrl(ed: EditorController, layerId: string | null): string | null {
  const version = useDocumentVersion()
  return useMemo(() => {
    if (!layerId || version < 0) return null
    try {
      const found = ed.engine.renderNodeThumbnailPixels({ node: layerId, maxSize: PREVIEW_SIZE })
      if (!found?.width || !found.height) return null
      const canvas = document.createElement('canvas')
      canvas.width = found.width
      canvas.height = found.height
      canvas.getContext('2d')?.putImageData(new ImageData(found.pixels, found.width, found.height), 0, 0)
      return canvas.toDataURL('image/png')
    } catch {
      return null
    }
  }, [ed, layerId, version])
}

/**
 * Returns the top-level layer at a point of the canvas, for use as a pattern. Returns null if it contains one of the
 * layers in `paintedLayerIds`, because a layer can't be painted with itself.
 */
function patternSourceAt(
  ed: EditorController,
  canvasX: number,
  canvasY: number,
  paintedLayerIds: readonly string[],
): string | null {
  const refused = new Set(paintedLayerIds.map((ref) => topLevelLayerOf(ed, ref)?.guid))
  for (const hit of ed.engine.hitTest(canvasX, canvasY)) {
    const top = topLevelLayerOf(ed, hit)?.guid
    if (top) return refused.has(top) ? null : top
  }
  return null
}

/**
 * Lets the user choose the layer that a pattern repeats. While `picking` is true, the next click on the canvas chooses
 * it.
 */
export function usePatternSourcePick(
  ed: EditorController,
  layerIds: readonly string[],
  field: PaintField | null,
  paintIndex: number,
  paints: readonly Paint[],
): [picking: boolean, setPicking: (on: boolean) => void] {
  const [picking, setPicking] = useState(false)
  const latest = useRef({ refs: layerIds, field, index: paintIndex, paints })
  latest.current = { refs: layerIds, field, index: paintIndex, paints }
  useEffect(() => {
    if (!picking) return
    const stop = new AbortController()
    const options = { capture: true, signal: stop.signal }
    window.addEventListener(
      'pointerdown',
      (event) => {
        const { canvas } = ed
        if (event.button !== 0 || !canvas || event.target !== canvas) return
        event.preventDefault()
        event.stopImmediatePropagation()
        setPicking(false)
        const box = canvas.getBoundingClientRect()
        const { refs, field, index, paints } = latest.current
        const source = patternSourceAt(ed, event.clientX - box.left, event.clientY - box.top, refs)
        if (!source || !field || !paints[index]) return
        const next = paints.map((paint, at) => (at === index ? { ...paint, sourceNodeId: source } : paint))
        writePaints(ed, refs, field, next, 'Pattern source')
      },
      options,
    )
    window.addEventListener(
      'keydown',
      (event) => {
        if (event.key !== 'Escape') return
        event.preventDefault()
        event.stopImmediatePropagation()
        setPicking(false)
      },
      options,
    )
    return () => stop.abort()
  }, [ed, picking])
  return [picking, setPicking]
}
