import type { ReactNode } from 'react'

/** A row of component samples, below a heading that says what they have in common. */
export const SampleRow = ({ title, children }: { title: string; children: ReactNode }) => (
  <div data-gallery-id={title} className="gallery-row">
    <h3>{title}</h3>
    <div>{children}</div>
  </div>
)
