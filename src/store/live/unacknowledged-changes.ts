import {
  addFirstValues,
  addPositionsFromMessage,
  affectedComponentsIn,
  type ChangedFieldsByLayer,
  collectChangedFields,
  collectPlacedAndRemoved,
  collectReplacementLayers,
  type FirstValues,
  isComputedFieldsEntry,
  isRepeatedChange,
  type LayerPositions,
  layerNameKeyFor,
  MOVES_NOTHING_ON_PAGE,
  mayChangeOutline,
  mayChangeTextOrName,
  messageImageHashes,
  originalChangeNumber,
  positionInChange,
  type ReplacementLayers,
} from '../../shared/document/index.ts'
import {
  decodeMessage,
  type GuidText,
  type ItemChange,
  type Message,
  type NodeChange,
} from '../../shared/schema/index.ts'
import { layerNameFromText } from '../../shared/text/truncate.ts'

/** The positions that this client's unacknowledged changes give to layers. */
export interface OwnPositions {
  /** The result of all these changes. */
  all: LayerPositions
  /** The result without corrections. Corrections only follow from other clients' changes. */
  own: LayerPositions
  /** Like `own`, but also without changes that gave a layer another parent and kept its position on the page. */
  meant: LayerPositions
}

/** A change, or the part of it that fits into one message to the service. */
export interface ChangePart {
  /** The change's number in the journal on this device. */
  seq: number
  message: Uint8Array
  /** The positions in the message, or null if it contains none. */
  positions: Message | null
  /** The same as `places` if the message creates, moves or removes layers, otherwise null. */
  treeChanges: Message | null
  /** The decoded message if it may change texts, otherwise null. */
  textMessage: Message | null
  /** The components whose instances the message changes, and the components that it removes. */
  components: ReturnType<typeof affectedComponentsIn>
  /** The ids of the images that the message uses. */
  images: string[]
  /** Whether the message repeats another client's change. */
  isRepeated: boolean
  /** Whether the message replaces instances with ordinary layers. */
  isDetaching: boolean
}

/** Returns a message with only the positions of another one, or null if that contains none. */
export function extractPositions({ ackID, nodeChanges = [], itemChanges }: Message): Message | null {
  const changes = nodeChanges.flatMap((change): NodeChange[] => {
    const placing = positionInChange(change)
    if (!placing) return []
    const { guid, clearedFields } = change
    return [{ guid, ...placing, ...(clearedFields && { clearedFields }) }]
  })
  if (changes.length === 0) return null
  const laid = itemChanges?.filter(isComputedFieldsEntry)
  return { ackID, nodeChanges: changes, ...(laid?.length && { itemChanges: laid }) }
}

/** Whether a message changes positions, components or what instances of components show. */
export const affectsPositions = (message: Message): boolean =>
  extractPositions(message) !== null ||
  mayChangeOutline(message) ||
  !!message.nodeChanges?.some(({ componentPropAssignments }) => componentPropAssignments)

/** Whether a message creates, moves or removes layers. */
export const changesTree = ({ nodeChanges = [] }: Message): boolean =>
  nodeChanges.some(({ phase, parentIndex }) => phase || parentIndex)

interface UnacknowledgedChange {
  seq: number
  parts: ChangePart[]
  /** How many of the parts the service has acknowledged. */
  acknowledgedCount: number
}

/**
 * The fields that unacknowledged changes set in existing layers:
 * - `own`: fields that this client changed itself
 * - `again`: fields that it only repeats for other clients, each with the number of the latest change that it repeats
 */
interface ChangedFields {
  own: ChangedFieldsByLayer
  again: Map<GuidText, Map<string, number>>
}

/** Adds the fields that a message sets to `changedFields`. */
function addChangedFields(changedFields: ChangedFields, message: Message): ChangedFields {
  // Texts are left out, because typing by several users is merged instead of overwritten.
  const nodeChanges = message.nodeChanges?.flatMap(({ phase, textData, ...rest }) => (phase ? [] : rest))
  if (!isRepeatedChange(message)) collectChangedFields(withoutTextChanges(message), changedFields.own)
  else
    for (const [key, fields] of collectChangedFields({ ...message, nodeChanges })) {
      const sources = changedFields.again.get(key) ?? new Map<string, number>()
      for (const field of fields)
        sources.set(field, Math.max(originalChangeNumber(message, 0), sources.get(field) ?? 0))
      changedFields.again.set(key, sources)
    }
  return changedFields
}

/**
 * Returns a message without its changes to texts, and to names that are derived from them. Also leaves out created and
 * removed layers.
 */
