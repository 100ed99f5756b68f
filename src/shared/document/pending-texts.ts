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
import { isEqualIgnoringEmpty, mergeText } from '../text/merge-text.ts'
import { wouldMergeMixWords } from '../text/merge-undo.ts'
import {
  itemAt,
  mergeItems,
  nameAfterTextMerge,
  replaceItemAt,
  textAt,
  textMergerFor,
} from './merge-items.ts'

/**
 * Where a text is in a document: the layer, the field, and the item in that field. The text belongs to a layer itself,
 * or to an instance that shows it instead of its component's text.
 */
export interface TextLocation {
  guid: GUID
  field: string
  key: string
  /** The text before it was changed. */
  base?: TextData | undefined
  /** Whether `base` is the component's text. The instance showed this text because it had no override for it. */
  isShown?: boolean | undefined
}

/**
 * A text before a change, as the engine reports it. `isShown` is known only here, since stored messages don't contain
 * it.
 */
export type TextBeforeChange = TextBase & Pick<TextLocation, 'isShown'>

/**
 * Texts that can be stored as JSON, by their location in the document. Each text is encoded as Base64. Null means that
 * an instance shows its component's text.
 */
export type StoredTexts = Record<string, string | null>

/** A text as it is at the service, which doesn't have this client's unacknowledged changes yet. */
interface ServiceText {
  text: TextData | undefined
  /** The number of the last change that is included. */
  upTo: number
  /** The text in the form for `StoredTexts`. It is only encoded when it is needed. */
  written?: string | null
}

/** What one message does to a text. */
interface TextChange {
  base: TextData | undefined
  text: TextData | undefined
  /** The new value of the whole field that contains the text. */
  value: unknown
  /** Whether the message creates the text's layer. */
  isNew: boolean
  merge: typeof mergeText
}

const locationKey = ({ guid, field, key }: TextLocation) => `${guidKey(guid)}/${field}#${key}`

/**
 * Caches the results of `mergeableTextsIn`. Thousands of messages may be unacknowledged, and all of them are examined
 * for each incoming message.
 */
const typedTextsCache = new WeakMap<Message, [key: string, place: TextLocation][]>()

/** Returns the texts that a message changes character by character. */
function mergeableTextsIn(message: Message): [key: string, place: TextLocation][] {
  let places = typedTextsCache.get(message)
  if (!places) {
    places = readMergeableTexts(message).map((place) => [locationKey(place), place])
    typedTextsCache.set(message, places)
  }
  return places
}

function readMergeableTexts({ nodeChanges = [], itemChanges = [] }: Message): TextLocation[] {
  return itemChanges.flatMap(({ guid, field = '', texts = [] }) => {
    const isChanged = guid && nodeChanges.some((each) => isSameGuid(each.guid, guid) && field in each)
    if (!isChanged) return []
    const own = texts.filter(({ data }) => data)
    return own.map(({ key = '', data, isShown }: TextBeforeChange) => ({
      guid,
      field,
      key,
      base: data,
      isShown,
    }))
  })
}

const FIELDS_WITH_TEXTS = ['textData', 'symbolData', 'componentPropAssignments', 'componentPropDefs'] as const

/** Whether a message may change a text or rename a layer. */
export const mayChangeTextOrName = ({ nodeChanges = [] }: Message): boolean =>
  nodeChanges.some(
    (change) =>
      ('name' in change && change.phase !== 'CREATED') ||
      FIELDS_WITH_TEXTS.some((field) => field in change) ||
      change.clearedFields?.some((id) =>
        (FIELDS_WITH_TEXTS as readonly unknown[]).includes(nodeFieldName(id)),
      ),
  )

const isSameGuid = (a: GUID | undefined, b: GUID) => a?.sessionID === b.sessionID && a.localID === b.localID

/**
 * Maximum number of unacknowledged changes of a text that are applied again one by one. If there are more, consecutive
 * changes are combined.
 */
