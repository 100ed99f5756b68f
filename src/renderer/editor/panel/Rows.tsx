import { createContext, type ReactNode, use } from 'react'
import type { Shows } from './looks.ts'
import { type Layers, type SectionLayers, useLayersOf } from './section-layers.ts'

/** The layers that the sections around show. */
export const ShownLayers = createContext<SectionLayers | null>(null)

interface RowsProps {
  layers: SectionLayers
  shows: Shows
  children: (nodes: Layers) => ReactNode
}

const Following = ({ layers, shows, children }: RowsProps) => children(useLayersOf(layers, shows))

/** Rows of a section with a list of layers of their own: a change that only they show leaves the rest alone. */
export function Rows(props: Omit<RowsProps, 'layers'>) {
  const layers = use(ShownLayers)
  return layers && <Following layers={layers} {...props} />
}
