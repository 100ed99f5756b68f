/*
 * Resets, pushes and lists the changes that an instance makes to the layers of its component.
 * These changes are stored as entries in `symbolData.symbolOverrides` of the outermost instance,
 * even for layers deep inside nested instances, so the functions first find that instance and then
 * compare id paths. Resetting and pushing both filter the entries and pass what remains to `keep`,
 * which writes the list back. Pushing first writes the changed values to the component, or to an
 * override on a nested instance within it.
 */
import {
  isRootField,
  pathKey,
  RESET_KINDS,
  resetKindOf,
  withOverride,
} from '../../../src/shared/components/overrides.ts'
import { type GUID, guidKey, type NodeChange } from '../../../src/shared/schema/index.ts'
import { FIELDS_OF } from '../../../src/shared/variables/fields.ts'
import { type Args, command } from '../../commands/command.ts'
import type { DocNode } from '../../doc/node.ts'
import type { Command } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Layer } from '../../layer.ts'
import { named } from '../../variables/lists.ts'
import { contentOf, propertyOn } from '../assigned.ts'
import { InnerLayer } from '../inner.ts'
import { expansionOf } from '../instances.ts'
import { assign } from '../write.ts'
import { needInstance, rootCopies, textOf } from './common.ts'
import { standalone } from './detach.ts'

/**
 * An entry is a partial layer record plus the fields that say which layer it belongs to. It is
 * read-only, so the functions below build new entries instead of editing stored ones.
 */
type Rec = Readonly<NodeChange>
type Entries = readonly Rec[]

/**
 * These fields only address an entry. One that holds nothing else changes nothing, and `keep`
 * drops it.
 */
const SAYS_WHERE = new Set(['guidPath', 'guid', 'overrideLevel'])
const isEmpty = (entry: Rec) => Object.keys(entry).every((field) => SAYS_WHERE.has(field))

/** An entry without what belongs to a kind of change; a binding belongs to the kind of its field. */
function withoutKind(entry: Rec, kind: string): Rec {
  const kept: Record<string, unknown> = {}
  for (const field in entry) {
    const value = entry[field as keyof NodeChange]
    if (SAYS_WHERE.has(field)) kept[field] = value
    else if (field === 'parameterConsumptionMap') {
      // A binding has no kind of its own, so the first field that its `variableField` stands for
      // decides. A `variableField` without known fields is looked up as an empty name.
      const entries = entry.parameterConsumptionMap?.entries?.filter(
        ({ variableField }) => resetKindOf(FIELDS_OF[variableField!]?.[0] ?? '') !== kind,
      )
      // The map is left out when no binding remains. Otherwise the entry would not count as empty
      // and would stay in the list.
      if (entries?.length) kept[field] = { entries }
    } else if (resetKindOf(field) !== kind) kept[field] = value
  }
  return kept as Rec
}

/** Writes an instance's remaining changes; what it no longer changes shows its component again. */
function keep(it: EngineInstance, top: DocNode, entries: Entries, fields: Partial<NodeChange> = {}) {
  const kept = entries.filter((entry) => !isEmpty(entry))
  // An entry with no path, or an empty one, changes the instance itself.
  const root = kept.find((entry) => !entry.guidPath?.guids?.length) ?? {}
  const main = expansionOf(top).content?.main.node
  // The instance stores copies of some component fields. They are refreshed here, except where the
  // root entry still overrides them. In the write below, `fields` comes after the copies and wins
  // over them.
  const copies = Object.entries(main ? rootCopies(main) : {}).filter(([field]) => !(field in root))
  it.steps.write!.set(top, {
    ...Object.fromEntries(copies),
    ...fields,
    symbolData: { ...top.rec.symbolData, symbolOverrides: kept as NodeChange[] },
  })
}

