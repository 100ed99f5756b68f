import { type ChildProcess, spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { copyFile, readFile } from 'node:fs/promises'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import { random } from '../secrets.ts'
import { enginesFor } from './service.ts'

const CLOUD = fileURLToPath(new URL('../', import.meta.url))

/** The service in one file: it starts in a tenth of the time, and tests start it many times. */
export async function bundleService(): Promise<string> {
  const folder = join(CLOUD, 'node_modules/.bundle', random(8))
  const { dependencies } = JSON.parse(await readFile(join(CLOUD, 'package.json'), 'utf8'))
  await build({
    entryPoints: [join(CLOUD, 'main.ts')],
    outfile: join(folder, 'main.js'),
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    // hundreds of small files
    external: Object.keys(dependencies).filter((name) => name !== 'typebox'),
    logLevel: 'warning',
  })
  for (const file of ['schema.sql', 'engines/sqlite-worker.mjs', 'engines/steps.mjs'])
    await copyFile(join(CLOUD, file), join(folder, basename(file)))
  return folder
}

/** The service as a process of its own, so that it can be killed. Its port stays the same. */
export class ServiceProcess {
  #process: ChildProcess | null = null

  constructor(
    readonly bundle: string,
    readonly data: string,
    readonly port: number,
    /** One of several on the same database. */
    readonly isOneOfSeveral = false,
  ) {}

  get origin(): string {
    return `http://127.0.0.1:${this.port}`
  }

  async start(): Promise<void> {
    const engines = await enginesFor(this.data)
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

  /** Stands still, as a process whose computer is overloaded or asleep. */
  freeze(): void {
    this.#process?.kill('SIGSTOP')
  }
  wake(): void {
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

/** Ports that systems don't give to whoever asks for any, or connects: they stay free until their server starts, and again. */
const FIRST_PORT = 12_000
const PORTS = 20_000

export async function freePort(): Promise<number> {
  for (;;) {
    const port = FIRST_PORT + randomInt(PORTS)
    const server = createServer()
    const isFree = await new Promise<boolean>((done) => {
      server.once('error', () => done(false))
      server.listen(port, '127.0.0.1', () => server.close(() => done(true)))
    })
    if (isFree) return port
  }
}

/** A line to the service that can be slow. What was sent on it arrives even when its sender has long hung up. */
export class SlowLine {
  /** ms that each packet takes. */
  delay = 0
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
      const time = new Promise((done) => setTimeout(done, this.delay))
      last = last.then(() => time).then(run)
    }
    from.on('data', (packet) => later(() => to.writable && to.write(packet)))
    from.on('error', () => {})
    from.on('close', () => {
      this.#sockets.delete(from)
      later(() => to.end())
    })
  }

  cut(): void {
    this.#isCut = true
    for (const socket of this.#sockets) socket.destroy()
  }

  mend(): void {
    this.#isCut = false
  }

  close(): void {
    this.#server.close()
    this.cut()
  }
}
