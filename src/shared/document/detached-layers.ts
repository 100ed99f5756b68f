// Detaching an instance replaces it with ordinary layers. Clients that haven't received this change yet may still edit
// the layers inside the instance. The functions here redirect such edits to the layers that replaced them.
import { scaleLayerFields } from '../look/scale-fields.ts'
import {
  type ComponentPropAssignment,
  type GUID,
  type GuidText,
  guidKey,
  type ItemChange,
  type Message,
  type NodeChange,
  parseGuid,
  type TextBase,
} from '../schema/index.ts'
import { REPEATS_CHANGE } from './merge-flags.ts'
import { itemAt, itemChangesByNode } from './merge-items.ts'
import { MERGE_SHAPES } from './merge-rules.ts'

/**
 * Marks the entries of a message's `itemChanges` that describe detached layers. No layer has a field of this name, so
 * nothing of it is stored in records.
 */
const REPLACES_FIELD = 'madeOf'

/**
 * A layer that was inside an instance before the instance was detached. `bound` lists its fields that were bound to
 * component properties.
 */
export interface DetachedLayer {
  instance: GuidText
  key: string
  /** The scale of the instance relative to its component. */
  scale: number
  bound: readonly [field: string, property: string][]
}

/** Returns the `itemChanges` entry which says that the new layer `guid` replaces a layer inside a detached instance. */
export const createDetachedLayerEntry = (
  guid: GUID,
  { instance, key, scale, bound }: DetachedLayer,
): ItemChange => ({
  guid,
  field: REPLACES_FIELD,
  keys: [instance, key, `${scale}`, ...bound.map((each) => each.join('='))],
})

interface ReplacementLayer extends DetachedLayer {
  guid: GUID
}

/** For each detached instance, the layers that replaced its contents. */
export type ReplacementLayers = Map<GuidText, ReplacementLayer[]>

/**
 * Collects the layers that a message creates in place of the contents of detached instances, and adds them to `into`.
 */
export function collectReplacementLayers(
  { itemChanges = [] }: Message,
  into: ReplacementLayers = new Map(),
): ReplacementLayers {
  for (const { guid, field, keys = [] } of itemChanges) {
    const [instance, key, scale, ...bound] = keys
    if (field !== REPLACES_FIELD || !guid || !instance || !key) continue
    const byProperty = bound.map((each) => each.split('=') as [string, string])
    const made = { guid, instance, key, scale: Number(scale) || 1, bound: byProperty }
    into.set(instance, [...(into.get(instance) ?? []), made])
  }
  return into
}

/**
 * Returns the layers that a message changes only to redirect an edit from a detached instance. The instance itself
 * contains this edit as well, and shows it if detaching is undone.
 */
export const layersWithRedirectedEdits = ({ itemChanges = [] }: Message): ReadonlySet<GuidText> =>
  new Set(
    itemChanges.flatMap(({ guid, field, keys }) =>
      field === REPLACES_FIELD && guid && !keys?.length ? guidKey(guid) : [],
    ),
  )

/**
 * For each type of binding: the layer's field that it sets, and the part of the component property's value that
 * contains the new value.
 */
const PROPERTY_VALUE_FIELDS: Record<
  string,
  [field: keyof NodeChange, value: keyof NonNullable<ComponentPropAssignment['value']>]
> = {
  TEXT_DATA: ['textData', 'textValue'],
  VISIBLE: ['visible', 'boolValue'],
  OVERRIDDEN_SYMBOL_ID: ['overriddenSymbolID', 'guidValue'],
}

/**
 * Converts edits that a message makes inside detached instances to edits of the layers that replaced their contents.
 * This includes edits in other instances of a component, if an instance nested in that component was detached.
 */
export function redirectEdits(message: Message, replacements: ReplacementLayers): Message[] {
  if (replacements.size === 0) return []
  const changes = new RedirectedEdits(replacements)
  const byNode = itemChangesByNode(message)
  for (const change of message.nodeChanges ?? []) {
    const instance = change.guid && !change.phase && guidKey(change.guid)
    if (!instance || !OVERRIDE_FIELDS.some((field) => change[field])) continue
    for (const { field = '', keys = [], texts = [] } of byNode.get(instance) ?? [])
      for (const key of keys) {
        const text = texts.find((each) => each.key === key)
        const item = key.split('#')
        if (field === 'symbolData') changes.addOverride(instance, change.symbolData, item, text)
        else if (field === 'componentPropAssignments')
          changes.addPropertyValue([instance], change.componentPropAssignments, item[0]!, text)
      }
  }
  const found = changes.createMessage(message)
  // A redirected edit may itself be inside another detached instance. Its path gets shorter each time, so the recursion
  // ends.
  return found ? [found, ...redirectEdits(found, replacements)] : []
}

/** The fields in which an instance stores changes to the layers inside it. */
const OVERRIDE_FIELDS = ['symbolData', 'componentPropAssignments'] as const

/**
 * Like `redirectEdits`, but for the client that detached the instances. It also sends the edits to the instances again.
 * Detaching has cleared them there, and they must be there if detaching is undone.
 */
