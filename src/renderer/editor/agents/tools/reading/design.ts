/*
 * Builds the detailed description of layers that an agent needs to rebuild a design. It reads the
 * layer trees, then describes each layer recursively with its properties, variables, styles,
 * interactions and component data. Every description is also kept by layer id, so that code
 * snippets, which are looked up asynchronously at the end, can be added to objects already nested
 * in the result. Notes tell the agent when layers or texts were cut.
 */
import type { NodeRecord } from '../../../../../../engine/index.ts'
import { describeLayer } from '../../../../../shared/agents/schema/index.ts'
import { MAX_SHOWN_TEXT, MAX_SINGLE_SHOWN_TEXT } from '../../../../../shared/agents/schema/limits.ts'
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import {
  isComponent,
  isComponentSet,
  isInstance,
  isText,
} from '../../../../../shared/document/layer-kinds.ts'
import { layerToCss } from '../../../../../shared/look/layer-css.ts'
import {
  interactionsToReactions,
  readPrototypeSettings,
} from '../../../../../shared/prototype/reactions/index.ts'
import { namedOrSelectedLayerIds, numberInRange, type ToolEnv } from '../../calls/tool-env.ts'
import { describeComponentProperties, shortenLayerText } from '../summaries.ts'
import { findCodeSnippets } from './connect.ts'
import { flattenTrees, type LayerTree, readLayerTrees } from './trees.ts'
import { readVariableBindings, stylesById, variablesById } from './variables.ts'

/**
 * Maps the slot name shown to the agent to the layer field that holds the style reference.
 */
const STYLES = {
  fill: 'styleIdForFill',
  stroke: 'styleIdForStrokeFill',
  text: 'styleIdForText',
  effect: 'styleIdForEffect',
} as const

type Described = Record<string, unknown>

/** Runs the tool `get_design_context`, which describes the complete appearance and behaviour of layers. */
export async function getLayerDetails(env: ToolEnv, args: Record<string, unknown>): Promise<ToolResult> {
  const { engine } = env.ed
  const targets = namedOrSelectedLayerIds(env, args)
  const { roots, count, truncated } = readLayerTrees(env, targets, numberInRange(args.depth, 0, 20, 8))
  const names = variablesById(engine)
  const styles = stylesById(engine)
  const byId = new Map<string, Described>()

  // Returns false if nothing is bound, and spreading false into an object adds no key. A variable
  // that isn't in the list is shown by its id.
  const bindings = (ref: string) => {
    const bound = readVariableBindings(engine, ref).map(({ target, variable }) => [
      target,
      { id: variable, name: names.get(variable)?.name ?? variable },
    ])
    return bound.length > 0 && { boundVariables: Object.fromEntries(bound) }
  }
  const stylesOf = (node: NodeRecord) => {
    const used = Object.entries(STYLES).flatMap(([slot, field]) => {
      const ref = node[field]
      // A reference may hold a guid or only an asset key. The map is indexed by style id, so a key
      // that misses there is searched for among the styles' own keys.
      const id = ref?.guid ?? (ref as { assetRef?: { key?: string } } | undefined)?.assetRef?.key
      const style = id && (styles.get(id) ?? [...styles.values()].find(({ key }) => key === id))
      return style ? [[slot, { id: style.id, name: style.name }]] : []
    })
    return used.length > 0 && { styles: Object.fromEntries(used) }
  }
  // An agent that reads a single text probably needs all of it, so don't shorten it.
  const isAlone = roots.length === 1 && isText(roots[0]!.node.type)
  // Describes the layer itself and keeps the record of fully read texts in step with what this
  // answer shows. A text is told whole only if it is the single root and within the larger limit.
  const properties = (node: NodeRecord, parent: NodeRecord | null) => {
    const described = describeLayer(node, parent)
    const text = node.textData?.characters ?? ''
    if (!isAlone || text.length > MAX_SINGLE_SHOWN_TEXT) {
      // This answer may show the text cut, so it no longer counts as read in full.
      env.knownTexts?.readInFull.delete(text)
      return shortenLayerText(described)
    }
    if (text.length > MAX_SHOWN_TEXT) env.knownTexts?.add(text).readInFull.add(text)
    return described
  }
  const describe = ({ node, children }: LayerTree, parent: NodeRecord | null): Described => {
    const hasInfo = isInstance(node) || isComponent(node) || isComponentSet(node)
    const info = hasInfo ? engine.componentInfo(node.guid) : null
    const reactions = interactionsToReactions(node.prototypeInteractions)
    const settings = readPrototypeSettings(node)
    // Later spreads win if two parts use the same key. An instance names its main component, while
    // other layers list the component properties they define.
    const described: Described = {
      ...properties(node, parent),
      ...bindings(node.guid),
      ...stylesOf(node),
      ...(reactions.length > 0 && { reactions }),
      ...(Object.keys(settings).length > 0 && { prototype: settings }),
      ...(isInstance(node) && info?.main && { component: info.main.name }),
      ...(isInstance(node) ? {} : describeComponentProperties(info)),
    }
    byId.set(node.guid, described)
    // Children that weren't read are reported as a number: at depth 0, a frame with three layers
    // gets childCount 3 and no children.
    if (children.length > 0) described.children = children.map((child) => describe(child, node))
    else if (node.childIds?.length) described.childCount = node.childIds.length
    return described
  }
  // The parents of the roots lie outside the trees, but the description and the CSS depend on
  // them. They are read in one call, without duplicates; a root with no parent adds nothing.
  const around = new Map(
    engine
      .readNodes([...new Set(roots.flatMap(({ node }) => node.parentIndex?.guid ?? []))])
      .map((node) => [node.guid, node]),
  )
  const nodes = roots.map((root) => {
    const parent = around.get(root.node.parentIndex?.guid ?? '') ?? null
    const described = describe(root, parent)
    // Only roots get CSS, not the layers inside them, and pages get none.
    if (root.node.type !== 'CANVAS') described.css = layerToCss(root.node as never, parent as never)
    return described
  })
  // The list has each layer before its children, so outer components come before nested ones under
  // the snippet limit.
  const connected = flattenTrees(roots).flatMap(({ node }) =>
    isInstance(node) || isComponent(node) ? [node.guid] : [],
  )
  // Changes the descriptions in place, which also changes the result because it holds the same
  // objects. A null lookup simply adds nothing.
  for (const [id, codeConnect] of (await findCodeSnippets(env, connected)) ?? [])
    Object.assign(byId.get(id)!, { codeConnect })
  const notes = [
    ...(truncated ? ['Deeper or further layers were left out: call get_design_context on a child id.'] : []),
    ...([...byId.values()].some(({ textLength }) => textLength !== undefined)
      ? [
          `Long texts are cut: textLength says how many characters they have. get_design_context with the id of such a text alone tells all of it, up to ${MAX_SINGLE_SHOWN_TEXT} characters.`,
        ]
      : []),
  ]
  return createTextResult({ nodes, layers: count, ...(notes.length > 0 && { note: notes.join(' ') }) })
}
