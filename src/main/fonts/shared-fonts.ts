import { createHash, randomUUID } from 'node:crypto'
import { readdir, readFile, rm, stat } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import {
  FONT_TIMEOUT_MS,
  type FontScope,
  haveSameFaceIds,
  isSharedFaceId,
  parseSharedFaces,
  type SharedFontFace,
  sfntFormat,
} from '../../shared/fonts/face.ts'
import { t } from '../../shared/i18n/index.ts'
import { createCallDeduplicator, fileExists, writeFileAtomically } from './file-access.ts'
import { parseFontFile } from './font-file.ts'

/** The signed-in account, with the fields that requests for fonts need. */
export interface FontSession {
  /** URL of the cloud service */
  server: string
  token: string
  userId: string
}

/** A failed request. Its message is shown to the user. */
class SharedFontsError extends Error {
  override readonly name = 'SharedFontsError'
  constructor(
    message: string,
    /** HTTP status of the response; 0 if the device is offline, 401 if no user is signed in */
    readonly status: number,
    readonly body: unknown = null,
  ) {
    super(message)
  }
}

export interface UploadFace {
  family: string
  style: string
  postscriptName: string
  weight: number
  italic: boolean
  stretch: number
  variable: boolean
}

export interface UploadCandidate {
  token: string
  fileName: string
  format: 'ttf' | 'otf'
  size: number
  sha1: string
  faces: UploadFace[]
}

type Failure = { fileName: string; reason: string }
interface RequestOptions {
  headers?: Record<string, string>
  body?: Uint8Array | string
  timeoutMs?: number
}
type Choices = Readonly<Record<string, string>>

const LIST_VERSION = 1
const TIMEOUT_MS = 30_000
const MAX_UPLOAD_BYTES = 50_000_000
const MAX_HEADER_LENGTH = 4096
/** How long the user has to confirm the licence and upload font files after picking them, in ms. */
const PICKED_FILE_LIFETIME_MS = 30 * 60_000
const FOCUS_INTERVAL_MS = 5 * 60_000
const FONT_NAME = /^([0-9a-f]{40})\.(?:ttf|otf)$/

const sha1Of = (bytes: Uint8Array) => createHash('sha1').update(bytes).digest('hex')
const scopeKey = (scope: FontScope) =>
  scope.type === 'team' ? `${scope.orgId}/${scope.teamId}` : scope.orgId
const orgPath = (scope: FontScope) => `/orgs/${encodeURIComponent(scope.orgId)}`
const fontsPath = (scope: FontScope) =>
  scope.type === 'team'
    ? `${orgPath(scope)}/teams/${encodeURIComponent(scope.teamId)}/fonts`
    : `${orgPath(scope)}/fonts`
const fileName = (face: SharedFontFace) => `${face.sha1}.${face.format}`

/** The fonts that the account's organisations and teams share. Lists, downloads, uploads and removes them. */
export class SharedFonts {
  #faces: SharedFontFace[] = []
  #loadedFor: string | undefined
  #refreshedAt = 0
  readonly #refreshes = createCallDeduplicator<boolean>()
  #latest: Promise<boolean> | undefined
  readonly #downloads = createCallDeduplicator<string>()
  readonly #picked = new Map<
    string,
    { path: string; candidate: UploadCandidate; scope: string; until: number }
  >()
  /** Called after a refresh that has changed the list of fonts */
  onChanged: () => void = () => {}

  constructor(
    private readonly folder: string,
    private readonly session: () => FontSession | null,
    private readonly fetcher: typeof fetch = fetch,
  ) {}

