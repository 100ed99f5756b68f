import { memo, useEffect, useRef, useState } from 'react'
import { tp } from '../../../../../shared/i18n/index.ts'
import { Icon, useT } from '../../../../design/index.ts'
import { AgentIcon } from './AgentIcon.tsx'
import { useTimeEachSecond } from './clock.ts'
import { ImageCard } from './ImageCard.tsx'
import { elapsedLabel } from './labels.ts'
import type { StepsSegment } from './segments.ts'
import { ToolRow } from './ToolRow.tsx'
import './steps.css'

/** How long each label stays visible while steps follow each other quickly, in ms. */
const MIN_LABEL_MS = 700

interface StepGroupProps {
  segment: StepsSegment
  /** When the answer began, in ms since 1970. */
  since: number
  who?: string | undefined
}

/**
 * Whether two groups of steps look the same. Group objects are created again with every word that arrives. With this
 * comparison, unchanged groups aren't rendered again.
 */
const looksSame = (a: StepGroupProps, b: StepGroupProps) => {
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

/**
 * A group of steps in an answer, with a heading that sums them up. If the steps have created an image, it is shown,
 * too.
 */
export const StepGroup = memo(function StepGroup({ segment, since, who }: StepGroupProps) {
  const t = useT()
  const [isOpen, setOpen] = useState(true)
  const { steps, image, active, label } = segment
  const hasSteps = steps.length > 0
  const hidesFailure = !isOpen && steps.some(({ state }) => state === 'error')
  const head = (
    <>
      {who ? <AgentIcon providerId={who} /> : <Icon name="24.agents" size={16} />}
      <ThrottledLabel label={label} hold={active} />
      {!active && steps.length > 1 && <small>{tp(steps.length, '· {n} step', '· {n} steps')}</small>}
      {active && <ElapsedTime since={since} />}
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
}, looksSame)

/**
 * Shows the label of the current step. While `hold` is true, each label stays long enough to be read, and labels that
 * were replaced in the meantime are skipped.
 */
function ThrottledLabel({ label, hold }: { label: string; hold: boolean }) {
  const [shown, setShown] = useState(label)
  const changed = useRef(performance.now())
  useEffect(() => {
    if (label === shown) return
    const show = () => {
      changed.current = performance.now()
      setShown(label)
    }
    const wait = hold ? changed.current + MIN_LABEL_MS - performance.now() : 0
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

/** The time since the answer began. It updates every second, but only while the page is visible. */
function ElapsedTime({ since }: { since: number }) {
  const text = elapsedLabel(since, useTimeEachSecond(true))
  return text && <time className="agent-elapsed">{text}</time>
}