export function redirectAndResendEdits(
  message: Message,
  replacements: ReplacementLayers,
  isDetached: (instance: GuidText) => boolean = () => true,
): Message[] {
  const found = redirectEdits(message, replacements)
  const nodeChanges = (message.nodeChanges ?? []).flatMap((change): NodeChange[] => {
    const key = change.guid && !change.phase && guidKey(change.guid)
    const held = OVERRIDE_FIELDS.filter((field) => change[field])
    if (!key || held.length === 0 || !replacements.has(key) || !isDetached(key)) return []
    return [{ guid: change.guid, ...Object.fromEntries(held.map((field) => [field, change[field]])) }]
  })
  if (found.length === 0 || nodeChanges.length === 0) return found
  const again = new Set(nodeChanges.map(({ guid }) => guidKey(guid!)))
  const itemChanges = (message.itemChanges ?? []).flatMap(({ texts, ...each }) =>
    each.guid && again.has(guidKey(each.guid)) && OVERRIDE_FIELDS.some((field) => field === each.field)
      ? each
      : [],
  )
  return [...found, { ...found[0], nodeChanges, itemChanges }]
}

/**
 * The path to a layer inside nested instances: the ids of the outer instance, of the instances in it, and of the layer.
 */
type LayerPath = readonly GuidText[]

function scaleFieldValue(
  field: string,
  value: unknown,
  text: TextBase | undefined,
  scale: number,
): [value: unknown, text: TextBase | undefined] {
  if (scale === 1) return [value, text]
  const of = <Value>(each: Value) =>
    (scaleLayerFields({ [field]: each }, scale, true)[field as 'name'] ?? each) as Value
  return [of(value), text?.data ? { ...text, data: of(text.data) } : text]
}

class RedirectedEdits {
  readonly #nodes = new Map<GuidText, NodeChange>()
  readonly #items = new Map<string, ItemChange>()

  constructor(private readonly made: ReplacementLayers) {}

  /** Redirects one changed field of an instance's overrides to the layer that replaced the overridden one. */
  addOverride(
    instance: GuidText,
    symbolData: NodeChange['symbolData'],
    [list, entry = '', field, ...item]: readonly string[],
    text: TextBase | undefined,
  ) {
    if (list !== 'symbolOverrides' || !field) return
    const value = itemAt('symbolData', symbolData, [list, entry, field].join('#'))
    // the layer shows its component's value again, so there is no value to redirect
    if (value == null) return
    const way = [instance, ...entry.slice(0, entry.lastIndexOf('~')).split(';')]
    if (field === 'componentPropAssignments')
      this.addPropertyValue(way, value as ComponentPropAssignment[], item[0] ?? '', text)
    for (let at = 0; at < way.length - 1; at++) {
      const layer = this.made.get(way[at]!)?.find(({ key }) => key === way[at + 1])
      if (!layer) continue
      const own = [...way.slice(0, at), guidKey(layer.guid), ...way.slice(at + 2)]
      // layers inside a nested instance keep their size, since that instance is scaled as a whole
      const scale = at === way.length - 2 ? layer.scale : 1
      this.#add(own, field, item.join('#'), ...scaleFieldValue(field, value, text, scale))
      return
    }
  }

  /** Redirects a changed property value of an instance to the layers that were bound to the property. */
  addPropertyValue(
    way: LayerPath,
    values: ComponentPropAssignment[] | undefined,
    id: string,
    text: TextBase | undefined,
  ) {
    const { value } = (itemAt('componentPropAssignments', values, id) ?? {}) as ComponentPropAssignment
    for (const { guid, scale, bound } of this.made.get(way.at(-1)!) ?? [])
      for (const [by, property] of bound) {
        const [field, name] = PROPERTY_VALUE_FIELDS[by] ?? []
        if (property === id && field && value?.[name!] != null)
          this.#add(
            [...way.slice(0, -1), guidKey(guid)],
            field,
            '',
            ...scaleFieldValue(field, value[name!], text, scale),
          )
      }
  }

  #add([top, ...path]: LayerPath, field: string, item: string, value: unknown, text: TextBase | undefined) {
    const change = this.#nodes.get(top!) ?? { guid: parseGuid(top!) }
    this.#nodes.set(top!, change)
    if (path.length === 0) {
      Object.assign(change, { [field]: value })
      // lists and texts of the new layer are merged with the edit item by item
      if (MERGE_SHAPES.has(field)) this.#note(top!, field, item, text && { data: text.data })
      return
    }
    const overrides = change.symbolData?.symbolOverrides ?? []
    const name = path.join(';')
    const known = overrides.find(({ guidPath }) => guidPath!.guids!.map(guidKey).join(';') === name)
    const entry = known ?? { guidPath: { guids: path.map(parseGuid) } }
    Object.assign(entry, { [field]: value })
    if (!known) change.symbolData = { symbolOverrides: [...overrides, entry] }
    const key = ['symbolOverrides', `${name}~`, field, ...(item ? [item] : [])].join('#')
    this.#note(top!, 'symbolData', key, text)
  }

  #note(top: GuidText, field: string, key: string, text: TextBase | undefined) {
    const { keys = [], texts = [] } = this.#items.get(`${top} ${field}`) ?? {}
    if (keys.includes(key)) return
    const all = text ? [...texts, { ...text, key }] : texts
    this.#items.set(`${top} ${field}`, {
      guid: parseGuid(top),
      field,
      keys: [...keys, key],
      ...(all.length > 0 && { texts: all }),
    })
  }

  createMessage({ blobs }: Message): Message | null {
    if (this.#nodes.size === 0) return null
    const nodeChanges = [...this.#nodes.values()]
    const itemChanges = [
      ...this.#items.values(),
      ...nodeChanges.map(({ guid }) => ({ guid, field: REPLACES_FIELD })),
    ]
    return { type: 'NODE_CHANGES', sessionID: 0, ackID: REPEATS_CHANGE, nodeChanges, blobs, itemChanges }
  }
}
