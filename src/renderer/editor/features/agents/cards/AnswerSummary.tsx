/*
 * Condenses a chat into a foldable dock: a heading, phases, a progress bar and a row for each
 * task. The outer component computes the progress from the chat and the pending consents, and
 * passes the memoized view an object whose identity changes only when its content does. The view
 * adds what the progress lacks, such as agent names, icons and the current time, and hands these
 * to the rows. Stopping a task goes through the manager's API, while revealing one goes back to
 * the parent.
 */
import { memo, type RefObject, useMemo, useRef, useState } from 'react'
import type { AgentChat } from '../../../../../shared/agents/chats.ts'
import { managerNameOf } from '../../../../../shared/agents/manager-settings.ts'
import { tp } from '../../../../../shared/i18n/index.ts'
import { useLocale } from '../../../../boot/locale.ts'
import { Icon, IconButton, Spinner, useT } from '../../../../design/index.ts'
import { useAgents, useAgentsState } from '../agents-context.ts'
import { AgentIcon } from '../steps/AgentIcon.tsx'
import { useTimeEachSecond } from '../steps/clock.ts'
import { computeProgress, type ProgressRow, type RunProgress } from '../steps/progress.ts'
import { agentAndModelText } from './agent-and-model.ts'
import { useImageRoutes } from './image-routes.ts'
import { durationBetween, summaryHeading } from './summary-heading.ts'
import './dock.css'

const MAX_AGENT_ICONS = 4

export interface AnswerSummaryProps {
  chat: AgentChat
  running: boolean
  /** Scrolls to the card of a task and opens it. */
  onReveal: (taskId: string) => void
}

/**
 * Shows a summary of the last answer in a chat, and of the agents working on it, between the messages and the text
 * field.
 */
export function AnswerSummary({ chat, running, onReveal }: AnswerSummaryProps) {
  const { studio } = useAgents()
  const consents = useAgentsState((state) => state.consents)
  const locale = useLocale()
  // computed again after a change of language, because it contains translated labels
  const progress = useMemo(
    () => computeProgress(chat, { running, consents, ...(studio && { cardOpen: studio.isCardOpen }) }),
    [chat, running, consents, studio, locale],
  )
  // an answer arrives word by word, but few words change its summary; keep the old object if nothing has changed, so
  // that the summary isn't rendered again
  const kept = useRef(progress)
  // Compared by content, because each recalculation may build a new object even if its values are
  // equal. The ref is written during rendering so that the line that returns the view already uses
  // the right object.
  if (JSON.stringify(kept.current) !== JSON.stringify(progress)) kept.current = progress
  // The ref object stays the same across renders, so a parent that passes a new function each time
  // doesn't defeat the view's `memo`. The rows read `current` only when clicked and so get the
  // latest function.
  const reveal = useRef(onReveal)
  reveal.current = onReveal
  return kept.current ? <SummaryView tasks={chat.tasks} progress={kept.current} reveal={reveal} /> : null
}

interface SummaryViewProps {
  tasks: AgentChat['tasks']
  progress: RunProgress
  reveal: RefObject<AnswerSummaryProps['onReveal']>
}

const SummaryView = memo(function Dock({ tasks, progress, reveal }: SummaryViewProps) {
  // Called only for its subscription: `memo` would otherwise keep texts in the old language when
  // the props stay the same.
  useLocale()
  const agents = useAgents()
  const providers = useAgentsState((state) => state.providers)
  const images = useImageRoutes()
  const { live, manager, rows, label, phases } = progress
  const now = useTimeEachSecond(live)
  // Ties the user's choice to one message in one phase. If the dock is folded during a run, that
  // choice has the key of the live phase. When the run ends the key changes, and the default
  // applies again: open while live, folded afterwards.
  const key = `${progress.messageId}:${live}`
  const [toggled, setToggled] = useState<{ key: string; open: boolean } | null>(null)
  const isOpen = toggled?.key === key ? toggled.open : live
  const name = manager ? managerNameOf(agents.managerSettings()) : label || 'Agent'
  // Progress without a provider id is matched by its label. If that fails too, the id stays
  // undefined and a general icon is used.
  const providerId = progress.providerId ?? providers.find((one) => one.label === label)?.id
  // The provider recorded in the row wins over the one derived from the task. An id that isn't in
  // the list of providers is shown as it is, and a row with neither id nor task gets an empty
  // text.
  const agentOf = ({ taskId, providerId: id }: ProgressRow) => {
    const task = tasks?.find((one) => one.id === taskId)
    if (id) return providers.find((one) => one.id === id)?.label ?? id
    return task ? agentAndModelText(task, providers, images, name) : ''
  }
  // Only the first live row gives its agent to the heading, even if several tasks run at once.
  const working = rows.find((row) => row.live)
  const { title, rest } = summaryHeading(progress, name, working ? agentOf(working) : '')
  return (
    <section className="agent-dock">
      <button
        type="button"
        className="agent-dock-head"
        aria-expanded={isOpen}
        onClick={() => setToggled({ key, open: !isOpen })}
      >
        <span className="agent-dock-marks">
          {agentIconKeys(progress, providerId).map((mark) => (
            <TaskIcon key={mark} mark={mark} />
          ))}
        </span>
        <span className="agent-dock-line">
          <strong>{title}</strong>
          {rest && <small>{rest}</small>}
        </span>
        <Icon name={isOpen ? '16.chevron.down' : '16.chevron.up'} />
      </button>
      {isOpen && (
        <>
          <ol className="agent-phases">
            {phases.map((phase) => (
              <li key={phase.label} data-state={phase.state}>
                {phase.state === 'done' && <Icon name="16.check" size={12} />}
                {phase.label}
              </li>
            ))}
          </ol>
          <RunProgressBar progress={progress} />
          {rows.map((row) => (
            <TaskRow
              key={row.taskId}
              r={row}
              agent={agentOf(row)}
              now={now}
              onStop={() => agents.studio?.stopTask(row.taskId)}
              onReveal={() => reveal.current(row.taskId)}
            />
          ))}
        </>
      )}
    </section>
  )
})

