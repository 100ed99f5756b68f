import type { ReactNode } from 'react'

/** One line of a component's samples: what they have in common, and the samples. */
export const Row = ({ title, children }: { title: string; children: ReactNode }) => (
  <div data-gallery-id={title} className="gallery-row">
    <h3>{title}</h3>
    <div>{children}</div>
  </div>
)
