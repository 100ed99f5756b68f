import { LIFETIMES, SIZES } from '../../src/shared/cloud/limits.ts'
import type { FromRoom, RestJob, RestPart, ToRoom } from '../../src/shared/cloud/room.ts'
import { notFound, Refusal } from '../refusal.ts'
import { random } from '../secrets.ts'
import { Shares } from '../shares.ts'

/** ms that an editor gets for a job, and again for each part that it sends. */
const PATIENCE = 20_000
/** ms that the file's owner's computer gets to open the file, and between two looks whether it has. */
const SUMMONED = 60_000
const LOOK = 200
/** Bytes that all answers may take on the disk together, until they are forgotten. */
const MOST = 8 * SIZES.restPart

/** A part on the disk. */
export interface StoredPart extends RestPart {
  object: string
}

/** A session of a room, as far as jobs go. */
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
  /** Null: it can't any more, and somebody else may. */
  fail: (error: Refusal | null) => void
}

type Told = Extract<ToRoom, { t: 'rest-job-done' | 'rest-job-failed' }>

const nobody = () =>
  new Refusal('busy', 'No client available to render this file. Open the file in Mirelo and try again.')

/**
 * What outside programs ask of files. The service can't read documents: an editor that has the file open computes the
 * answer. Only those who may change the file: from anybody else it could be made up.
 */
export class RestJobs {
  readonly #given = new Map<string, Given>()
  readonly #answers = new Map<string, Promise<StoredPart[]>>()
  readonly #room = new Shares(MOST)
  /** Parts on the disk, with what gives their room back. */
  readonly #held = new Map<string, () => void>()
  /** Set by the rooms. */
  sessionsOf: (key: string) => Iterable<Renderer> = () => []

  readonly #summoned = new Map<string, Promise<void>>()
  /** 0 where nobody is to be waited for. */
  patience = SUMMONED

  /** `drop` deletes an object that nobody needs any more; `summon` asks the file's owner for an editor. */
  constructor(
    readonly drop: (object: string) => void,
    readonly summon: (key: string) => void,
  ) {}

  /** `state` names the file as it is now: the same job for the same state gets the same answer for an hour. */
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

  /** A tab somebody looks at comes before a hidden helper, whoever waited longest first. */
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

  /** All who ask meanwhile wait for the same one. */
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
   * Refuses parts of jobs that the sign-in's session doesn't have, and those for which there is no room. Answers what
   * gives it back if the part doesn't come.
   */
  expect(id: string, file: { key: string; owner_id: string }, signInId: string, size: number): () => void {
    const given = this.#given.get(id)
    if (given?.key !== file.key || given.to.sitter.signInId !== signInId) throw notFound()
    // whoever answers for a file, or asks of it, fills its owner's share alone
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
    // its bytes go once neither an answer nor an address leads to them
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
      // its changes may be made: the copy comes back and says so, and nobody else may make them again
      const isAwaited = given.kind === 'variables_post' && session.hello.copy !== undefined
      if (given.to === session && !isAwaited) given.fail(null)
    }
  }
}

/** A copy's later session speaks for its earlier ones. */
const isSame = (a: Renderer, b: Renderer) =>
  a === b ||
  (a.hello.copy !== undefined && a.hello.copy === b.hello.copy && a.sitter.signInId === b.sitter.signInId)

/** "404 Version not found" */
function refusalOf(err: string): Refusal {
  const [, status = '', sentence = err] = /^(\d{3}) (.*)$/s.exec(err.slice(0, 1000)) ?? []
  const code = ({ 400: 'invalid', 403: 'forbidden', 404: 'not_found' } as const)[status] ?? 'busy'
  return new Refusal(code, sentence)
}
