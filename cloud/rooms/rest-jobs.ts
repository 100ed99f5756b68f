import { LIFETIMES, SIZES } from '../../src/shared/cloud/limits.ts'
import type { FromRoom, RestJob, RestPart, ToRoom } from '../../src/shared/cloud/room.ts'
import { notFound, Refusal } from '../refusal.ts'
import { random } from '../secrets.ts'
import { Shares } from '../shares.ts'

/** How long an editor may take to respond, and again for each part that it uploads, in ms */
const PATIENCE = 20_000
/** How long to wait until a device of the file's owner has opened the file, in ms */
const SUMMONED = 60_000
/** How often to check whether an editor has opened the file, in ms */
const LOOK = 200
/** Maximum size of all stored responses together, in bytes */
const MOST = 8 * SIZES.restPart

/** One part of an editor's response, which was uploaded and stored */
export interface StoredPart extends RestPart {
  object: string
}

/** A client that has the file open, with the fields that matter here */
interface Renderer {
  hello: { render?: true; helper?: true; copy?: string }
  live: boolean
  role: string
  sitter: { signInId: string }
  say(message: FromRoom): void
}

interface Received {
  id: string
  sha1: string
  size: number
}

interface Given {
  key: string
  kind: RestJob['kind']
  to: Renderer
  parts: Map<string, Received>
  renew: () => void
  answer: (parts: StoredPart[]) => void
  /**
   * Ends the request with an error. If it is null, this editor can't respond any more, and another one may be asked.
   */
  fail: (error: Refusal | null) => void
}

type Told = Extract<ToRoom, { t: 'rest-job-done' | 'rest-job-failed' }>

const nobody = () =>
  new Refusal('busy', 'No client available to render this file. Open the file in Mirelo and try again.')

/**
 * Handles the requests of external programs about files. The service can't read documents, so an editor that has the
 * file open computes each response. Only clients of users who may edit the file are asked, because others could return
 * made-up data.
 */
export class RestJobs {
  readonly #given = new Map<string, Given>()
  readonly #answers = new Map<string, Promise<StoredPart[]>>()
  readonly #room = new Shares(MOST)
  /** Stored parts by ID, each with a function that releases its reserved space */
  readonly #held = new Map<string, () => void>()
  /** Returns the clients that have a file open. `openRooms` sets this function. */
  sessionsOf: (key: string) => Iterable<Renderer> = () => []

  readonly #summoned = new Map<string, Promise<void>>()
  /** How long to wait for a device of the owner, in ms. With 0, none is asked to open the file. */
  patience = SUMMONED

  /**
   * `drop` deletes a stored object that is no longer needed. `summon` asks a device of the file's owner to open the
   * file.
   */
  constructor(
    readonly drop: (object: string) => void,
    readonly summon: (key: string) => void,
  ) {}

  /**
   * Returns the response to a request. `state` identifies the current state of the file. For an hour, the same request
   * for the same state gets the same response.
   */
  ask(key: string, job: RestJob, state: string): Promise<StoredPart[]> {
    if (job.kind === 'variables_post') return this.#compute(key, job, 1)
    const name = JSON.stringify([key, state, job])
    const known = this.#answers.get(name)
    if (known) return known
    const answer = this.#compute(key, job, 2)
    this.#answers.set(name, answer)
    const forget = () => this.#answers.get(name) === answer && this.#answers.delete(name)
    answer.then(() => setTimeout(forget, LIFETIMES.render).unref(), forget)
    return answer
  }