const IMAGE = 'image'
const MANAGER = 'manager'
/**
 * The kind is checked first, so an image task gets the image icon even if it has a provider. Tasks
 * without a provider count as the manager's.
 */
const agentIconKey = ({ kind, providerId }: ProgressRow) =>
  kind === 'image' ? IMAGE : (providerId ?? MANAGER)
const TaskIcon = ({ mark }: { mark: string }) =>
  mark === IMAGE ? <Icon name="16.image" /> : <AgentIcon providerId={mark} manager={mark === MANAGER} />

/**
 * Returns at least one mark and no duplicates, which matters because the marks are also React
 * keys. Under a manager, two image tasks, one task with a provider and one without give three
 * marks: image, that provider and manager. A manager without tasks yet gets its own mark.
 */
function agentIconKeys({ manager, rows }: RunProgress, providerId: string | undefined): string[] {
  const marks = manager ? rows.map(agentIconKey) : providerId ? [providerId] : ['agent']
  return marks.length > 0 ? [...new Set(marks)].slice(0, MAX_AGENT_ICONS) : [MANAGER]
}

function RunProgressBar({ progress }: { progress: RunProgress }) {
  const t = useT()
  // `pct` is null while the share of finished work isn't known. The bar then has no width, value
  // or percentage and is marked as moving instead. The count reads like "2/5 tasks" only if the
  // total is known; otherwise it shows the steps done.
  const { done, total, unit, pct } = progress
  return (
    <div className="agent-count">
      <span>
        {unit === 'tasks' && total !== null
          ? t('{done}/{total} tasks', { done, total })
          : tp(done, '{n} step', '{n} steps')}
      </span>
      <span
        className="agent-bar"
        role="progressbar"
        aria-label={t('Progress')}
        aria-valuenow={pct ?? undefined}
        data-moving={pct === null ? '' : undefined}
      >
        <i style={{ width: pct === null ? undefined : `${pct}%` }} />
      </span>
      {pct !== null && <span>{t('{pct}%', { pct })}</span>}
    </div>
  )
}

interface TaskRowProps {
  r: ProgressRow
  agent: string
  now: number
  onStop: () => void
  onReveal: () => void
}

/**
 * Covers the states that remain once waiting, queued and running rows have been handled, so a new
 * state needs an entry here or a branch in the row.
 */
const STATE_ICON = { done: '16.check', failed: '16.warning', stopped: '16.close' } as const

/** A task that the manager gave to an agent. Clicking the row shows the task's card. */
function TaskRow({ r, agent, now, onStop, onReveal }: TaskRowProps) {
  const t = useT()
  const { state, startedAt, endedAt } = r
  // A queued task has no time yet. A running one is measured up to `now`, so its time grows with
  // each tick, and an ended one stops at `endedAt`.
  const time =
    state === 'queued' ? '' : durationBetween(startedAt, state === 'running' ? now : (endedAt ?? now))
  return (
    <div className="agent-dock-row">
      <div
        role="button"
        tabIndex={0}
        onClick={onReveal}
        onKeyDown={(event) => {
          // A `div` with the role of a button doesn't react to keys by itself. Other keys pass
          // through untouched. For these two, the default is prevented so that Space doesn't
          // scroll, and handlers further up don't see the key.
          if (event.key !== 'Enter' && event.key !== ' ') return
          event.preventDefault()
          event.stopPropagation()
          onReveal()
        }}
      >
        <div>
          <TaskIcon mark={agentIconKey(r)} />
          <span className="agent-chip-name">{r.title}</span>
          {time && <time>{time}</time>}
          {r.waiting ? (
            <Icon name="16.warning" />
          ) : state === 'queued' || state === 'running' ? (
            <Spinner />
          ) : (
            <Icon name={STATE_ICON[state]} />
          )}
        </div>
        <small data-asks={r.waiting ? '' : undefined}>
          {agent} · {r.step} · {tp(r.steps, '{n} step', '{n} steps')}
        </small>
      </div>
      {r.live && <IconButton icon="24.stop" label={t('Stop')} onClick={onStop} />}
    </div>
  )
}