function reset(it: EngineInstance, args: Args, refs: readonly string[]) {
  // Takes the first layer that is inside an instance or is one with content; the other refs are
  // ignored.
  const layer = refs.map((ref) => it.doc.layer(ref)).find((each) => each && (each.holder || contentOf(each)))
  if (!layer) it.refuse({ code: refs.length ? 'nothing-to-apply' : 'nothing-selected' })
  const top = layer instanceof InnerLayer ? layer.top : (layer as DocNode)
  // A given property takes precedence, so `kind` has no effect then.
  if (args.prop !== undefined) return resetProperty(it, layer, String(args.prop))
  const kind = typeof args.kind === 'string' ? args.kind : null
  const group = RESET_KINDS.find((each) => each.kind === kind)
  if (kind && !group) it.refuse({ code: 'not-found', name: kind })
  named(it, group ? `Reset ${group.label.toLowerCase()}` : 'Reset all changes')
  const path = layer instanceof InnerLayer ? layer.path.join(';') : ''
  const inside = (entry: Rec) => {
    const own = pathKey(entry.guidPath?.guids)
    // The added ";" keeps ids apart that merely start alike: for the path "1:2", the entry
    // "1:2;4:5" is inside, but "1:20" is not. An empty path stands for the whole instance, so
    // everything is inside.
    return !path || own === path || own.startsWith(`${path};`)
  }
  const entries = (top.rec.symbolData?.symbolOverrides ?? []).flatMap((entry) => {
    if (!inside(entry)) return [entry]
    // With a kind, the entry stays without its fields of that kind, and `keep` removes it if
    // nothing is left. Without a kind, the entry goes entirely.
    return kind ? [withoutKind(entry, kind)] : []
  })
  const values = !kind || kind === 'PROPERTY_ASSIGNMENTS'
  // Property values and slot content belong to the outermost instance, so they are reset only when
  // that instance is the target, not a layer within it.
  const own = values && !path
  // Iterates over a copy of the list, because removing a node can change `top.nodes` during the
  // loop.
  if (own) for (const node of [...top.nodes]) if (node.rec.isSlotContent) it.steps.write!.remove(node)
  keep(it, top, entries, {
    ...(own && { componentPropAssignments: undefined }),
    ...(!path && (!kind || kind === 'MODES') && { variableModeBySetMap: undefined }),
  })
  // the words of a text may be a property's value on the instance around it
  if (path && (!kind || kind === 'TEXT')) {
    const bound = (layer as InnerLayer).sub.merged.rec.parameterConsumptionMap?.entries
    const text = bound?.find(({ variableField }) => variableField === 'TEXT_DATA')
    const id = textOf(text?.variableData?.value?.propRefValue?.defId)
    if (id) assign(it.steps.write!, layer.holder!, id, null)
  }
}

/** Takes an instance's value of a property away, and changes of the bound layers that it hid. */
function resetProperty(it: EngineInstance, layer: Layer, prop: string) {
  named(it, 'Reset property')
  const property = propertyOn(layer, prop)
  if (!property) it.refuse({ code: 'not-found', name: 'The property' })
  assign(it.steps.write!, layer, property.id, null)
  const top = layer instanceof InnerLayer ? layer.top : (layer as DocNode)
  // The callers' `propertyOn` result makes sure there is a property; its bound layers are searched
  // in the content of this instance, and their keys are relative to it.
  const { main } = contentOf(layer)!
  const before = layer instanceof InnerLayer ? [...layer.path] : []
  let data = top.rec.symbolData ?? {}
  for (const [key, source] of main.keys)
    for (const { variableField, variableData } of source.rec.parameterConsumptionMap?.entries ?? []) {
      if (textOf(variableData?.value?.propRefValue?.defId) !== property.id) continue
      // Entries are stored on the outermost instance, so the path to this instance goes before the
      // layer's key. With `before` as "3:1" and key "2:7", the entry sought is "3:1;2:7".
      const path = [...before, key]
      const entry = data.symbolOverrides?.find((each) => pathKey(each.guidPath?.guids) === path.join(';'))
      // An override of a bound field would keep covering the property's value. Without an entry
      // the list is empty, which is why `entry!` holds below.
      const hidden = (FIELDS_OF[variableField!] ?? []).filter((field) => entry && field in entry)
      if (hidden.length)
        data = withOverride(
          data,
          entry!.guidPath!.guids!,
          Object.fromEntries(hidden.map((field) => [field, undefined])),
        )
    }
  if (data !== top.rec.symbolData) keep(it, top, data.symbolOverrides ?? [])
}

/** Changes that stay with the instance whatever its component becomes. */
const STAYS = new Set(['name', 'size', 'componentPropAssignments'])
/**
 * An entry with only a path and a `size` can't be pushed; one that also has another field, such as
 * `opacity`, can.
 */
const pushable = (entry: Rec) =>
  Object.keys(entry).some((field) => !SAYS_WHERE.has(field) && !STAYS.has(field))

/**
 * The component must be present and not soft-deleted, and neither it nor its parent may come from
 * a library.
 */
export function canPush(node: DocNode): boolean {
  if (node.rec.type !== 'INSTANCE') return false
  const main = expansionOf(node).content?.main.node
  if (!main || main.rec.isSoftDeleted || main.rec.sourceLibraryKey || main.parent?.rec.sourceLibraryKey)
    return false
  return !!node.rec.symbolData?.symbolOverrides?.some(pushable)
}