  /**
   * Returns the editor to ask next. Visible tabs come before hidden editors, and among them the one that was opened
   * first.
   */
  #next(key: string, tried: Set<Renderer>): Renderer | undefined {
    const able = [...this.sessionsOf(key)].filter(
      (each) => each.hello.render && each.live && each.role !== 'viewer' && !tried.has(each),
    )
    return able.find(({ hello }) => !hello.helper) ?? able[0]
  }

  async #compute(key: string, job: RestJob, tries: number): Promise<StoredPart[]> {
    const tried = new Set<Renderer>()
    for (; tries > 0; tries--) {
      if (!this.#next(key, tried)) await this.#fetchEditor(key, tried)
      const to = this.#next(key, tried)
      if (!to) break
      tried.add(to)
      const parts = await this.#give(key, to, job)
      if (parts) return parts
    }
    throw nobody()
  }

  /**
   * Asks a device of the owner to open the file, and waits for it. If several requests need this, they all wait for the
   * same device.
   */
  #fetchEditor(key: string, tried: Set<Renderer>): Promise<void> {
    const known = this.#summoned.get(key)
    if (known || this.patience === 0) return known ?? Promise.resolve()
    this.summon(key)
    const end = performance.now() + this.patience
    const fetched = (async () => {
      while (!this.#next(key, tried) && performance.now() < end)
        await new Promise((done) => setTimeout(done, LOOK).unref())
    })().finally(() => this.#summoned.delete(key))
    this.#summoned.set(key, fetched)
    return fetched
  }

  #give(key: string, to: Renderer, job: RestJob): Promise<StoredPart[] | null> {
    const id = random(20)
    return new Promise((done, failed) => {
      let timer: NodeJS.Timeout
      const end = () => {
        clearTimeout(timer)
        this.#given.delete(id)
      }
      const given: Given = {
        key,
        kind: job.kind,
        to,
        parts: new Map(),
        renew() {
          clearTimeout(timer)
          timer = setTimeout(() => given.fail(null), PATIENCE)
        },
        answer: (parts) => {
          end()
          done(parts)
        },
        fail: (error) => {
          end()
          for (const part of given.parts.values()) this.#drop(part)
          if (error) failed(error)
          else done(null)
        },
      }
      this.#given.set(id, given)
      given.renew()
      to.say({ t: 'rest-job', id, job })
    })
  }

  /**
   * Reserves space for a part that an editor is about to upload. Throws if this session wasn't asked for the response,
   * or if there is no space. Returns a function that releases the space if the upload fails.
   */
  expect(id: string, file: { key: string; owner_id: string }, signInId: string, size: number): () => void {
    const given = this.#given.get(id)
    if (given?.key !== file.key || given.to.sitter.signInId !== signInId) throw notFound()
    // The space counts for the file's owner, whoever requests or computes responses. So the files of one account can't
    // use up everything.
    const free = this.#room.take(file.owner_id, size)
    if (!free) throw new Refusal('busy', 'The server is busy. Try again in a moment.')
    given.renew()
    return free
  }

  keep(id: string, name: string, received: Received, free: () => void): void {
    const given = this.#given.get(id)
    this.#held.set(received.id, free)
    if (!given) {
      this.#drop(received)
      throw notFound()
    }
    const before = given.parts.get(name)
    if (before) this.#drop(before)
    given.parts.set(name, received)
    given.renew()
    // After this time, neither stored responses nor URLs of images refer to the part any more.
    setTimeout(() => this.#drop(received), 2 * LIFETIMES.render).unref()
  }

  #drop({ id }: Received): void {
    const free = this.#held.get(id)
    if (!free) return
    this.#held.delete(id)
    free()
    this.drop(id)
  }

  hear(from: Renderer, message: Told): void {
    const given = this.#given.get(message.id)
    if (!given || !isSame(given.to, from)) return
    if (message.t === 'rest-job-failed') return given.fail(refusalOf(String(message.err)))
    const parts = (Array.isArray(message.parts) ? message.parts : []).flatMap((part) => {
      const { id, sha1, size } = given.parts.get(part?.name) ?? {}
      if (!id || sha1 !== part.sha1 || size !== part.size) return []
      const contentType = String(part.contentType).slice(0, 100)
      return { name: part.name, sha1, size, contentType, object: id }
    })
    if (parts.length === message.parts?.length) given.answer(parts)
    else given.fail(new Refusal('busy', 'The answer didn’t arrive whole. Try again.'))
  }

  left(session: Renderer): void {
    for (const given of this.#given.values()) {
      // This editor may have made the changes already. Its client will connect again and say so. If another editor were
      // asked, they would be made twice.
      const isAwaited = given.kind === 'variables_post' && session.hello.copy !== undefined
      if (given.to === session && !isAwaited) given.fail(null)
    }
  }
}

/**
 * Whether two connections belong to the same client. After connecting again, a client can finish the requests that it
 * got before.
 */
const isSame = (a: Renderer, b: Renderer) =>
  a === b ||
  (a.hello.copy !== undefined && a.hello.copy === b.hello.copy && a.sitter.signInId === b.sitter.signInId)

/** Converts an editor's error message, such as "404 Version not found", to an error response. */
function refusalOf(err: string): Refusal {
  const [, status = '', sentence = err] = /^(\d{3}) (.*)$/s.exec(err.slice(0, 1000)) ?? []
  const code = ({ 400: 'invalid', 403: 'forbidden', 404: 'not_found' } as const)[status] ?? 'busy'
  return new Refusal(code, sentence)
}
