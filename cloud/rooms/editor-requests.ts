import { LIFETIMES, SIZES } from '../../src/shared/cloud/limits.ts'
import type { FromRoom, RestJob, RestPart, ToRoom } from '../../src/shared/cloud/room.ts'
import { notFound, Refusal } from '../refusal.ts'
import { randomCharacters } from '../secrets.ts'
import { SharedCapacity } from '../shared-capacity.ts'

/** Maximum time until an editor responds or uploads the next part of its response, in ms */
const RESPONSE_TIMEOUT_MS = 20_000
/** How long to wait until a device of the file's owner has opened the file, in ms */
const OPEN_TIMEOUT_MS = 60_000
/** How often to check whether an editor has opened the file, in ms */
const CHECK_INTERVAL_MS = 200
/** Maximum size of all stored responses together, in bytes */
const MAX_STORED_BYTES = 8 * SIZES.restPart

/** One part of an editor's response, which was uploaded and stored */
export interface StoredResponsePart extends RestPart {
  object: string
}

/** A client that has a file open. Contains only the fields of `Session` that are used here. */
interface EditorConnection {
  hello: { render?: true; helper?: true; copy?: string }
  live: boolean
  role: string
  sitter: { signInId: string }
  say(message: FromRoom): void
}

interface UploadedPart {
  id: string
  sha1: string
  size: number
}

interface PendingJob {
  key: string
  kind: RestJob['kind']
  to: EditorConnection
  parts: Map<string, UploadedPart>
  renew: () => void
  answer: (parts: StoredResponsePart[]) => void
  /**
   * Ends the request with an error. With null, only this editor can't respond any more, and another one may be asked.
   */
  fail: (error: Refusal | null) => void
}

type JobResultMessage = Extract<ToRoom, { t: 'rest-job-done' | 'rest-job-failed' }>

const noEditorError = () =>
  new Refusal('busy', 'No client available to render this file. Open the file in Mirelo and try again.')

/**
 * Handles the requests of external programs about files. The service can't read documents, so an editor that has the
 * file open computes each response. Only clients of users who may edit the file are asked, because others could return
 * made-up data.
 */
export class EditorRequests {
  readonly #pendingJobs = new Map<string, PendingJob>()
  readonly #answers = new Map<string, Promise<StoredResponsePart[]>>()
  readonly #room = new SharedCapacity(MAX_STORED_BYTES)
  /** Stored parts by ID, each with a function that releases its reserved space */
  readonly #storedParts = new Map<string, () => void>()
  /** Returns the clients that have a file open. `startRoomServer` sets this function. */
  sessionsOf: (key: string) => Iterable<EditorConnection> = () => []

  readonly #summoned = new Map<string, Promise<void>>()
  /** How long to wait for a device of the owner, in ms. With 0, none is asked to open the file. */
  openTimeoutMs = OPEN_TIMEOUT_MS

  /**
   * `drop` deletes a stored object that is no longer needed. `summon` asks a device of the file's owner to open
   * the file.
   */
  constructor(
    readonly drop: (object: string) => void,
    readonly summon: (key: string) => void,
  ) {}

  /**
   * Returns an editor's response to a request. `fileStateId` identifies the current state of the file. Responses are
   * kept for an hour and reused for the same request and state.
   */
  runJobInEditor(fileKey: string, job: RestJob, fileStateId: string): Promise<StoredResponsePart[]> {
    if (job.kind === 'variables_post') return this.#compute(fileKey, job, 1)
    const name = JSON.stringify([fileKey, fileStateId, job])
    const known = this.#answers.get(name)
    if (known) return known
    const answer = this.#compute(fileKey, job, 2)
    this.#answers.set(name, answer)
    const forget = () => this.#answers.get(name) === answer && this.#answers.delete(name)
    answer.then(() => setTimeout(forget, LIFETIMES.renderedImage).unref(), forget)
    return answer
  }

