import { createContext, type ReactNode, useContext } from 'react'
import type { Theme } from '../../shared/design/tokens.ts'

export interface GalleryContext {
  /** The text in the filter field. Only components whose name contains it are shown. */
  query: string
  /** The theme of the column in which the component is rendered. */
  theme: Theme
  /** Whether the URL contains `static=1`, which asks for a page without motion, for screenshots. */
  isStatic: boolean
}

const Context = createContext<GalleryContext>({ query: '', theme: 'light', isStatic: false })
export const GalleryProvider = Context.Provider
export const useGallery = (): GalleryContext => useContext(Context)

/** Shows a component's name and its samples, unless the filter excludes the name. */
export function ComponentSamples({
  name,
  note,
  children,
}: {
  name: string
  note?: string
  children: ReactNode
}) {
  const { query } = useGallery()
  if (query && !name.toLowerCase().includes(query.toLowerCase())) return null
  return (
    <section aria-label={name} data-gallery-component={name} className="gallery-component">
      <h2>{name}</h2>
      {note && <p>{note}</p>}
      {children}
    </section>
  )
}

/**
 * A sample with a caption. By default the caption is the part of `id` after the component's name: "hover" for
 * "Button/hover".
 */
export function SampleCell({
  id,
  label,
  width,
  children,
}: {
  id: string
  label?: string
  width?: number
  children: ReactNode
}) {
  return (
    <div data-gallery-id={id} className="gallery-cell" style={{ width }}>
      {children}
      <small>{label ?? id.split('/').slice(1).join(' · ')}</small>
    </div>
  )
}
