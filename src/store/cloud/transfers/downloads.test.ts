/*
 * Runs the image download queue against a simulated service and checks request order, sharing
 * between files, cancelling, failures and retries. Each test calls `start`, which wires a real
 * client and transfer list to an in-memory store and a fake `fetch`. Tests queue images with
 * `add`, flip switches on `net` while downloads run, and wait for `whenIdle` before they look at
 * `asked`, `here` or the transfer list. The last test needs none of that: it checks only the order
 * computed from a document.
 */
import { createHash } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { newDocumentMessage } from '../../../shared/document/index.ts'
import type { NodeChange, Paint } from '../../../shared/schema/index.ts'
import { CloudClient } from '../client.ts'
import { SlowTime } from '../fixture.ts'
import { imageDownloadOrder } from './download-order.ts'
import { ImageDownloads } from './downloads.ts'
import { TransferList } from './transfer-list.ts'

/**
 * Maps each hash back to its text, so that expectations stay readable. The fake service looks
 * texts up here too, so an id must be made with `idOf` before it is requested.
 */
const ids = new Map<string, string>()
const idOf = (text: string) => {
  const id = createHash('sha1').update(text).digest('hex')
  ids.set(id, text)
  return id
}

/** Simulates downloads from a service. Images are short texts, and `rooms` lists the images that each file has. */
function start(rooms: Record<string, string[]>, atOnce = 1) {
  const here = new Set<string>()
  const asked: string[] = []
  const net = { isDown: false, isBad: false, silent: '', missed(_: string) {} }
  const fetchFrom = async (url: string, signal?: AbortSignal | null) => {
    const [, key, what] = /files\/([^/]+)\/blobs\/(\w+)/.exec(url)!
    // Answered before anything is recorded, so `asked` holds image requests only, and `isDown`
    // doesn't affect sizes.
    if (what === 'sizes') return Response.json({ sizes: {} })
    const text = ids.get(what!)!
    asked.push(`${key}:${text}`)
    if (net.isDown) throw new TypeError('fetch failed')
    // Settles only when the request is aborted, by `cancelFor` or by the silence timeout.
    if (key === net.silent) return new Promise<never>((_, fail) => signal!.addEventListener('abort', fail))
    if (!rooms[key!]?.includes(text)) {
      net.missed(text)
      return Response.json({ code: 'not_found' }, { status: 404 })
    }
    return new Response(net.isBad ? 'something else' : text)
  }
  const client = new CloudClient({
    log: () => {},
    onEnded: () => {},
    readDelays: [],
    fetch: (url, init) => fetchFrom(String(url), init?.signal),
  })
  client.setSession({ server: 'http://cloud.test', token: 'secret' })
  const tracker = new TransferList(new SlowTime())
  const done: string[] = []
  const downloads = new ImageDownloads(
    client,
    tracker,
    {
      has: async (sha1s) => sha1s.map((sha1) => here.has(sha1)),
      put: async (bytes) => void here.add(idOf(new TextDecoder().decode(bytes))),
      log: () => {},
    },
    { atOnce, retryDelays: [1], sleep: async () => {}, onDone: (fileKey) => done.push(fileKey) },
  )
  const add = (fileKey: string, first: string[], rest: string[]) =>
    downloads.queueMissingImages(
      { fileKey, key: `room-${fileKey}`, name: fileKey },
      { first: first.map(idOf), rest: rest.map(idOf) },
    )
  return { downloads, tracker, add, here, asked, net, done }
}

test('downloads images that an editor needs first, then those of the first page', async () => {
  const { add, downloads, asked, done } = start({ 'room-a': ['1', '2', '3', '4'] })
  expect(await add('a', ['2'], ['1', '2', '3', '4'])).toHaveLength(4)
  // With one slot, image 2 is already running when 4 moves to the front, so 4 comes second.
  expect(await downloads.prioritizeDownload(idOf('4'))).toBe(true)
  expect(downloads.prioritizeDownload(idOf('unknown'))).toBe(null)
  await downloads.whenIdle()
  expect(asked).toEqual(['room-a:2', 'room-a:4', 'room-a:1', 'room-a:3'])
  expect(done).toEqual(['a'])
  expect(await add('a', [], ['1'])).toEqual([])
})

test('downloads an image once for two files, even if only one of them has it at the service', async () => {
  const { add, downloads, asked, done, tracker } = start({ 'room-a': ['0'], 'room-b': ['1'] })
  // Image 0 holds the only slot while both files register for image 1. That job then has two keys:
  // `room-a` answers 404, and `room-b` delivers.
  await Promise.all([add('a', [], ['0', '1', 'lost']), add('b', [], ['1'])])
  await downloads.whenIdle()
  expect(asked).toEqual(['room-a:0', 'room-a:1', 'room-b:1', 'room-a:lost'])
  expect(done.sort()).toEqual(['a', 'b'])
  // An image that no room has counts as skipped, not failed, so `lost` doesn't keep file a from
  // finishing.
  expect(tracker.list().map(({ state }) => state)).toEqual(['done', 'done'])
})

