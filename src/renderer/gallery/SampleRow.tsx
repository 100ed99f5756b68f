import type { ReactNode } from 'react'

/** A row of related component samples, below a heading. */
export const SampleRow = ({ title, children }: { title: string; children: ReactNode }) => (
  <div data-gallery-id={title} className="gallery-row">
    <h3>{title}</h3>
    <div>{children}</div>
  </div>
)
