// Kills a store process again and again while several clients write to it, and checks that no acknowledged change is
// lost.
import { NodeTable } from '../../src/shared/document/index.ts'
import { decodeMessage, encodeMessage, type NodeChange } from '../../src/shared/schema/index.ts'
import type { StoreClient } from '../../src/shared/store/index.ts'
import type { StoreHost } from './_store-process.ts'

interface Acknowledged {
  seq: number
  node: string
  name: string
}

/** A client that adds layers to a separate file, and records which layers the store has acknowledged. */
export class Writer {
  readonly acknowledged: Acknowledged[] = []
  failures = 0
  #sessionID = 0
  #batchSeq = 0
  #waiting = new Set<Promise<unknown>>()

  constructor(
    readonly client: StoreClient,
    readonly fileKey: string,
  ) {}

  async open(): Promise<void> {
    this.#sessionID = (await this.client.files.open(this.fileKey, { mode: 'edit' })).sessionID
    this.#batchSeq = 0
  }

  async reopen(): Promise<void> {
    await this.whenAcknowledged()
    await this.client.files.close(this.fileKey, this.#sessionID)
    await this.open()
  }

  appendLayer(): void {
    const sessionID = this.#sessionID
    const localID = ++this.#batchSeq
    const name = `layer ${sessionID}:${localID} ${'x'.repeat(Math.random() * 400)}`
    const change: NodeChange = {
      guid: { sessionID, localID },
      phase: 'CREATED',
      type: 'RECTANGLE',
      name,
    }
    const message = encodeMessage({ type: 'NODE_CHANGES', sessionID, ackID: 0, nodeChanges: [change] })
    const sent = this.client.files
      .append(this.fileKey, { sessionID, batchSeq: localID, kind: 'edit', message })
      .then(
        ({ seq }) => this.acknowledged.push({ seq, node: `${sessionID}:${localID}`, name }),
        () => this.failures++,
      )
      .finally(() => this.#waiting.delete(sent))
    this.#waiting.add(sent)
  }

  async whenAcknowledged(): Promise<void> {
    while (this.#waiting.size > 0) await Promise.all(this.#waiting)
  }
}

/** Returns which acknowledged changes are missing, duplicated or in the wrong order in the file. */
async function findLostChanges(
  client: StoreClient,
  fileKey: string,
  acknowledged: readonly Acknowledged[],
): Promise<string[]> {
  const opened = await client.files.open(fileKey)
  const problems: string[] = []
  const table = NodeTable.fromMessage(decodeMessage(opened.snapshot))
  const bySeq = new Map(acknowledged.map((entry) => [entry.seq, entry]))
  if (bySeq.size !== acknowledged.length) problems.push('two batches got one number')
  let last = opened.snapshotSeq
  for (const { seq, message } of opened.journal) {
    if (seq !== ++last) problems.push(`${seq} follows ${last - 1}`)
    const decoded = decodeMessage(message)
    for (const { guid } of decoded.nodeChanges ?? []) {
      const node = `${guid?.sessionID}:${guid?.localID}`
      if (table.get(node)) problems.push(`${node} was made twice`)
      const confirmed = bySeq.get(seq)
      if (confirmed && confirmed.node !== node) problems.push(`${seq} holds ${node}, not ${confirmed.node}`)
    }
    table.apply(decoded)
  }
  for (const { node, name, seq } of acknowledged) {
    if (table.get(node)?.name !== name) problems.push(`${node} of ${seq} is missing`)
  }
  return problems
}

export interface KillReport {
  kills: number
  acknowledged: number
  lost: number
}

const between = (low: number, high: number) => low + Math.random() * (high - low)
const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/**
 * Kills and restarts the store repeatedly while clients write. `onRoundStart` is called with the number of each round,
 * for example to fill the disk. When it is called with 0, it must free the disk again.
 */
export async function killStoreRepeatedly(
  createHost: (onMessage: (message: Record<string, unknown>) => void) => StoreHost,
  killCount: number,
  onRoundStart: (round: number) => void = () => {},
): Promise<KillReport> {
  const fromRoom = new Map<string, Acknowledged[]>()
  const host = createHost((message) => {
    if (message.type !== 'room') return
    const { fileKey, ...entry } = message as unknown as Acknowledged & { fileKey: string }
    fromRoom.get(fileKey)?.push(entry)
  })
  await host.start()
  const writers: Writer[] = []
  for (const client of [host.main, host.connectClient()]) {
    const { fileKey } = await client.workspace.createFile({ name: `File ${writers.length + 1}` })
    fromRoom.set(fileKey, [])
    const writer = new Writer(client, fileKey)
    await writer.open()
    writers.push(writer)
  }

  let lost = 0
  for (let round = 1; round <= killCount; round++) {
    const end = Date.now() + between(20, 350)
    onRoundStart(round)
    while (Date.now() < end) {
      for (const writer of writers) for (let i = 0; i < between(0, 6); i++) writer.appendLayer()
      // creating a version rewrites the file's journal, which must survive a kill too
      if (Math.random() < 0.02)
        void writers[0]!.client.files.createVersion(writers[0]!.fileKey, {}).catch(() => {})
      await sleep(between(0, 4))
    }
    await host.kill()
    await host.start()
    for (const writer of writers) {
      const confirmed = [...writer.acknowledged, ...fromRoom.get(writer.fileKey)!]
      const problems = await findLostChanges(writer.client, writer.fileKey, confirmed)
      for (const problem of problems.slice(0, 5)) console.error(`after kill ${round}: ${problem}`)
      lost += problems.length
    }
    if (round % 6 === 0) {
      // a new session needs free disk space to store its number
      onRoundStart(0)
      for (const writer of writers) await writer.reopen()
    }
  }
  onRoundStart(0)
  for (const writer of writers) await writer.whenAcknowledged()
  const refused = writers.reduce((sum, writer) => sum + writer.failures, 0)
  if (refused > 0) console.error(`${refused} batches were refused for good`)
  const rooms = [...fromRoom.values()].reduce((sum, entries) => sum + entries.length, 0)
  await host.stop()
  return {
    kills: killCount,
    acknowledged: rooms + writers.reduce((sum, writer) => sum + writer.acknowledged.length, 0),
    lost,
  }
}
