import { memo, useEffect, useRef, useState } from 'react'
import { tp } from '../../../../../shared/i18n/index.ts'
import { Icon, useT } from '../../../../design/index.ts'
import { AgentMark } from './AgentMark.tsx'
import { useSeconds } from './clock.ts'
import { ImageCard } from './ImageCard.tsx'
import { elapsedLabel } from './labels.ts'
import type { StepsSegment } from './segments.ts'
import { ToolRow } from './ToolRow.tsx'
import './steps.css'

/** How long a label stands at least while one step follows the other, in ms. */
const HOLD_MS = 700

interface StepGroupProps {
  segment: StepsSegment
  /** The answer's beginning. */
  since: number
  who?: string | undefined
}

/** Segments are made anew with every word; most say what they said before. */
const isSame = (a: StepGroupProps, b: StepGroupProps) => {
  const [old, now] = [a.segment, b.segment]
  return (
    a.since === b.since &&
    a.who === b.who &&
    old.label === now.label &&
    old.active === now.active &&
    old.image === now.image &&
    old.steps.length === now.steps.length &&
    old.steps.every((step, i) => step === now.steps[i])
  )
}

/** Steps of an answer under the line that sums them up, or a picture with the steps that made it. */
export const StepGroup = memo(function StepGroup({ segment, since, who }: StepGroupProps) {
  const t = useT()
  const [isOpen, setOpen] = useState(true)
  const { steps, image, active, label } = segment
  const hasSteps = steps.length > 0
  const hidesFailure = !isOpen && steps.some(({ state }) => state === 'error')
  const head = (
    <>
      {who ? <AgentMark providerId={who} /> : <Icon name="24.agents" size={16} />}
      <HeldLabel label={label} hold={active} />
      {!active && steps.length > 1 && <small>{tp(steps.length, '· {n} step', '· {n} steps')}</small>}
      {active && <Elapsed since={since} />}
      {hidesFailure && <Icon name="16.warning" label={t('Failed')} />}
      {hasSteps && <Icon name={isOpen ? '16.chevron.down' : '16.chevron.right'} />}
    </>
  )
  return (
    <div className="agent-steps" data-active={active ? '' : undefined}>
      {(active || hasSteps || image?.state !== 'cancelled') &&
        (hasSteps ? (
          <button
            type="button"
            className="agent-steps-head"
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
          >
            {head}
          </button>
        ) : (
          <div className="agent-steps-head" role="status">
            {head}
          </div>
        ))}
      {image && <ImageCard image={image} />}
      {isOpen && hasSteps && (
        <div className="agent-steps-list">
          {steps.map((step) => (
            <ToolRow key={step.id} step={step} />
          ))}
        </div>
      )}
    </div>
  )
}, isSame)

/** While `hold` is on, each label is readable before the next one comes; those in between are left out. */
function HeldLabel({ label, hold }: { label: string; hold: boolean }) {
  const [shown, setShown] = useState(label)
  const changed = useRef(performance.now())
  useEffect(() => {
    if (label === shown) return
    const show = () => {
      changed.current = performance.now()
      setShown(label)
    }
    const wait = hold ? changed.current + HOLD_MS - performance.now() : 0
    if (wait <= 0) return show()
    const timer = setTimeout(show, wait)
    return () => clearTimeout(timer)
  }, [label, shown, hold])
  return (
    <span className="agent-steps-label" aria-live={hold ? 'polite' : undefined}>
      {hold ? shown : label}
    </span>
  )
}

/** Ticks only while it is seen. */
function Elapsed({ since }: { since: number }) {
  const text = elapsedLabel(since, useSeconds(true))
  return text && <time className="agent-elapsed">{text}</time>
}
