// Whoever detaches an instance makes layers of those that it showed. Colleagues who don't have that yet go on changing
// these in the instance: what they do there goes to the layers made of them.
import { scaledFields } from '../look/scaled.ts'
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
import { AGAIN } from './intents.ts'
import { itemAt, itemChangesByNode } from './items.ts'
import { SHAPES } from './lists.ts'

/** No layer has such a field: what is said of it goes along with a change, and into no record. */
const MADE_OF = 'madeOf'

/** A layer of an instance, as paths in that name it, and which of its fields went by properties of the component. */
export interface Shown {
  instance: GuidText
  key: string
  /** How much larger than in the component it shows. */
  scale: number
  bound: readonly [field: string, property: string][]
}

/** What a change tells of a layer that it makes of one that an instance shows. */
export const madeOf = (guid: GUID, { instance, key, scale, bound }: Shown): ItemChange => ({
  guid,
  field: MADE_OF,
  keys: [instance, key, `${scale}`, ...bound.map((each) => each.join('='))],
})

interface Made extends Shown {
  guid: GUID
}

/** By instance, the layers made of those that it showed. */
export type MadeLayers = Map<GuidText, Made[]>

/** The layers that a message makes so, added to `into` when given. */
export function madeIn({ itemChanges = [] }: Message, into: MadeLayers = new Map()): MadeLayers {
  for (const { guid, field, keys = [] } of itemChanges) {
    const [instance, key, scale, ...bound] = keys
    if (field !== MADE_OF || !guid || !instance || !key) continue
    const byProperty = bound.map((each) => each.split('=') as [string, string])
    const made = { guid, instance, key, scale: Number(scale) || 1, bound: byProperty }
    into.set(instance, [...(into.get(instance) ?? []), made])
  }
  return into
}

/**
 * The layers to which a message only hands on what somebody changed in an instance. That has it, too, and shows it when
 * detaching is undone.
 */
export const handedOn = ({ itemChanges = [] }: Message): ReadonlySet<GuidText> =>
  new Set(
    itemChanges.flatMap(({ guid, field, keys }) =>
      field === MADE_OF && guid && !keys?.length ? guidKey(guid) : [],
    ),
  )

/** What an instance's value of a property gives a layer that went by it. */
const VALUES: Record<
  string,
  [field: keyof NodeChange, value: keyof NonNullable<ComponentPropAssignment['value']>]
> = {
  TEXT_DATA: ['textData', 'textValue'],
  VISIBLE: ['visible', 'boolValue'],
  OVERRIDDEN_SYMBOL_ID: ['overriddenSymbolID', 'guidValue'],
}

/**
 * What a message changes in instances, as changes of the layers made of those. Instances may also show a component in which
 * one was detached: they change the layers made there.
 */
export function forMade(message: Message, made: MadeLayers): Message[] {
  if (made.size === 0) return []
  const changes = new Changes(made)
  const byNode = itemChangesByNode(message)
  for (const change of message.nodeChanges ?? []) {
    const instance = change.guid && !change.phase && guidKey(change.guid)
    if (!instance || !INSIDE.some((field) => change[field])) continue
    for (const { field = '', keys = [], texts = [] } of byNode.get(instance) ?? [])
      for (const key of keys) {
        const text = texts.find((each) => each.key === key)
        const item = key.split('#')
        if (field === 'symbolData') changes.inside(instance, change.symbolData, item, text)
        else if (field === 'componentPropAssignments')
          changes.given([instance], change.componentPropAssignments, item[0]!, text)
      }
  }
  const found = changes.message(message)
  // what is in it may be detached, too: then paths get shorter each time
  return found ? [found, ...forMade(found, made)] : []
}

/** What instances hold of the layers in them. */
const INSIDE = ['symbolData', 'componentPropAssignments'] as const

/**
 * The same for whoever detached them. The instances get it once more: what they held was taken from them after somebody
 * had changed it, and undo brings it back.
 */