function withoutTextChanges({ nodeChanges, itemChanges, ...message }: Message): Message {
  return {
    ...message,
    nodeChanges: nodeChanges?.flatMap(({ phase, ...change }) => {
      if (phase) return []
      const rest = withoutOwnText(change)
      // Detaching an instance turns it into a frame and clears its overrides. This must not prevent others' changes to
      // these overrides.
      if (rest.type === 'FRAME') delete rest.clearedFields
      return rest
    }),
    itemChanges: itemChanges?.map((each) => {
      const names = each.texts?.map(({ key = '' }) => layerNameKeyFor(key))
      return withoutTextItems({ ...each, keys: each.keys?.filter((key) => !names?.includes(key)) })
    }),
  }
}

/** Returns a change without the layer's own text, and without its name if that is derived from the text. */
export function withoutOwnText({ textData, name, ...rest }: NodeChange): NodeChange {
  const isOfText = name === undefined || name === layerNameFromText(textData?.characters ?? '')
  return isOfText ? rest : { ...rest, name }
}

/**
 * Returns which items of a field a change sets, but leaves out texts. Both sides' typing is merged, so texts are never
 * overwritten.
 */
export function withoutTextItems({ texts = [], keys = [], ...items }: ItemChange): ItemChange {
  const letters = texts.map(({ key = '' }) => key)
  const rest = keys.filter((key) => !letters.includes(key))
  return { ...items, keys: items.others ? [...rest, ...letters] : rest }
}

/**
 * Returns a part's decoded message. Messages that change texts stay decoded, because there may be many and each
 * received change needs them all.
 */
const decodedPart = ({ textMessage, message }: ChangePart): Message => textMessage ?? decodeMessage(message)

/**
 * This client's changes that the service hasn't acknowledged yet, in order, whether they were sent or not. A change is
 * added as soon as it is in the journal, because the service will order it after everything that arrives before its
 * acknowledgement.
 */
export class UnacknowledgedChanges {
  #changes: UnacknowledgedChange[] = []
  #changedFields: ChangedFieldsByLayer | null = null
  #changedFieldsByOrigin: ChangedFields | null = null
  #firstValues: FirstValues | null = null
  #ownPositions: OwnPositions | null = null
  #parts: ChangePart[] | null = null
  #textMessages: Message[] | null = null
  #detachedLayers: ReplacementLayers | null = null
  #layersMovedOrRemoved: ReturnType<typeof collectPlacedAndRemoved> | null = null

  get size(): number {
    return this.#changes.length
  }

