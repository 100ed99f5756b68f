import {
  base64ToBytes,
  bytesToBase64,
  decodeMessage,
  encodeMessage,
  type GUID,
  type GuidText,
  guidKey,
  type Message,
  nodeFieldName,
  type TextBase,
  type TextData,
} from '../schema/index.ts'
import { isSame, mergeText } from '../text/merge-text.ts'
import { isTakenApart } from '../text/taken-apart.ts'
import { itemAt, mergerOf, nameOfMerged, textAt, withItemAt, withItems } from './items.ts'

/** One text of a document: a layer's own, or what an instance shows in its place. */
export interface TextPlace {
  guid: GUID
  field: string
  key: string
  /** What a change of it began with. */
  base?: TextData | undefined
  /** That was the component's text: the instance had none of its own. */
  isShown?: boolean | undefined
}

/** What the engine tells of a text beside what is stored. */
export type TextSeen = TextBase & Pick<TextPlace, 'isShown'>

/** Texts by their places, as JSON takes them; null for one that an instance shows of its component. */
export type KeptTexts = Record<string, string | null>

interface KnownText {
  text: TextData | undefined
  /** The number of the last change that is in it. */
  upTo: number
  /** As it is kept, once somebody asked. */
  written?: string | null
}

interface TextWrite {
  base: TextData | undefined
  text: TextData | undefined
  /** The field that the text lies in. */
  value: unknown
  /** The layer came whole. */
  isNew: boolean
  merge: typeof mergeText
}

const placeKey = ({ guid, field, key }: TextPlace) => `${guidKey(guid)}/${field}#${key}`

/** Thousands of messages may wait, and are asked for with each that comes. */
const typedPlaces = new WeakMap<Message, [key: string, place: TextPlace][]>()

/** The texts that a message changes letter by letter. */
function typedIn(message: Message): [key: string, place: TextPlace][] {
  let places = typedPlaces.get(message)
  if (!places) {
    places = readTyped(message).map((place) => [placeKey(place), place])
    typedPlaces.set(message, places)
  }
  return places
}

function readTyped({ nodeChanges = [], itemChanges = [] }: Message): TextPlace[] {
  return itemChanges.flatMap(({ guid, field = '', texts = [] }) => {
    const isChanged = guid && nodeChanges.some((each) => isOf(each.guid, guid) && field in each)
    if (!isChanged) return []
    const own = texts.filter(({ data }) => data)
    return own.map(({ key = '', data, isShown }: TextSeen) => ({ guid, field, key, base: data, isShown }))
  })
}

const HOLD_TEXTS = ['textData', 'symbolData', 'componentPropAssignments', 'componentPropDefs'] as const

/** Whether a message may change a text, or what its layer is called. */
export const mayType = ({ nodeChanges = [] }: Message): boolean =>
  nodeChanges.some(
    (change) =>
      ('name' in change && change.phase !== 'CREATED') ||
      HOLD_TEXTS.some((field) => field in change) ||
      change.clearedFields?.some((id) => (HOLD_TEXTS as readonly unknown[]).includes(nodeFieldName(id))),
  )

const isOf = (a: GUID | undefined, b: GUID) => a?.sessionID === b.sessionID && a.localID === b.localID

/** Up to this many waiting changes of a text are redone one by one. Of more, consecutive ones are redone as one change. */
const MOST_REDONE = 16

/**
 * Texts in which others write while changes of this copy wait. Their order isn't known here yet: everybody else will get
 * the others' letters first. So each text is kept as it is without the waiting changes, and those are done to it anew
 * whenever something comes in.
 */
export class OrderedTexts {
  readonly #texts = new Map<string, KnownText>()
  /** Texts with gathered changes that `joined` hasn't returned yet, and the last new name of each layer. */
  readonly #gathered = new Map<
    string,
    { place: TextPlace; named?: { name: string; by: Message } | undefined }
  >()
  /**
   * Texts of which many waiting changes were redone as one. The room merges each by itself, which may give another text, so
   * `joined` returns these once more when few changes are left.
   */
  readonly #approximate = new Map<string, TextPlace>()

