import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { unpackChangeFrames } from '../../src/shared/cloud/room.ts'
import { diffTables, NodeTable, newDocumentMessage } from '../../src/shared/document/index.ts'
import {
  composeSessionId,
  decodeMessage,
  encodeMessage,
  type Message,
} from '../../src/shared/schema/index.ts'
import { RandomEditor } from './random-edits.ts'
import { startTestCloud } from './service.ts'
import { bundleService, findFreePort, ServiceProcess, SlowNetwork } from './service-process.ts'
import {
  changeFingerprint,
  createStoredClientState,
  SimulatedClient,
  type StoredClientState,
} from './simulated-client.ts'

export const sleep = (ms: number) => new Promise((done) => setTimeout(done, ms))
const randomBetween = (low: number, high: number) => low + Math.random() * (high - low)

/** The users of the simulated clients. "editor" has two devices, and each device has its own network connection. */
const CLIENT_USERS = ['owner', 'editor', 'editor'] as const

export interface KillReport {
  kills: number
  /** Number of messages with changes that the service has acknowledged */
  acknowledged: number
  /**
   * Number of problems: changes that are missing, duplicated or out of order, and copies that differ from each other
   */
  lost: number
  problems: string[]
}

interface SimulatedUser {
  disk: StoredClientState
  link: SimulatedClient
  line: SlowNetwork
  hand: RandomEditor
}

/**
 * Simulates clients that edit a file at random while the service is killed again and again. Every other time, it is
 * killed after storing changes but before acknowledging them. Clients are killed as well, and slow connections are cut
 * while data is in flight.
 */
export async function editWhileServiceIsKilled(killCount: number): Promise<KillReport> {
  const start = decodeMessage(encodeMessage(newDocumentMessage()))
  const { data, key, tokens } = await createDataFolderWithFile(start)
  const bundle = await bundleService()
  const service = new ServiceProcess(bundle, data, await findFreePort())
  const ask = (path: string, init: RequestInit = {}) => {
    const call = () =>
      fetch(`${service.origin}${path}`, {
        ...init,
        headers: { authorization: `Bearer ${tokens.editor}`, ...init.headers },
      })
    // Repeat a failed request once. The first attempt may have reused a connection to a process that was killed.
    return call().catch(call)
  }
  const tell = (path: string, body: object) =>
    ask(path, { method: 'POST', ...jsonRequest(body) }).catch(() => {})
  const fault = (body: object) => tell('/dev/fault', body)
  const problems: string[] = []
  const people: SimulatedUser[] = []
  try {
    await service.start()
    for (const [i, who] of CLIENT_USERS.entries()) {
      const line = new SlowNetwork(service.port)
      const port = await line.open()
      const disk = createStoredClientState(start)
      const address = () => `ws://127.0.0.1:${port}/files/${key}/ws?token=${tokens[who]}`
      people.push({
        disk,
        line,
        link: new SimulatedClient(disk, address),
        hand: new RandomEditor(composeSessionId(2 + i, 1), disk.table),
      })
    }

    let acknowledged = 0
    const restart = (person: SimulatedUser) => {
      problems.push(...person.link.problems)
      acknowledged += person.link.echoes.length
      person.link.stop()
      person.link = new SimulatedClient(person.disk, person.link.address)
    }
    const edit = async (ms: number) => {
      for (const end = Date.now() + ms; Date.now() < end; await sleep(randomBetween(0, 8)))
        for (const { link, hand } of people) if (Math.random() < 0.5) link.edit(...hand.nextChange())
    }
    for (let round = 1; round <= killCount; round++) {
      const troubled = people[round % people.length]
      if (round % 3 > 0) {
        troubled.line.delayMs = randomBetween(100, 700)
        await edit(randomBetween(100, 300))
        // Disconnect while the client's last changes are still in flight, so that they may arrive after it has
        // connected again.
        troubled.link.dropConnection(round % 5 === 0 ? 2000 : 20)
        troubled.line.delayMs = 0
        await edit(700)
      } else restart(troubled)
      if (round % 7 === 0) {
        await fault({ full: true })
        await edit(400)
        await fault({})
      }
      await edit(randomBetween(0, 200))
      if (round % 2 === 0) {
        // `dieUntold` makes the process kill itself after it has stored the next changes. Repeat the request until the
        // process has ended, because the request may fail if it reuses a connection to an earlier process.
        for (; !service.hasEnded; await edit(100)) await fault({ dieUntold: true })
      } else await service.end('SIGKILL')
      await edit(randomBetween(0, 50))
      await service.start()
      // Set the new process's clock back by an hour or forward by a day in some rounds, because the service must not
      // depend on it.
      await tell('/dev/clock', { ahead: [0, -3_600_000, 86_400_000][round % 3] })
      if (round % 4 === 0) await compact(people[0].disk, people[0].link)
    }

    await waitUntilSynchronised(people.map(({ disk, link }) => ({ disk, link })))
    for (const { link, disk } of people) {
      problems.push(...link.problems)
      acknowledged += link.echoes.length
      if (disk.waiting.length > 0) problems.push(`${disk.waiting.length} changes never came back`)
    }
    problems.push(...(await findDifferences(ask, key, start, people)))
    return { kills: killCount, acknowledged, lost: problems.length, problems }
  } finally {
    for (const { link, line } of people) {
      link.stop()
      line.close()
    }
    await service.end('SIGKILL')
    for (const folder of [data, bundle]) await rm(folder, { recursive: true, force: true })
  }

  async function compact(disk: StoredClientState, link: SimulatedClient) {
    await waitUntilSynchronised([{ disk, link }])
    const bytes = new Uint8Array(encodeMessage(disk.table.toMessage()))
    const seq = disk.since
    const answer = await ask(`/files/${key}/snapshot?seq=${seq}`, {
      method: 'PUT',
      body: bytes,
      headers: { 'content-type': 'application/octet-stream' },
    })
    if (!answer.ok) problems.push(`no snapshot of ${seq}: ${await answer.text()}`)
  }
}

