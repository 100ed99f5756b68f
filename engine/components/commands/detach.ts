import { SWAP_ROOT_FIELDS } from '../../../src/shared/components/overrides.ts'
import { type GUID, guidKey, type NodeChange } from '../../../src/shared/schema/index.ts'
import { SLOT_FIELDS } from '../../../src/shared/styles/styles.ts'
import { FIELDS_OF } from '../../../src/shared/variables/fields.ts'
import { command } from '../../commands/command.ts'
import type { DocNode } from '../../doc/node.ts'
import { scaledFields } from '../../doc/scaled.ts'
import { mapGuids } from '../../doc/walk.ts'
import type { Command } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Layer } from '../../layer.ts'
import type { Sub } from '../body.ts'
import type { Content, Level } from '../content.ts'
import { InnerLayer } from '../inner.ts'
import { expansionOf } from '../instances.ts'
import { layOver, type Merged } from '../merge.ts'
import { needInstance, someInstance } from './common.ts'

type Fields = Partial<NodeChange>

/**
 * A merged record as a layer of its own would hold it: what still follows a variable or a style goes on doing so, what
 * a component's property gave is plain, unless the layer stays in that component.
 */
export function standalone({ rec, fixed }: Merged, shown: Fields, stays = false): Fields {
  const { layerKey, guid, parentIndex, phase, ...fields } = rec
  const entries = rec.parameterConsumptionMap?.entries
  if (entries?.length && !stays) {
    const live = entries.filter(({ variableData }) => !variableData?.value?.propRefValue)
    for (const entry of entries)
      if (!live.includes(entry)) copy(FIELDS_OF[entry.variableField!] ?? [], shown, fields)
    fields.parameterConsumptionMap = live.length ? { entries: live } : undefined
  }
  // a style that was only partly followed can't be followed any longer
  if (rec.styleIdForText?.guid && SLOT_FIELDS.text.some((field) => fixed?.has(field))) {
    copy(SLOT_FIELDS.text, shown, fields)
    fields.styleIdForText = undefined
  }
  return fields
}

function copy(names: readonly (keyof NodeChange)[], from: Fields, to: Fields) {
  for (const name of names) if (from[name] !== undefined) (to as Record<string, unknown>)[name] = from[name]
}

/** Several instances' changes as one instance has them. */
export function flatten(levels: readonly Level[]): NodeChange[] {
  const entries = new Map<string, Merged>()
  for (const level of levels)
    for (const entry of level) {
      const key = (entry.guidPath?.guids ?? []).map(guidKey).join(';')
      const known = entries.get(key)
      entries.set(key, known ? layOver(known, entry) : { rec: entry, fixed: null })
    }
  return [...entries.values()].map(({ rec }) => rec)
}

/** Makes an instance a frame with layers of its own; answers what each shown layer became. */
export function detach(it: EngineInstance, node: DocNode): Map<Sub, DocNode> {
  const made = new Map<Sub, DocNode>()
  const { content } = expansionOf(node)
  if (!content) return made
  const write = it.steps.write!
  const body = content.body(node.laid.size)
  const { root } = body
  const own = standalone(content.root, content.shown)
  const look: Record<string, unknown> = {}
  for (const field of SWAP_ROOT_FIELDS) look[field] = own[field]
  if (content.scale !== 1) Object.assign(look, scaledFields(content.shown, content.scale, false))
  const modes = [content.main.node.rec, node.rec].flatMap((rec) => rec.variableModeBySetMap?.entries ?? [])
  const guids = new Map<string, GUID>()
  const number = (sub: Sub) => {
    guids.set(sub.source.key, it.doc.newGuid())
    if (!sub.isInstance && !sub.filling) for (const child of sub.children) number(child as Sub)
  }
  for (const child of root.children) number(child as Sub)
  const shown = { size: node.laid.size, name: node.get('name') }
  write.set(
    node,
    {
      ...look,
      ...shown,
      type: 'FRAME',
      detachedSymbolId: { guid: content.main.node.guid },
      symbolData: undefined,
      overriddenSymbolID: undefined,
      componentPropAssignments: undefined,
      propsAreBubbled: undefined,
      ...(modes.length && { variableModeBySetMap: { entries: modes } }),
    },
    true,
  )
  const build = (sub: Sub, parent: DocNode) => {
    const fields = { ...layerFields(sub, content), ...sub.laid, guid: guids.get(sub.source.key) }
    const layer = write.create(parent, mapGuids(fields as NodeChange, guids)) as DocNode
    made.set(sub, layer)
    const { filling } = sub
    if (filling) {
      for (const child of [...filling.nodes])
        write.move(child, layer, Number.POSITIVE_INFINITY, { keepLocal: true })
      write.remove(filling)
    } else if (!sub.isInstance) for (const child of sub.children) build(child as Sub, layer)
  }
  for (const child of root.children) build(child as Sub, node)
  return made
}

function layerFields(sub: Sub, content: Content): Fields {
  const { merged, shown } = sub
  const fields = standalone(merged, shown)
  if (content.scale !== 1) Object.assign(fields, scaledFields(shown, content.scale, true))
  if (!sub.isInstance) return { ...fields, isSlot: undefined }
  const inner = sub.expansion.content
  return {
    ...fields,
    overriddenSymbolID: undefined,
    symbolData: {
      ...merged.rec.symbolData,
      ...(inner && { symbolID: inner.main.node.guid, symbolOverrides: flatten(inner.levels) }),
      uniformScaleFactor: inner?.scale === 1 ? undefined : inner?.scale,
    },
  }
}

/** Detaches a layer's instance; one inside another needs those around it detached first. */
export function detachLayer(it: EngineInstance, layer: Layer): DocNode {
  if (!(layer instanceof InnerLayer)) {
    detach(it, layer as DocNode)
    return layer as DocNode
  }
  const { holder, sub } = layer
  const outer = detachHolder(it, holder)
  it.settle()
  const own = outer.get(sub) ?? [...outer].find(([each]) => each.source === sub.source)?.[1]
  if (own?.rec.type === 'INSTANCE') detach(it, own)
  return own!
}

function detachHolder(it: EngineInstance, holder: DocNode | InnerLayer): Map<Sub, DocNode> {
  if (!(holder instanceof InnerLayer)) return detach(it, holder)
  const around = detachHolder(it, holder.holder)
  it.settle()
  const own = around.get(holder.sub) ?? [...around].find(([each]) => each.source === holder.sub.source)?.[1]
  return own ? detach(it, own) : new Map()
}

export const detachCommands: Record<string, Command> = {
  DETACH_INSTANCE: command(
    'Detach instance',
    '{refs?}: instances, also those inside others',
    (it, _args, refs) => {
      needInstance(it, refs)
      const layers = it.layers(refs).filter((layer) => layer.get('type') === 'INSTANCE')
      const made = layers.map((layer) => detachLayer(it, layer).key)
      it.select(made)
      return made
    },
    someInstance,
  ),
}
