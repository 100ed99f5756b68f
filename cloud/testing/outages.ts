import { type ChildProcess, fork } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { ComputerCalls } from './fixture.ts'
import { createTestUser } from './newcomer.ts'
import { startTestCloud, type TestCloud } from './service.ts'
import { SlowNetwork } from './service-process.ts'

const COMPUTER_PROGRAM = fileURLToPath(new URL('./fixture.ts', import.meta.url))
/**
 * How long all computers may take to have the same content at the end, in ms. After losing the connection, they may
 * wait up to 30 s until they try again.
 */
const MAX_SYNC_MS = 90_000

const sleep = (ms: number) => new Promise((done) => setTimeout(done, ms))

/** Returns a random number generator. The same seed always gives the same numbers. */
function createRandomIntegerGenerator(seed: number) {
  let state = seed
  return (below: number) => {
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff
    return Math.floor((state / 0x80000000) * below)
  }
}

/**
 * A simulated computer: the application's local store in a separate process, with a network connection that can be cut
 */
class SimulatedComputer {
  fileKey = ''
  readonly #line: SlowNetwork
  #port = 0
  #folder = ''
  #process: ChildProcess | null = null
  #calls = 0

  constructor(
    cloud: TestCloud,
    readonly name: string,
    readonly person: { token: string; id: string },
  ) {
    this.#line = new SlowNetwork(Number(new URL(cloud.service.origin).port))
  }

  async start(): Promise<void> {
    this.#folder ||= await mkdtemp(join(tmpdir(), 'mirelo-computer-'))
    this.#port ||= await this.#line.open()
    const { token, id } = this.person
    const given = [this.#folder, `http://127.0.0.1:${this.#port}`, token, id]
    const started = fork(COMPUTER_PROGRAM, given, { execArgv: ['--import', 'tsx'] })
    this.#process = started
    await new Promise((done, fail) => {
      started.once('message', done)
      started.once('exit', (code) => fail(new Error(`computer ${this.name} ended: ${code}`)))
    })
  }

  /**
   * Calls a function of the program in `fixture.ts`, which runs in the computer's process. Rejects if the process is
   * killed before it responds.
   */
  ask<C extends keyof ComputerCalls>(call: C, ...given: Parameters<ComputerCalls[C]>) {
    const id = ++this.#calls
    const asked = this.#process!
    return new Promise<Awaited<ReturnType<ComputerCalls[C]>>>((done, fail) => {
      const gone = () => fail(new Error('killed'))
      const hear = (answer: { id: number; value?: unknown; error?: string }) => {
        if (answer.id !== id) return
        asked.off('message', hear)
        asked.off('exit', gone)
        if (answer.error === undefined) done(answer.value as Awaited<ReturnType<ComputerCalls[C]>>)
        else fail(new Error(`${this.name}: ${answer.error}`))
      }
      asked.setMaxListeners(0)
      asked.on('message', hear)
      asked.once('exit', gone)
      asked.send({ id, call, given })
    })
  }

  async kill(): Promise<void> {
    const killed = this.#process!
    const gone = new Promise((done) => killed.once('exit', done))
    killed.kill('SIGKILL')
    await gone
  }

  cut = () => this.#line.disconnect()
  mend = () => this.#line.reconnect()

  async dispose(): Promise<void> {
    await this.kill()
    this.#line.close()
    await rm(this.#folder, { recursive: true })
  }
}

export interface OutageReport {
  /** Number of layers that the computers have reported as saved, without the layers that were removed later */
  saved: number
  kills: number
  /** Layers that differ between the computers at the end, and saved layers that are missing */
  problems: string[]
}

/**
 * Changes a file at random on three computers of one user, while their connections are cut and their processes are
 * killed.
 */
export async function editDuringOutages(stepCount: number, seed = 1): Promise<OutageReport> {
  const below = createRandomIntegerGenerator(seed)
  const cloud = await startTestCloud()
  const ada = await createTestUser(cloud)
  const computers: SimulatedComputer[] = []
  for (const name of ['A', 'B', 'C'])
    computers.push(new SimulatedComputer(cloud, name, { id: ada.id, token: await ada.login() }))
  await Promise.all(computers.map((each) => each.start()))

  const saved = new Set<string>()
  let [layers, kills] = [0, 0]
  const draw = async (on: SimulatedComputer) => {
    const name = `${on.name}${++layers}`
    await on.ask('draw', on.fileKey, name)
    saved.add(name)
  }
  const [first, ...others] = computers as [SimulatedComputer, ...SimulatedComputer[]]
  first.fileKey = await first.ask('create', 'Plan')
  await draw(first)
  for (const other of others) {
    while (!other.fileKey) {
      await first.ask('find', 'Plan')
      other.fileKey = (await other.ask('find', 'Plan')) ?? ''
    }
    // Drawing fails until the file's content is loaded, so try again until it works.
    while (
      !(await draw(other).then(
        () => true,
        () => false,
      ))
    )
      await sleep(200)
  }

  for (let step = 0; step < stepCount; step++) {
    const at = computers[below(computers.length)]!
    const what = below(20)
    if (what < 6) await draw(at)
    else if (what < 12) {
      const how = (['fade', 'move', 'move', 'remove'] as const)[below(4)]!
      for (const name of await at.ask('change', at.fileKey, how, below(1000), below(1000)))
        saved.delete(name!)
    } else if (what < 14) at.cut()
    else if (what < 16) at.mend()
    else if (what < 18) await sleep(below(600))
    else {
      const drawing = Promise.allSettled([draw(at), draw(at), draw(at)])
      await sleep(below(20))
      await at.kill()
      kills++
      await drawing
      await at.start()
    }
  }

  for (const each of computers) each.mend()
  const end = Date.now() + MAX_SYNC_MS
  let problems: string[]
  do {
    await sleep(300)
    const all = await Promise.all(computers.map((each) => each.ask('layers', each.fileKey)))
    const texts = all.map((each) => new Set(each.map(({ text }) => text)))
    const names = new Set(all[0]!.map(({ name }) => name))
    problems = [
      ...[...saved].filter((name) => !names.has(name)).map((name) => `${name} is gone`),
      ...texts.flatMap((own, i) => {
        const next = texts[(i + 1) % texts.length]!
        return [...own].filter((text) => !next.has(text)).map((text) => `only ${computers[i]!.name}: ${text}`)
      }),
    ]
  } while (problems.length > 0 && Date.now() < end)
  for (const each of computers) await each.dispose()
  await cloud.stop()
  return { saved: saved.size, kills, problems }
}
