import type { CSSProperties } from 'react'
import type { TransitionAnimation, TransitionDirection } from '../../../../../shared/prototype/transitions.ts'
import './preview.css'

interface Props {
  animation: TransitionAnimation
  direction: TransitionDirection
  /** A CSS timing function, for example `ease-in`. */
  timing: string
  /** Duration of the transition, in seconds. */
  duration: number
}

/**
 * A small animation of two screens that shows the chosen transition. It plays after each change, and while the pointer
 * is over it.
 */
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
