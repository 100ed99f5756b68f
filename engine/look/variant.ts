import type { Fields, Layer } from '../layer.ts'

let revision = 0

/**
 * The same layer with some values changed, for painting a part of it: one fill, its effects alone, a glance at
 * other settings. It is a layer of its own to every cache.
 */
export function variant(layer: Layer, fields: Partial<Fields>, children = layer.children): Layer {
  const rev = --revision
  return {
    id: layer.id,
    node: layer.node,
    holder: layer.holder,
    parent: layer.parent,
    children,
    rev,
    laid: layer.laid,
    get: (field) => (field in fields ? (fields as Fields)[field] : layer.get(field)),
  }
}