  /**
   * Returns the editor to ask next. Editors that a user has opened come before hidden ones, and older connections
   * before newer ones.
   */
  #nextEditor(key: string, tried: Set<EditorConnection>): EditorConnection | undefined {
    const able = [...this.sessionsOf(key)].filter(
      (each) => each.hello.render && each.live && each.role !== 'viewer' && !tried.has(each),
    )
    return able.find(({ hello }) => !hello.helper) ?? able[0]
  }

  async #compute(key: string, job: RestJob, tries: number): Promise<StoredResponsePart[]> {
    const tried = new Set<EditorConnection>()
    for (; tries > 0; tries--) {
      if (!this.#nextEditor(key, tried)) await this.#waitForEditor(key, tried)
      const to = this.#nextEditor(key, tried)
      if (!to) break
      tried.add(to)
      const parts = await this.#sendToEditor(key, to, job)
      if (parts) return parts
    }
    throw noEditorError()
  }

  /**
   * Asks a device of the owner to open the file, and waits for it. If several requests need this, they all wait for the
   * same device.
   */
  #waitForEditor(key: string, tried: Set<EditorConnection>): Promise<void> {
    const known = this.#summoned.get(key)
    if (known || this.openTimeoutMs === 0) return known ?? Promise.resolve()
    this.summon(key)
    const end = performance.now() + this.openTimeoutMs
    const fetched = (async () => {
      while (!this.#nextEditor(key, tried) && performance.now() < end)
        await new Promise((done) => setTimeout(done, CHECK_INTERVAL_MS).unref())
    })().finally(() => this.#summoned.delete(key))
    this.#summoned.set(key, fetched)
    return fetched
  }

  #sendToEditor(key: string, to: EditorConnection, job: RestJob): Promise<StoredResponsePart[] | null> {
    const id = randomCharacters(20)
    return new Promise((done, failed) => {
      let timer: NodeJS.Timeout
      const end = () => {
        clearTimeout(timer)
        this.#pendingJobs.delete(id)
      }
      const given: PendingJob = {
        key,
        kind: job.kind,
        to,
        parts: new Map(),
        renew() {
          clearTimeout(timer)
          timer = setTimeout(() => given.fail(null), RESPONSE_TIMEOUT_MS)
        },
        answer: (parts) => {
          end()
          done(parts)
        },
        fail: (error) => {
          end()
          for (const part of given.parts.values()) this.#deletePart(part)
          if (error) failed(error)
          else done(null)
        },
      }
      this.#pendingJobs.set(id, given)
      given.renew()
      to.say({ t: 'rest-job', id, job })
    })
  }

  /**
   * Reserves space for a part that an editor is about to upload. Throws if this session wasn't asked for the response,
   * or if there is no space. Returns a function that releases the space if the upload fails.
   */
  reservePart(
    id: string,
    file: { key: string; owner_id: string },
    signInId: string,
    size: number,
  ): () => void {
    const given = this.#pendingJobs.get(id)
    if (given?.key !== file.key || given.to.sitter.signInId !== signInId) throw notFound()
    // Count the space for the file's owner, no matter who requests or computes the response. This way, the files of one
    // account can't use up all space.
    const free = this.#room.reserve(file.owner_id, size)
    if (!free) throw new Refusal('busy', 'The server is busy. Try again in a moment.')
    given.renew()
    return free
  }

  addUploadedPart(jobId: string, partName: string, received: UploadedPart, releaseSpace: () => void): void {
    const given = this.#pendingJobs.get(jobId)
    this.#storedParts.set(received.id, releaseSpace)
    if (!given) {
      this.#deletePart(received)
      throw notFound()
    }
    const before = given.parts.get(partName)
    if (before) this.#deletePart(before)
    given.parts.set(partName, received)
    given.renew()
    // Delete the part after this time, when neither stored responses nor URLs of images refer to it any more.
    setTimeout(() => this.#deletePart(received), 2 * LIFETIMES.renderedImage).unref()
  }

  #deletePart({ id }: UploadedPart): void {
    const free = this.#storedParts.get(id)
    if (!free) return
    this.#storedParts.delete(id)
    free()
    this.drop(id)
  }

  handleResult(from: EditorConnection, message: JobResultMessage): void {
    const given = this.#pendingJobs.get(message.id)
    if (!given || !isSameClient(given.to, from)) return
    if (message.t === 'rest-job-failed') return given.fail(parseJobError(String(message.err)))
    const parts = (Array.isArray(message.parts) ? message.parts : []).flatMap((part) => {
      const { id, sha1, size } = given.parts.get(part?.name) ?? {}
      if (!id || sha1 !== part.sha1 || size !== part.size) return []
      const contentType = String(part.contentType).slice(0, 100)
      return { name: part.name, sha1, size, contentType, object: id }
    })
    if (parts.length === message.parts?.length) given.answer(parts)
    else given.fail(new Refusal('busy', 'The answer didn’t arrive whole. Try again.'))
  }

  handleEditorDisconnect(session: EditorConnection): void {
    for (const given of this.#pendingJobs.values()) {
      // The disconnected editor may have changed the variables already. Wait until its client connects again and
      // reports the result, because another editor would make the same changes a second time.
      const isAwaited = given.kind === 'variables_post' && session.hello.copy !== undefined
      if (given.to === session && !isAwaited) given.fail(null)
    }
  }
}

/**
 * Whether two connections belong to the same client. After connecting again, a client can finish the requests that it
 * got before.
 */
const isSameClient = (a: EditorConnection, b: EditorConnection) =>
  a === b ||
  (a.hello.copy !== undefined && a.hello.copy === b.hello.copy && a.sitter.signInId === b.sitter.signInId)

/** Converts an editor's error message, such as "404 Version not found", to an error response. */
function parseJobError(err: string): Refusal {
  const [, status = '', sentence = err] = /^(\d{3}) (.*)$/s.exec(err.slice(0, 1000)) ?? []
  const code = ({ 400: 'invalid', 403: 'forbidden', 404: 'not_found' } as const)[status] ?? 'busy'
  return new Refusal(code, sentence)
}
