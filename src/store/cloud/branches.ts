import { packEnvelope } from '../../shared/cloud/envelope.ts'
import { messageImageHashes } from '../../shared/document/index.ts'
import { t } from '../../shared/i18n/index.ts'
import { decodeMessage } from '../../shared/schema/index.ts'
import { type BranchRecord, type ReviewVerdict, StoreError } from '../../shared/store/index.ts'
import type { JoinedBranch, RemoteBranches, RoomSeqs } from '../branches/remote.ts'
import type { Log } from '../log.ts'
import { toVersionRecord } from './calls/room-versions.ts'
import { unpackMessage } from './copies/room-snapshot.ts'
import type { TemporaryConnections } from './copies/temporary-connections.ts'
import type { TimeSource } from './link-host.ts'
import type { LinkRecord } from './link-record.ts'
import type { CloudLinks } from './links.ts'
import { refusalCode } from './refusals.ts'
import type { Content, Uploads } from './transfers/uploads.ts'

interface BranchParts {
  links: CloudLinks
  visits: TemporaryConnections
  uploads: Uploads
  /** Returns the service's key for a draft whose document isn't on this device, or null for any other file. */
  keyOfListedDraft(fileKey: string): string | null
  linkAgain(fileKey: string, key: string, role: LinkRecord['role']): Promise<void>
  content(fileKey: string): Promise<Content>
  sendImages(fileKey: string, ids: string[]): Promise<void>
  /**
   * Reserves ids for a new branch's future layers before anybody draws in it. Otherwise they could get the ids of
   * existing layers.
   */
  reserveLayerIds(fileKey: string): Promise<void>
  /**
   * Converts a message into the format in which the service stores documents. It contains the schema, so other versions
   * of the application can read it.
   */
  pack(message: Uint8Array): Uint8Array
  /** Returns the message from a document in the service's format. */
  unpack(bytes: Uint8Array): Promise<Uint8Array>
  time: TimeSource
}

/** How often to check whether a file is up to date, in ms. */
const POLL_INTERVAL = 50
/** Time in ms after which a service that doesn't respond to a status request counts as unreachable. */
const STATUS_TIMEOUT = 5000

/**
 * Rethrows an error. If the service refused a merge because the files have changed since its preview, the error becomes
 * 'stale', which tells the user to review the changes again.
 */
const rethrowAsStale = (error: unknown): never => {
  if (refusalCode(error) !== 'head_moved') throw error
  throw new StoreError('stale', t('The files changed since the preview. Review the changes again.'))
}

