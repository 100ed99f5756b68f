import { type TestEngine, testEngine } from '../../../../engine/fixture.ts'
import { diffTables, NodeTable } from '../../../shared/document/index.ts'
import { decodeMessage } from '../../../shared/schema/index.ts'
import { messagesOf } from '../../batches.ts'
import { ChangeMerger } from '../../live/merge.ts'
import { UnacknowledgedChanges } from '../../live/unacknowledged-changes.ts'

interface Frame {
  from: SimulatedUser
  seq: number
  message: Uint8Array
}

/**
 * A simulated user who edits a shared file. `engine` simulates the user's page, and `#journal` the store on the user's
 * device. The file begins with the document `start`.
 */
export class SimulatedUser {
  readonly engine: TestEngine
  readonly outbox: Frame[] = []
  readonly #journal: { seq: number; message: Uint8Array; isOwn: boolean }[] = []
  readonly #waiting = new UnacknowledgedChanges()
  readonly #merge = new ChangeMerger(this.#waiting, () => {})
  /** Number of journal entries that the page has received. */
  #seen = 0
  /** Number of changes that the person's device has received from the room. */
  heard = 0

  constructor(
    session: number,
    readonly start: Uint8Array,
  ) {
    this.engine = testEngine(undefined, session)
    this.engine.loadKiwi(start)
  }

  readonly #readDocumentWithout = async (without: readonly number[]) =>
    messagesOf(this.start, this.#journal, without)

  #add(message: Uint8Array, isOwn: boolean): number {
    const seq = this.#journal.length + 1
    this.#journal.push({ seq, message, isOwn })
    if (!isOwn) return seq
    this.#waiting.add(seq, [message])
    this.outbox.push({ from: this, seq, message })
    return seq
  }

  get documentTable(): NodeTable {
    const table = NodeTable.fromMessage(decodeMessage(this.start))
    for (const { message } of this.#journal) table.apply(decodeMessage(message))
    return table
  }

  /** Adds the page's changes to the journal, which may already contain others' changes that the page lacks. */
  async saveEngineChanges() {
    for (const event of this.engine.events()) {
      if (event.type !== 'DOCUMENT_CHANGED') continue
      const missed = this.#journal.filter(({ seq, isOwn }) => seq > this.#seen && !isOwn)
      const seq = this.#add(event.bytes, true)
      if (missed.length === 0) continue
      const entries = await this.#merge.correctLateChange(seq, missed, this.#readDocumentWithout, this.heard)
      for (const { message } of entries) this.#add(message, true)
    }
  }

  /** Receives a change from the room and merges it into the journal. */
  async mergeRoomChange({ from, seq, message }: Frame, roomSeq = 0) {
    this.heard++
    if (from === this) return void this.#merge.acknowledge(seq, roomSeq)
    for (const entry of await this.#merge.mergeChange(
      message,
      this.#readDocumentWithout,
      true,
      undefined,
      roomSeq,
    ))
      this.#add(entry.message, entry.kind === 'merge')
  }

  /** Shows the latest journal entries on the page. */
  showNewChanges() {
    const own = this.engine.it.doc.sessionID
    // the page already has the changes that it made, but not the changes that were added while merging
    for (const { message, isOwn } of this.#journal.slice(this.#seen))
      if (!isOwn || decodeMessage(message).sessionID !== own) this.engine.applyChangesKiwi(message, 'peer')
    this.#seen = this.#journal.length
  }
}

/**
 * Maximum number of messages that can follow from simultaneous changes. If there are more, the simulated devices keep
 * responding to each other without end.
 */
const MOST_MESSAGES = 200

/** A simulated room, the live session of a shared file, with the people who edit it. */
export class SimulatedRoom {
  readonly #room: Frame[] = []

  constructor(readonly people: readonly SimulatedUser[]) {}

  /** Sends a person's changes to the room, at most `most` of them. */
  sendChangesOf(person: SimulatedUser, most = Number.POSITIVE_INFINITY) {
    this.#room.push(...person.outbox.splice(0, most))
  }

  /** Delivers all new changes in the room to a person. */
  async deliverTo(person: SimulatedUser) {
    while (person.heard < this.#room.length)
      await person.mergeRoomChange(this.#room[person.heard]!, person.heard + 1)
  }

  /**
   * Exchanges changes until all users have received everything. Throws if their documents then differ.
   * `maxChangesPerTurn` limits how many changes each user sends per turn.
   */
  async exchangeAllChanges(maxChangesPerTurn?: number) {
    const { people } = this
    const most = this.#room.length + MOST_MESSAGES
    while (people.some(({ heard, outbox }) => heard < this.#room.length || outbox.length > 0)) {
      if (this.#room.length > most) throw new Error('They answer each other on and on')
      for (const person of people) {
        this.sendChangesOf(person, maxChangesPerTurn)
        await this.deliverTo(person)
      }
    }
    for (const { documentTable } of people)
      if (diffTables(people[0]!.documentTable, documentTable).nodeChanges!.length > 0)
        throw new Error('The copies differ')
  }

  /** Exchanges changes and shows them on all pages, until no page responds with further changes. */
  async syncAllPages() {
    const { people } = this
    for (let round = 0; round < 5; round++) {
      await this.exchangeAllChanges()
      for (const person of people) person.showNewChanges()
      for (const person of people) await person.saveEngineChanges()
      if (people.every(({ outbox }) => outbox.length === 0)) return
    }
    throw new Error('They never come to an end')
  }
}