export function forMadeHere(
  message: Message,
  made: MadeLayers,
  isDetached: (instance: GuidText) => boolean = () => true,
): Message[] {
  const found = forMade(message, made)
  const nodeChanges = (message.nodeChanges ?? []).flatMap((change): NodeChange[] => {
    const key = change.guid && !change.phase && guidKey(change.guid)
    const held = INSIDE.filter((field) => change[field])
    if (!key || held.length === 0 || !made.has(key) || !isDetached(key)) return []
    return [{ guid: change.guid, ...Object.fromEntries(held.map((field) => [field, change[field]])) }]
  })
  if (found.length === 0 || nodeChanges.length === 0) return found
  const again = new Set(nodeChanges.map(({ guid }) => guidKey(guid!)))
  const itemChanges = (message.itemChanges ?? []).flatMap(({ texts, ...each }) =>
    each.guid && again.has(guidKey(each.guid)) && INSIDE.some((field) => field === each.field) ? each : [],
  )
  return [...found, { ...found[0], nodeChanges, itemChanges }]
}

/** The keys of an instance, of those that lead further in from there, and of a layer. */
type Way = readonly GuidText[]

function scaled(
  field: string,
  value: unknown,
  text: TextBase | undefined,
  scale: number,
): [value: unknown, text: TextBase | undefined] {
  if (scale === 1) return [value, text]
  const of = <Value>(each: Value) =>
    (scaledFields({ [field]: each }, scale, true)[field as 'name'] ?? each) as Value
  return [of(value), text?.data ? { ...text, data: of(text.data) } : text]
}

class Changes {
  readonly #nodes = new Map<GuidText, NodeChange>()
  readonly #items = new Map<string, ItemChange>()

  constructor(private readonly made: MadeLayers) {}

  /** An item of what an instance changes in a layer that it shows. */
  inside(
    instance: GuidText,
    symbolData: NodeChange['symbolData'],
    [list, entry = '', field, ...item]: readonly string[],
    text: TextBase | undefined,
  ) {
    if (list !== 'symbolOverrides' || !field) return
    const value = itemAt('symbolData', symbolData, [list, entry, field].join('#'))
    // what shows its component's value again has none that could go anywhere
    if (value == null) return
    const way = [instance, ...entry.slice(0, entry.lastIndexOf('~')).split(';')]
    if (field === 'componentPropAssignments')
      this.given(way, value as ComponentPropAssignment[], item[0] ?? '', text)
    for (let at = 0; at < way.length - 1; at++) {
      const layer = this.made.get(way[at]!)?.find(({ key }) => key === way[at + 1])
      if (!layer) continue
      const own = [...way.slice(0, at), guidKey(layer.guid), ...way.slice(at + 2)]
      // a nested instance stays scaled as a whole
      const scale = at === way.length - 2 ? layer.scale : 1
      this.#add(own, field, item.join('#'), ...scaled(field, value, text, scale))
      return
    }
  }

  /** The value that an instance gives a property of its component. */
  given(way: Way, values: ComponentPropAssignment[] | undefined, id: string, text: TextBase | undefined) {
    const { value } = (itemAt('componentPropAssignments', values, id) ?? {}) as ComponentPropAssignment
    for (const { guid, scale, bound } of this.made.get(way.at(-1)!) ?? [])
      for (const [by, property] of bound) {
        const [field, name] = VALUES[by] ?? []
        if (property === id && field && value?.[name!] != null)
          this.#add(
            [...way.slice(0, -1), guidKey(guid)],
            field,
            '',
            ...scaled(field, value[name!], text, scale),
          )
      }
  }

  #add([top, ...path]: Way, field: string, item: string, value: unknown, text: TextBase | undefined) {
    const change = this.#nodes.get(top!) ?? { guid: parseGuid(top!) }
    this.#nodes.set(top!, change)
    if (path.length === 0) {
      Object.assign(change, { [field]: value })
      // it shows a text of its own by now
      if (SHAPES.has(field)) this.#note(top!, field, item, text && { data: text.data })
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

  message({ blobs }: Message): Message | null {
    if (this.#nodes.size === 0) return null
    const nodeChanges = [...this.#nodes.values()]
    const itemChanges = [
      ...this.#items.values(),
      ...nodeChanges.map(({ guid }) => ({ guid, field: MADE_OF })),
    ]
    return { type: 'NODE_CHANGES', sessionID: 0, ackID: AGAIN, nodeChanges, blobs, itemChanges }
  }
}
