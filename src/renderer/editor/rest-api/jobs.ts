/*
 * Answers REST API jobs from the document in an engine, either the one the host holds or a
 * temporary one that loads a requested version. `runRestJob` chooses the route: changes to
 * variables go to `changeVariables`, and everything else goes through `processReadRequest`, which
 * turns the result into parts made of bytes. An answer has either `parts` or an `err` string that
 * starts with a status number, and exceptions end up as such strings too. Only changes to
 * variables use the early response and `flush`.
 */
import type { Engine } from '../../../../engine/index.ts'
import type { RestJob } from '../../../shared/cloud/room.ts'
import { findImageFormat, IMAGE_FORMATS } from '../../../shared/export/image-formats.ts'
import {
  type ImageSource,
  type MissingContent,
  renderEngineExport,
} from '../../../shared/export/render-export.ts'
import type { Setting } from '../../../shared/export/settings.ts'
import type { EngineMessage } from '../../../shared/schema/index.ts'
import type { RestAnswer, RestAnswerPart, RestJobRequest } from '../../../shared/store/rest.ts'
import { viewDocument } from '../sides/document-view.ts'
import { type Context, createFileJson, createNodesJson, type ReadParams } from './document.ts'
import { listSearchableTexts } from './texts.ts'
import { createVariablesJson } from './variables.ts'
import { applyVariablesRequest } from './variables-post.ts'

/** What an editor provides for processing requests of the REST API. */
export interface RestHost {
  engine: Engine
  fileKey: string
  images: ImageSource | null
  /** Passes all changes made so far to the store. */
  flush(): Promise<unknown>
  /**
   * Without this function, a read request that names a version gets a 400. If the promise rejects,
   * the answer is a 404.
   */
  openVersion?(id: string): Promise<EngineMessage>
}

/**
 * Every field is optional. `formatOf` and `exportSettingsFor` supply the defaults.
 */
export interface ImageParams {
  ids?: string[]
  format?: string
  scale?: number
  contents_only?: boolean
  svg_outline_text?: boolean
  svg_include_id?: boolean
  svg_include_node_id?: boolean
  svg_simplify_stroke?: boolean
  use_absolute_bounds?: boolean
}

/** Images with more pixels than this are scaled down. */
const MAX_PIXELS = 32_000_000
const SCALE_RANGE = { least: 0.01, most: 4 }

/**
 * The lookup uses upper case, so `svg` finds `SVG`. An unknown format becomes PNG instead of an
 * error.
 */
const formatOf = ({ format = 'png' }: ImageParams) => findImageFormat(format.toUpperCase()) ?? 'PNG'

/**
 * Comparing with `!== false` keeps an option on when it is left out, while `=== true` keeps it
 * off. `svg_simplify_stroke` is inverted: only an explicit `false` forces stroke masks.
 */
export function exportSettingsFor(params: ImageParams, size: { x: number; y: number }): Setting {
  const imageType = formatOf(params)
  const { isVector } = IMAGE_FORMATS[imageType]
  // `||` also turns a scale of 0 into 1, so only other values reach the limits: 10 becomes 4.
  const asked = Math.min(Math.max(params.scale || 1, SCALE_RANGE.least), SCALE_RANGE.most)
  // Scaling by s multiplies the pixels by s², hence the square root. For 8000 × 16000, 32 / 128
  // million is 0.25, so the scale is at most 0.5 and the image becomes 4000 × 8000. An area of
  // zero counts as one pixel. Vector formats ignore this limit and the requested scale.
  const fits = Math.sqrt(MAX_PIXELS / Math.max(1, size.x * size.y))
  return {
    suffix: '',
    imageType,
    constraint: { type: 'CONTENT_SCALE', value: isVector ? 1 : Math.min(asked, fits) },
    contentsOnly: params.contents_only !== false,
    svgOutlineText: params.svg_outline_text !== false,
    svgIDMode: params.svg_include_id || params.svg_include_node_id ? 'ALWAYS' : 'IF_NEEDED',
    svgForceStrokeMasks: params.svg_simplify_stroke === false,
    useAbsoluteBounds: params.use_absolute_bounds === true,
    colorProfile: 'DOCUMENT',
  }
}

