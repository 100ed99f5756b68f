import { createContext, type ReactNode, useContext } from 'react'
import type { Theme } from '../../shared/design/tokens.ts'

export interface GalleryContext {
  /** What the filter holds. */
  query: string
  /** The theme of the column being drawn. */
  theme: Theme
  /** The page stands still, for pictures. */
  isStatic: boolean
}

const Context = createContext<GalleryContext>({ query: '', theme: 'light', isStatic: false })
export const GalleryProvider = Context.Provider
export const useGallery = (): GalleryContext => useContext(Context)

/** A component with its samples; the filter hides it by name. */
export function Comp({ name, note, children }: { name: string; note?: string; children: ReactNode }) {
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

/** A sample under its caption: what stands behind the component's name in its id. */
export function Cell({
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
