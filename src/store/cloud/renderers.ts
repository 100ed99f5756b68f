import type { FromRoom, RestJob, RestPart } from '../../shared/cloud/room.ts'
import { t } from '../../shared/i18n/index.ts'
import { isObject } from '../../shared/json.ts'
import { StoreError } from '../../shared/store/index.ts'
import type { RestAnswer, RestAnswerPart, RestJobRequest } from '../../shared/store/rest.ts'
import type { Log } from '../log.ts'
import type { CloudLinks } from './links.ts'

interface Renderer {
  /** Nobody looks at it: it was opened for outside programs alone. */
  helper: boolean
  /** The page's connection. */
  owner?: object
}

interface RenderersHost {
  /** Undefined for a file that isn't here. */
  file(fileKey: string): { name: string; updatedAt: number } | undefined
  randomText(length: number): string
  /** Tells all pages; one of them is named. */
  publish(fileKey: string, request: RestJobRequest): void
  /** Resolves when all changes that came so far are in the file. */
  flush(fileKey: string): Promise<void>
  log: Log
}

/** A job that changes the file, until its editor answered it. */
interface Change {
  fileKey: string
  to: string
  /** What the editor answers once its changes are made. */
  ahead: RestAnswer | null
  /** Whether they are: the first that came behind that answer. */
  made?: Promise<boolean>
}

/** Characters of an error that the room passes on. */
const LONGEST = 1000
const NOBODY = '503 No client available to render this file. Open the file in Mirelo and try again.'
const CLOSED: RestAnswer = { err: '503 The file was closed. Nothing was changed.' }

/** Editors that answer for a file when an outside program asks the service. */
export class Renderers {
  readonly #files = new Map<string, Map<string, Renderer>>()
  readonly #changes = new Map<string, Change>()

  constructor(
    private readonly links: CloudLinks,
    private readonly host: RenderersHost,
  ) {}

  /** What the file's hello says. */
  flags(fileKey: string): { render?: true; helper?: true } {
    const renderers = [...(this.#files.get(fileKey)?.values() ?? [])]
    if (renderers.length === 0) return {}
    return { render: true, ...(renderers.every(({ helper }) => helper) && { helper: true }) }
  }

  /** Answers the editor's token, or null for one that left. */
  restRender(fileKey: string, on: unknown, given: unknown, named: unknown, owner?: object): string | null {
    const helper = isObject(given) && given.helper === true
    const token = typeof named === 'string' && named ? named : null
    return this.#change(fileKey, (renderers) => {
      if (on !== true) {
        if (token) renderers.delete(token)
        else renderers.clear()
        return null
      }
      const own = token ?? `r_${this.host.randomText(12)}`
      renderers.set(own, { helper, ...(owner && { owner }) })
      return own
    })
  }

  /** A page closed without saying so. */
  releaseRenderersOf(owner: object): void {
    for (const fileKey of [...this.#files.keys()])
      this.#change(fileKey, (renderers) => {
        for (const [token, renderer] of renderers) if (renderer.owner === owner) renderers.delete(token)
      })
  }

