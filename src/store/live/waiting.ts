import {
  addFirsts,
  concernsOutline,
  type Firsts,
  isLaid,
  isRepeat,
  type MadeLayers,
  madeIn,
  mainsIn,
  mayType,
  messageImageHashes,
  nameKeyOf,
  notePlacings,
  type Placings,
  placingOf,
  STILL,
  sourceOf,
  structureTouched,
  type Touched,
  touchedBy,
} from '../../shared/document/index.ts'
import {
  decodeMessage,
  type GuidText,
  type ItemChange,
  type Message,
  type NodeChange,
} from '../../shared/schema/index.ts'
import { nameOf } from '../../shared/text/clip.ts'

/** Where this copy's changes say that nodes lie. */
export interface Mine {
  all: Placings
  /** Without what only follows from others' changes. */
  own: Placings
  /** Without what left all layers where they were, either. */
  meant: Placings
}

/** As much of a change as one frame takes. */
export interface Part {
  /** The change's number in this copy's journal. */
  seq: number
  message: Uint8Array
  /** Where it says that nodes lie; null for nothing. */
  places: Message | null
  /** The same, if it changes the tree. */
  tree: Message | null
  /** The same message, if it may change texts. */
  typed: Message | null
  mains: ReturnType<typeof mainsIn>
  /** The pictures that it shows. */
  images: string[]
  /** It repeats what a colleague did. */
  isAgain: boolean
  /** It makes layers of those that instances show. */
  isDetaching: boolean
}

/** Where a message says that nodes lie, without anything else in it; null for nothing. */
export function placesOf({ ackID, nodeChanges = [], itemChanges }: Message): Message | null {
  const changes = nodeChanges.flatMap((change): NodeChange[] => {
    const placing = placingOf(change)
    if (!placing) return []
    const { guid, clearedFields } = change
    return [{ guid, ...placing, ...(clearedFields && { clearedFields }) }]
  })
  if (changes.length === 0) return null
  const laid = itemChanges?.filter(isLaid)
  return { ackID, nodeChanges: changes, ...(laid?.length && { itemChanges: laid }) }
}

/** Whether a message says where nodes lie, which component they show, or what instances give it. */
export const isPlacing = (message: Message): boolean =>
  placesOf(message) !== null ||
  concernsOutline(message) ||
  !!message.nodeChanges?.some(({ componentPropAssignments }) => componentPropAssignments)

/** Whether a message changes the tree. */
export const isOfTree = ({ nodeChanges = [] }: Message): boolean =>
  nodeChanges.some(({ phase, parentIndex }) => phase || parentIndex)

interface Change {
  seq: number
  parts: Part[]
  /** So many of its parts came back from the room. */
  echoed: number
}

/**
 * The fields that changes give to layers that are there: this copy's `own`, and those that follow `again`, each with the
 * last frame of the room that it repeats.
 */
interface Given {
  own: Touched
  again: Map<GuidText, Map<string, number>>
}

function addGiven(given: Given, message: Message): Given {
  // the letters of all go into a text
  const nodeChanges = message.nodeChanges?.flatMap(({ phase, textData, ...rest }) => (phase ? [] : rest))
  if (!isRepeat(message)) touchedBy(withoutTexts(message), given.own)
  else
    for (const [key, fields] of touchedBy({ ...message, nodeChanges })) {
      const sources = given.again.get(key) ?? new Map<string, number>()
      for (const field of fields) sources.set(field, Math.max(sourceOf(message, 0), sources.get(field) ?? 0))
      given.again.set(key, sources)
    }
  return given
}

/** What a change gives to layers that are there, but for letters and what a layer is called after them. */
function withoutTexts({ nodeChanges, itemChanges, ...message }: Message): Message {
  return {
    ...message,
    nodeChanges: nodeChanges?.flatMap(({ phase, ...change }) => {
      if (phase) return []
      const rest = withoutText(change)
      // whoever detaches an instance has nothing against what others change in it
      if (rest.type === 'FRAME') delete rest.clearedFields
      return rest
    }),
    itemChanges: itemChanges?.map((each) => {
      const names = each.texts?.map(({ key = '' }) => nameKeyOf(key))
      return withoutLetters({ ...each, keys: each.keys?.filter((key) => !names?.includes(key)) })
    }),
  }
}

/** What a change gives to a layer, but for its own text and what it is called after that. */
export function withoutText({ textData, name, ...rest }: NodeChange): NodeChange {
  const isOfText = name === undefined || name === nameOf(textData?.characters ?? '')
  return isOfText ? rest : { ...rest, name }
}

/** What a change means of a field's items, but for texts: their letters are merged with those on their way. */
export function withoutLetters({ texts = [], keys = [], ...items }: ItemChange): ItemChange {
  const letters = texts.map(({ key = '' }) => key)
  const rest = keys.filter((key) => !letters.includes(key))
  return { ...items, keys: items.others ? [...rest, ...letters] : rest }
}

/** Changes of texts stay decoded, since many of them may wait and each incoming frame needs them all. */
const messageOf = ({ typed, message }: Part): Message => typed ?? decodeMessage(message)

/**
 * The changes of this copy that the room hasn't echoed yet, sent or not, in their order. A change waits from the
 * moment it is in the journal: the room will order it behind whatever arrives before its echo.
 */
export class Waiting {
  #changes: Change[] = []
  #touched: Touched | null = null
  #given: Given | null = null
  #firsts: Firsts | null = null
  #placings: Mine | null = null
  #parts: Part[] | null = null
  #typed: Message[] | null = null
  #made: MadeLayers | null = null
  #treeTouched: ReturnType<typeof structureTouched> | null = null