function push(it: EngineInstance, _args: Args, refs: readonly string[]) {
  const layer = needInstance(it, refs)
  // Only an instance stored in the document can be pushed, because one inside another instance has
  // no entry list of its own here.
  if (layer.holder || !canPush(layer as DocNode)) it.refuse({ code: 'nothing-to-apply' })
  const top = layer as DocNode
  const content = expansionOf(top).content!
  const { main } = content
  const write = it.steps.write!
  // Collects the entries that remain on the instance. Entries whose layer is not found in the
  // component are kept as they are.
  const rest: Rec[] = []
  for (const entry of top.rec.symbolData?.symbolOverrides ?? []) {
    const path = entry.guidPath?.guids ?? []
    const at = path.length ? main.find(guidKey(path[0]!)) : main.node
    if (!at || !pushable(entry)) {
      rest.push(entry)
      continue
    }
    const stays = Object.fromEntries(
      Object.entries(entry).filter(([field]) => SAYS_WHERE.has(field) || STAYS.has(field)),
    ) as Rec
    const root = at === main.node
    // A change within a nested instance can't be written to that instance's own component, which
    // other places may show. It becomes an override on the nested instance instead, with its first
    // id removed: the path A, B, C turns into B, C on A.
    if (path.length > 1 || (at.rec.type === 'INSTANCE' && Object.keys(entry).some(isRootField))) {
      const inner: GUID[] = path.slice(1)
      write.set(at, {
        symbolData: withOverride(
          at.rec.symbolData ?? {},
          inner,
          changesOf(entry, path.length > 1 ? null : isRootField),
        ),
      })
      if (path.length > 1) continue
    }
    // Name, size and property values remain only for the instance itself. For a layer inside it,
    // they are pushed along with the rest.
    if (root && !isEmpty(stays)) rest.push(stays)
    const merged = root ? content.root : content.merged(at)
    const shown = root ? content.shown : content.values(merged)
    // The values are taken from the layer as the instance shows it, not from the raw entry.
    const whole = standalone(merged, shown, true)
    const fields: Record<string, unknown> = {}
    for (const field of touched(entry)) {
      if (root && (STAYS.has(field) || !isRootField(field))) continue
      // These fields were already written as an override on the nested instance above.
      if (at.rec.type === 'INSTANCE' && isRootField(field)) continue
      fields[field] = whole[field as keyof NodeChange]
    }
    write.set(at, fields as Partial<NodeChange>)
  }
  keep(it, top, rest)
}

const changesOf = (entry: Rec, only: ((field: string) => boolean) | null) =>
  Object.fromEntries(
    Object.entries(entry).filter(([field]) => !SAYS_WHERE.has(field) && (!only || only(field))),
  )

/** What an entry changes, and the references and bindings that end with it. */
const touched = (entry: Rec) =>
  new Set([
    ...Object.keys(entry).filter((field) => !SAYS_WHERE.has(field)),
    'styleIdForFill',
    'styleIdForStrokeFill',
    'styleIdForText',
    'styleIdForEffect',
    'styleIdForGrid',
    'parameterConsumptionMap',
  ])

/** Changes that concern a layer shown in an instance, for lists of them. */
export function changesOn(layer: Layer): { ref: string; fields: string[] }[] {
  const top = layer instanceof InnerLayer ? layer.top : (layer as DocNode)
  const before = layer instanceof InnerLayer ? layer.path.join(';') : ''
  return (top.rec.symbolData?.symbolOverrides ?? []).flatMap((entry) => {
    const path = pathKey(entry.guidPath?.guids)
    // For a nested layer, its own entry and those below it count; for an outermost instance, all
    // do.
    if (before && path !== before && !path.startsWith(`${before};`)) return []
    const fields = Object.keys(entry).filter((field) => !SAYS_WHERE.has(field))
    // Builds a ref of the form "I", instance key, path: key "5:1" and path "2:3" give "I5:1;2:3".
    // An entry for the instance itself uses the plain key.
    return fields.length ? [{ ref: path ? `I${top.key};${path}` : top.key, fields }] : []
  })
}

/**
 * The test for pushing looks only at the stored entries. `canPush` checks the component as well
 * when the command runs, so an enabled command can still be refused.
 */
export const changeCommands: Record<string, Command> = {
  RESET_OVERRIDES: command(
    'Reset all changes',
    '{ref?, kind?: a group of changes, prop?: a property}',
    reset,
    (it, refs) => refs.some((ref) => ref.startsWith('I') || it.doc.node(ref)?.type === 'INSTANCE'),
  ),
  PUSH_CHANGES_TO_MAIN: command(
    'Push changes',
    '{ref?}: changes of an instance go to its component',
    push,
    (it, refs) =>
      refs.some((ref) => {
        const node = it.doc.node(ref)
        return node?.rec.type === 'INSTANCE' && !!node.rec.symbolData?.symbolOverrides?.some(pushable)
      }),
  ),
}
