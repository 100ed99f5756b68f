import type { Fields, Layer } from '../layer.ts'

let revision = 0

/**
 * Returns a layer with some values changed, to paint only a part of the original, for example a single fill or only its
 * effects. Caches treat it as a separate layer.
 */
export function layerWithFields(layer: Layer, fields: Partial<Fields>, children = layer.children): Layer {
  const rev = --revision
  return {
    id: layer.id,
    node: layer.node,
    containingInstance: layer.containingInstance,
    parent: layer.parent,
    children,
    rev,
    laid: layer.laid,
    get: (field) => (field in fields ? (fields as Fields)[field] : layer.get(field)),
  }
}
