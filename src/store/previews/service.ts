import { t } from '../../shared/i18n/index.ts'
import { isObject } from '../../shared/json.ts'
import {
  type PreviewManifest,
  type PreviewPackage,
  type PreviewRecord,
  parsePreviewOptions,
} from '../../shared/preview/preview-package.ts'
import { type BlobsRepository, isFileKey, isStoreError, StoreError } from '../../shared/store/index.ts'
import type { CloudClient } from '../cloud/client.ts'
import { prepareImageReader } from '../images-for-copy.ts'
import type { Log } from '../log.ts'
import { SerialQueue } from '../serial-queue.ts'
import { buildPreviewPackage, embedPreviewInHtml } from './build-package.ts'

export interface PreviewsHost {
  client: CloudClient
  now(): number
  randomText(length: number): string
  /** Returns a file's name, or null if the file isn't in the workspace. */
  fileName(fileKey: string): string | null
  /** Returns the key of a shared file at the service, or null for a local one. */
  roomKey(fileKey: string): string | null
  blobs: Pick<BlobsRepository, 'has' | 'get'>
  devMode(fileKey: string): Promise<PreviewManifest['devMode'] | null>
  pack(message: Uint8Array): Uint8Array
  load(): Promise<unknown>
  save(records: readonly PreviewRecord[]): Promise<void>
  /** Loads the HTML page of the preview viewer, and writes an exported file. Missing in stores that can't export. */
  html?: { template(): Promise<string>; write(path: string, bytes: Uint8Array): Promise<void> }
  log: Log
}

const ID_LENGTH = 22
const loginRequiredText = () => t('Log in to share previews')