const MAX_SEPARATE_CHANGES = 16

/**
 * Merges other people's typing with this client's changes that the service hasn't acknowledged yet. The service will
 * put the other people's changes first. So this class stores each text as it is at the service, and applies the
 * unacknowledged changes to it again whenever another change arrives.
 */
export class PendingTexts {
  readonly #texts = new Map<string, ServiceText>()
  /**
   * Texts for which `collectIncomingText` has collected changes that `takeMergedTexts` hasn't returned yet. `named`
   * contains the last new name of the text's layer.
   */
  readonly #collected = new Map<
    string,
    { place: TextLocation; named?: { name: string; by: Message } | undefined }
  >()
  /**
   * Texts for which many unacknowledged changes were combined. The service merges each change separately, which can
   * result in a different text. So `takeMergedTexts` returns these texts again once only a few changes are left.
   */
  readonly #combined = new Map<string, TextLocation>()

  /** `isJoining`: whether the caller uses `takeMergedTexts`, which returns one result for several incoming changes. */
  constructor(private readonly isJoining = false) {}

  get size(): number {
    return this.#texts.size
  }

  /** Whether `takeMergedTexts` has texts to return, now or after more changes were acknowledged. */
  get isCollecting(): boolean {
    return this.#collected.size + this.#combined.size > 0
  }

  clear(): void {
    this.#texts.clear()
    this.#collected.clear()
    this.#combined.clear()
  }

