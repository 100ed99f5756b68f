import { createContext, type ReactNode, use } from 'react'
import { type Layers, type SectionLayers, useLayersOf } from './section-layers.ts'
import type { ShownFields } from './shown-fields.ts'

/** Passes the layers that a section shows to the components inside it. */
export const ShownLayers = createContext<SectionLayers | null>(null)

interface RowsProps {
  layers: SectionLayers
  shows: ShownFields
  children: (nodes: Layers) => ReactNode
}

const RowsOfLayers = ({ layers, shows, children }: RowsProps) => children(useLayersOf(layers, shows))

/**
 * Rows that read the layers of their section themselves. If a field changes that only these rows show, only they render
 * again, not the whole section.
 */
export function SectionRows(props: Omit<RowsProps, 'layers'>) {
  const layers = use(ShownLayers)
  return layers && <RowsOfLayers layers={layers} {...props} />
}