  get #account(): string {
    const session = this.session()
    return session ? `${session.server}\n${session.userId}` : ''
  }

  /** Returns the account's shared fonts. Until the first refresh, this is the list stored on disk. */
  async list(): Promise<SharedFontFace[]> {
    await this.#loadStoredList()
    return this.#faces
  }

  async #loadStoredList(): Promise<void> {
    const account = this.#account
    if (this.#loadedFor === account) return
    // Clear the list before the first `await`, so that another account's fonts are never returned.
    this.#loadedFor = account
    this.#faces = []
    this.#refreshedAt = 0
    if (!account) return
    try {
      const kept = JSON.parse(await readFile(this.#listFile, 'utf8'))
      const own = kept.v === LIST_VERSION && `${kept.server}\n${kept.userId}` === account
      if (own && this.#loadedFor === account && this.#faces.length === 0)
        this.#faces = parseSharedFaces(kept.faces)
    } catch {
      // no list is stored
    }
  }

  get #listFile() {
    return join(this.folder, 'list.json')
  }

  /**
   * Loads the list of fonts from the service and returns whether it has changed. Never fails: without a connection the
   * list stays as it is.
   */
  refresh(): Promise<boolean> {
    this.#latest = this.#refreshes(this.#account, () => this.#refresh())
    return this.#latest
  }

  /**
   * Refreshes the list after the service has reported a change. First waits for a request that is already running,
   * because its response may be older than the change.
   */
  async refreshAfterServerChange(): Promise<void> {
    await this.#latest
    await this.refreshAndNotify()
  }

  async #refresh(): Promise<boolean> {
    await this.#loadStoredList()
    const account = this.#account
    const before = this.#faces
    if (!account) return false
    let answer: { version?: unknown; faces?: unknown }
    try {
      answer = (await this.#requestJson('GET', '/me/fonts')) as typeof answer
    } catch (error) {
      if ((error as SharedFontsError).status !== 401 || this.#account !== account) return false
      this.#faces = []
      return before.length > 0
    }
    // Ignore the response if the user has signed out or changed the account during the request.
    if (this.#account !== account) return false
    this.#refreshedAt = Date.now()
    this.#faces = parseSharedFaces(answer?.faces)
    const [server, userId] = account.split('\n')
    const version = typeof answer?.version === 'string' ? answer.version : ''
    await writeFileAtomically(
      this.#listFile,
      JSON.stringify({ v: LIST_VERSION, server, userId, version, faces: this.#faces }),
    ).catch(() => {})
    await this.#evict()
    return !haveSameFaceIds(before, this.#faces)
  }

  /** Deletes downloaded fonts that aren't in the list any more. Other files in the folder are kept. */
  async #evict() {
    const listed = new Set(this.#faces.map(fileName))
    for (const name of await readdir(this.folder).catch(() => [])) {
      if (FONT_NAME.test(name) && !listed.has(name))
        await rm(join(this.folder, name), { force: true }).catch(() => {})
    }
  }

  async refreshAndNotify(): Promise<void> {
    if (await this.refresh()) this.onChanged()
  }

  /** Switches to the fonts of the account that is signed in now, if any. */
  async handleSessionChange(): Promise<void> {
    const before = this.#faces
    await this.#loadStoredList()
    // Show the stored list at once, because a request to an unreachable server may take long to fail.
    if (!haveSameFaceIds(before, this.#faces)) this.onChanged()
    await this.refreshAndNotify()
  }

  async refreshOnFocus(): Promise<void> {
    if (this.#account && Date.now() - this.#refreshedAt > FOCUS_INTERVAL_MS) await this.refreshAndNotify()
  }

  /** Returns the path of a font's file, which is downloaded and verified the first time. */
  async ensureFontFile(faceId: string): Promise<string> {
    await this.#loadStoredList()
    const face = this.#faces.find((each) => each.id === faceId)
    if (!face || !this.#account) throw new Error(`shared fonts: no face ${faceId}`)
    const path = join(this.folder, fileName(face))
    if (await fileExists(path)) return path
    return this.#downloads(face.sha1, () => this.#download(face, path))
  }

  async #download(face: SharedFontFace, path: string): Promise<string> {
    const name = `${face.family} ${face.style}`
    const options = { timeoutMs: FONT_TIMEOUT_MS }
    const answer = await this.#request('GET', `/fonts/${face.sha1}`, options).catch(() => {
      throw new Error(`shared fonts: offline, ${name} isn't cached`)
    })
    if (!answer?.ok) throw new Error(`shared fonts: ${name}: ${answer?.status ?? 'signed out'}`)
    const bytes = new Uint8Array(await answer.arrayBuffer())
    if (sha1Of(bytes) !== face.sha1 || !sfntFormat(bytes)) {
      throw new Error(`shared fonts: ${name}: not the listed file`)
    }
    await writeFileAtomically(path, bytes)
    return path
  }

  // ---------------------------------------------------------------- requests

  /** Sends a request to the cloud service. Returns null if no user is signed in. */
  async #request(
    method: string,
    path: string,
    { headers = {}, body, timeoutMs = TIMEOUT_MS }: RequestOptions = {},
  ): Promise<Response | null> {
    const session = this.session()
    if (!session) return null
    return this.fetcher(session.server.replace(/\/+$/, '') + path, {
      method,
      headers: { authorization: `Bearer ${session.token}`, ...headers },
      body: body as BodyInit | undefined,
      signal: AbortSignal.timeout(timeoutMs),
    })
  }

  async #requestJson(method: string, path: string, options?: RequestOptions): Promise<unknown> {
    const answer = await this.#request(method, path, options).catch(() => {
      throw new SharedFontsError(t("You're offline"), 0)
    })
    if (!answer) throw new SharedFontsError(t('Log in first'), 401)
    const body = await answer.json().catch(() => null)
    if (answer.ok) return body
    const text = (body as { error?: unknown } | null)?.error
    const message =
      typeof text === 'string' && text ? text : t('The server answered {status}', { status: answer.status })
    throw new SharedFontsError(message, answer.status, body)
  }

  // ---------------------------------------------------------------- management

  async listFontsOfScope(scope: FontScope): Promise<{ faces: SharedFontFace[] }> {
    return parseFaces(await this.#requestJson('GET', fontsPath(scope)))
  }

  /** Checks the picked font files, and asks the service which of their font families it already has. */
  async prepareUpload(scope: FontScope, paths: readonly string[]) {
    this.#dropExpired()
    const candidates: UploadCandidate[] = []
    const failed: Failure[] = []
    for (const path of paths) {
      const read = await readUploadCandidate(path)
      if ('reason' in read) {
        failed.push(read)
        continue
      }
      this.#picked.set(read.token, {
        path,
        candidate: read,
        scope: scopeKey(scope),
        until: Date.now() + PICKED_FILE_LIFETIME_MS,
      })
      candidates.push(read)
    }
    const families = [...new Set(candidates.flatMap(({ faces }) => faces.map((face) => face.family)))]
    if (families.length === 0) return { candidates, conflicts: [], failed }
    const answer = (await this.#requestJson('POST', `${orgPath(scope)}/fonts/check`, {
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ ...(scope.type === 'team' ? { teamId: scope.teamId } : {}), families }),
    })) as { conflicts?: { family: string; existing: number }[] } | null
    return { candidates, conflicts: Array.isArray(answer?.conflicts) ? answer.conflicts : [], failed }
  }

  #dropExpired() {
    for (const [token, { until }] of this.#picked) if (until < Date.now()) this.#picked.delete(token)
  }

  async upload(scope: FontScope, fileTokens: readonly string[], conflictChoices: Choices) {
    this.#dropExpired()
    const result = {
      uploaded: [] as unknown[],
      skipped: [] as string[],
      replaced: [] as unknown[],
      failed: [] as Failure[],
    }
    for (const token of fileTokens) {
      const picked = this.#picked.get(token)
      const fileName = picked?.candidate.fileName ?? ''
      if (picked?.scope !== scopeKey(scope)) {
        result.failed.push({ fileName, reason: t('The file was picked too long ago. Pick it again.') })
        continue
      }
      this.#picked.delete(token)
      const families = [...new Set(picked.candidate.faces.map((face) => face.family))]
      const chosen = families
        .map((family) => (Object.hasOwn(conflictChoices, family) ? conflictChoices[family] : undefined))
        .filter((choice) => choice === 'skip' || choice === 'replace')
      if (chosen.length > 0 && chosen.every((choice) => choice === 'skip')) {
        result.skipped.push(...families)
        continue
      }
      try {
        const answer = await this.#uploadFile(
          scope,
          picked.path,
          picked.candidate,
          chosen.includes('replace'),
        )
        result.uploaded.push(...(answer.uploaded ?? []))
        result.replaced.push(...(answer.replaced ?? []))
      } catch (error) {
        const { status, message } = error as SharedFontsError
        const reason =
          status === 409
            ? t('A font with this name was uploaded meanwhile. Upload it again to choose.')
            : message
        result.failed.push({ fileName, reason })
      }
    }
    if (result.uploaded.length + result.replaced.length > 0) await this.refreshAndNotify()
    return result
  }

  async #uploadFile(scope: FontScope, path: string, candidate: UploadCandidate, replace: boolean) {
    const bytes = await readFile(path).catch(() => {
      throw new Error(t("The file can't be read"))
    })
    if (sha1Of(bytes) !== candidate.sha1)
      throw new Error(t('The file changed since it was picked. Pick it again.'))
    const faces = Buffer.from(JSON.stringify(candidate.faces)).toString('base64')
    const answer = await this.#requestJson(
      'PUT',
      `${fontsPath(scope)}${replace ? '?onConflict=replace' : ''}`,
      {
        headers: {
          'content-type': `font/${candidate.format}`,
          // The list of fonts is optional, because the service also reads the file itself. It is omitted if it is too
          // long for a header.
          ...(faces.length <= MAX_HEADER_LENGTH && { 'x-font-faces': faces }),
          'x-font-file-name': encodeURIComponent(candidate.fileName),
          'x-font-licence': 'confirmed',
        },
        body: bytes,
        timeoutMs: FONT_TIMEOUT_MS,
      },
    )
    return (answer ?? {}) as { uploaded?: unknown[]; replaced?: unknown[] }
  }

  async remove(scope: FontScope, { ids = [], family }: { ids?: readonly string[]; family?: string }) {
    let answer: unknown
    if (family)
      answer = await this.#requestJson('DELETE', `${fontsPath(scope)}?family=${encodeURIComponent(family)}`)
    // The styles of a variable font are one file with one ID, which can be deleted only once.
    for (const id of new Set(ids.filter(isSharedFaceId))) {
      answer = await this.#requestJson('DELETE', `${orgPath(scope)}/fonts/${encodeURIComponent(id)}`)
    }
    await this.refreshAndNotify()
    return answer === undefined ? this.listFontsOfScope(scope) : parseFaces(answer)
  }
}

