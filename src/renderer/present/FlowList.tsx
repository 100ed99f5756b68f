import { useMemo } from 'react'
import type { Engine } from '../../../engine/index.ts'
import { useT } from '../design/index.ts'

interface Props {
  engine: Engine
  page?: string
  /** Id of the layer at which the running prototype was started. The flow that starts there is highlighted. */
  current: string | null
  onChoose: (node: string) => void
}

interface Flow {
  id: string
  name: string
  description: string
  position: string
}

function listFlows(engine: Engine, pageId: string): Flow[] {
  const flows: Flow[] = []
  const look = (parent: string) => {
    const ids = engine.readNode(parent, { fields: [], childIds: true })?.childIds ?? []
    for (const node of engine.readNodes(ids, { fields: ['type', 'name', 'prototypeStartingPoint'] })) {
      if (!node) continue
      const { name, description = '', position = '' } = node.prototypeStartingPoint ?? {}
      if (name !== undefined)
        flows.push({ id: node.guid, name: name || (node.name ?? ''), description, position })
      if (node.type === 'SECTION') look(node.guid)
    }
  }
  look(pageId)
  return flows.sort((a, b) => (a.position < b.position ? -1 : a.position > b.position ? 1 : 0))
}

/**
 * Lists the page's flows, which are the starting points of its prototype. Clicking a flow starts the prototype there.
 */
export function FlowList({
  engine,
  page: pageId = engine.pages()[0]?.guid ?? '',
  current: currentFlowId,
  onChoose,
}: Props) {
  const t = useT()
  // read the flows again whenever the prototype is started elsewhere, because they may have been edited in the meantime
  const flows = useMemo(
    () => (currentFlowId === undefined ? [] : listFlows(engine, pageId)),
    [engine, pageId, currentFlowId],
  )
  return (
    <nav className="present-flows" aria-label={t('Flows')}>
      <h2>{t('Flows')}</h2>
      {flows.length === 0 && <p>{t('This page has no flows yet.')}</p>}
      {flows.map(({ id, name, description }) => (
        <button key={id} type="button" aria-current={id === currentFlowId} onClick={() => onChoose(id)}>
          <strong>{name}</strong>
          {description && <span>{description}</span>}
        </button>
      ))}
    </nav>
  )
}
