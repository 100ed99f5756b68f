import { documentOf, layer, type TestEngine, testEngine } from '../../../../engine/fixture.ts'
import { hooks } from '../../../../engine/parts.ts'
import type { TextEdit } from '../../../../engine/text/edit/text-edit.ts'
import { decodeMessage, type TextData } from '../../../shared/schema/index.ts'
import { newDisk, nextTurn, openCopy, type QueuedConnection, type Room, SlowTime } from '../fixture.ts'

const ARTICLE = '1:2'

/** Creates a document with a frame that contains one text and grows with the text. */
export function createArticleDocument(textData: TextData): Uint8Array {
  const frame = { type: 'FRAME', stackMode: 'VERTICAL', stackPrimarySizing: 'RESIZE_TO_FIT' } as const
  const text = { type: 'TEXT', textAutoResize: 'HEIGHT', fontSize: 14, textData } as const
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...frame, size: { x: 600, y: 100 } }),
      layer(ARTICLE, '1:1', '!', { ...text, size: { x: 600, y: 100 } }),
    ),
  )
  // a change runs auto layout, which writes sizes and positions into the records
  engine.setProps([ARTICLE], { paragraphSpacing: 4 })
  return engine.encodeDocumentKiwi()
}

/** A user who types in the article of a shared file: a page with its editor, and the page's copy of the file. */
export class Typist {
  readonly engine: TestEngine
  readonly #copy: ReturnType<typeof openCopy>
  #road!: QueuedConnection
  /** The number of journal entries that the page has applied. */
  #seen = 1

  constructor(
    private readonly room: Room,
    number: number,
    start: Uint8Array,
    at: number,
  ) {
    const disk = newDisk('file-1234567890', String.fromCharCode(96 + number).repeat(24))
    disk.journal.push({ seq: 1, isOwn: false, message: start, batchSeq: 0 })
    disk.table.apply(decodeMessage(start))
    disk.record.acked = 1
    const connect: Parameters<typeof openCopy>[1]['connect'] = (_, events) => {
      const road: QueuedConnection = { events, up: [], down: [], sessionID: 0 }
      this.#road = road
      queueMicrotask(() => events.open())
      return { send: (data) => road.up.push(data), close: () => room.roads.delete(road) }
    }
    this.#copy = openCopy(disk, { time: new SlowTime(), address: () => 'ws://room', connect })
    this.#copy.link.start()
    this.engine = testEngine(undefined, 50 + number)
    this.engine.loadKiwi(start)
    this.engine.events()
    const { it } = this.engine
    it.setMode(hooks.edit(it, it.doc.node(ARTICLE)!, { x: 0, y: 0 }))
    ;(it.mode as TextEdit).selectRange(at, at)
  }

  /** The article's text in the page, and in the page's copy of the file. */
  get texts(): TextData[] {
    const { table } = this.#copy.disk
    return [this.engine.readNode(ARTICLE)!.textData as TextData, table.get(ARTICLE)!.textData!]
  }

  /** The number of entries in the journal of the page's copy. */
  get entries(): number {
    return this.#copy.disk.journal.length
  }

  get isBusy(): boolean {
    return this.#copy.link.pendingCount + this.#road.up.length + this.#road.down.length > 0
  }

  /** The number of messages from the room that `hear` hasn't passed on yet. */
  get waiting(): number {
    return this.#road.down.length
  }

  /** Writes the page's changes to the journal, and applies other people's new changes from the journal to the page. */
  async syncPageWithJournal(): Promise<void> {
    const { journal } = this.#copy.disk
    for (const event of this.engine.events())
      if (event.type === 'DOCUMENT_CHANGED') await this.#copy.editLate(this.#seen, decodeMessage(event.bytes))
    for (const { message, sessionID } of journal.slice(this.#seen))
      if (sessionID !== 1) this.engine.applyChangesKiwi(message, 'peer')
    this.#seen = journal.length
  }

  /** Connects to the room. */
  async join(): Promise<void> {
    await nextTurn()
    this.tell()
    await this.hear()
  }

  /** Passes the copy's pending messages on to the room. */
  tell(): void {
    for (const message of this.#road.up.splice(0)) this.room.hear(this.#road, message)
  }

  /** Passes up to `most` of the room's messages on to the copy at once, as happens when a page was busy. */
  async hear(most = Number.POSITIVE_INFINITY): Promise<void> {
    for (const message of this.#road.down.splice(0, most)) this.#road.events.message(message)
    await nextTurn()
  }

  close(): void {
    this.#copy.link.stop()
  }
}
