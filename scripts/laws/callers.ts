import { random } from '../../engine/fixture.ts'
import type { NodeRecord } from '../../engine/index.ts'
import { Dice } from '../../engine/paint/random-tests/layers.ts'
import { createTestAgent } from '../../src/renderer/editor/agents/tools/fixture.ts'
import type { EditorController } from '../../src/renderer/editor/controller/controller.ts'
import {
  fieldsForCorner,
  fieldsWithChangedRadii,
} from '../../src/renderer/editor/panel/appearance/corners.ts'
import { toPaddingFields } from '../../src/renderer/editor/panel/layout/padding.ts'
import {
  applySizing,
  canFill,
  canSetSize,
  resizeLayer,
} from '../../src/renderer/editor/panel/layout/resize.ts'
import { isMirrored, transformAfterMoveTo } from '../../src/renderer/editor/panel/position/layer-position.ts'
import type { PluginContext } from '../../src/renderer/editor/plugins/host/context.ts'
import { apiType } from '../../src/renderer/editor/plugins/host/nodes.ts'
import { createDocumentOps } from '../../src/renderer/editor/plugins/host/ops.ts'
import { members } from '../../src/renderer/editor/plugins/interface/members.ts'
import { MIXED } from '../../src/renderer/machine/codec.ts'
import { isEquivalentToAbsent, valueOrDefault } from '../../src/shared/document/default-values.ts'
import { hasCorners, isAutoLayoutMode, isSizedByContent } from '../../src/shared/document/layer-kinds.ts'
import { decodeMessage, guidKey } from '../../src/shared/schema/index.ts'
import { Fault, type PropertyTest } from './law.ts'
import { openStyledDesign, randomStyledDesign, type StyledDesign } from './random-styled-designs.ts'

type Fields = Record<string, unknown>
type Plugin = Record<string, (...args: unknown[]) => unknown>

// ---------------------------------------------------------------- comparing whole documents

const normalizedValue = (_: string, value: unknown) => {
  if (typeof value === 'bigint') return `${value}`
  if (typeof value === 'number') return Math.round(value * 100) / 100
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return value
  return Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
}

/** Whether a field can be left out of a record without changing its meaning, because it has its default value. */
function isDefaultField(record: Fields, name: string): boolean {
  const [value, without] = [record[name], valueOrDefault({ ...record, [name]: undefined }, name as 'opacity')]
  const text = JSON.stringify(value)
  return (
    isEquivalentToAbsent(name, value) ||
    ['[]', '{"value":{"x":0,"y":0}}', JSON.stringify(without)].includes(text)
  )
}

function nonDefaultFieldsByNode({ engine }: EditorController): Map<string, Fields> {
  const { nodeChanges } = decodeMessage(engine.encodeDocumentKiwi()!)
  const shown = new Map(engine.readNodes(['0:1'], { subtree: true }).map((node) => [node.guid, node]))
  return new Map(
    nodeChanges!.map(({ editInfo, autoRename, key, ...record }) => {
      const ref = guidKey(record.guid!)
      // Use the size and position computed by layout. For instances, the stored values can be outdated until their
      // parent changes.
      const { size = record.size, transform = record.transform } = shown.get(ref) ?? {}
      const fields = JSON.parse(JSON.stringify({ ...record, size, transform }, normalizedValue)) as Fields
      const said = Object.entries(fields).filter(([name]) => !isDefaultField(fields, name))
      return [ref, Object.fromEntries(said)]
    }),
  )
}

function listDifferences(a: unknown, b: unknown, path: string): string[] {
  if (JSON.stringify(a) === JSON.stringify(b)) return []
  // Layout computes with more digits than records store.
  if (typeof a === 'number' && typeof b === 'number' && Math.abs(a - b) < 0.05) return []
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b)
    return [`${path} ${JSON.stringify(a)} became ${JSON.stringify(b)}`]
  return Object.keys({ ...a, ...b }).flatMap((key) =>
    listDifferences(a[key as never], b[key as never], `${path} ${key}`),
  )
}

function expectSameDocuments(faultPrefix: string, before: Map<string, Fields>, after: Map<string, Fields>) {
  for (const key of new Set([...before.keys(), ...after.keys()])) {
    const [first] = listDifferences(before.get(key), after.get(key), key)
    if (first) throw new Fault(`${faultPrefix} { ${first}`)
  }
}

// ---------------------------------------------------------------- edits, as made in the panels, by plugins and by
// agents