  /** A page's changes are on their way into the file. */
  changing(fileKey: string, owner: object | undefined, saved: Promise<unknown>): void {
    for (const job of this.#changes.values())
      if (job.fileKey === fileKey && job.ahead && this.#files.get(fileKey)?.get(job.to)?.owner === owner)
        job.made ??= saved.then(
          () => true,
          () => false,
        )
  }

  /** The room hears of it when the file's flags change. */
  #change<T>(fileKey: string, change: (renderers: Map<string, Renderer>) => T): T {
    const before = this.flags(fileKey)
    const renderers = this.#files.get(fileKey) ?? new Map()
    const result = change(renderers)
    if (renderers.size > 0) this.#files.set(fileKey, renderers)
    else this.#files.delete(fileKey)
    const { render, helper } = this.flags(fileKey)
    if (render !== before.render || helper !== before.helper) this.links.live(fileKey)?.rehello()
    for (const [id, job] of this.#changes)
      if (job.fileKey === fileKey && !renderers.has(job.to)) void this.#answerFor(id, job)
    return result
  }

  /** For an editor that left: whoever asked must not make changes again that are made. */
  async #answerFor(id: string, { fileKey, ahead, made }: Change): Promise<void> {
    this.#changes.delete(id)
    try {
      const isMade = await made
      if (isMade) await this.host.flush(fileKey)
      await this.restAnswer(fileKey, id, (isMade && ahead) || CLOSED)
    } catch (error) {
      this.host.log('warn', `multiplayer ${fileKey}: a closed editor's job has no answer`, error)
    }
  }

  heard(fileKey: string, message: FromRoom): void {
    if (message.t === 'rest-job') this.restJob(fileKey, String(message.id), message.job)
  }

  /** Who is looked at comes before a helper, and of equals whoever came first. */
  restJob(fileKey: string, id: string, job: RestJob): void {
    const renderers = [...(this.#files.get(fileKey) ?? [])]
    const to = (renderers.find(([, { helper }]) => !helper) ?? renderers[0])?.[0]
    const record = this.links.record(fileKey)
    if (!to || !record) return this.links.live(fileKey)?.say({ t: 'rest-job-failed', id, err: NOBODY })
    if (job.kind === 'variables_post') this.#changes.set(id, { fileKey, to, ahead: null })
    const { name = t('Untitled'), updatedAt = Date.now() } = this.host.file(fileKey) ?? {}
    this.host.publish(fileKey, { id, job, to, seq: record.since, name, lastModified: updatedAt })
  }

  async restAnswer(fileKey: string, id: string, given: unknown): Promise<void> {
    const answer = cleanAnswer(given)
    if (isObject(given) && given.isAhead === true) {
      const job = this.#changes.get(id)
      if (job) job.ahead = answer
      return
    }
    this.#changes.delete(id)
    const record = this.links.record(fileKey)
    const link = this.links.live(fileKey)
    if (!record || !link) throw new StoreError('invalid', t("This file isn't shared"))
    const fail = async (err: string) => {
      await link.sent()
      link.say({ t: 'rest-job-failed', id, err: err.slice(0, LONGEST) })
    }
    if ('err' in answer) return fail(answer.err)
    const parts: RestPart[] = []
    try {
      for (const { name, bytes, contentType } of answer.parts) {
        await this.links.client.call('PUT /files/:key/rest-jobs/:id/parts/:name', {
          params: { key: record.key, id, name },
          bytes,
        })
        parts.push({ name, sha1: await sha1(bytes), size: bytes.length, contentType })
      }
    } catch (error) {
      this.host.log('warn', `multiplayer ${fileKey}: a render job's part wasn't uploaded`, error)
      return fail(`The render's upload failed: ${(error as Error).message}`)
    }
    // what a job changed is in the room before the room hears that it is done
    await link.sent()
    link.say({ t: 'rest-job-done', id, parts })
  }
}

async function sha1(bytes: Uint8Array): Promise<string> {
  const hash = new Uint8Array(await crypto.subtle.digest('SHA-1', bytes as Uint8Array<ArrayBuffer>))
  return [...hash].map((byte) => byte.toString(16).padStart(2, '0')).join('')
}

function cleanAnswer(given: unknown): RestAnswer {
  const { err, parts } = isObject(given) ? given : {}
  if (typeof err === 'string') return { err }
  if (!Array.isArray(parts)) throw new StoreError('invalid', 'restAnswer needs the parts or an error')
  return {
    parts: parts.map((part): RestAnswerPart => {
      const { name, bytes, contentType } = isObject(part) ? part : {}
      if (
        typeof name !== 'string' ||
        !name ||
        !(bytes instanceof Uint8Array) ||
        typeof contentType !== 'string'
      )
        throw new StoreError('invalid', 'a part is {name, bytes, contentType}')
      return { name, bytes, contentType }
    }),
  }
}