  /** Returns all known texts in a form that can be stored. `restore` restores them. */
  toStored(): StoredTexts {
    const texts = [...this.#texts].map(([key, known]) => {
      const { text } = known
      known.written ??= text ? bytesToBase64(encodeMessage({ nodeChanges: [{ textData: text }] })) : null
      return [key, known.written]
    })
    return Object.fromEntries(texts)
  }

  /** Restores texts that were stored with `toStored` while the changes `pendingMessages` were unacknowledged. */
  restore(storedTexts: StoredTexts, pendingMessages: readonly Message[] = []): void {
    try {
      for (const [key, written] of Object.entries(storedTexts)) {
        const message = written === null ? null : decodeMessage(base64ToBytes(written))
        const text = message?.nodeChanges?.[0]?.textData
        this.#texts.set(key, { text, upTo: 0, written })
      }
      // many changes may have been combined before the texts were stored, so these texts may have to be corrected later
      for (const [key, place] of pendingMessages.flatMap(mergeableTextsIn))
        if (place.field === 'textData' && this.#texts.has(key)) this.#combined.set(key, place)
    } catch {
      this.clear()
    }
  }

  /**
   * Finds texts that both the incoming change and unacknowledged changes (`pendingMessages`) edit, but whose state at
   * the service isn't known yet.
   */
  findUnknownTexts(incoming: Message, pendingMessages: readonly Message[]): TextLocation[] {
    return changedTextsIn(pendingMessages).filter(
      (place) => !this.#texts.has(locationKey(place)) && textChangeIn(incoming, place) !== null,
    )
  }

  /** Stores the state that a text has at the service. */
  setServiceText(place: TextLocation, text: TextData | undefined): void {
    this.#texts.set(locationKey(place), { text, upTo: 0 })
  }

  /**
   * Returns messages that set the known texts to their state at the service. They are needed when a document was read
   * from the journal without the unacknowledged changes (`pendingMessages`). The journal only contains other people's
   * typing after it was merged with these changes.
   */
  createMessagesWithServiceTexts(pendingMessages: readonly Message[]): Message[] {
    return changedTextsIn(pendingMessages).flatMap((place) => {
      const { guid, field, key } = place
      const text = this.#texts.get(locationKey(place))?.text
      const own =
        text && pendingMessages.flatMap((each) => textChangeIn(each, place) ?? []).find((each) => each.text)
      if (!own) return []
      const value = replaceItemAt(field, own.value, key, text)
      return { nodeChanges: [{ guid, [field]: value }], itemChanges: [{ guid, field, keys: [key] }] }
    })
  }

  /** Whether other people changed the same words of a text as the unacknowledged changes. */
  hasConflictingWords(pendingMessages: readonly Message[]): boolean {
    return changedTextsIn(pendingMessages).some((place) => {
      const { base } = place
      const others = this.#texts.get(locationKey(place))?.text
      if (!base || !others) return false
      const own = pendingMessages.reduce<TextData | undefined>((now, each) => {
        const change = textChangeIn(each, place)
        return change ? applyTextChange(change, now) : now
      }, base)
      return !!own && others.characters !== own.characters && wouldMergeMixWords(base, others, own)
    })
  }

  /**
   * Applies a change to the known texts once its position in the order of all changes is final. `sequenceNumber` is the
   * number of the change, which prevents it from being applied twice.
   */
  applyTextChanges(message: Message, sequenceNumber?: number): void {
    for (const [key, known] of this.#texts) {
      if (sequenceNumber !== undefined && sequenceNumber <= known.upTo) continue
      known.upTo = sequenceNumber ?? known.upTo
      const change = textChangeIn(message, parseLocationKey(key))
      if (change) this.#texts.set(key, { text: applyTextChange(change, known.text), upTo: known.upTo })
    }
  }

  /**
   * Adds this client's unacknowledged typing to the texts in another person's change. `left` is the encoded part of
   * that change which local changes don't overwrite. Texts of layers that were deleted on this client (`removed`) stay
   * as the other person wrote them, because undo restores the layers with these texts.
   */
  mergeWithPending(
    left: Uint8Array,
    incoming: Message,
    waiting: readonly Message[],
    removed: ReadonlySet<GuidText> = new Set(),
  ): Uint8Array {
    // if the incoming change creates the layer, the unacknowledged changes are applied to the whole layer later
    const places = changedTextsIn(waiting).filter(
      (place) =>
        !removed.has(guidKey(place.guid)) &&
        this.#texts.has(locationKey(place)) &&
        textChangeIn(incoming, place)?.isNew === false,
    )
    if (places.length === 0) return left
    const message = decodeMessage(left)
    for (const place of places) {
      const known = this.#texts.get(locationKey(place))?.text
      const { text, name, from } = this.#reapplyPending(
        place,
        known,
        mergedLayerNameIn(incoming, place, known),
        waiting,
      )
      if (text) setTextInMessage(message, place, text, name, from)
    }
    return encodeMessage(message)
  }

  /**
   * Applies the unacknowledged changes to a text as it is at the service. Also returns the name of the text's layer,
   * and a value of the field that contains the text.
   */
  #reapplyPending(
    place: TextLocation,
    text: TextData | undefined,
    name: string | undefined,
    waiting: readonly Message[],
  ) {
    const changes = waiting.map((message) => textChangeIn(message, place))
    const isOwnText = this.isJoining && place.field === 'textData'
    const isLong = isOwnText && changes.filter(Boolean).length > MAX_SEPARATE_CHANGES
    if (isLong) this.#combined.set(locationKey(place), place)
    else this.#combined.delete(locationKey(place))
    let from: unknown
    for (let i = 0; i < waiting.length; i++) {
      let [first, change] = [i, changes[i]]
      if (change) {
        const { base } = change
        while (isLong && continuesFrom(change, changes[i + 1])) change = changes[++i]!
        text = applyTextChange({ ...change, base }, text)
        from = change.value
      }
      for (; first <= i; first++) name = mergedLayerNameIn(waiting[first]!, place, text) ?? name
    }
    return { text, name, from }
  }

  /** Whether another person's change only edits a layer's own text, and this class already stores that text. */
  canCollectIncomingText(incoming: Message): boolean {
    const [[key, place] = [], ...more] = mergeableTextsIn(incoming)
    if (place?.field !== 'textData' || more.length > 0 || !this.#texts.has(key!)) return false
    return incoming.nodeChanges!.filter(({ textData }) => textData).length === 1
  }

  /**
   * Merges another person's change into the stored text. After several such changes, `takeMergedTexts` returns a single
   * result for all of them.
   */
  collectIncomingText(incoming: Message): void {
    const [[key, place]] = mergeableTextsIn(incoming) as [[string, TextLocation]]
    this.applyTextChanges(incoming)
    const name = mergedLayerNameIn(incoming, place, this.#texts.get(key)!.text)
    const named = name === undefined ? this.#collected.get(key)?.named : { name, by: incoming }
    this.#collected.set(key, { place, named })
  }

  /**
   * Returns the texts with combined changes (see `#combined`) for which few enough changes are left to apply them
   * one by one.
   */
  #findCorrectableTexts(waiting: readonly Message[]): [key: string, place: TextLocation][] {
    const countOf = (place: TextLocation) => waiting.filter((each) => textChangeIn(each, place)).length
    return [...this.#combined].filter(([, place]) => countOf(place) <= MAX_SEPARATE_CHANGES)
  }

  /** Whether `takeMergedTexts` has to correct texts for which changes were combined. */
  needsCorrection(waiting: readonly Message[]): boolean {
    return this.#findCorrectableTexts(waiting).length > 0
  }

  /**
   * Returns a message for each text with collected changes. It sets the text to the merged result, which includes the
   * unacknowledged changes.
   */
  takeMergedTexts(pendingMessages: readonly Message[]): MergedText[] {
    for (const [key, place] of this.#findCorrectableTexts(pendingMessages))
      if (!this.#collected.has(key)) this.#collected.set(key, { place })
    const gathered = [...this.#collected]
    this.#collected.clear()
    return gathered.flatMap(([placed, { place, named }]) => {
      const { guid, field, key } = place
      const { text, name } = this.#reapplyPending(
        place,
        this.#texts.get(placed)?.text,
        named?.name,
        pendingMessages,
      )
      if (!text) return []
      const nodeChanges = [{ guid, ...(name && { name }), textData: text }]
      const message = { type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges } as const
      return { message: { ...message, itemChanges: [{ guid, field, keys: [key] }] }, named: named?.by }
    })
  }
}

/** The merged result of the collected changes to one text. `named` is the last of them that renamed the layer. */
export interface MergedText {
  message: Message
  named: Message | undefined
}

/** Whether `next` starts from the text that `change` resulted in. If so, both can be merged as one change. */
const continuesFrom = (change: TextChange, next: TextChange | null | undefined): boolean =>
  change.merge === mergeText &&
  next?.merge === mergeText &&
  !!next.base &&
  isEqualIgnoringEmpty(change.text, next.base)

const applyTextChange = (
  { base, text, merge }: Pick<TextChange, 'base' | 'text' | 'merge'>,
  now: TextData | undefined,
) => (base && now && text ? merge(base, now, text) : text)

function changedTextsIn(messages: readonly Message[]): TextLocation[] {
  const places = new Map<string, TextLocation>()
  for (const message of messages)
    for (const [key, change] of mergeableTextsIn(message)) {
      // keeps only the first change of each text, because later ones start from a text that was already edited on this
      // client
      if (!places.has(key)) places.set(key, change)
    }
  return [...places.values()]
}

function parseLocationKey(keyText: string): TextLocation {
  const [node, rest] = [keyText.slice(0, keyText.indexOf('/')), keyText.slice(keyText.indexOf('/') + 1)]
  const [sessionID, localID] = node.split(':').map(Number)
  const at = rest.indexOf('#')
  return {
    guid: { sessionID: sessionID!, localID: localID! },
    field: rest.slice(0, at),
    key: rest.slice(at + 1),
  }
}

/** Returns what a message does to a text, or null if it doesn't change it. */
function textChangeIn(message: Message, place: TextLocation): TextChange | null {
  const { guid, field, key } = place
  let found: TextChange | null = null
  for (const change of message.nodeChanges ?? []) {
    if (!isSameGuid(change.guid, guid) || change.phase === 'REMOVED') continue
    const isCleared = change.clearedFields?.some((id) => nodeFieldName(id) === field)
    if (!(field in change) && !isCleared && change.phase !== 'CREATED') continue
    if (!changesItem(message, place, key)) continue
    const items = message.itemChanges?.find((each) => each.field === field && isSameGuid(each.guid, guid))
    const base = items?.texts?.find((each) => (each.key ?? '') === key)?.data
    const value = change[field as keyof typeof change]
    found = {
      base,
      value,
      isNew: change.phase === 'CREATED',
      merge: textMergerFor(message, items?.texts),
      text: textAt(field, value, key),
    }
  }
  return found
}

/**
 * Returns the key under which an instance's overrides contain the name of the text's layer. Returns null if the text
 * isn't in an override, because the layer then has a separate field for its name.
 */
export const layerNameKeyFor = (key: string) =>
  key.endsWith('#textData') ? key.replace(/textData$/, 'name') : null

/**
 * Returns the name that a message gives to a text's layer, adapted to the merged `text`. Undefined if the message
 * doesn't rename the layer.
 */
function mergedLayerNameIn(
  message: Message,
  place: TextLocation,
  mergedText: TextData | undefined,
): string | undefined {
  const { guid, field, key } = place
  const nameKey = layerNameKeyFor(key)
  let name: string | undefined
  for (const change of message.nodeChanges ?? []) {
    if (!isSameGuid(change.guid, guid)) continue
    if (field === 'textData') name = change.name ?? name
    else if (nameKey && field in change && changesItem(message, place, nameKey))
      name = itemAt(field, change[field as keyof typeof change], nameKey) as string | undefined
  }
  return name && nameAfterTextMerge(name, textChangeIn(message, place)?.text, mergedText)
}

/** Whether a message changes the item with this key in a text's field. */
const changesItem = ({ itemChanges }: Message, { guid, field }: TextLocation, key: string): boolean => {
  const items = itemChanges?.find((each) => each.field === field && isSameGuid(each.guid, guid))
  return !items || !items.others === !!items.keys?.includes(key)
}

/**
 * Sets a text in a message, and its layer's name if there is one. `fieldValue` is a value of the field that contains
 * the text. It is needed if the message removed the override to which the text belongs.
 */
function setTextInMessage(
  message: Message,
  { guid, field, key }: TextLocation,
  text: TextData,
  layerName: string | undefined,
  fieldValue: unknown,
) {
  const nameKey = layerName === undefined ? null : layerNameKeyFor(key)
  const set = nameKey ? [key, nameKey] : [key]
  message.nodeChanges = message.nodeChanges?.map((change) => {
    const cleared = change.clearedFields?.filter((id) => nodeFieldName(id) !== field)
    if (
      !isSameGuid(change.guid, guid) ||
      !(field in change || cleared?.length !== change.clearedFields?.length)
    )
      return change
    const own = mergeItems(field, change[field as keyof typeof change], fieldValue, set)
    const value = replaceItemAt(field, own, key, text)
    return {
      ...change,
      [field]: nameKey ? replaceItemAt(field, value, nameKey, layerName) : value,
      ...(field === 'textData' && layerName && { name: layerName }),
      ...(cleared && { clearedFields: cleared }),
    }
  })
  message.itemChanges = message.itemChanges?.map((each) => {
    if (each.field !== field || !isSameGuid(each.guid, guid)) return each
    const keys = (each.keys ?? []).filter((own) => !set.includes(own))
    const texts = each.texts?.filter((own) => (own.key ?? '') !== key)
    return { ...each, keys: each.others ? keys : [...keys, ...set], ...(texts && { texts }) }
  })
}
