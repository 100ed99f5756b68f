/*
 * Shows the tasks given to other agents as cards that fold out. A card combines its task with live
 * agent state, such as the providers and the open permission requests, and lists the worker's tool
 * steps. Once the task is over, its prompt can be edited and run again through studio.restartTask.
 * A card unfolds when REVEAL_TASK_EVENT is raised on its element.
 */
import { useEffect, useRef, useState } from 'react'
import type { StudioTask } from '../../../../../shared/agents/chats.ts'
import { managerNameOf } from '../../../../../shared/agents/manager-settings.ts'
import { Button, Icon, ignoreDoubleClick, Spinner, TextArea, useT } from '../../../../design/index.ts'
import { useAgents, useAgentsState } from '../agents-context.ts'
import { AnswerChangesRow } from '../chat/Changes.tsx'
import { currentStepLabel, toolStepsOf } from '../steps/progress.ts'
import { ToolRow } from '../steps/ToolRow.tsx'
import { agentAndModelText } from './agent-and-model.ts'
import { useImageRoutes } from './image-routes.ts'
import './cards.css'

/** The name of the event that tells a task card to open. */
export const REVEAL_TASK_EVENT = 'mirelo:reveal-task'

/** The tasks that the manager gave to other agents as part of an answer. */
export function AnswerTasks({ answerId }: { answerId: string }) {
  // Looks just in the current chat. The result is undefined if that chat isn't found or has no
  // tasks, and then nothing is rendered.
  const tasks = useAgentsState(({ chats, current }) => chats.find(({ id }) => id === current)?.tasks)
  return tasks
    ?.filter(({ messageId }) => messageId === answerId)
    .map((task) => <TaskCard key={task.id} task={task} />)
}

export function TaskCard({ task }: { task: StudioTask }) {
  const t = useT()
  const agents = useAgents()
  const { studio } = agents
  const providers = useAgentsState((state) => state.providers)
  const images = useImageRoutes()
  const waits = useAgentsState(({ consents }) =>
    consents.some(({ turnId }) => turnId === task.worker?.turnId),
  )
  // The browser keeps the open state of the details element. No open prop is set, so the reveal
  // listener changes the element directly and the user can still fold it.
  const card = useRef<HTMLDetailsElement>(null)
  // The prompt is copied at the first render only, so updates of a running task don't overwrite
  // what the user types.
  const [prompt, setPrompt] = useState(task.prompt ?? '')
  const [problem, setProblem] = useState<string | null>(null)
  useEffect(() => {
    const element = card.current
    const open = () => {
      if (element) element.open = true
    }
    element?.addEventListener(REVEAL_TASK_EVENT, open)
    return () => element?.removeEventListener(REVEAL_TASK_EVENT, open)
  }, [])

  const { id, title, state, summary, error } = task
  const steps = toolStepsOf(task.worker?.parts ?? [])
  // Any state other than these two counts as over. Those that are neither done nor failed get the
  // close icon.
  const isOver = state !== 'queued' && state !== 'running'
  // A value that restartTask resolves with is shown as the problem. Null or undefined clears the
  // message of an earlier attempt.
  const again = async () => setProblem((await studio?.restartTask(id, prompt)) ?? null)
  return (
    <details ref={card} className="agent-card agent-task" data-task={id}>
      <summary>
        {isOver ? (
          <Icon name={state === 'done' ? '16.check' : state === 'failed' ? '16.warning' : '16.close'} />
        ) : (
          <Spinner />
        )}
        <span>
          <strong>{title}</strong>
          <small>{agentAndModelText(task, providers, images, managerNameOf(agents.managerSettings()))}</small>
          <small>{currentStepLabel(task, waits)}</small>
        </span>
        <Icon name="16.chevron.right" />
      </summary>
      {steps.length > 0 && (
        <div className="agent-steps-list">
          {steps.map((step) => (
            <ToolRow key={step.id} step={step} />
          ))}
        </div>
      )}
      {summary && <p>{summary}</p>}
      {error && <p role="alert">{error}</p>}
      {isOver && task.worker?.changes && (
        <AnswerChangesRow turnId={task.worker.turnId} changes={task.worker.changes} />
      )}
      {isOver && studio && task.prompt !== undefined && (
        <div className="agent-own">
          <TextArea label={t('What to do')} minRows={2} maxRows={8} value={prompt} onChange={setPrompt} />
          <Button disabled={!prompt.trim()} onClick={ignoreDoubleClick(() => void again())}>
            {t('Run again')}
          </Button>
          {problem && <p role="alert">{problem}</p>}
        </div>
      )}
    </details>
  )
}