  get size(): number {
    return this.#changes.length
  }

  /** Changes may come twice, and out of order while the journal is read. `whole`: the change, where it was read. */
  add(seq: number, messages: readonly Uint8Array[], echoed = 0, whole?: Message): void {
    let at = this.#changes.length
    while (at > 0 && this.#changes[at - 1]!.seq > seq) at--
    if (this.#changes[at - 1]?.seq === seq) return
    const isLast = at === this.#changes.length
    if (!isLast) this.#forget()
    const parts = messages.map((message, i): Part => {
      const decoded = (messages.length === 1 && whole) || decodeMessage(message)
      if (this.#touched && i >= echoed) touchedBy(decoded, this.#touched)
      if (this.#given && i >= echoed) addGiven(this.#given, decoded)
      if (this.#firsts && i >= echoed) addFirsts(this.#firsts, decoded)
      const places = placesOf(decoded)
      const typed = mayType(decoded) ? decoded : null
      const images = [...messageImageHashes(decoded)]
      return {
        seq,
        message,
        places,
        tree: places && isOfTree(places) ? places : null,
        typed,
        mains: mainsIn(decoded),
        images,
        isAgain: isRepeat(decoded),
        isDetaching: madeIn(decoded).size > 0,
      }
    })
    this.#changes.splice(at, 0, { seq, parts, echoed })
    if (isLast) for (const part of parts.slice(echoed)) this.#note(part)
  }

  /** The room sent a part of a change back. Null for a change that doesn't wait. */
  echo(seq: number): { part: Part; echoed: number; parts: number } | null {
    const at = this.#changes.findIndex((change) => change.seq === seq)
    const change = this.#changes[at]
    if (!change) return null
    const part = change.parts[change.echoed++]!
    if (change.echoed === change.parts.length) this.#changes.splice(at, 1)
    this.#touched = null
    this.#given = null
    this.#firsts = null
    this.#forget()
    return { part, echoed: change.echoed, parts: change.parts.length }
  }

  /** Of what is known of all together: thousands may wait while thousands of frames come. */
  #forget() {
    this.#parts = null
    this.#typed = null
    this.#made = null
    this.#placings = null
    this.#treeTouched = null
  }

  #note(part: Part) {
    this.#parts?.push(part)
    if (part.typed) this.#typed?.push(part.typed)
    if (this.#placings) addPlacings(this.#placings, part)
    if (part.tree) this.#treeTouched = null
    if (part.isDetaching) this.#made = null
  }

  /** Those that didn't come back. */
  parts(): readonly Part[] {
    this.#parts ??= this.#changes.flatMap(({ parts, echoed }) => parts.slice(echoed))
    return this.#parts
  }

  /** Whether a waiting change creates, moves, removes or detaches layers, or repeats a colleague's change. */
  get isOfLayers(): boolean {
    return this.parts().some(({ tree, isAgain, isDetaching }) => tree || isAgain || isDetaching)
  }

  /** Those of them that may change texts. */
  typed(): readonly Message[] {
    this.#typed ??= this.parts().flatMap(({ typed }) => typed ?? [])
    return this.#typed
  }

  /** The layers that they make of those that instances show. */
  made(): MadeLayers {
    this.#made ??= this.parts()
      .filter(({ isDetaching }) => isDetaching)
      .reduce((made, { message }) => madeIn(decodeMessage(message), made), new Map() as MadeLayers)
    return this.#made
  }

  /** The nodes that they place and remove. */
  treeTouched(): ReturnType<typeof structureTouched> {
    this.#treeTouched ??= structureTouched(this.parts().flatMap(({ tree }) => tree ?? []))
    return this.#treeTouched
  }

  partsOf(seq: number): Part[] {
    const change = this.#changes.find((each) => each.seq === seq)
    return change ? change.parts.slice(change.echoed) : []
  }

  /** Those that came back while the rest of their change still waits. */
  echoedParts(): Part[] {
    return this.#changes.flatMap(({ parts, echoed }) => parts.slice(0, echoed))
  }

  /** The first one's number. */
  get first(): number | undefined {
    return this.#changes[0]?.seq
  }

  seqs(): number[] {
    return this.#changes.map(({ seq }) => seq)
  }

  /** The fields that wait, by node. */
  touched(): Touched {
    this.#touched ??= this.parts().reduce(
      (touched, part) => touchedBy(messageOf(part), touched),
      new Map() as Touched,
    )
    return this.#touched
  }

  given(): Given {
    this.#given ??= this.parts().reduce((given, part) => addGiven(given, messageOf(part)), {
      own: new Map(),
      again: new Map(),
    } as Given)
    return this.#given
  }

  /** What the first of them make of fields that colleagues may have changed, too. */
  firsts(): Firsts {
    this.#firsts ??= this.parts().reduce(
      (firsts, part) => addFirsts(firsts, messageOf(part)),
      new Map() as Firsts,
    )
    return this.#firsts
  }

  /** Where they say that nodes lie, and what of that somebody here `meant`: the rest only follows from others' changes. */
  placings(): Mine {
    this.#placings ??= placingsOf(this.parts())
    return this.#placings
  }
}

export const placingsOf = (parts: readonly Pick<Part, 'places'>[]): Mine =>
  parts.reduce(addPlacings, { all: new Map(), own: new Map(), meant: new Map() })

function addPlacings(placings: Mine, { places }: Pick<Part, 'places'>) {
  if (places) notePlacings(placings.all, places)
  if (places && (!places.ackID || places.ackID === STILL)) notePlacings(placings.own, places)
  if (places && !places.ackID) notePlacings(placings.meant, places)
  return placings
}
