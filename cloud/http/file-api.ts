import { compose, Readable } from 'node:stream'
import { json as jsonIn } from 'node:stream/consumers'
import { createGunzip } from 'node:zlib'
import { COUNTS, LIFETIMES, SIZES } from '../../src/shared/cloud/limits.ts'
import type { RestJob } from '../../src/shared/cloud/room.ts'
import type { Access } from '../access/access.ts'
import { createCode, readCode } from '../accounts/one-time-codes.ts'
import { consumeDailyQuota } from '../accounts/quotas.ts'
import type { Caller } from '../accounts/sessions.ts'
import { receiveUploadWithoutQuota, respondWithStoredData } from '../files/stored-data.ts'
import { lastSeqOf } from '../files/versions.ts'
import { logApiRequests } from '../orgs/program-and-ai-logs.ts'
import { forbidden, notFound, Refusal } from '../refusal.ts'
import type { StoredResponsePart } from '../rooms/editor-requests.ts'
import type { BytesResponse, RouteGroup } from './checked-routes.ts'

interface ApiRequest {
  access: Access
  caller: Caller
  ip: string
}

/** Names of the requests in the organisation's log */
const LOGGED_NAMES: Record<RestJob['kind'], string> = {
  file: '/v1/files/:key',
  nodes: '/v1/files/:key/nodes',
  images: '/v1/images/:key',
  discovery_text: '/v1/files/:key/texts',
  variables_local: '/v1/files/:key/variables/local',
  variables_post: '/v1/files/:key/variables',
}

/**
 * Registers the routes with which external programs read files. The service itself can't read documents. An editor that
 * has the file open computes each response, and uploads it on another of these routes.
 */
export const registerFileApi: RouteGroup = (serve, service) => {
  const { objects, jobs, db } = service

  /** Logs the request for the admins of the file's organisation. */
  async function logForOrg({ file }: Access, caller: Caller, ip: string, kind: RestJob['kind']) {
    if (!file.org_id) return
    const [token] = await db.all<{ name: string }>(
      'SELECT description AS name FROM api_tokens WHERE id = $1',
      [caller.session.id],
    )
    const call = { event: LOGGED_NAMES[kind], fileKey: file.key, at: service.now() }
    await logApiRequests(service, { id: file.org_id }, { caller, ip }, [call], 'rest_api', {
      name: token?.name ?? null,
      type: 'personal_access_token',
    })
  }

  async function requestFromEditor(
    { access, caller, ip }: ApiRequest,
    job: RestJob,
  ): Promise<StoredResponsePart[]> {
    const { file, rights } = access
    if (job.kind !== 'variables_post' && !rights.canExport) throw forbidden()
    await consumeDailyQuota(service, caller.user.id, 'rest_calls_per_day')
    await logForOrg(access, caller, ip, job.kind)
    // Read the number of the last change in the room's queue, so that it includes all changes that were received before
    // this request.
    const head = await service.line.run(file.key, () => lastSeqOf(db, file.key))
    return jobs.runJobInEditor(file.key, job, `${head} ${file.name}`)
  }

  async function respondWithJson(asking: ApiRequest, job: RestJob): Promise<BytesResponse> {
    const part = (await requestFromEditor(asking, job)).find(({ name }) => name === 'json')
    if (!part) throw incompleteResponseError()
    const answer = await decompressIfGzipped(await objects.get(part.object), part.size, SIZES.restPart)
    return { ...answer, headers: { 'content-type': 'application/json; charset=utf-8' } }
  }

  serve('GET /v1/files/:key', (call) => respondWithJson(call, parseRestJob('file', call.query)))
  serve('GET /v1/files/:key/nodes', (call) => respondWithJson(call, parseRestJob('nodes', call.query)))
  serve('GET /v1/files/:key/texts', (call) =>
    respondWithJson(call, parseRestJob('discovery_text', call.query)),
  )
  serve('GET /v1/files/:key/variables/local', (call) =>
    respondWithJson(call, parseRestJob('variables_local', call.query)),
  )
  serve('POST /v1/files/:key/variables', (call) =>
    respondWithJson(call, { kind: 'variables_post', body: call.body }),
  )

  serve('GET /v1/images/:key', async (call) => {
    const job = parseRestJob('images', call.query)
    const ids = job.params?.ids as string[]
    if (ids.length > COUNTS.renders)
      throw new Refusal('invalid', `At most ${COUNTS.renders} layers at a time`, { field: 'ids' })
    const parts = await requestFromEditor(call, job)
    const images: Record<string, string | null> = Object.fromEntries(ids.map((id) => [id, null]))
    let lacking: unknown
    for (const { name, object, size, contentType } of parts) {
      if (name === 'json') {
        // The part "json" only lists missing content. It is read into memory, so its size is limited like that of
        // requests.
        const { bytes } = await decompressIfGzipped(await objects.get(object), size, SIZES.json)
        // The part comes from a client, so it may not be valid JSON.
        lacking = await jsonIn(bytes).catch((error) => {
          throw error instanceof Refusal ? error : incompleteResponseError()
        })
        continue
      }
      const data: RenderedImage = { object, size, contentType }
      const code = await createCode(service, db, 'render', { data, life: LIFETIMES.renderedImage })
      images[name] = `${service.origin}/v1/renders/${code}`
    }
    return { err: null, images, ...(lacking !== undefined && { lacking }) }
  })

  serve('GET /v1/renders/:id', async ({ params }) => {
    const render = (await readCode<RenderedImage>(service, 'render', params.id))?.data
    if (!render) throw notFound()
    // Other formats, such as SVG, could contain scripts. Browsers therefore get them as downloads.
    const isPlain = /^(image\/(png|jpeg)|application\/pdf)$/.test(render.contentType)
    return respondWithStoredData(
      service,
      render,
      isPlain ? { 'content-type': render.contentType } : undefined,
    )
  })

  serve('PUT /files/:key/rest-jobs/:id/parts/:name', async ({ params, access, bytes, caller }) => {
    const { id, name } = params
    const free = jobs.reservePart(id, access.file, caller.session.id, bytes.size)
    const part = await receiveUploadWithoutQuota(service, bytes).catch((error) => {
      free()
      throw error
    })
    jobs.addUploadedPart(id, name, part, free)
    return {}
  })
}

