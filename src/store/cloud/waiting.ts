import { mainsIn, mayType, messageImageHashes, type Touched, touchedBy } from '../../shared/document/index.ts'
import { decodeMessage, type Message } from '../../shared/schema/index.ts'

/** The `ackID` of a change that repeats a colleague's. */
export const AGAIN = 1

/** As much of a change as one frame takes. */
export interface Part {
  /** The change's number in this copy's journal. */
  seq: number
  message: Uint8Array
  /** What it does to the tree; null for nothing. */
  tree: Message | null
  /** The same message, if it may change texts. */
  typed: Message | null
  mains: ReturnType<typeof mainsIn>
  /** The pictures that it shows. */
  images: string[]
  /** It repeats what a colleague did. */
  isAgain: boolean
}

/** What a message does to the tree, without anything else in it; null for nothing. */
export function treeOf({ nodeChanges = [] }: Message): Message | null {
  const changes = nodeChanges.flatMap(({ guid, phase, parentIndex }) =>
    phase || parentIndex ? [{ guid, phase, parentIndex }] : [],
  )
  return changes.length > 0 ? { nodeChanges: changes } : null
}

interface Change {
  seq: number
  parts: Part[]
  /** So many of its parts came back from the room. */
  echoed: number
}

/** The fields that changes give to layers that are there: this copy's `own`, and those that follow `again`. */
interface Given {
  own: Touched
  again: Touched
}

function addGiven(given: Given, message: Message): Given {
  // the letters of all go into a text
  const nodeChanges = message.nodeChanges?.flatMap(({ phase, textData, ...rest }) => (phase ? [] : rest))
  touchedBy({ ...message, nodeChanges }, message.ackID === AGAIN ? given.again : given.own)
  return given
}

/**
 * The changes of this copy that the room hasn't echoed yet, sent or not, in their order. A change waits from the
 * moment it is in the journal: the room will order it behind whatever arrives before its echo.
 */
export class Waiting {
  #changes: Change[] = []
  #touched: Touched | null = null
  #given: Given | null = null

  get size(): number {
    return this.#changes.length
  }

  /** Changes may come twice, and out of order while the journal is read. `whole`: the change, where it was read. */
  add(seq: number, messages: readonly Uint8Array[], echoed = 0, whole?: Message): void {
    let at = this.#changes.length
    while (at > 0 && this.#changes[at - 1]!.seq > seq) at--
    if (this.#changes[at - 1]?.seq === seq) return
    const parts = messages.map((message, i): Part => {
      const decoded = (messages.length === 1 && whole) || decodeMessage(message)
      if (this.#touched && i >= echoed) touchedBy(decoded, this.#touched)
      if (this.#given && i >= echoed) addGiven(this.#given, decoded)
      const typed = mayType(decoded) ? decoded : null
      const images = [...messageImageHashes(decoded)]
      return {
        seq,
        message,
        tree: treeOf(decoded),
        typed,
        mains: mainsIn(decoded),
        images,
        isAgain: decoded.ackID === AGAIN,
      }
    })
    this.#changes.splice(at, 0, { seq, parts, echoed })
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
    return { part, echoed: change.echoed, parts: change.parts.length }
  }

  /** Those that didn't come back. */
  parts(): Part[] {
    return this.#changes.flatMap(({ parts, echoed }) => parts.slice(echoed))
  }

  partsOf(seq: number): Part[] {
    const change = this.#changes.find((each) => each.seq === seq)
    return change ? change.parts.slice(change.echoed) : []
  }

  /** Those that came back while the rest of their change still waits. */
  echoedParts(): Part[] {
    return this.#changes.flatMap(({ parts, echoed }) => parts.slice(0, echoed))
  }

  seqs(): number[] {
    return this.#changes.map(({ seq }) => seq)
  }

  /** The fields that wait, by node. */
  touched(): Touched {
    this.#touched ??= this.parts().reduce(
      (touched, { message }) => touchedBy(decodeMessage(message), touched),
      new Map() as Touched,
    )
    return this.#touched
  }

  given(): Given {
    this.#given ??= this.parts().reduce((given, { message }) => addGiven(given, decodeMessage(message)), {
      own: new Map(),
      again: new Map(),
    } as Given)
    return this.#given
  }
}
