import type { ReactNode } from 'react'

/** One line of the gallery: what it shows, and the controls. */
export const Row = ({ title, children }: { title: string; children: ReactNode }) => (
  <div className="gallery-row">
    <h2>{title}</h2>
    <div>{children}</div>
  </div>
)
