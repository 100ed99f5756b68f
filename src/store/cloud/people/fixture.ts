import { type TestEngine, testEngine } from '../../../../engine/fixture.ts'
import { diffTables, NodeTable } from '../../../shared/document/index.ts'
import { decodeMessage } from '../../../shared/schema/index.ts'
import { messagesOf } from '../../batches.ts'
import { Merge } from '../../live/merge.ts'
import { Waiting } from '../../live/waiting.ts'

interface Frame {
  from: Person
  seq: number
  message: Uint8Array
}

/** Somebody with a page and a copy of a shared file, which began as `start`. */
export class Person {
  readonly engine: TestEngine
  readonly outbox: Frame[] = []
  readonly #journal: { seq: number; message: Uint8Array; isOwn: boolean }[] = []
  readonly #waiting = new Waiting()
  readonly #merge = new Merge(this.#waiting, () => {})
  /** What the page has of the journal. */
  #seen = 0
  heard = 0

  constructor(
    session: number,
    readonly start: Uint8Array,
  ) {
    this.engine = testEngine(undefined, session)
    this.engine.loadKiwi(start)
  }

  readonly #readRoom = async (without: readonly number[]) => messagesOf(this.start, this.#journal, without)

  #add(message: Uint8Array, isOwn: boolean): number {
    const seq = this.#journal.length + 1
    this.#journal.push({ seq, message, isOwn })
    if (!isOwn) return seq
    this.#waiting.add(seq, [message])
    this.outbox.push({ from: this, seq, message })
    return seq
  }

  get table(): NodeTable {
    const table = NodeTable.fromMessage(decodeMessage(this.start))
    for (const { message } of this.#journal) table.apply(decodeMessage(message))
    return table
  }

  /** What the page did reaches the store, which may have heard more than the page. */
  async save() {
    for (const event of this.engine.events()) {
      if (event.type !== 'DOCUMENT_CHANGED') continue
      const missed = this.#journal.filter(({ seq, isOwn }) => seq > this.#seen && !isOwn)
      const seq = this.#add(event.bytes, true)
      if (missed.length === 0) continue
      const entries = await this.#merge.late(seq, missed, this.#readRoom, this.heard)
      for (const { message } of entries) this.#add(message, true)
    }
  }

  async hear({ from, seq, message }: Frame, number = 0) {
    this.heard++
    if (from === this) return void this.#merge.echo(seq, number)
    for (const entry of await this.#merge.take(message, this.#readRoom, true, undefined, number))
      this.#add(entry.message, entry.kind === 'merge')
  }

  /** The page gets what others did, and what followed from it. */
  show() {
    const own = this.engine.it.doc.sessionID
    // what a colleague's store sends again of somebody's changes is new to their page
    for (const { message, isOwn } of this.#journal.slice(this.#seen))
      if (!isOwn || decodeMessage(message).sessionID !== own) this.engine.applyChangesKiwi(message, 'peer')
    this.#seen = this.#journal.length
  }
}

/** So many never follow from what is done at once. */
const MOST_MESSAGES = 200

/** A room, and those who work there. */
export class Meeting {
  readonly #room: Frame[] = []

  constructor(readonly people: readonly Person[]) {}

  /** What somebody's store has comes next in the room. */
  tell(person: Person, most = Number.POSITIVE_INFINITY) {
    this.#room.push(...person.outbox.splice(0, most))
  }

  async hear(person: Person) {
    while (person.heard < this.#room.length) await person.hear(this.#room[person.heard]!, person.heard + 1)
  }

  /** Until nobody has anything more to say: then all copies are the same. In each turn everybody tells so many messages. */
  async end(atOnce?: number) {
    const { people } = this
    const most = this.#room.length + MOST_MESSAGES
    while (people.some(({ heard, outbox }) => heard < this.#room.length || outbox.length > 0)) {
      if (this.#room.length > most) throw new Error('They answer each other on and on')
      for (const person of people) {
        this.tell(person, atOnce)
        await this.hear(person)
      }
    }
    for (const { table } of people)
      if (diffTables(people[0]!.table, table).nodeChanges!.length > 0) throw new Error('The copies differ')
  }

  /** Until everybody sees what came of it. */
  async show() {
    const { people } = this
    for (let round = 0; round < 5; round++) {
      await this.end()
      for (const person of people) person.show()
      for (const person of people) await person.save()
      if (people.every(({ outbox }) => outbox.length === 0)) return
    }
    throw new Error('They never come to an end')
  }
}
