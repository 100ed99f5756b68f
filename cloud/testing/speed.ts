import { execFile, spawn } from 'node:child_process'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import pg from 'pg'
import { WebSocket, WebSocketServer } from 'ws'
import { encodeClientChange, PROTOCOL_VERSION } from '../../src/shared/cloud/room.ts'
import { encodeMessage, FIRST_PAGE_GUID } from '../../src/shared/schema/index.ts'
import { sleep } from './killed-service.ts'
import { ensureDatabaseForFolder, startTestCloud } from './service.ts'
import { bundleService, findFreePort, ServiceProcess } from './service-process.ts'

const ROOM_COUNT = 500
/** How many changes per file are sent without waiting for an acknowledgement while the throughput is measured */
const CHANGES_IN_FLIGHT = 4
const MEASURED_MS = 5000
/** Number of processes that simulate clients while several processes of the service are measured */
const DRIVER_PROCESSES = 3
/** Number of changes per transaction when the database is measured without the service */
const CHANGES_PER_TRANSACTION = 10

const message = encodeMessage({
  type: 'NODE_CHANGES',
  nodeChanges: [{ guid: FIRST_PAGE_GUID, name: 'a page with a name of some length' }],
})

/** Connects to a file's live session and waits until the service accepts changes. */
async function connectClient(address: string): Promise<WebSocket> {
  const socket = new WebSocket(address, { perMessageDeflate: false })
  await new Promise((done, failed) => {
    socket.on('open', () =>
      socket.send(JSON.stringify({ t: 'hello', since: 0, v: PROTOCOL_VERSION, client: 'bench' })),
    )
    socket.on('message', (data) => String(data).includes('"ready"') && done(null))
    socket.on('close', failed)
  })
  return socket
}

/**
 * Returns the median time until a change is acknowledged, in ms. Changes are sent one by one, while a second client is
 * connected to the file.
 */
async function measureMedianLatency(address: string): Promise<number> {
  const [socket, other] = [await connectClient(address), await connectClient(address)]
  const times: number[] = []
  for (let batch = 1; batch <= 300; batch++) {
    const began = performance.now()
    const echo = new Promise((done) => {
      const hear = (_: unknown, isBinary: boolean) => {
        if (!isBinary) return
        socket.off('message', hear)
        done(null)
      }
      socket.on('message', hear)
    })
    socket.send(encodeClientChange({ batch, message }))
    await echo
    times.push(performance.now() - began)
    await sleep(5)
  }
  for (const each of [socket, other]) each.terminate()
  return times.sort((a, b) => a - b)[times.length / 2]
}

/** Returns how many changes per second are acknowledged if clients edit many files at once. */
async function measureThroughput(addresses: string[]): Promise<number> {
  const sockets: WebSocket[] = []
  for (let at = 0; at < addresses.length; at += 50)
    sockets.push(...(await Promise.all(addresses.slice(at, at + 50).map(connectClient))))
  let count = 0
  const frame = encodeClientChange({ batch: 1, message })
  for (const socket of sockets) {
    socket.on('message', (_, isBinary) => {
      if (!isBinary) return
      count++
      socket.send(frame)
    })
    for (let i = 0; i < CHANGES_IN_FLIGHT; i++) socket.send(frame)
  }
  await sleep(1000)
  const [before, began] = [count, performance.now()]
  await sleep(MEASURED_MS)
  const speed = ((count - before) / (performance.now() - began)) * 1000
  for (const socket of sockets) socket.terminate()
  return speed
}

/**
 * Starts a server that only forwards messages between clients, without storing them. Comparing its delay with the delay
 * of the service shows how much time storing takes.
 */
async function startRelay(): Promise<{ address: string; close(): void }> {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1', perMessageDeflate: false })
  server.on('connection', (socket) => {
    socket.on('message', (data, binary) => {
      if (!binary) return socket.send('{"t":"ready"}')
      for (const client of server.clients) client.send(data, { binary })
    })
  })
  await new Promise((done) => server.once('listening', done))
  const { port } = server.address() as { port: number }
  return { address: `ws://127.0.0.1:${port}`, close: () => server.close() }
}

/** Returns how many changes per second `processCount` processes of the service can store in one PostgreSQL database. */
async function measureThroughputWithProcesses(
  processCount: number,
  dataFolder: string,
  bundleFolder: string,
  fileKeys: string[],
  token: string,
): Promise<number> {
  const processes: ServiceProcess[] = []
  for (let i = 0; i < processCount; i++)
    processes.push(new ServiceProcess(bundleFolder, dataFolder, await findFreePort(), true))
  try {
    await Promise.all(processes.map((each) => each.start()))
    // Distribute the files over the processes, as a load balancer does.
    const addresses = fileKeys.map(
      (key, i) => `ws://127.0.0.1:${processes[i % processCount]!.port}/files/${key}/ws?token=${token}`,
    )
    const drivers = Array.from({ length: DRIVER_PROCESSES }, (_, i) =>
      measureThroughputInChild(
        addresses.filter((_, at) => Math.floor(at / processCount) % DRIVER_PROCESSES === i),
      ),
    )
    return (await Promise.all(drivers)).reduce((sum, speed) => sum + speed, 0)
  } finally {
    await Promise.all(processes.map((each) => each.end('SIGTERM')))
  }
}

