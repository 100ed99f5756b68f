import { type ChildProcess, spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { copyFile, readFile } from 'node:fs/promises'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import { randomCharacters } from '../secrets.ts'
import { ensureDatabaseForFolder } from './service.ts'

const CLOUD_FOLDER = fileURLToPath(new URL('../', import.meta.url))

/**
 * Bundles the service into one file and returns the folder that contains it. Tests start the service many times, and
 * the bundle starts ten times faster than the source code.
 */
export async function bundleService(): Promise<string> {
  const folder = join(CLOUD_FOLDER, 'node_modules/.bundle', randomCharacters(8))
  const { dependencies } = JSON.parse(await readFile(join(CLOUD_FOLDER, 'package.json'), 'utf8'))
  await build({
    entryPoints: [join(CLOUD_FOLDER, 'main.ts')],
    outfile: join(folder, 'main.js'),
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    // Bundle `typebox` too, because it consists of hundreds of small files, which load slowly. All other dependencies
    // stay outside the bundle.
    external: Object.keys(dependencies).filter((name) => name !== 'typebox'),
    logLevel: 'warning',
  })
  for (const file of ['schema.sql', 'engines/sqlite-worker.mjs', 'engines/migrations.mjs'])
    await copyFile(join(CLOUD_FOLDER, file), join(folder, basename(file)))
  return folder
}

/** The service in a separate process, so that tests can kill it. It uses the same port each time it starts. */
export class ServiceProcess {
  #process: ChildProcess | null = null

  constructor(
    readonly bundle: string,
    readonly data: string,
    readonly port: number,
    /** Whether this is one of several processes that share a database */
    readonly isOneOfSeveral = false,
  ) {}

  get origin(): string {
    return `http://127.0.0.1:${this.port}`
  }

  async start(): Promise<void> {
    const engines = await ensureDatabaseForFolder(this.data)
    const service = spawn(process.execPath, [join(this.bundle, 'main.js')], {
      stdio: ['ignore', 'pipe', 'inherit'],
      env: {
        ...process.env,
        MIRELO_CLOUD_DATA: this.data,
        MIRELO_CLOUD_PORT: String(this.port),
        MIRELO_CLOUD_HOST: '127.0.0.1',
        MIRELO_CLOUD_DEV: '1',
        ...(engines && { MIRELO_CLOUD_DATABASE: engines.database, MIRELO_CLOUD_OBJECTS: engines.objects }),
        ...(this.isOneOfSeveral && {
          MIRELO_CLOUD_PEER: `127.0.0.1:${this.port}`,
          MIRELO_CLOUD_KEY: (await readFile(join(this.data, 'key'), 'utf8')).trim(),
        }),
      },
    })
    this.#process = service
    await new Promise<void>((done, failed) => {
      let said = ''
      service.stdout!.on('data', (text: Buffer) => {
        said += text
        if (said.includes(this.origin)) done()
        if (String(text).includes('failed:')) console.error(String(text))
      })
      service.once('exit', (code) => failed(new Error(`The service ended with ${code}: ${said}`)))
    })
  }

  /** Pauses the process, as if its computer were overloaded or asleep. */
  freeze(): void {
    this.#process?.kill('SIGSTOP')
  }
  resume(): void {
    this.#process?.kill('SIGCONT')
  }

  get hasEnded(): boolean {
    const service = this.#process
    return !service || service.exitCode !== null || service.signalCode !== null
  }

  async end(signal: 'SIGKILL' | 'SIGTERM'): Promise<void> {
    if (this.hasEnded) return
    const ended = new Promise((done) => this.#process!.once('exit', done))
    this.#process!.kill(signal)
    await ended
  }
}

/**
 * First port that tests may use. The operating system doesn't assign ports in this range by itself. So a free port
 * stays free until a test starts its server there, and also while the test restarts the server.
 */
const FIRST_PORT = 12_000
/** Number of ports that tests may use */
const PORT_COUNT = 20_000

/** Returns a random port that no other program uses. */
export async function findFreePort(): Promise<number> {
  for (;;) {
    const port = FIRST_PORT + randomInt(PORT_COUNT)
    const server = createServer()
    const isFree = await new Promise<boolean>((done) => {
      server.once('error', () => done(false))
      server.listen(port, '127.0.0.1', () => server.close(() => done(true)))
    })
    if (isFree) return port
  }
}

/**
 * A proxy in front of the service that simulates a slow or broken network. Data is delivered even if its sender has
 * disconnected since.
 */
export class SlowNetwork {
  /** How long each packet is delayed, in ms */
  delayMs = 0
  #isCut = false
  readonly #server: Server
  readonly #sockets = new Set<Socket>()

  constructor(to: number) {
    this.#server = createServer((near) => {
      if (this.#isCut) return void near.destroy()
      const far = connect(to, '127.0.0.1')
      this.#pass(near, far)
      this.#pass(far, near)
    })
  }

  async open(): Promise<number> {
    await new Promise<void>((done) => this.#server.listen(0, '127.0.0.1', done))
    return (this.#server.address() as { port: number }).port
  }

  #pass(from: Socket, to: Socket) {
    this.#sockets.add(from)
    let last = Promise.resolve()
    const later = (run: () => void) => {
      const time = new Promise((done) => setTimeout(done, this.delayMs))
      last = last.then(() => time).then(run)
    }
    from.on('data', (packet) => later(() => to.writable && to.write(packet)))
    from.on('error', () => {})
    from.on('close', () => {
      this.#sockets.delete(from)
      later(() => to.end())
    })
  }

  disconnect(): void {
    this.#isCut = true
    for (const socket of this.#sockets) socket.destroy()
  }

  reconnect(): void {
    this.#isCut = false
  }

  close(): void {
    this.#server.close()
    this.disconnect()
  }
}
