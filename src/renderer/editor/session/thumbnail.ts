import type { Engine, EnginePixels, NodeRecord, PageRow } from '../../../../engine/index.ts'
import { isFrame } from '../../../shared/document/layer-kinds.ts'
import { base64ToBytes, guidKey, THUMBNAIL_FRAME_GUID } from '../../../shared/schema/index.ts'
import type { EditorController, FlushReason } from '../controller/controller.ts'
import { layerAndAncestors } from '../controller/geometry.ts'
import { whenIdle } from './scheduling.ts'
import { MAX_NODES_WHEN_HIDDEN } from './snapshot.ts'

/** Size of a thumbnail, in px. */
const THUMB_SIZE = { width: 640, height: 480 }
/** Maximum size of a page's layers in the thumbnail, in px. It leaves a margin around them. */
const THUMB_CONTENT = { width: 576, height: 432 }
const THUMB_MAX_RENDER = 2048
/** Time without changes before the thumbnail is drawn, in ms. */
const THUMB_DELAY_MS = 3000
/**
 * Minimum time between opening a file and drawing its thumbnail, in ms. Otherwise the thumbnail would slow down
 * opening.
 */
const OPEN_QUIET_MS = 8000
const IMAGE_UPLOAD_MS = 60
/**
 * How long closing a file waits for images that are still loading, in ms. After that, the thumbnail is drawn without
 * them.
 */
const IMAGE_TIMEOUT_MS = 300
const IDLE_MS = 2000

const OWN_COVER = guidKey(THUMBNAIL_FRAME_GUID)

/** Whether a layer is the cover frame that every new file has, with nothing on it yet. */
export const isEmptyCover = ({ guid, childIds }: Pick<NodeRecord, 'guid' | 'childIds'>): boolean =>
  guid === OWN_COVER && !childIds?.length

/**
 * Returns the id of the frame that the file's thumbnail shows: the frame chosen by the user, or else the first visible
 * frame of the first page.
 */
function findThumbnailFrameId(ed: EditorController): string | null {
  const { engine } = ed
  const first = ed.store.pages[0]
  if (engine.destroyed || !first) return null
  const children = engine.readNode(first.guid, { fields: [], childIds: true })?.childIds ?? []
  const chosen = chosenThumbnailFrameId(ed)
  // ignore a new file's empty cover as soon as the page has other layers
  const cover = chosen && engine.readNode(chosen, { fields: [], childIds: true })
  if (chosen && !(cover && isEmptyCover(cover) && children.length > 0)) return chosen
  // read the layers one by one, because there can be thousands and one of the first is usually a frame
  const stands = children.find((ref) => {
    const node = engine.readNode(ref, { fields: ['visible', 'resizeToFit'] })
    return node && node.visible !== false && isFrame(node)
  })
  return stands ?? null
}

/** Returns the frame that the user has chosen for the file's thumbnail, or null. */
export function chosenThumbnailFrameId(ed: EditorController): string | null {
  const document = ed.engine.readNode('0:0', { fields: ['thumbnailInfo'] })
  const id = document?.thumbnailInfo?.nodeID
  return id && ed.engine.readNode(id, { fields: ['name'] }) ? id : null
}

export function pageContaining(ed: EditorController, layerId: string): PageRow | undefined {
  const { pages } = ed.store
  for (const { guid } of layerAndAncestors(ed, layerId)) {
    const page = pages.find((each) => each.guid === guid)
    if (page) return page
  }
  return undefined
}

function pageBackgroundCss(page: PageRow | undefined): string {
  const { r, g, b } = page?.backgroundColor ?? { r: 0.96, g: 0.96, b: 0.96 }
  const alpha = page?.backgroundEnabled === false ? 0 : (page?.backgroundOpacity ?? 1)
  return `rgb(${[r, g, b].map((v) => Math.round(v * 255)).join(' ')} / ${alpha})`
}

function renderThumbnail(ed: EditorController, frameId: string | null): EnginePixels | null {
  const { engine, store } = ed
  if (frameId) {
    const size = engine.readNode(frameId, { fields: ['size'] })?.size
    const [width, height] = [Math.max(1, size?.x ?? 1), Math.max(1, size?.y ?? 1)]
    const scale = Math.max(THUMB_SIZE.width / width, THUMB_SIZE.height / height)
    const maxSize = Math.min(THUMB_MAX_RENDER, Math.ceil(Math.max(width, height) * scale))
    return engine.renderNodeThumbnailPixels({ node: frameId, maxSize })
  }
  const { width: maxSize, height: maxHeight } = THUMB_CONTENT
  return engine.renderThumbnailPixels({ page: store.pages[0]?.guid, maxSize, maxHeight })
}

/**
 * Waits until the canvas is painted and the browser is idle. A thumbnail that isn't urgent is drawn in several steps
 * with this wait in between, so that it doesn't block the page.
 */
async function whenPaintedAndIdle(engine: Engine): Promise<void> {
  while (!engine.destroyed && document.visibilityState === 'visible' && engine.stats().unfinished)
    await new Promise((resolve) => setTimeout(resolve, IMAGE_UPLOAD_MS))
  await new Promise<void>((resolve) => void whenIdle(resolve, IDLE_MS))
}