interface ComparedEdit {
  value: number | string
  fits(node: NodeRecord, parent: NodeRecord): boolean
  hand(ed: EditorController, node: NodeRecord, parent: NodeRecord, value: never): void
  plugin(plugin: Plugin, node: NodeRecord, value: never): void
  agent?(value: never): object
}

const setByPlugin = (name: string) => (plugin: Plugin, node: NodeRecord, value: unknown) =>
  void plugin['node.set']!(node.guid, name, value)

const isInInstance = ({ guid }: NodeRecord) => guid.includes(';')

function editsWithRandomValues(d: Dice): Record<string, ComparedEdit> {
  const length = d.int(20, 300)
  const size = (axis: 'x' | 'y'): ComparedEdit => ({
    value: length,
    fits: (node, parent) => canSetSize(node, parent) && node.type !== 'LINE' && !node.proportionsConstrained,
    hand: (ed, node, parent, value) => ed.batch('Size', () => resizeLayer(ed, node, parent, axis, value)),
    plugin: (plugin, { guid, size }, value) =>
      void plugin['node.resize']!(guid, ...(axis === 'x' ? [value, size!.y] : [size!.x, value])),
    // Agents must also set the sizing to fixed. Otherwise layout may override the size, and the tool then reports a
    // problem.
    agent: (value) =>
      axis === 'x'
        ? { width: value, layoutSizingHorizontal: 'FIXED' }
        : { height: value, layoutSizingVertical: 'FIXED' },
  })
  const place = (axis: 'x' | 'y'): ComparedEdit => ({
    value: length,
    fits: (node, parent) =>
      !isSizedByContent(parent) &&
      !isMirrored(node.transform!) &&
      !isInInstance(node) &&
      (!isAutoLayoutMode(parent.stackMode) || node.stackPositioning === 'ABSOLUTE'),
    hand: (ed, node, _, value) =>
      ed.setProps([node.guid], transformAfterMoveTo(ed, node, axis, value), 'Position'),
    plugin: setByPlugin(axis),
    agent: (value) => ({ [axis]: value }),
  })
  /** Returns the edit of a field whose value is the same in the panel and in the record. */
  const field = (name: string, value: number, fits: ComparedEdit['fits'], more = {}): ComparedEdit => ({
    value,
    fits,
    hand: (ed, { guid }, _, value) => ed.setProps([guid], { [name]: value, ...more }, 'Edit'),
    plugin: setByPlugin(name),
    agent: (value) => ({ [name]: value }),
  })
  return {
    width: size('x'),
    height: size('y'),
    x: place('x'),
    y: place('y'),
    fixed: {
      value: 'FIXED',
      fits: canFill,
      hand: (ed, node, parent, value) => applySizing(ed, [node], [parent], 'x', value),
      plugin: setByPlugin('layoutSizingHorizontal'),
      agent: (layoutSizingHorizontal) => ({ layoutSizingHorizontal }),
    },
    corner: {
      value: d.int(0, 20),
      fits: hasCorners,
      hand: (ed, node, _, value) =>
        ed.setProps([node.guid], fieldsForCorner(node, 'rectangleTopLeftCornerRadius', value), 'Corner'),
      plugin: setByPlugin('topLeftRadius'),
    },
    radius: {
      value: d.int(0, 20),
      fits: hasCorners,
      hand: (ed, node, _, value) =>
        ed.setProps(
          [node.guid],
          fieldsWithChangedRadii(node, node, () => value),
          'Corner',
        ),
      plugin: setByPlugin('cornerRadius'),
      agent: (cornerRadius) => ({ cornerRadius }),
    },
    padding: {
      value: length,
      fits: ({ stackMode }) => isAutoLayoutMode(stackMode),
      hand: (ed, node, _, value) => ed.setProps([node.guid], toPaddingFields({ left: value }), 'Padding'),
      plugin: setByPlugin('paddingLeft'),
      agent: (paddingLeft) => ({ paddingLeft }),
    },
    opacity: field('opacity', d.int(1, 9) / 10, () => true),
    fontSize: field('fontSize', d.int(8, 40), ({ type }) => type === 'TEXT'),
    strokeWeight: field('strokeWeight', d.int(1, 9), ({ resizeToFit }) => !resizeToFit, {
      borderStrokeWeightsIndependent: false,
    }),
    remove: {
      value: '',
      // Users can't delete locked layers, but plugins can. Deleting a layer inside an instance hides it instead.
      fits: (node) => !isInInstance(node) && !node.locked,
      hand: (ed, { guid }) => void ed.engine.command('DELETE', { refs: [guid] }),
      plugin: (plugin, { guid }) => void plugin['node.remove']!(guid),
    },
  }
}

// ---------------------------------------------------------------- writing back the values that were read