interface RenderedImage {
  object: string
  size: number
  contentType: string
}

const LIST_PARAMETERS = ['ids', 'plugin_data']
const NUMBER_PARAMETERS = ['depth', 'scale']

/** Converts the query parameters of a URL into the values that editors expect: lists, numbers and booleans. */
function parseRestJob(
  kind: RestJob['kind'],
  { version, ...query }: Record<string, string | undefined>,
): RestJob {
  const read = (name: string, text: string) =>
    LIST_PARAMETERS.includes(name)
      ? text.split(',').filter(Boolean)
      : NUMBER_PARAMETERS.includes(name)
        ? Number(text)
        : text === 'true' || (text === 'false' ? false : text)
  const params = Object.fromEntries(
    Object.entries(query).map(([name, text]) => [name, read(name, text ?? '')]),
  )
  return { kind, params, ...(version && { version }) }
}

/** Number of bytes to decompress at a time. Each chunk has a fixed cost, because it passes through several streams. */
const CHUNK_BYTES = 128 * 1024

/**
 * Returns a response of an editor uncompressed, limited to `maxBytes` bytes. Some editors send compressed responses,
 * and a small one can contain hundreds of megabytes. It is therefore decompressed only as fast as the client reads it,
 * and never completely in memory.
 */
async function decompressIfGzipped(
  stored: Readable,
  size: number,
  maxBytes: number,
): Promise<BytesResponse & { bytes: Readable }> {
  const chunks: AsyncIterator<Buffer> = stored[Symbol.asyncIterator]()
  const { value: first = Buffer.alloc(0) } = await chunks.next()
  const bytes = Readable.from(
    (async function* () {
      yield first
      yield* { [Symbol.asyncIterator]: () => chunks }
    })(),
    { objectMode: false },
  )
  // Close the stored file when the response ends, even if the client disconnects early.
  const ending = (answer: Readable) => answer.once('close', () => stored.destroy())
  if (first[0] !== 0x1f || first[1] !== 0x8b) {
    if (size <= maxBytes) return { bytes: ending(bytes), size }
    stored.destroy()
    throw tooLargeError()
  }
  const plain = compose(bytes, createGunzip({ chunkSize: CHUNK_BYTES }), limitStream(maxBytes))
  return { bytes: ending(Readable.from(plain, { objectMode: false })), size: null }
}

const incompleteResponseError = () => new Refusal('busy', 'The answer didn’t arrive whole. Try again.')
const tooLargeError = () => new Refusal('too_large', 'That is too large')

/** Aborts a stream that becomes longer than `maxBytes` bytes. */
const limitStream = (maxBytes: number) =>
  async function* (bytes: AsyncIterable<Buffer>) {
    let seen = 0
    for await (const chunk of bytes) {
      seen += chunk.length
      if (seen > maxBytes) throw tooLargeError()
      yield chunk
    }
  }
