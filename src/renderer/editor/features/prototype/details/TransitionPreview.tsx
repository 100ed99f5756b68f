import type { CSSProperties } from 'react'
import type { Animation, Direction } from '../../../../../shared/prototype/transitions.ts'
import './preview.css'

interface Props {
  animation: Animation
  direction: Direction
  /** A CSS timing function. */
  timing: string
  /** In seconds. */
  duration: number
}

/** A small screen that gives way to the next one as the chosen transition does: once, and whenever one points at it. */
export const TransitionPreview = ({ animation, direction, timing, duration }: Props) => (
  <div
    aria-hidden="true"
    className="transition-preview"
    data-animation={animation}
    data-direction={direction}
    style={{ '--timing': timing, '--duration': `${duration}s` } as CSSProperties}
  >
    <div key={`${animation} ${direction} ${timing} ${duration}`} className="transition-screen">
      <span className="transition-before" />
      <span className="transition-after">
        <i />
        <i />
        <i />
      </span>
    </div>
  </div>
)
