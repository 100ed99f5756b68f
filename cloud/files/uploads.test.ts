/*
 * Runs the client's upload code against a test service that all tests here share. `computer`
 * connects links, transfer list and uploads, and replaces the disk and the live connection with
 * simple substitutes. Its HTTP requests really go out, through a wrapper that logs them and can
 * lose a response after the service has answered. Whatever the client saves ends up in the object
 * from `disk`, so passing the same object to `computer` again acts as a restart. The tests then
 * compare the client's record with what the service returns.
 */
import { createHash } from 'node:crypto'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { TimeSource } from '../../src/store/cloud/link-host.ts'
import type { CloudState } from '../../src/store/cloud/links.ts'
import { CloudLinks } from '../../src/store/cloud/links.ts'
import { TransferList } from '../../src/store/cloud/transfers/transfer-list.ts'
import { type Content, Uploads } from '../../src/store/cloud/transfers/uploads.ts'
import { randomCharacters } from '../secrets.ts'
import { type Person, startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

const sha1 = (bytes: Uint8Array) => createHash('sha1').update(bytes).digest('hex')
const time: TimeSource = {
  now: () => performance.now(),
  after(ms, run) {
    // Timers fire fifty times faster, so a wait of 1000 ms takes 20 ms, while `now` still reports
    // real time.
    const timer = setTimeout(run, ms / 50)
    return () => clearTimeout(timer)
  },
}

/** Starts a computer with one file. It can be ended, and started again with the data that it has saved. */
async function computer(
  saved: { state?: CloudState; content: Content; images: Map<string, Uint8Array> },
  who: Person = 'owner',
) {
  const calls: string[] = []
  /** Requests whose next response gets lost, although the service has handled them. */
  const lose: RegExp[] = []
  const left: string[] = []
  const ended: string[] = []
  // Hooks that a test can replace: `call` runs before a request is sent, `lost` after the service
  // has answered but before the client sees the error.
  const watch = {
    call(_: string) {},
    lost(): unknown {
      return
    },
  }
  const tracker = new TransferList(time)
  const links: CloudLinks = new CloudLinks(
    {
      load: async () => saved.state,
      save: async (state) => {
        // Copy the state, so that changes the client makes later without saving don't reach the
        // simulated disk.
        saved.state = structuredClone(state)
      },
      randomText: randomCharacters,
      setDeviceOrdinal: async () => {},
      file: (fileKey) => ({
        readJournalTail: async () => ({ own: [], lastReceivedSeq: 0 }),
        hasOwn: async () => false,
        addToJournal: async () => 0,
        checkAccess: async () => false,
        // `uploads` is declared further down, so this callback must not run before that constant
        // is set. `setSession` is called after it.
        finishUpload: () => uploads.resumeUpload(fileKey),
      }),
      filesToConnect: async () => [],
      connect: () => ({ send() {}, close() {} }),
      time,
      log: () => {},
      changed() {},
      onMessage() {},
      onLinkEnd: (_, { why }) => ended.push(why),
      onSessionEnd() {},
    },
    {
      streams: true,
      async fetch(url, init) {
        // Shortens the path from `/blobs` on and replaces the hash, so that part 2 of an image is
        // logged as `PUT /blobs/id/parts/2`. Other paths stay whole.
        const call = `${init!.method} ${new URL(String(url)).pathname.replace(/.*\/blobs/, '/blobs').replace(/[0-9a-f]{40}/, 'id')}`
        calls.push(call)
        watch.call(call)
        const answer = await fetch(url, init)
        const at = lose.findIndex((each) => each.test(call))
        if (at < 0) return answer
        // Each pattern loses a single response. To lose several, a test adds the pattern several
        // times.
        lose.splice(at, 1)
        watch.lost()
        throw new TypeError('the connection broke')
      },
    },
  )
  const uploads = new Uploads(
    links,
    tracker,
    {
      name: (fileKey) => (fileKey === 'plan' ? 'Plan' : null),
      isNew: () => false,
      content: async () => saved.content,
      image: async (id) => saved.images.get(id)!,
      imageSizes: async (ids) => ids.map((id) => saved.images.get(id)?.length ?? null),
      destination: async () => 'Drafts',
      onUploaded() {},
      left: async (fileKey) => void left.push(fileKey),
      log: () => {},
    },
    { retryDelays: [1, 1], sleep: async () => {} },
  )
  await links.setSession({ server: cloud.service.origin, token: cloud.people[who].token })
  const share = () =>
    uploads.share(
      'plan',
      async () => saved.content,
      (key, name) => links.client.call('POST /me/drafts', { body: { key, name } }),
    )
  return { links, uploads, tracker, calls, lose, left, ended, watch, share, close: () => links.close() }
}

/**
 * The same size gives the same bytes, so the two calls in `disk` agree on hash and content.
 */
const picture = (size: number) => new Uint8Array(size).fill(size % 251)
function disk(...sizes: number[]) {
  const images = new Map(sizes.map((size) => [sha1(picture(size)), picture(size)]))
  const content: Content = {
    bytes: new TextEncoder().encode('first'),
    seq: 7,
    images: [...images.keys(), '0'.repeat(40)],
  }
  return { content, images, state: undefined as CloudState | undefined }
}
const snapshotOf = (key: string) => cloud.call('owner', 'GET /files/:key/snapshot', { params: { key } })

it('uploads a file and its images, large ones in parts, and continues after a broken connection', async () => {
  const saved = disk(10, 300_000, 20 * 1024 * 1024)
  const here = await computer(saved)
  const seen = new Set<string>()
  let most = 0
  here.tracker.on((event) => {
    if (!('upload' in event)) return
    seen.add(event.upload.state)
    most = Math.max(most, event.upload.bytesSent)
  })
  // The service has already handled part 2 when its response gets lost, so the client sends it
  // again. That is why the parts below are 1, 2, 2, 3.
  here.lose.push(/parts\/2/, /missing/)
  await here.share()
  const { key, acked, pendingUpload } = here.links.record('plan')!
  expect([acked, pendingUpload]).toEqual([7, undefined])
  const [row] = here.tracker.list()
  expect(row).toMatchObject({
    state: 'done',
    destination: 'Drafts',
    bytesTotal: 5 + 10 + 300_000 + 20 * 1024 * 1024,
  })
  // The highest progress equals the total, so the repeated part wasn't counted twice.
  expect(most).toBe(row!.bytesTotal)
  expect(seen).toEqual(new Set(['queued', 'uploading', 'retrying', 'done']))
  expect(here.calls.filter((call) => /parts/.test(call)).map((call) => call.at(-1))).toEqual([
    '1',
    '2',
    '2',
    '3',
  ])
  expect((await snapshotOf(key)).text).toBe('first')
  const ids = [...saved.images.keys()]
  const { sizes } = (
    await cloud.call('owner', 'POST /files/:key/blobs/sizes', { params: { key }, body: { sha1s: ids } })
  ).json
  expect(Object.keys(sizes)).toHaveLength(3)
  await here.close()
})

it('recognises its own content if only the response to its upload got lost', async () => {
  const saved = disk()
  const here = await computer(saved)
  // Three losses use up the first try and both retries. The service has stored the content
  // nonetheless: `storeSnapshot` accepts a repeated snapshot with the same hash silently.
  here.lose.push(/PUT .*snapshot/, /PUT .*snapshot/, /PUT .*snapshot/)
  await expect(here.share()).rejects.toMatchObject({ detail: { code: 'upload_incomplete' } })
  await here.close()
  saved.content = { ...saved.content, bytes: new TextEncoder().encode('second'), seq: 9 }
  const later = await computer(saved)
  await expect.poll(() => later.links.record('plan')?.pendingUpload).toBe(undefined)
  // Only change 7 is confirmed, although the content is at 9 by now, because the service holds the
  // content from before the restart.
  expect(later.links.record('plan')).toMatchObject({ acked: 7 })
  expect((await snapshotOf(later.links.record('plan')!.key)).text).toBe('first')
  await later.close()
})

it('doesn’t mistake the content of another computer for its own', async () => {
  const key = await cloud.addFile()
  const bytes = new TextEncoder().encode('theirs')
  // The first snapshot of a file must have number 0; `storeSnapshot` refuses a higher one with
  // `head_moved`.
  await cloud.call('owner', 'PUT /files/:key/snapshot', { params: { key }, query: { seq: '0' }, bytes })
  const link = { key, copy: randomCharacters(24), since: 0, acked: 7, role: 'owner' as const }
  const state = {
    installationId: randomCharacters(24),
    links: { plan: { ...link, texts: {}, pendingUpload: true as const } },
  }
  const here = await computer({ ...disk(), state })
  // Poll, because the resumed upload goes on after `computer` has returned.
  await expect.poll(() => here.ended).toEqual(['too-old'])
  expect((await snapshotOf(key)).text).toBe('theirs')
  await here.close()
})

it('deletes a cancelled upload, unless it was complete already', async () => {
  const here = await computer(disk(300_000))
  let key = ''
  here.watch.call = (call) => {
    if (!call.startsWith('PUT /blobs')) return
    // Remember the key now, because the record is gone after the cancellation.
    key = here.links.record('plan')!.key
    here.tracker.cancel(here.tracker.unfinishedTransferOf('plan')!)
  }
  await expect(here.share()).rejects.toMatchObject({ detail: { code: 'upload_canceled' } })
  expect([here.links.record('plan'), here.left, here.tracker.list()]).toEqual([null, ['plan'], []])
  expect((await cloud.call('owner', 'GET /files/:key', { params: { key } })).json.code).toBe('gone')

  // Without this reset, the next upload would be cancelled at its first image as well.
  here.watch.call = () => {}
  // This cancels when the service has already stored the snapshot, so the upload must count as
  // done and the link must stay.
  here.watch.lost = () => here.uploads.cancel('plan')
  here.lose.push(/PUT .*snapshot/)
  await here.share()
  expect(here.links.record('plan')).toMatchObject({ acked: 7, role: 'owner' })
  expect(here.links.record('plan')).not.toHaveProperty('pendingUpload')
  expect(here.tracker.list()).toMatchObject([{ state: 'done' }])
  await here.close()
})