const { families, types } = members as unknown as {
  families: Record<string, Record<string, string>>
  types: Record<string, readonly string[]>
}

function writeBackProperties(plugin: Plugin, node: NodeRecord) {
  for (const family of types[apiType(node)] ?? [])
    for (const [name, kind] of Object.entries(families[family]!)) {
      const value = kind === 'value' && name !== 'removed' ? plugin['node.get']!(node.guid, name) : MIXED
      if (value === MIXED) continue
      try {
        plugin['node.set']!(node.guid, name, value)
      } catch (error) {
        if (!/read only/.test((error as Error).message))
          throw new Fault(`${name}: ${(error as Error).message}`)
      }
    }
}

/** Fields of an agent's layer description that aren't properties of the layer, so `update_nodes` doesn't take them. */
const DESCRIPTION_ONLY_FIELDS = new Set([
  ...['type', 'children', 'css', 'boundVariables', 'styles', 'component', 'childCount', 'mixedStyles'],
  ...['componentPropertyDefinitions', 'variantProperties', 'variantGroupProperties'],
])

const writableDescriptions = (node: Fields): Fields[] => [
  Object.fromEntries(Object.entries(node).filter(([name]) => !DESCRIPTION_ONLY_FIELDS.has(name))),
  ...((node.children ?? []) as Fields[]).flatMap(writableDescriptions),
]

interface Case extends StyledDesign {
  by: 'plugin' | 'agent'
  does: string
  nth: number
  seed: number
}

/**
 * Makes the same edit in the panel and as a plugin or an agent: the documents must be equal, also after undo. Writing
 * back all properties that a plugin or an agent has read must change nothing.
 */
export const editsByPluginsAndAgents: PropertyTest<Case> = {
  generateCase(d) {
    const does = d.is(0.3) ? 'back' : d.of(Object.keys(editsWithRandomValues(d)))
    return {
      ...randomStyledDesign(d),
      by: d.of(['plugin', 'agent'] as const),
      does,
      nth: d.int(0, 60),
      seed: d.int(1, 1e6),
    }
  },
  async checkCase({ by, does, nth, seed, ...art }) {
    const { ed, json } = await createTestAgent()
    const { engine } = ed
    engine.loadKiwi(openStyledDesign(art).encodeDocumentKiwi()!)
    const all = engine.readNodes(['0:1'], { subtree: true }).slice(1)
    if (!all.length) return
    const context = { ed, pluginId: 'tester', manifest: {}, editorType: 'vuzir', flags: {}, write() {} }
    const plugin = createDocumentOps(context as unknown as PluginContext) as unknown as Plugin
    const asPlugin = (run: () => void) => {
      engine.txnBeginRun('Plugin', false)
      run()
      engine.txnCommit()
    }
    const before = nonDefaultFieldsByNode(ed)
    if (does === 'back') {
      if (by === 'plugin') asPlugin(() => all.forEach((each) => writeBackProperties(plugin, each)))
      else {
        const nodeIds = engine.readNode('0:1', { childIds: true })!.childIds
        const { nodes } = await json('get_design_context', { nodeIds, depth: 20 })
        const { summary } = await json('update_nodes', { updates: nodes.flatMap(writableDescriptions) })
        if (!/everything applied/.test(summary)) throw new Fault(`written back { ${summary}`)
      }
      return expectSameDocuments(`written back by ${by}`, before, nonDefaultFieldsByNode(ed))
    }
    const deed = editsWithRandomValues(new Dice(random(seed)))[does]!
    if (by === 'agent' && !deed.agent) return
    const parentOf = ({ parentIndex }: NodeRecord) => engine.readNode(parentIndex!.guid)!
    const fitting = all.filter((each) => deed.fits(each, parentOf(each)))
    const node = fitting[nth % fitting.length]
    if (!node) return
    const parent = parentOf(node)
    const what = `${does} by ${by} of ${node.type}`
    const value = deed.value as never
    deed.hand(ed, node, parent, value)
    const wanted = nonDefaultFieldsByNode(ed)
    engine.undo()
    expectSameDocuments(`${what}, undone by hand`, before, nonDefaultFieldsByNode(ed))
    if (by === 'plugin') asPlugin(() => deed.plugin(plugin, node, value))
    else await json('update_nodes', { updates: [{ nodeId: node.guid, ...deed.agent!(value) }] })
    expectSameDocuments(what, wanted, nonDefaultFieldsByNode(ed))
    engine.undo()
    expectSameDocuments(`${what}, undone`, before, nonDefaultFieldsByNode(ed))
  },
}
