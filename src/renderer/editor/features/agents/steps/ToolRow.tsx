/*
 * Renders one tool step in one of two forms: a button that opens and closes the error text, or a
 * plain line with an icon, a label and an optional detail. The texts come from `labels.ts`, so
 * this component only chooses among them by the step's state.
 */
import { useState } from 'react'
import { toReadableError } from '../../../../../shared/ai/errors.ts'
import { Icon, Spinner, tooltipProps } from '../../../../design/index.ts'
import { finishedToolLabel, runningToolLabel, stepDetail } from './labels.ts'
import type { ToolPart } from './segments.ts'

const MAX_TOOLTIP_LENGTH = 300

/** A step of an answer, which is one use of a tool. If it failed, clicking it shows the error. */
export function ToolRow({ step }: { step: ToolPart }) {
  // Has to stay above the early return below, because a step can change from running to failed
  // between renders and hooks must run in the same order.
  const [isOpen, setOpen] = useState(false)
  const { name, state, summary } = step
  // A failure without a summary has nothing to open, so it falls through to the plain row with a
  // warning icon.
  if (state === 'error' && summary)
    return (
      <div className="agent-step-failed">
        <button type="button" className="agent-step" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          <Icon name="16.warning" />
          <span>{finishedToolLabel(name)}</span>
          <Icon name={isOpen ? '16.chevron.down' : '16.chevron.right'} />
        </button>
        {isOpen && <pre className="agent-step-error">{toReadableError(summary)}</pre>}
      </div>
    )
  const detail = state === 'running' ? '' : stepDetail(name, summary)
  return (
    <div className="agent-step" {...tooltipProps(summary?.slice(0, MAX_TOOLTIP_LENGTH))}>
      {state === 'running' ? <Spinner /> : <Icon name={state === 'error' ? '16.warning' : '16.check'} />}
      <span>{state === 'running' ? runningToolLabel(name) : finishedToolLabel(name)}</span>
      {detail && <small>{detail}</small>}
    </div>
  )
}