export async function renderImages(
  engine: Engine,
  imageSource: ImageSource | null,
  params: ImageParams,
): Promise<RestAnswerPart[]> {
  const parts: RestAnswerPart[] = []
  const lacks: Record<string, MissingContent> = {}
  // The set renders an id that was given twice only once. Ids without a node, the document and
  // pages are skipped and get no part.
  for (const id of new Set(params.ids ?? [])) {
    const node = engine.readNode(id, { fields: ['size'] })
    if (!node || node.type === 'DOCUMENT' || node.type === 'CANVAS') continue
    const settings = exportSettingsFor(params, node.size ?? { x: 1, y: 1 })
    const { bytes, lacking } = await renderEngineExport(engine, imageSource, [id], settings)
    if (bytes?.length) parts.push({ name: id, bytes, contentType: IMAGE_FORMATS[formatOf(params)].mime })
    // This doesn't depend on the image: a layer that yielded no bytes can still be reported as
    // lacking something.
    if (lacking) lacks[id] = lacking
  }
  // The report comes after all images, as one part named `json` with the layers' ids as keys. It's
  // left out if nothing was lacking.
  if (Object.keys(lacks).length > 0) parts.push(...(await createJsonParts(lacks)))
  return parts
}

async function createJsonParts(value: unknown, shouldGzip = false): Promise<RestAnswerPart[]> {
  const text = new Blob([JSON.stringify(value)])
  const stream = shouldGzip ? text.stream().pipeThrough(new CompressionStream('gzip')) : text.stream()
  const bytes = new Uint8Array(await new Response(stream).arrayBuffer())
  return [{ name: 'json', bytes, contentType: 'application/json' }]
}

/**
 * Processes a request of the REST API. Never throws, because errors are part of the response. If the request changes
 * the document, `onEarlyResponse` receives the response just before the changes are made.
 */
export async function runRestJob(
  host: RestHost,
  { job, ...request }: RestJobRequest,
  onEarlyResponse: (answer: RestAnswer) => void,
): Promise<RestAnswer> {
  const { version } = job
  const context = { name: request.name, lastModified: request.lastModified, version: String(request.seq) }
  try {
    // This comes before the version is looked at, so changes always apply to the host's own
    // engine. The `await` in these returns matters: without it, a rejection would bypass the
    // `catch` below.
    if (job.kind === 'variables_post') return await changeVariables(host, job.body, onEarlyResponse)
    if (version === undefined) return await processReadRequest(host, job, context)
    if (!host.openVersion) return { err: "400 This version can't be read here" }
    const document = await host.openVersion(version).catch(() => null)
    if (!document) return { err: '404 Version not found' }
    const side = await viewDocument(
      async (hash) => (await host.images?.(hash)) ?? null,
      (engine) => engine.load(document),
    )
    try {
      // `await` keeps the temporary engine alive until the answer is complete. Without it,
      // `finally` would end the engine while it's still being read.
      return await processReadRequest({ ...host, engine: side.engine }, job, { ...context, version })
    } finally {
      side.end()
    }
  } catch (error) {
    return { err: `500 ${(error as Error).message}` }
  }
}

async function changeVariables(host: RestHost, body: unknown, onEarlyResponse: (answer: RestAnswer) => void) {
  // Encodes synchronously, unlike `createJsonParts`, so that the early response can be passed on
  // within the callback, before the changes are made.
  const answerOf = (value: object): RestAnswer => {
    const bytes = new TextEncoder().encode(JSON.stringify(value))
    return { parts: [{ name: 'json', bytes, contentType: 'application/json' }] }
  }
  // The page may close before this function returns its response. The store then uses the response that it received in
  // advance, if it has also received the changes.
  const posted = await applyVariablesRequest(host.engine, body, (made) => onEarlyResponse(answerOf(made)))
  if (!posted.ok) return { err: `${posted.status} ${posted.message}` }
  // The answer waits until the changes have been passed on. If that fails, `runRestJob` answers
  // with a 500.
  await host.flush()
  return answerOf(posted.answer)
}

async function processReadRequest(host: RestHost, { kind, params = {} }: RestJob, context: Context) {
  const { engine } = host
  switch (kind) {
    case 'file':
      return { parts: await createJsonParts(await createFileJson(engine, params as ReadParams, context)) }
    case 'nodes':
      return { parts: await createJsonParts(await createNodesJson(engine, params as ReadParams, context)) }
    case 'images':
      return { parts: await renderImages(engine, host.images, params as ImageParams) }
    case 'discovery_text':
      return { parts: await createJsonParts(listSearchableTexts(engine), true) }
    case 'variables_local':
      return { parts: await createJsonParts(createVariablesJson(engine), true) }
    default:
      return { err: '400 Unknown job' }
  }
}
