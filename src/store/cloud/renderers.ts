import type { FromRoom, RestJob, RestPart } from '../../shared/cloud/room.ts'
import { t } from '../../shared/i18n/index.ts'
import { isObject } from '../../shared/json.ts'
import { StoreError } from '../../shared/store/index.ts'
import type { RestAnswer, RestAnswerPart, RestJobRequest } from '../../shared/store/rest.ts'
import type { Log } from '../log.ts'
import type { CloudLinks } from './links.ts'

interface Renderer {
  /** Whether the editor is hidden. It was opened only to respond to external programs. */
  helper: boolean
  /** The connection of the editor's page to the store. */
  owner?: object
}

interface RenderersHost {
  /** Returns undefined if the file isn't on this device. */
  file(fileKey: string): { name: string; updatedAt: number } | undefined
  randomText(length: number): string
  /** Sends a request to all pages. `request.to` names the editor that has to respond. */
  publish(fileKey: string, request: RestJobRequest): void
  /** Resolves when all changes received so far are on disk. */
  flush(fileKey: string): Promise<void>
  log: Log
}

/** An external program's request to change a file, until the editor has responded to it. */
interface PendingChange {
  fileKey: string
  /** The token of the editor that has to respond. */
  to: string
  /**
   * The response that the editor sends in advance, before it makes the changes. It is used if the editor closes before
   * it can confirm them.
   */
  ahead: RestAnswer | null
  /** Whether the editor's changes were saved. Set with the first change that follows the response in `ahead`. */
  made?: Promise<boolean>
}

/** Maximum length of an error message that the service accepts, in characters. */
const MAX_ERROR_LENGTH = 1000
const NO_EDITOR_ERROR = '503 No client available to render this file. Open the file in Mirelo and try again.'
const FILE_CLOSED_RESPONSE: RestAnswer = { err: '503 The file was closed. Nothing was changed.' }

/**
 * Lets external programs read and change a shared file through an editor on this device. The service passes their
 * requests on.
 */
export class RequestEditors {
  readonly #files = new Map<string, Map<string, Renderer>>()
  readonly #changes = new Map<string, PendingChange>()

  constructor(
    private readonly links: CloudLinks,
    private readonly host: RenderersHost,
  ) {}