test('finds an image that is uploaded while it is being requested', async () => {
  const images: string[] = []
  const { add, downloads, net, here } = start({ 'room-a': images })
  // Runs after the room was found to lack the image but before the 404 is returned. The mark makes
  // the job start over with its first key, where the second request succeeds.
  net.missed = (text) => {
    images.push(text)
    downloads.markNewlyUploaded(idOf(text))
  }
  await add('a', [], ['1'])
  await downloads.whenIdle()
  expect(here.size).toBe(1)
})

test("gives up silent downloads, and doesn't wait for those of the previous account", async () => {
  const { add, downloads, net, here, tracker } = start({ 'room-a': ['1', '2', '3'], 'room-b': ['1', '4'] }, 2)
  net.silent = 'room-a'
  await add('a', [], ['1', '2', '3'])
  await add('b', [], ['1', '4'])
  // Images 1 and 2 hold both slots in the silent room. Cancelling frees them, and image 1 is
  // queued again for file b with `room-b` as its only key.
  downloads.cancelFor((fileKey) => fileKey === 'a')
  await downloads.whenIdle()
  expect([...here].map((id) => ids.get(id)).sort()).toEqual(['1', '4'])

  vi.useFakeTimers()
  try {
    await add('a', [], ['2'])
    // Leaves room for two silent attempts of 30 s each, 60 s in total.
    await vi.advanceTimersByTimeAsync(70_000)
    await downloads.whenIdle()
  } finally {
    vi.useRealTimers()
  }
  expect(tracker.list().find(({ fileKey }) => fileKey === 'a')).toMatchObject({
    state: 'failed',
    error: '1 image couldn’t download. Check your connection.',
  })
})

test('reports failed images, can retry them, and rejects damaged ones', async () => {
  const { add, downloads, tracker, net, here } = start({ 'room-a': ['1', '2', '3'] })
  net.isDown = true
  await add('a', [], ['1', '2', '3'])
  await downloads.whenIdle()
  const row = () => tracker.list()[0]!
  expect(row().error).toBe('3 images couldn’t download. Check your connection.')
  net.isDown = false
  // No job is left for image 2 after the failure, so this queues it again from the file's failed
  // images; 1 and 3 stay failed.
  expect(await downloads.prioritizeDownload(idOf('2'))).toBe(true)
  net.isBad = true
  downloads.retryFailedImages('a')
  await downloads.whenIdle()
  // Damaged content fails the hash check and is never stored. It isn't a connection error, so the
  // text lacks that hint.
  expect([row().error, here.size]).toEqual(['2 images couldn’t download.', 1])
  net.isBad = false
  tracker.retry(row().id)
  await downloads.whenIdle()
  expect([row().state, here.size, downloads.missingImagesOf('a')]).toEqual(['done', 3, []])
})

test('an instance on the first page shows images of another page', () => {
  const guid = (localID: number) => ({ sessionID: 9, localID })
  const image = (text: string) => ({ hash: Buffer.from(idOf(text), 'hex') })
  const frame = (id: number, parent: number, fill: Paint, more: NodeChange = {}): NodeChange => ({
    guid: guid(id),
    phase: 'CREATED',
    type: 'FRAME',
    parentIndex: { guid: parent ? guid(parent) : { sessionID: 0, localID: 1 }, position: '!' },
    fillPaints: [fill],
    ...more,
  })
  const message = newDocumentMessage()
  message.nodeChanges!.push(
    {
      guid: guid(1),
      phase: 'CREATED',
      type: 'CANVAS',
      parentIndex: { guid: { sessionID: 0, localID: 0 }, position: '~' },
    },
    frame(2, 1, { type: 'IMAGE', image: image('elsewhere') }),
    frame(3, 1, { type: 'IMAGE', image: image('component') }, { type: 'SYMBOL' }),
    frame(4, 0, { type: 'IMAGE', image: image('large'), imageThumbnail: image('small') }),
    frame(5, 0, { type: 'SOLID' }, { type: 'INSTANCE', symbolData: { symbolID: guid(3) } }),
  )
  const order = imageDownloadOrder(message)
  // Frame 3 lies on the other page, but instance 5 refers to it, so `component` moves up. The
  // thumbnail of frame 4 precedes its full image, which comes last of the first group.
  expect(order.first.map((id) => ids.get(id))).toEqual(['small', 'component', 'large'])
  expect(order.rest.map((id) => ids.get(id))).toEqual(['elsewhere'])
})