/** Creates a data folder for the service, with a file that "owner" and "editor" share. */
export async function createDataFolderWithFile(document: Message) {
  const data = await mkdtemp(join(tmpdir(), 'mirelo-kills-'))
  const cloud = await startTestCloud({ data })
  const key = await cloud.addFile()
  const filled = await cloud.call('owner', 'PUT /files/:key/snapshot', {
    params: { key },
    query: { seq: '0' },
    bytes: new Uint8Array(encodeMessage(document)),
  })
  await cloud.stop()
  if (filled.status !== 200) throw new Error(`No snapshot: ${filled.text}`)
  const { owner, editor } = cloud.people
  return { data, key, tokens: { owner: owner.token, editor: editor.token } }
}

const jsonRequest = (body: object) => ({
  body: JSON.stringify(body),
  headers: { 'content-type': 'application/json' },
})

/** Waits until all clients are connected and have received all changes, but at most `maxMs` ms. */
export async function waitUntilSynchronised(
  copies: { disk: StoredClientState; link: SimulatedClient }[],
  maxMs = 60_000,
): Promise<void> {
  const end = Date.now() + maxMs
  const isSettled = () => {
    const head = Math.max(...copies.map(({ disk }) => disk.since))
    return copies.every(({ disk, link }) => link.ready && disk.waiting.length === 0 && disk.since === head)
  }
  while (!isSettled() && Date.now() < end) await sleep(20)
}

/**
 * Compares the changes that the service has stored, its snapshot and the clients' copies of the file. Returns
 * descriptions of all differences.
 */
export async function findDifferences(
  sendRequest: (path: string) => Promise<Response>,
  fileKey: string,
  startDocument: Message,
  clients: { disk: StoredClientState }[],
): Promise<string[]> {
  const problems: string[] = []
  const read = async (path: string) => {
    const answer = await sendRequest(`/files/${fileKey}/${path}`)
    if (!answer.ok) throw new Error(`${path}: ${await answer.text()}`)
    return { bytes: new Uint8Array(await answer.arrayBuffer()), seq: Number(answer.headers.get('x-seq')) }
  }
  const snapshot = await read('snapshot')
  const folded = NodeTable.fromMessage(startDocument)
  const shortcut = NodeTable.fromMessage(decodeMessage(snapshot.bytes))
  const marks = new Map<number, string[]>()
  for (let at = 0; ; ) {
    const frames = unpackChangeFrames((await read(`frames?after=${at}`)).bytes)
    if (frames.length === 0) break
    for (const { seq, sessionID, batch, message } of frames) {
      if (seq !== ++at) problems.push(`frame ${seq} follows ${at - 1}`)
      const decoded = decodeMessage(message)
      folded.apply(decoded)
      if (seq > snapshot.seq) shortcut.apply(decoded)
      marks.set(sessionID, [...(marks.get(sessionID) ?? []), changeFingerprint(batch, message)])
    }
  }
  const differs = (table: NodeTable) => diffTables(table, folded).nodeChanges!.length
  if (differs(shortcut) > 0) problems.push(`the snapshot differs in ${differs(shortcut)} layers`)
  for (const [i, { disk }] of clients.entries()) {
    if (differs(disk.table) > 0) problems.push(`copy ${i} differs in ${differs(disk.table)} layers`)
    const there = [...disk.sessions].flatMap((session) => marks.get(session) ?? [])
    const wrong = disk.made.findIndex((mark, at) => mark !== there[at])
    if (wrong >= 0 || there.length !== disk.made.length)
      problems.push(
        `copy ${i} made ${disk.made.length} changes, ${there.length} are there, wrong from ${wrong}`,
      )
  }
  return problems
}