/**
 * Runs `measureThroughput` in a separate process, because simulating the clients takes as much CPU time as the service.
 */
async function measureThroughputInChild(addresses: string[]): Promise<number> {
  const driver = spawn(process.execPath, ['--import', 'tsx', fileURLToPath(import.meta.url), 'drive'], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  driver.stdin.end(JSON.stringify(addresses))
  return Number(await text(driver.stdout))
}
if (process.argv[2] === 'drive') {
  console.log(await measureThroughput(JSON.parse(await text(process.stdin))))
  process.exit(0)
}

/**
 * Returns how many changes per second the database can store without the service, measured with PostgreSQL's benchmark
 * tool. Comparing this with `measureThroughputWithProcesses` shows how much everything else costs.
 */
async function measureDatabaseThroughput(databaseUrl: string): Promise<number> {
  const folder = await mkdtemp(join(tmpdir(), 'mirelo-pgbench-'))
  const script = join(folder, 'commit.sql')
  const bytes = `decode('${'00'.repeat(message.length)}', 'hex')`
  const frame = `INSERT INTO bench_frames (room, seq, bytes) VALUES (:room, nextval('bench_seq'), ${bytes});`
  const frames = Array.from({ length: CHANGES_PER_TRANSACTION }, () => frame)
  await writeFile(
    script,
    [
      '\\set room random(1, 500)',
      'BEGIN;',
      'UPDATE bench_rooms SET head = head + 1 WHERE key = :room;',
      ...frames,
      'COMMIT;',
    ].join('\n'),
  )
  const client = new pg.Client({ connectionString: databaseUrl })
  await client.connect()
  await client.query(`CREATE SEQUENCE bench_seq; CREATE TABLE bench_rooms (key BIGINT PRIMARY KEY, head BIGINT);
    CREATE TABLE bench_frames (room BIGINT, seq BIGINT, bytes BYTEA, PRIMARY KEY (room, seq));
    INSERT INTO bench_rooms SELECT n, 0 FROM generate_series(1, 500) n`)
  await client.end()
  const { stdout } = await promisify(execFile)('pgbench', [
    '-n',
    '-c',
    '3',
    '-j',
    '3',
    '-T',
    '5',
    '-f',
    script,
    databaseUrl,
  ])
  await rm(folder, { recursive: true })
  return Number(/tps = ([\d.]+)/.exec(stdout)?.[1]) * CHANGES_PER_TRANSACTION
}

export interface SharedSpeed {
  /** Changes per second with one process of the service */
  one: number
  /** Changes per second with three processes of the service */
  three: number
  /** Changes per second that the database can store without the service */
  database: number
}

/**
 * Measures the throughput of several processes that share a database. Needs the servers from
 * `startDatabaseAndObjectStore`.
 */
export async function measureOneAndThreeProcesses(): Promise<SharedSpeed> {
  const data = await mkdtemp(join(tmpdir(), 'mirelo-speed-'))
  const bundle = await bundleService()
  try {
    const { keys, token } = await createTestFiles(data)
    const one = await measureThroughputWithProcesses(1, data, bundle, keys, token)
    const three = await measureThroughputWithProcesses(3, data, bundle, keys, token)
    return {
      one,
      three,
      database: await measureDatabaseThroughput((await ensureDatabaseForFolder(data))!.database),
    }
  } finally {
    for (const folder of [data, bundle]) await rm(folder, { recursive: true, force: true })
  }
}

async function createTestFiles(dataFolder: string): Promise<{ keys: string[]; token: string }> {
  const cloud = await startTestCloud({ data: dataFolder })
  const keys: string[] = []
  for (let i = 0; i < ROOM_COUNT; i++) keys.push(await cloud.addFile())
  await cloud.stop()
  return { keys, token: cloud.people.owner.token }
}

export async function measureLatencyAndThroughput(): Promise<{
  echo: number
  relayed: number
  changes: number
}> {
  const data = await mkdtemp(join(tmpdir(), 'mirelo-speed-'))
  const { keys, token } = await createTestFiles(data)
  const bundle = await bundleService()
  const service = new ServiceProcess(bundle, data, await findFreePort())
  const bare = await startRelay()
  try {
    await service.start()
    const addresses = keys.map((key) => `ws://127.0.0.1:${service.port}/files/${key}/ws?token=${token}`)
    const echo = await measureMedianLatency(addresses[0])
    const relayed = await measureMedianLatency(bare.address)
    return { echo, relayed, changes: await measureThroughput(addresses) }
  } finally {
    bare.close()
    await service.end('SIGTERM')
    for (const folder of [data, bundle]) await rm(folder, { recursive: true, force: true })
  }
}