  /** `isJoining`: whether the caller passes on what `joined` returns. */
  constructor(private readonly isJoining = false) {}

  get size(): number {
    return this.#texts.size
  }

  /** Whether `joined` has something to return, now or later. */
  get isGathering(): boolean {
    return this.#gathered.size + this.#approximate.size > 0
  }

  clear(): void {
    this.#texts.clear()
    this.#gathered.clear()
    this.#approximate.clear()
  }

  written(): KeptTexts {
    const texts = [...this.#texts].map(([key, known]) => {
      const { text } = known
      known.written ??= text ? bytesToBase64(encodeMessage({ nodeChanges: [{ textData: text }] })) : null
      return [key, known.written]
    })
    return Object.fromEntries(texts)
  }

  /** Continues with texts that were `written` while these changes waited. */
  read(kept: KeptTexts, waiting: readonly Message[] = []): void {
    try {
      for (const [key, written] of Object.entries(kept)) {
        const message = written === null ? null : decodeMessage(base64ToBytes(written))
        const text = message?.nodeChanges?.[0]?.textData
        this.#texts.set(key, { text, upTo: 0, written })
      }
      if (waiting.length > MOST_REDONE)
        for (const [key, place] of waiting.flatMap(typedIn))
          if (place.field === 'textData' && this.#texts.has(key)) this.#approximate.set(key, place)
    } catch {
      this.clear()
    }
  }

  /** The texts that `waiting` changes and that `incoming` does too, but that aren't known here. */
  unknown(incoming: Message, waiting: readonly Message[]): TextPlace[] {
    return placesOf(waiting).filter(
      (place) => !this.#texts.has(placeKey(place)) && changeOf(incoming, place) !== null,
    )
  }

  know(place: TextPlace, text: TextData | undefined): void {
    this.#texts.set(placeKey(place), { text, upTo: 0 })
  }

  /**
   * Gives a document that was read without the `waiting` changes the texts that are known here: what others wrote meanwhile
   * is in the journal as merged with those.
   */
  corrections(waiting: readonly Message[]): Message[] {
    return placesOf(waiting).flatMap((place) => {
      const { guid, field, key } = place
      const text = this.#texts.get(placeKey(place))?.text
      const own = text && waiting.flatMap((each) => changeOf(each, place) ?? []).find((each) => each.text)
      if (!own) return []
      const value = withItemAt(field, own.value, key, text)
      return { nodeChanges: [{ guid, [field]: value }], itemChanges: [{ guid, field, keys: [key] }] }
    })
  }

  /** Whether others wrote in the very words that `waiting` changes wrote anew. */
  clashes(waiting: readonly Message[]): boolean {
    return placesOf(waiting).some((place) => {
      const { base } = place
      const others = this.#texts.get(placeKey(place))?.text
      if (!base || !others) return false
      const own = waiting.reduce<TextData | undefined>((now, each) => {
        const change = changeOf(each, place)
        return change ? done(change, now) : now
      }, base)
      return !!own && others.characters !== own.characters && isTakenApart(base, others, own)
    })
  }

  /** A change that has its place in the order now. One with a number counts once. */
  follow(message: Message, seq?: number): void {
    for (const [key, known] of this.#texts) {
      if (seq !== undefined && seq <= known.upTo) continue
      known.upTo = seq ?? known.upTo
      const change = changeOf(message, placeOf(key))
      if (change) this.#texts.set(key, { text: done(change, known.text), upTo: known.upTo })
    }
  }

  /**
   * What is left of another's change beside this copy's waiting ones, with the texts that both change as all of them
   * together make them. Of layers that are `removed` here each change stays as it is: its letters go into what undo brings
   * back.
   */
  together(
    left: Uint8Array,
    incoming: Message,
    waiting: readonly Message[],
    removed: ReadonlySet<GuidText> = new Set(),
  ): Uint8Array {
    // what waits is done anew to a layer that comes whole anyway
    const places = placesOf(waiting).filter(
      (place) =>
        !removed.has(guidKey(place.guid)) &&
        this.#texts.has(placeKey(place)) &&
        changeOf(incoming, place)?.isNew === false,
    )
    if (places.length === 0) return left
    const message = decodeMessage(left)
    for (const place of places) {
      const known = this.#texts.get(placeKey(place))?.text
      const { text, name, from } = this.#redone(place, known, nameIn(incoming, place, known), waiting)
      if (text) setText(message, place, text, name, from)
    }
    return encodeMessage(message)
  }

  /**
   * Applies the waiting changes to a text as the room has it. Also returns the name of the text's layer, and a value of the
   * field in which the text is.
   */
  #redone(
    place: TextPlace,
    text: TextData | undefined,
    name: string | undefined,
    waiting: readonly Message[],
  ) {
    const changes = waiting.map((message) => changeOf(message, place))
    const isOwnText = this.isJoining && place.field === 'textData'
    const isLong = isOwnText && changes.filter(Boolean).length > MOST_REDONE
    if (isLong) this.#approximate.set(placeKey(place), place)
    else this.#approximate.delete(placeKey(place))
    let from: unknown
    for (let i = 0; i < waiting.length; i++) {
      let [first, change] = [i, changes[i]]
      if (change) {
        const { base } = change
        while (isLong && goesOn(change, changes[i + 1])) change = changes[++i]!
        text = done({ ...change, base }, text)
        from = change.value
      }
      for (; first <= i; first++) name = nameIn(waiting[first]!, place, text) ?? name
    }
    return { text, name, from }
  }

  /** Whether a colleague's change writes in one text only, which is a layer's own and known here. */
  canGather(incoming: Message): boolean {
    const [[key, place] = [], ...more] = typedIn(incoming)
    return place?.field === 'textData' && more.length === 0 && this.#texts.has(key!)
  }

  /** Merges such a change into the known text. `joined` returns the result of all gathered changes at once. */
  gather(incoming: Message): void {
    const [[key, place]] = typedIn(incoming) as [[string, TextPlace]]
    this.follow(incoming)
    const name = nameIn(incoming, place, this.#texts.get(key)!.text)
    const named = name === undefined ? this.#gathered.get(key)?.named : { name, by: incoming }
    this.#gathered.set(key, { place, named })
  }

  /** The approximate texts for which few enough changes wait by now to redo them one by one. */
  #unsettled(waiting: readonly Message[]): [key: string, place: TextPlace][] {
    const countOf = (place: TextPlace) => waiting.filter((each) => changeOf(each, place)).length
    return [...this.#approximate].filter(([, place]) => countOf(place) <= MOST_REDONE)
  }

  isUnsettled(waiting: readonly Message[]): boolean {
    return this.#unsettled(waiting).length > 0
  }

  /** Returns a message for each text with gathered changes, which sets it to the merged text with the waiting changes. */
  joined(waiting: readonly Message[]): JoinedText[] {
    for (const [key, place] of this.#unsettled(waiting))
      if (!this.#gathered.has(key)) this.#gathered.set(key, { place })
    const gathered = [...this.#gathered]
    this.#gathered.clear()
    return gathered.flatMap(([placed, { place, named }]) => {
      const { guid, field, key } = place
      const { text, name } = this.#redone(place, this.#texts.get(placed)?.text, named?.name, waiting)
      if (!text) return []
      const nodeChanges = [{ guid, ...(name && { name }), textData: text }]
      const message = { type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges } as const
      return { message: { ...message, itemChanges: [{ guid, field, keys: [key] }] }, named: named?.by }
    })
  }
}

/** The result of gathered changes. `named` is the last of them that renamed the layer. */
export interface JoinedText {
  message: Message
  named: Message | undefined
}

/** Whether a change starts with the text that the one before it left, so that both can be redone as one. */
const goesOn = (change: TextWrite, next: TextWrite | null | undefined): boolean =>
  change.merge === mergeText && next?.merge === mergeText && !!next.base && isSame(change.text, next.base)

const done = (
  { base, text, merge }: Pick<TextWrite, 'base' | 'text' | 'merge'>,
  now: TextData | undefined,
) => (base && now && text ? merge(base, now, text) : text)

function placesOf(messages: readonly Message[]): TextPlace[] {
  const places = new Map<string, TextPlace>()
  for (const message of messages)
    for (const [key, change] of typedIn(message)) {
      // what the first began with
      if (!places.has(key)) places.set(key, change)
    }
  return [...places.values()]
}

function placeOf(placed: string): TextPlace {
  const [node, rest] = [placed.slice(0, placed.indexOf('/')), placed.slice(placed.indexOf('/') + 1)]
  const [sessionID, localID] = node.split(':').map(Number)
  const at = rest.indexOf('#')
  return {
    guid: { sessionID: sessionID!, localID: localID! },
    field: rest.slice(0, at),
    key: rest.slice(at + 1),
  }
}

/** What a message does to a text; null for nothing. */
function changeOf(message: Message, place: TextPlace): TextWrite | null {
  const { guid, field, key } = place
  let found: TextWrite | null = null
  for (const change of message.nodeChanges ?? []) {
    if (!isOf(change.guid, guid) || change.phase === 'REMOVED') continue
    const isCleared = change.clearedFields?.some((id) => nodeFieldName(id) === field)
    if (!(field in change) && !isCleared && change.phase !== 'CREATED') continue
    if (!isMeant(message, place, key)) continue
    const items = message.itemChanges?.find((each) => each.field === field && isOf(each.guid, guid))
    const base = items?.texts?.find((each) => (each.key ?? '') === key)?.data
    const value = change[field as keyof typeof change]
    found = {
      base,
      value,
      isNew: change.phase === 'CREATED',
      merge: mergerOf(message, items?.texts),
      text: textAt(field, value, key),
    }
  }
  return found
}

/** Where the name of a text's layer lies in the same field; null where that isn't so. */
export const nameKeyOf = (key: string) =>
  key.endsWith('#textData') ? key.replace(/textData$/, 'name') : null

/** What a message calls a text's layer, once the text has become `text`; undefined where it doesn't. */
function nameIn(message: Message, place: TextPlace, text: TextData | undefined): string | undefined {
  const { guid, field, key } = place
  const nameKey = nameKeyOf(key)
  let name: string | undefined
  for (const change of message.nodeChanges ?? []) {
    if (!isOf(change.guid, guid)) continue
    if (field === 'textData') name = change.name ?? name
    else if (nameKey && field in change && isMeant(message, place, nameKey))
      name = itemAt(field, change[field as keyof typeof change], nameKey) as string | undefined
  }
  return name && nameOfMerged(name, changeOf(message, place)?.text, text)
}

const isMeant = ({ itemChanges }: Message, { guid, field }: TextPlace, key: string): boolean => {
  const items = itemChanges?.find((each) => each.field === field && isOf(each.guid, guid))
  return !items || !items.others === !!items.keys?.includes(key)
}

/** `from` has the text's place, which another may have taken away. */
function setText(
  message: Message,
  { guid, field, key }: TextPlace,
  text: TextData,
  name: string | undefined,
  from: unknown,
) {
  const nameKey = name === undefined ? null : nameKeyOf(key)
  const set = nameKey ? [key, nameKey] : [key]
  message.nodeChanges = message.nodeChanges?.map((change) => {
    const cleared = change.clearedFields?.filter((id) => nodeFieldName(id) !== field)
    if (!isOf(change.guid, guid) || !(field in change || cleared?.length !== change.clearedFields?.length))
      return change
    const own = withItems(field, change[field as keyof typeof change], from, set)
    const value = withItemAt(field, own, key, text)
    return {
      ...change,
      [field]: nameKey ? withItemAt(field, value, nameKey, name) : value,
      ...(field === 'textData' && name && { name }),
      ...(cleared && { clearedFields: cleared }),
    }
  })
  message.itemChanges = message.itemChanges?.map((each) => {
    if (each.field !== field || !isOf(each.guid, guid)) return each
    const keys = (each.keys ?? []).filter((own) => !set.includes(own))
    const texts = each.texts?.filter((own) => (own.key ?? '') !== key)
    return { ...each, keys: each.others ? keys : [...keys, ...set], ...(texts && { texts }) }
  })
}