export function createRemoteBranches(parts: BranchParts): RemoteBranches {
  const { links, visits, uploads, time } = parts
  const { client } = links

  const requireLink = (fileKey: string) => {
    const record = links.record(fileKey)
    if (!record) throw new StoreError('invalid', t("This file isn't shared"))
    if (!links.signedIn) throw new StoreError('offline', t("Log in to work with this file's branches"))
    return record
  }
  const keyOf = (fileKey: string) => links.record(fileKey)?.key ?? parts.keyOfListedDraft(fileKey)
  const isServiceReachable = () =>
    client.call('GET /health', { signal: AbortSignal.timeout(STATUS_TIMEOUT) }).then(
      () => true,
      () => false,
    )
  const isCaughtUp = async (fileKey: string) => {
    const room = links.connectionOf(fileKey)
    return room?.connection === 'live' && room.pendingCount === 0 && !(await links.hasUnsentChanges(fileKey))
  }
  const packBatch = async (seqs: RoomSeqs, texts: object, batch: Uint8Array) => {
    const schema = await links.uploadSchema()
    return packEnvelope({ ...seqs, ...texts, schema }, batch)
  }
  /**
   * Uploads the images in `batch`, the changes that a merge or an update made to a file. The service itself copies the
   * images that it already has.
   */
  const uploadMissingImages = (fileKey: string, batch: Uint8Array) => {
    const images = batch.length > 0 ? [...messageImageHashes(decodeMessage(batch))] : []
    void parts.sendImages(fileKey, images)
  }
  const reviewParams = ({ branchKey, review }: BranchRecord) => {
    if (!review) throw new StoreError('invalid', t('No review was requested'))
    return { params: { key: branchKey!, review: review.id } }
  }

  return {
    replaced: null,
    joined: null,
    isShared: (fileKey) => keyOf(fileKey) !== null,
    async reconnect({ branchFileKey, mainFileKey, branchKey }) {
      const role = links.record(mainFileKey)?.role ?? 'owner'
      if (branchKey !== null) await parts.linkAgain(branchFileKey, branchKey, role)
    },
    localCopyOf: (roomKey) => links.localFileKeyOf(roomKey),
    roomSeq: (fileKey) => requireLink(fileKey).since,
    isCaughtUp,
    async catchUp(fileKey, timeoutMs) {
      requireLink(fileKey)
      const leave = visits.connect(fileKey)
      const end = time.now() + timeoutMs
      // a busy service may need the whole timeout, but if it doesn't respond at all, give up early
      let isThere = true
      if (!(await isCaughtUp(fileKey))) void isServiceReachable().then((is) => void (isThere = is))
      while (!(await isCaughtUp(fileKey))) {
        if (time.now() < end && (isThere || links.connectionOf(fileKey)?.connection === 'live')) {
          await new Promise<void>((done) => time.after(POLL_INTERVAL, done))
          continue
        }
        leave()
        const room = links.connectionOf(fileKey)
        const [connection, pending] = [room?.connection ?? 'offline', room?.pendingCount ?? 0]
        const message =
          connection === 'live'
            ? t('Changes to this file are still being saved. Try again in a moment.')
            : t('Couldn’t reach this file’s room. Check your connection and try again.')
        throw new StoreError('offline', message, { fileKey, connection, pending })
      }
      return leave
    },

    async create({ mainFileKey, branchFileKey, name, baseSeq }) {
      const { key } = requireLink(mainFileKey)
      const content = await parts.content(branchFileKey)
      let made: Awaited<ReturnType<RemoteBranches['create']>> | undefined
      const register = async (branchKey: string) => {
        const body = { branchKey, name, baseSeq }
        made = await client.call('POST /files/:key/branches', { params: { key }, body })
        const query = { seq: String(baseSeq) }
        await client.call('PUT /branches/:key/base', {
          params: { key: branchKey },
          query,
          bytes: content.bytes,
        })
      }
      await uploads
        .share(branchFileKey, async () => content, register)
        .catch((error) => {
          // an interrupted upload resumes by itself, so the branch can be used already
          if (refusalCode(error) !== 'upload_incomplete') throw error
        })
      if (!made) throw new StoreError('invalid', t("The server didn't make the branch"))
      await parts.reserveLayerIds(branchFileKey)
      return made
    },
    async list(mainFileKey, tab) {
      const params = { key: keyOf(mainFileKey) ?? requireLink(mainFileKey).key }
      const { branches } = await client.call('GET /files/:key/branches', { params, query: { tab } })
      return branches.map((branch) => ({
        branch,
        branchFileKey: links.localFileKeyOf(branch.branchKey) ?? '',
      }))
    },
    get: async (key) => (await client.call('GET /branches/:key', { params: { key } })).branch,
    patch: async (key, body) => (await client.call('PATCH /branches/:key', { params: { key }, body })).branch,
    async base(key, seq) {
      const query = { seq: String(seq) }
      const { bytes, headers } = await client.bytes('GET /branches/:key/base', { params: { key }, query })
      return { seq: Number(headers.get('x-seq')) || 0, snapshot: await unpackMessage(bytes, parts.unpack) }
    },

    async update({ branchKey, branchFileKey }, seqs, base, batch) {
      const params = { key: branchKey! }
      const query = { seq: String(seqs.mainSeq) }
      await client.call('PUT /branches/:key/base', { params, query, bytes: parts.pack(base) })
      const bytes = await packBatch(seqs, {}, batch)
      const { branch } = await client
        .call('POST /branches/:key/update', { params, bytes })
        .catch(rethrowAsStale)
      uploadMissingImages(branchFileKey, batch)
      return branch
    },
    async merge({ branchKey, mainFileKey }, seqs, { title, description }, batch) {
      const bytes = await packBatch(seqs, { title, ...(description && { description }) }, batch)
      const params = { key: branchKey! }
      const done = await client.call('POST /branches/:key/merge', { params, bytes }).catch(rethrowAsStale)
      uploadMissingImages(mainFileKey, batch)
      return done
    },
    async version(fileKey, id) {
      const params = { key: requireLink(fileKey).key, id }
      return toVersionRecord((await client.call('GET /files/:key/versions/:id', { params })).version)
    },

    async requestReview(key, reviewerIds, description) {
      const body = { reviewerIds, description }
      return (await client.call('POST /branches/:key/reviews', { params: { key }, body })).review
    },
    async answerReview(record, verdict, comment) {
      const body = { verdict: verdict as ReviewVerdict, ...(comment && { comment }) }
      const route = 'POST /branches/:key/reviews/:review/verdict'
      return (await client.call(route, { ...reviewParams(record), body })).review
    },
    withdrawReview: async (record) =>
      (await client.call('DELETE /branches/:key/reviews/:review/verdict', reviewParams(record))).review,
    closeReview: async (record) =>
      (await client.call('POST /branches/:key/reviews/:review/close', reviewParams(record))).review,
  }
}

interface ArrivalsHost {
  /**
   * Returns the local copy of a main file, and downloads it first if there is none. `key` is the file's key at the
   * service.
   */
  ensureMainFile(key: string): Promise<string>
  onBranchOpened(branch: JoinedBranch): Promise<void> | undefined
  log: Log
}

/**
 * Registers branches that the user opened by a link, for example from a review request. The main file is downloaded
 * too, since a branch can't be updated or merged without it.
 */
export class OpenedBranches {
  readonly #underWay = new Set<string>()

  constructor(
    private readonly links: CloudLinks,
    private readonly host: ArrivalsHost,
  ) {}

  async registerBranch(branchFileKey: string): Promise<void> {
    const { links, host } = this
    const record = links.record(branchFileKey)
    if (!record?.isBranch || this.#underWay.has(branchFileKey)) return
    this.#underWay.add(branchFileKey)
    try {
      const branchKey = record.key
      const { branch } = await links.client.call('GET /files/:key', { params: { key: branchKey } })
      if (!branch) return
      const mainFileKey = await host.ensureMainFile(branch.mainKey)
      await host.onBranchOpened({ branchKey, branchFileKey, mainFileKey })
    } catch (error) {
      host.log('warn', `branch ${branchFileKey}: couldn't be taken in`, error)
    } finally {
      this.#underWay.delete(branchFileKey)
    }
  }
}
