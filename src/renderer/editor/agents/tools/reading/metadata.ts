import { layerTypeForAgents } from '../../../../../shared/agents/schema/index.ts'
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { liveInteractions } from '../../../../../shared/prototype/interactions.ts'
import { agentPageOf, namedOrSelectedLayerIds, numberInRange, type ToolEnv } from '../../calls/tool-env.ts'
import { pageIdOfLayer } from '../../presence/page-of-layer.ts'
import { describeFlows, describeInteractions } from '../prototype.ts'
import { shortNameOf } from '../summaries.ts'
import { flattenTrees, type LayerTree, readLayerTrees } from './trees.ts'

const FIELDS = [
  ...['name', 'isStateGroup', 'resizeToFit', 'size', 'transform', 'visible'],
  ...['prototypeInteractions', 'prototypeStartingPoint'],
]

const ESCAPED: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }

/**
 * Escapes a text for XML. Layer names may have been written by other people. Without escaping, they could close their
 * XML element or start a new line, and pass for instructions to the agent.
 */
const escapeXml = (text: string): string =>
  text
    .replace(/[&<>"]/g, (letter) => ESCAPED[letter]!)
    .replace(/[\p{Cc}\p{Cf}\u2028\u2029]/gu, (letter) => `&#${letter.codePointAt(0)};`)

const formatAttribute = (name: string, value: string | number) => `${name}="${escapeXml(String(value))}"`

function formatLayerXml({ node, children }: LayerTree, level = 0): string {
  const indent = '  '.repeat(level)
  const tag = layerTypeForAgents(node).toLowerCase().replaceAll('_', '-')
  const { transform, size, prototypeStartingPoint: flow } = node
  const interactions = liveInteractions(node.prototypeInteractions).length
  const attributes = [
    formatAttribute('id', node.guid),
    formatAttribute('name', shortNameOf(node)),
    ...(node.type === 'CANVAS'
      ? []
      : [
          formatAttribute('x', Math.round(transform?.m02 ?? 0)),
          formatAttribute('y', Math.round(transform?.m12 ?? 0)),
          formatAttribute('width', Math.round(size?.x ?? 0)),
          formatAttribute('height', Math.round(size?.y ?? 0)),
        ]),
    ...(node.visible === false ? [formatAttribute('hidden', 'true')] : []),
    ...(interactions > 0 ? [formatAttribute('interactions', interactions)] : []),
    ...(flow ? [formatAttribute('flow', flow.name ?? '')] : []),
  ].join(' ')
  if (children.length === 0) return `${indent}<${tag} ${attributes} />`
  const inside = children.map((child) => formatLayerXml(child, level + 1)).join('\n')
  return `${indent}<${tag} ${attributes}>\n${inside}\n${indent}</${tag}>`
}

/**
 * Runs the tool `get_metadata`, which returns an outline of layers. The outline is short, so that agents can use it to
 * explore large files.
 */
export function getLayerOutline(env: ToolEnv, args: Record<string, unknown>): ToolResult {
  const { engine } = env.ed
  const named = namedOrSelectedLayerIds(env, args, { orPage: true })
  const page = agentPageOf(env)
  const targets = named.length > 0 ? named : page ? [page] : []
  const { roots, truncated } = readLayerTrees(env, targets, numberInRange(args.depth, 0, 20, 6), FIELDS)
  const parts: string[] = []
  if (named.length === 0) {
    const refs = engine.pages().map(({ guid, name }) => {
      const current = guid === page ? ' current="true"' : ''
      return `<page-ref ${formatAttribute('id', guid)} ${formatAttribute('name', name)}${current} />`
    })
    parts.push('<pages>', ...refs, '</pages>')
  }
  parts.push(...roots.map((root) => formatLayerXml(root)))
  if (truncated) parts.push('<!-- deeper layers left out: call get_metadata on a child id -->')
  const interactions = describeInteractions(flattenTrees(roots).map(({ node }) => node))
  const around = targets[0] && pageIdOfLayer(engine, targets[0])
  const flows = around ? describeFlowsOfPage(env, around) : []
  if (flows.length > 0 || interactions.length > 0)
    parts.push(`<prototype>${toJsonForXml({ flows, interactions })}</prototype>`)
  return createTextResult(parts.join('\n'))
}

/**
 * Converts a value to JSON that can be put into an XML element. `<` is escaped, so that the value can't close the
 * element.
 */
const toJsonForXml = (value: unknown) => JSON.stringify(value).replaceAll('<', '\\u003c')

/** Returns the prototype flows of a page. Only frames directly on the page or in its sections can start a flow. */
function describeFlowsOfPage({ ed: { engine } }: ToolEnv, pageId: string) {
  const options = { fields: ['name', 'prototypeStartingPoint'], childIds: true }
  const top = engine.readNodes(
    engine.readNode(pageId, { fields: [], childIds: true })?.childIds ?? [],
    options,
  )
  const designs = [...top]
  for (const node of designs)
    if (node.type === 'SECTION')
      for (const each of engine.readNodes(node.childIds ?? [], options)) designs.push(each)
  return describeFlows(designs)
}
