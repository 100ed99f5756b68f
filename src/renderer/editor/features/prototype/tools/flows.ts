/*
 * Sets and removes the flow starting point of a frame. Both tools resolve the layer that `nodeId`
 * names, check it, make one engine write within `env.write`, and then read the page again, so the
 * flows they return show the state after the write. Arguments are checked before the write, so a
 * bad one changes nothing.
 */
import { type NodeRecord, OK, type WrittenFields } from '../../../../../../engine/index.ts'
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { nextFlowName } from '../../../../../shared/prototype/interactions.ts'
import { isScreen } from '../../../../../shared/prototype/screens.ts'
import { keyAfter } from '../../../../../shared/schema/position-keys.ts'
import { rejectCall, type ToolEnv } from '../../../agents/calls/tool-env.ts'
import { describeFlows } from '../../../agents/tools/prototype.ts'
import { createDocumentLookup, requireSourceLayer } from './interactions.ts'

type Args = Readonly<Record<string, unknown>>

const readPageLayers = ({ ed }: ToolEnv, page: string): NodeRecord[] =>
  ed.engine.readNodes([page], { fields: ['name', 'prototypeStartingPoint'], subtree: true })

const flowsResult = (env: ToolEnv, page: string, id: string): ToolResult => ({
  ...createTextResult({ flows: describeFlows(readPageLayers(env, page)) }),
  touched: [id],
})

export function setFlowTool(env: ToolEnv, args: Args): ToolResult {
  const frame = requireSourceLayer(createDocumentLookup(env), args.nodeId)
  const page = frame.pageId
  // A layer without a page is refused here too, which lets the code below use `page` as a string.
  if (!page || !isScreen({ type: frame.type, isStateGroup: frame.isStateGroup } as never, frame.parentType))
    return rejectCall(
      `nodeId: "${frame.name}" is not a top-level frame — a flow starts on a frame directly on the page (or in a section).`,
    )
  const { name, description } = args
  // Only a missing name is accepted as "not given": null, '' and '  ' are all refused.
  if (name !== undefined && (typeof name !== 'string' || !name.trim()))
    rejectCall('name: a non-empty string.')
  if (description !== undefined && typeof description !== 'string') rejectCall('description: a string.')
  const called = typeof name === 'string' ? { name: name.trim() } : {}
  const nodes = readPageLayers(env, page)
  const known = nodes.find(({ guid }) => guid === frame.id)?.prototypeStartingPoint
  // Finds the greatest position key on the page by string comparison, whatever the order of the
  // layers. With the keys 'b' and 'a' the result is 'b', and `keyAfter` then puts a new flow
  // behind both.
  const last = nodes.reduce((position, { prototypeStartingPoint: flow }) => {
    const own = flow?.position ?? ''
    return own > position ? own : position
  }, '')
  const names = nodes.flatMap(({ prototypeStartingPoint: flow }) => flow?.name ?? [])
  // An existing flow keeps its position and each part that the arguments leave out, and an empty
  // description replaces the old one. For a new flow, `called` is spread after the generated name
  // so that a given name wins.
  const flow = known
    ? { ...known, ...called, ...(description !== undefined && { description }) }
    : {
        name: nextFlowName(names),
        ...called,
        ...(description ? { description } : {}),
        position: keyAfter(last),
      }
  env.write(known ? 'Rename flow' : 'Add starting point', () => {
    const status = env.ed.engine.setProps([frame.id], { prototypeStartingPoint: flow } as WrittenFields)
    if (status !== OK) rejectCall(`The engine refused the starting point (status ${status}).`)
  })
  return flowsResult(env, page, frame.id)
}

export function removeFlowTool(env: ToolEnv, args: Args): ToolResult {
  const { engine } = env.ed
  const { id, name, pageId } = requireSourceLayer(createDocumentLookup(env), args.nodeId)
  if (!pageId || !engine.readNode(id, { fields: ['prototypeStartingPoint'] })?.prototypeStartingPoint)
    return rejectCall(`"${name}" is not a flow starting point.`)
  env.write('Remove starting point', () => {
    // Null clears the field, whereas leaving the key out would change nothing.
    const status = engine.setProps([id], { prototypeStartingPoint: null } as unknown as WrittenFields)
    if (status !== OK) rejectCall(`The engine refused to remove the starting point (status ${status}).`)
  })
  return flowsResult(env, pageId, id)
}