  /**
   * Returns `render` if an editor on this device can respond to requests about the file, and also `helper` if all such
   * editors are hidden. These flags are sent to the service at the start of each connection.
   */
  rendererFlagsOf(fileKey: string): { render?: true; helper?: true } {
    const renderers = [...(this.#files.get(fileKey)?.values() ?? [])]
    if (renderers.length === 0) return {}
    return { render: true, ...(renderers.every(({ helper }) => helper) && { helper: true }) }
  }

  /** Adds or removes an editor that can respond to requests. Returns its token, or null if it was removed. */
  setEditorAvailable(
    fileKey: string,
    on: unknown,
    given: unknown,
    named: unknown,
    owner?: object,
  ): string | null {
    const helper = isObject(given) && given.helper === true
    const token = typeof named === 'string' && named ? named : null
    return this.#updateEditors(fileKey, (renderers) => {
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

  /** Removes the editors of a page that has closed without notice. */
  removeEditorsOfPage(pageConnection: object): void {
    for (const fileKey of [...this.#files.keys()])
      this.#updateEditors(fileKey, (renderers) => {
        for (const [token, renderer] of renderers)
          if (renderer.owner === pageConnection) renderers.delete(token)
      })
  }

  /**
   * Called when a page saves a change, to find out whether the changes for an external program's request were saved.
   * `savePromise` resolves when the change is in the file.
   */
  trackRequestedChange(
    fileKey: string,
    pageConnection: object | undefined,
    savePromise: Promise<unknown>,
  ): void {
    for (const job of this.#changes.values())
      if (
        job.fileKey === fileKey &&
        job.ahead &&
        this.#files.get(fileKey)?.get(job.to)?.owner === pageConnection
      )
        job.made ??= savePromise.then(
          () => true,
          () => false,
        )
  }

  /**
   * Changes the list of a file's editors. If that changes the flags that the service has received, connects the file
   * again to send the new ones. Requests to removed editors get a response.
   */
  #updateEditors<T>(fileKey: string, change: (renderers: Map<string, Renderer>) => T): T {
    const before = this.rendererFlagsOf(fileKey)
    const renderers = this.#files.get(fileKey) ?? new Map()
    const result = change(renderers)
    if (renderers.size > 0) this.#files.set(fileKey, renderers)
    else this.#files.delete(fileKey)
    const { render, helper } = this.rendererFlagsOf(fileKey)
    if (render !== before.render || helper !== before.helper) this.links.connectionOf(fileKey)?.rehello()
    for (const [id, job] of this.#changes)
      if (job.fileKey === fileKey && !renderers.has(job.to)) void this.#respondForClosedEditor(id, job)
    return result
  }

  /**
   * Responds to a request whose editor has closed. If its changes were saved, the response must say so, or the external
   * program would make them again.
   */
  async #respondForClosedEditor(id: string, { fileKey, ahead, made }: PendingChange): Promise<void> {
    this.#changes.delete(id)
    try {
      const isMade = await made
      if (isMade) await this.host.flush(fileKey)
      await this.sendResponse(fileKey, id, (isMade && ahead) || FILE_CLOSED_RESPONSE)
    } catch (error) {
      this.host.log('warn', `multiplayer ${fileKey}: a closed editor's job has no answer`, error)
    }
  }

  heard(fileKey: string, message: FromRoom): void {
    if (message.t === 'rest-job') this.assignRequest(fileKey, String(message.id), message.job)
  }

  /**
   * Passes a request on to one of the file's editors. Prefers visible editors to hidden ones, and among these the
   * editor that was added first.
   */
  assignRequest(fileKey: string, requestId: string, job: RestJob): void {
    const renderers = [...(this.#files.get(fileKey) ?? [])]
    const to = (renderers.find(([, { helper }]) => !helper) ?? renderers[0])?.[0]
    const record = this.links.record(fileKey)
    if (!to || !record)
      return this.links
        .connectionOf(fileKey)
        ?.sendIfConnected({ t: 'rest-job-failed', id: requestId, err: NO_EDITOR_ERROR })
    if (job.kind === 'variables_post') this.#changes.set(requestId, { fileKey, to, ahead: null })
    const { name = t('Untitled'), updatedAt = Date.now() } = this.host.file(fileKey) ?? {}
    this.host.publish(fileKey, { id: requestId, job, to, seq: record.since, name, lastModified: updatedAt })
  }

  /** Sends an editor's response to the service. `rawResponse` comes from a page and is checked first. */
  async sendResponse(fileKey: string, requestId: string, rawResponse: unknown): Promise<void> {
    const answer = parseResponse(rawResponse)
    if (isObject(rawResponse) && rawResponse.isAhead === true) {
      const job = this.#changes.get(requestId)
      if (job) job.ahead = answer
      return
    }
    this.#changes.delete(requestId)
    const record = this.links.record(fileKey)
    const link = this.links.connectionOf(fileKey)
    if (!record || !link) throw new StoreError('invalid', t("This file isn't shared"))
    const fail = async (err: string) => {
      await link.waitUntilSent()
      link.sendIfConnected({ t: 'rest-job-failed', id: requestId, err: err.slice(0, MAX_ERROR_LENGTH) })
    }
    if ('err' in answer) return fail(answer.err)
    const parts: RestPart[] = []
    try {
      for (const { name, bytes, contentType } of answer.parts) {
        await this.links.client.call('PUT /files/:key/rest-jobs/:id/parts/:name', {
          params: { key: record.key, id: requestId, name },
          bytes,
        })
        parts.push({ name, sha1: await sha1(bytes), size: bytes.length, contentType })
      }
    } catch (error) {
      this.host.log('warn', `multiplayer ${fileKey}: a render job's part wasn't uploaded`, error)
      return fail(`The render's upload failed: ${(error as Error).message}`)
    }
    // the changes of the request must reach the service before the message that it is done
    await link.waitUntilSent()
    link.sendIfConnected({ t: 'rest-job-done', id: requestId, parts })
  }
}

async function sha1(bytes: Uint8Array): Promise<string> {
  const hash = new Uint8Array(await crypto.subtle.digest('SHA-1', bytes as Uint8Array<ArrayBuffer>))
  return [...hash].map((byte) => byte.toString(16).padStart(2, '0')).join('')
}

function parseResponse(rawResponse: unknown): RestAnswer {
  const { err, parts } = isObject(rawResponse) ? rawResponse : {}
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