  /**
   * Adds a change in several parts, of which `acknowledgedCount` are acknowledged. Does nothing if the change is there
   * already: while the journal is read, changes may come twice and out of order. `decodedChange` is the decoded change,
   * if it is known.
   */
  add(seq: number, messages: readonly Uint8Array[], acknowledgedCount = 0, decodedChange?: Message): void {
    let at = this.#changes.length
    while (at > 0 && this.#changes[at - 1]!.seq > seq) at--
    if (this.#changes[at - 1]?.seq === seq) return
    const isLast = at === this.#changes.length
    if (!isLast) this.#clearCache()
    const parts = messages.map((message, i): ChangePart => {
      const decoded = (messages.length === 1 && decodedChange) || decodeMessage(message)
      if (this.#changedFields && i >= acknowledgedCount) collectChangedFields(decoded, this.#changedFields)
      if (this.#changedFieldsByOrigin && i >= acknowledgedCount)
        addChangedFields(this.#changedFieldsByOrigin, decoded)
      if (this.#firstValues && i >= acknowledgedCount) addFirstValues(this.#firstValues, decoded)
      const places = extractPositions(decoded)
      const typed = mayChangeTextOrName(decoded) ? decoded : null
      const images = [...messageImageHashes(decoded)]
      return {
        seq,
        message,
        positions: places,
        treeChanges: places && changesTree(places) ? places : null,
        textMessage: typed,
        components: affectedComponentsIn(decoded),
        images,
        isRepeated: isRepeatedChange(decoded),
        isDetaching: collectReplacementLayers(decoded).size > 0,
      }
    })
    this.#changes.splice(at, 0, { seq, parts, acknowledgedCount: acknowledgedCount })
    if (isLast) for (const part of parts.slice(acknowledgedCount)) this.#addToCache(part)
  }

  /**
   * Notes that the service has acknowledged the next part of a change. Returns that part and how many are acknowledged,
   * or null if the change isn't in the list.
   */
  acknowledgeNextPart(seq: number): { part: ChangePart; echoed: number; parts: number } | null {
    const at = this.#changes.findIndex((change) => change.seq === seq)
    const change = this.#changes[at]
    if (!change) return null
    const part = change.parts[change.acknowledgedCount++]!
    if (change.acknowledgedCount === change.parts.length) this.#changes.splice(at, 1)
    this.#changedFields = null
    this.#changedFieldsByOrigin = null
    this.#firstValues = null
    this.#clearCache()
    return { part, echoed: change.acknowledgedCount, parts: change.parts.length }
  }

  /**
   * Clears the cached results for all changes. They are cached because thousands of changes may be unacknowledged while
   * thousands arrive.
   */
  #clearCache() {
    this.#parts = null
    this.#textMessages = null
    this.#detachedLayers = null
    this.#ownPositions = null
    this.#layersMovedOrRemoved = null
  }

  /** Updates the cached results with a part that was added at the end. */
  #addToCache(part: ChangePart) {
    this.#parts?.push(part)
    if (part.textMessage) this.#textMessages?.push(part.textMessage)
    if (this.#ownPositions) addOwnPositions(this.#ownPositions, part)
    if (part.treeChanges) this.#layersMovedOrRemoved = null
    if (part.isDetaching) this.#detachedLayers = null
  }

  /** Returns the unacknowledged parts of all changes. */
  parts(): readonly ChangePart[] {
    this.#parts ??= this.#changes.flatMap(({ parts, acknowledgedCount: echoed }) => parts.slice(echoed))
    return this.#parts
  }

  /**
   * Whether an unacknowledged change creates, moves, removes or detaches layers, or repeats another client's change.
   */
  get affectsLayers(): boolean {
    return this.parts().some(
      ({ treeChanges, isRepeated, isDetaching }) => treeChanges || isRepeated || isDetaching,
    )
  }

  /** Returns the unacknowledged messages that may change texts. */
  textMessages(): readonly Message[] {
    this.#textMessages ??= this.parts().flatMap(({ textMessage }) => textMessage ?? [])
    return this.#textMessages
  }

  /** Returns the layers with which unacknowledged changes replace the contents of detached instances. */
  detachedLayers(): ReplacementLayers {
    this.#detachedLayers ??= this.parts()
      .filter(({ isDetaching }) => isDetaching)
      .reduce(
        (made, { message }) => collectReplacementLayers(decodeMessage(message), made),
        new Map() as ReplacementLayers,
      )
    return this.#detachedLayers
  }

  /** Returns the layers that unacknowledged changes create or move, and the layers that they remove. */
  layersMovedOrRemoved(): ReturnType<typeof collectPlacedAndRemoved> {
    this.#layersMovedOrRemoved ??= collectPlacedAndRemoved(
      this.parts().flatMap(({ treeChanges }) => treeChanges ?? []),
    )
    return this.#layersMovedOrRemoved
  }

  /** Returns the unacknowledged parts of one change. */
  partsOf(seq: number): ChangePart[] {
    const change = this.#changes.find((each) => each.seq === seq)
    return change ? change.parts.slice(change.acknowledgedCount) : []
  }

  /** Returns the acknowledged parts of changes that have other, unacknowledged parts. */
  acknowledgedParts(): ChangePart[] {
    return this.#changes.flatMap(({ parts, acknowledgedCount: echoed }) => parts.slice(0, echoed))
  }

  /** The journal number of the oldest unacknowledged change. */
  get firstSeq(): number | undefined {
    return this.#changes[0]?.seq
  }

  /** Returns the journal numbers of all unacknowledged changes. */
  seqs(): number[] {
    return this.#changes.map(({ seq }) => seq)
  }

  /** Returns the fields that unacknowledged changes set, by layer. */
  changedFields(): ChangedFieldsByLayer {
    this.#changedFields ??= this.parts().reduce(
      (touched, part) => collectChangedFields(decodedPart(part), touched),
      new Map() as ChangedFieldsByLayer,
    )
    return this.#changedFields
  }

  /** Returns the fields that unacknowledged changes set in existing layers, without texts. */
  changedFieldsByOrigin(): ChangedFields {
    this.#changedFieldsByOrigin ??= this.parts().reduce(
      (given, part) => addChangedFields(given, decodedPart(part)),
      {
        own: new Map(),
        again: new Map(),
      } as ChangedFields,
    )
    return this.#changedFieldsByOrigin
  }

  /**
   * Returns the first value that unacknowledged changes give to each field. If another client has changed the field
   * too, undo restores that client's value instead of the one before this first change.
   */
  firstValues(): FirstValues {
    this.#firstValues ??= this.parts().reduce(
      (firsts, part) => addFirstValues(firsts, decodedPart(part)),
      new Map() as FirstValues,
    )
    return this.#firstValues
  }

  /** Returns the positions that unacknowledged changes give to layers. */
  ownPositions(): OwnPositions {
    this.#ownPositions ??= ownPositionsIn(this.parts())
    return this.#ownPositions
  }
}

/** Returns the positions that parts of changes give to layers. */
export const ownPositionsIn = (parts: readonly Pick<ChangePart, 'positions'>[]): OwnPositions =>
  parts.reduce(addOwnPositions, { all: new Map(), own: new Map(), meant: new Map() })

function addOwnPositions(ownPositions: OwnPositions, { positions: places }: Pick<ChangePart, 'positions'>) {
  if (places) addPositionsFromMessage(ownPositions.all, places)
  if (places && (!places.ackID || places.ackID === MOVES_NOTHING_ON_PAGE))
    addPositionsFromMessage(ownPositions.own, places)
  if (places && !places.ackID) addPositionsFromMessage(ownPositions.meant, places)
  return ownPositions
}
