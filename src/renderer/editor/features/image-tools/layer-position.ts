import { useMemo, useSyncExternalStore } from 'react'
import {
  invert,
  type Matrix,
  multiply,
  type Point,
  transformPoint,
} from '../../../../shared/geometry/matrix.ts'
import type { EditorController } from '../../controller/controller.ts'
import { layerToPageTransform } from '../../controller/geometry.ts'
import { createTopicsVersionSource, useEditor } from '../../controller/hooks.ts'

/** Returns the transform from a layer's own coordinates to those of the canvas, in CSS pixels. */
export function layerToScreenTransform(ed: Pick<EditorController, 'store'>, id: string): Matrix {
  const { x, y, zoom } = ed.store.camera
  return multiply({ m00: zoom, m01: 0, m02: x, m10: 0, m11: zoom, m12: y }, layerToPageTransform(ed, id))
}

export const screenToLayer = (ed: Pick<EditorController, 'store'>, id: string, { x, y }: Point): Point =>
  transformPoint(invert(layerToScreenTransform(ed, id)), x, y)

/**
 * Returns the CSS properties that place an element over a layer, with the layer's rotation and skew. The element is as
 * large as the layer times the zoom.
 */
export function overlayStyleForLayer(ed: Pick<EditorController, 'store'>, layerId: string, layerSize: Point) {
  const { zoom } = ed.store.camera
  const { m00, m01, m02, m10, m11, m12 } = layerToScreenTransform(ed, layerId)
  const matrix = [m00 / zoom, m10 / zoom, m01 / zoom, m11 / zoom, m02, m12]
  return { width: layerSize.x * zoom, height: layerSize.y * zoom, transform: `matrix(${matrix.join(', ')})` }
}

/** Renders the component again whenever layers may have moved on the screen. */
export function useLayerPositionVersion(): number {
  const { store } = useEditor()
  const { subscribe, get } = useMemo(
    () => createTopicsVersionSource(store, ['camera', 'page', 'selection', 'structure']),
    [store],
  )
  return useSyncExternalStore(subscribe, get)
}