const parseFaces = (answer: unknown) => ({
  faces: parseSharedFaces((answer as { faces?: unknown } | null)?.faces),
})

/** Reads a picked file and returns the details for its upload, or the reason why it can't be uploaded. */
async function readUploadCandidate(path: string): Promise<UploadCandidate | Failure> {
  const fileName = basename(path)
  const refuse = (reason: string): Failure => ({ fileName, reason })
  if (!['.ttf', '.otf'].includes(extname(path).toLowerCase())) {
    return refuse(t('Only .TTF and .OTF files can be uploaded'))
  }
  let bytes: Uint8Array
  try {
    if ((await stat(path)).size > MAX_UPLOAD_BYTES) return refuse(t('The file is larger than 50 MB'))
    bytes = await readFile(path)
  } catch {
    return refuse(t("The file can't be read"))
  }
  const format = sfntFormat(bytes)
  if (!format) {
    const collection = String.fromCharCode(...bytes.subarray(0, 4)) === 'ttcf'
    return refuse(collection ? t("Font collections (.TTC) can't be uploaded") : t('Not a font file'))
  }
  const faces = (await parseFontFile(path, 'user').catch(() => [])).map((face) => ({
    family: face.family,
    style: face.style,
    postscriptName: face.postscriptName ?? '',
    weight: face.weight,
    italic: face.italic,
    stretch: face.stretch ?? 5,
    variable: face.variable ?? false,
  }))
  if (faces.length === 0) return refuse(t('No font in it'))
  return { token: randomUUID(), fileName, format, size: bytes.length, sha1: sha1Of(bytes), faces }
}