/** Creates read-only previews of files. They are published at a URL or saved as a single HTML file. */
export function createPreviewService(host: PreviewsHost) {
  const { client } = host
  const queue = new SerialQueue()
  const signedIn = () => client.session !== null
  const records = async () => {
    const saved = await host.load()
    return (Array.isArray(saved) ? saved : []).filter(
      (each): each is PreviewRecord => isObject(each) && typeof each.previewId === 'string',
    )
  }
  const needSession = () => {
    if (!signedIn()) throw new StoreError('offline', loginRequiredText())
  }
  const nameOf = (fileKey: unknown) => {
    if (!isFileKey(fileKey)) throw new StoreError('invalid', 'Not a file key')
    const name = host.fileName(fileKey)
    if (name === null) throw new StoreError('not-found', t("This file isn't in your workspace"))
    return name
  }

  async function packageFor(fileKey: string, given: unknown, previewId: string) {
    const { snapshot, options: asked } = isObject(given) ? given : {}
    if (!(snapshot instanceof Uint8Array)) throw new StoreError('invalid', 'A preview needs the snapshot')
    const options = parsePreviewOptions(asked)
    const made = await buildPreviewPackage(
      {
        snapshot,
        options,
        previewId,
        fileName: nameOf(fileKey),
        now: host.now(),
        pictures: (ids) => prepareImageReader(host.blobs, ids),
        devMode: options.inspect ? await host.devMode(fileKey).catch(() => null) : null,
      },
      host,
    ).catch((error: Error) => {
      throw new StoreError('invalid', t("The preview couldn't be made: {reason}", { reason: error.message }))
    })
    return { made, options }
  }

  async function uploadPreview({ manifest, doc, images }: PreviewPackage, fileKey: string): Promise<string> {
    const params = { id: manifest.previewId }
    const { missing } = await client.call('POST /previews/:id/images/missing', {
      params,
      body: { sha1s: manifest.images },
    })
    for (const sha1 of missing) {
      const bytes = images.get(sha1)
      if (bytes) await client.call('PUT /previews/:id/images/:sha1', { params: { ...params, sha1 }, bytes })
    }
    await client.call('PUT /previews/:id/doc', { params, bytes: doc })
    const body = { manifest: { ...manifest }, fileKey: host.roomKey(fileKey) ?? fileKey }
    return (await client.call('PUT /previews/:id/manifest', { params, body })).url
  }

  /** Deletes a preview at the service. Also succeeds if the service no longer has it. */
  const unpublish = (id: string) =>
    client.call('DELETE /previews/:id', { params: { id } }).catch((error) => {
      if (!isStoreError(error) || error.code !== 'not-found') throw error
    })

  /**
   * Whether a preview was published by another account than the signed-in one. The records stay on this device when the
   * account changes.
   */
  const isOthers = ({ account }: PreviewRecord) =>
    account !== undefined && account.id !== client.session?.userId
  const refuseOthers = (email?: string) => {
    throw new StoreError(
      'forbidden',
      email
        ? t('{email} published this preview. Log in with that account to unpublish it.', { email })
        : t('Another account published this preview. Log in with it to unpublish it.'),
    )
  }

  const sweepExpired = () =>
    queue.run(async () => {
      if (!signedIn()) return []
      const known = await records()
      const gone: string[] = []
      for (const { previewId, expiresAt } of known) {
        if (expiresAt === null || expiresAt > host.now()) continue
        const isGone = await unpublish(previewId).then(
          () => true,
          // another account's preview can be dropped from the list too, because the service deletes expired previews by
          // itself
          (error) => isStoreError(error) && error.code === 'forbidden',
        )
        if (isGone) gone.push(previewId)
      }
      if (gone.length > 0) await host.save(known.filter(({ previewId }) => !gone.includes(previewId)))
      return gone
    })

  return {
    /** Returns the images that published previews use, so that they aren't deleted. */
    blobRefs: async () => (await records()).flatMap(({ blobRefs }) => blobRefs),
    sessionChanged() {
      sweepExpired().catch((error) => host.log('warn', "expired previews weren't removed", error))
    },
    repository: {
      status: async () =>
        signedIn() ? { publish: true, reason: null } : { publish: false, reason: loginRequiredText() },
      /** Lists the previews of a file or of all files. Those of the signed-in account come first. */
      list: async (fileKey?: unknown) =>
        (await records())
          .filter((record) => fileKey === undefined || record.fileKey === fileKey)
          .sort((a, b) => Number(isOthers(a)) - Number(isOthers(b))),
      async publish(fileKey: string, given: unknown): Promise<PreviewRecord> {
        nameOf(fileKey)
        needSession()
        return queue.run(async () => {
          const known = await records()
          const earlier = known.find((record) => record.fileKey === fileKey && !isOthers(record))
          const publishAs = async (id: string) => {
            const { made, options } = await packageFor(fileKey, given, id)
            return { made, options, previewId: id, url: await uploadPreview(made, fileKey) }
          }
          const isSure = earlier === undefined || earlier.account !== undefined
          const { id, email } = await client.call('GET /me', {})
          const { made, options, previewId, url } = await publishAs(
            earlier?.previewId ?? host.randomText(ID_LENGTH),
          ).catch((error) => {
            // An old record doesn't name the account. If the preview turns out to belong to another one, publish a new
            // preview.
            if (isSure || !isStoreError(error) || error.code !== 'forbidden') throw error
            return publishAs(host.randomText(ID_LENGTH))
          })
          const { publishedAt, expiresAt, images: blobRefs } = made.manifest
          const record: PreviewRecord = {
            previewId,
            fileKey,
            createdAt: earlier?.createdAt ?? publishedAt,
            updatedAt: publishedAt,
            expiresAt,
            options,
            blobRefs,
            url,
            account: { id, email },
            ...(made.lacking && { lacking: made.lacking }),
          }
          await host.save([...known.filter((each) => each.previewId !== previewId), record])
          return record
        })
      },
      async stop(previewId: unknown): Promise<void> {
        needSession()
        await queue.run(async () => {
          const known = await records()
          const record = known.find((each) => each.previewId === previewId)
          if (!record) throw new StoreError('not-found', t('No such preview'))
          if (isOthers(record)) refuseOthers(record.account?.email)
          await unpublish(record.previewId).catch((error) => {
            if (isStoreError(error) && error.code === 'forbidden') refuseOthers()
            throw error
          })
          await host.save(known.filter((each) => each !== record))
        })
      },
      sweepExpired,
      async exportHtml(fileKey: string, given: unknown, path: unknown) {
        nameOf(fileKey)
        if (typeof path !== 'string' || !path) throw new StoreError('invalid', 'exportHtml needs a path')
        const { html } = host
        if (!html) throw new StoreError('io', t("The preview viewer isn't part of this build"))
        const template = await html.template().catch(() => {
          throw new StoreError('io', t("The preview viewer isn't part of this build"))
        })
        const { made } = await packageFor(fileKey, given, host.randomText(ID_LENGTH))
        const bytes = new TextEncoder().encode(embedPreviewInHtml(template, made))
        await html.write(path, bytes)
        return {
          path,
          bytes: bytes.length,
          images: made.images.size,
          ...(made.lacking && { lacking: made.lacking }),
        }
      },
    },
  }
}