/**
 * Draws the file's thumbnail. If `isUrgent` is false, it waits for idle moments. Returns null if there is nothing to
 * draw.
 */
async function drawThumbnail(ed: EditorController, isUrgent: boolean): Promise<HTMLCanvasElement | null> {
  const { engine, images, store } = ed
  if (engine.destroyed || store.pages.length === 0) return null
  const frame = findThumbnailFrameId(ed)
  const page = (frame && pageContaining(ed, frame)) || store.pages[0]
  if (!isUrgent) await whenPaintedAndIdle(engine)
  if (engine.destroyed) return null
  const asked = images.storeReads
  let picture = renderThumbnail(ed, frame)
  if (images.storeReads !== asked || images.loadingCount > 0) {
    const late = isUrgent && new Promise((resolve) => setTimeout(resolve, IMAGE_TIMEOUT_MS))
    await (late ? Promise.race([images.whenSettled(), late]) : images.whenSettled())
    await new Promise((resolve) => setTimeout(resolve, IMAGE_UPLOAD_MS))
    if (!isUrgent) await whenPaintedAndIdle(engine)
    if (!engine.destroyed) picture = renderThumbnail(ed, frame) ?? picture
  }
  if (!picture) return null
  if (!isUrgent) await whenPaintedAndIdle(engine)

  const canvas = Object.assign(document.createElement('canvas'), THUMB_SIZE)
  const context = canvas.getContext('2d', { willReadFrequently: true })
  if (!context) return null
  context.fillStyle = '#fff'
  context.fillRect(0, 0, THUMB_SIZE.width, THUMB_SIZE.height)
  context.fillStyle = pageBackgroundCss(page)
  context.fillRect(0, 0, THUMB_SIZE.width, THUMB_SIZE.height)
  const { width, height, pixels } = picture
  const bitmap = await createImageBitmap(new ImageData(pixels, width, height))
  const scale = frame ? Math.max(THUMB_SIZE.width / width, THUMB_SIZE.height / height) : 1
  const [w, h] = [width * scale, height * scale]
  context.imageSmoothingQuality = 'high'
  // align a tall design at its top, where it is easiest to recognise
  const top = frame ? 0 : Math.round((THUMB_SIZE.height - h) / 2)
  context.drawImage(bitmap, Math.round((THUMB_SIZE.width - w) / 2), top, w, h)
  bitmap.close()
  return canvas
}

/**
 * Encodes the thumbnail as a PNG. `toBlob` works in idle moments, which can take a second, so `toDataURL` is used when
 * the user is waiting.
 */
async function encodePng(canvas: HTMLCanvasElement, isUrgent: boolean): Promise<Uint8Array | null> {
  if (isUrgent) return base64ToBytes(canvas.toDataURL().slice('data:image/png;base64,'.length))
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve))
  return blob && new Uint8Array(await blob.arrayBuffer())
}

/** Saves the file's thumbnail after changes, when the user is inactive and before the file closes. */
export function autosaveThumbnails(ed: EditorController): () => void {
  const { source, engine } = ed
  if (!source.saveThumbnail) return () => {}
  const openedAt = performance.now()
  let stale = source.hasThumbnail === false
  let timer: ReturnType<typeof setTimeout> | undefined
  let cancelIdle = () => {}
  let turn = 0
  /** Whether the latest thumbnail is still being drawn or encoded in idle moments. */
  let idling = false
  let writing: Promise<void> = Promise.resolve()

  const write = (now: boolean): Promise<void> => {
    if (engine.destroyed || !(stale || (now && idling))) return writing
    stale = false
    idling = !now
    writing = run(now, ++turn).catch((error) => console.warn("thumbnail: couldn't write it", error))
    return writing
  }
  const run = async (now: boolean, own: number) => {
    const canvas = await drawThumbnail(ed, now)
    const png = canvas && (await encodePng(canvas, now))
    if (own !== turn) return
    idling = false
    if (png) await source.saveThumbnail?.(png, THUMB_SIZE)
  }
  const schedule = () => {
    clearTimeout(timer)
    cancelIdle()
    const wait = Math.max(THUMB_DELAY_MS, openedAt + OPEN_QUIET_MS - performance.now())
    timer = setTimeout(() => {
      cancelIdle = whenIdle(() => void (ed.isUserDragging ? schedule() : write(false)), IDLE_MS)
    }, wait)
  }
  if (stale) schedule()
  const off = engine.on('DOCUMENT_CHANGED', ({ kind }) => {
    if (kind === 'SYSTEM') return
    stale = true
    schedule()
  })
  const flush = async (why?: FlushReason) => {
    if (why !== 'hide' || engine.stats().nodes <= MAX_NODES_WHEN_HIDDEN) await write(true)
  }
  ed.beforeFlush.add(flush)
  return () => {
    off()
    ed.beforeFlush.delete(flush)
    clearTimeout(timer)
    cancelIdle()
    void flush()
  }
}
