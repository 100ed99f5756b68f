import { t } from '../../shared/i18n/index.ts'
import type { CloudHost } from './cloud-host.ts'
import { draftStateOf, type OrgDestination } from './drafts/draft-state.ts'
import type { TimeSource } from './link-host.ts'
import type { CloudLinks } from './links.ts'
import type { Sleep } from './retry.ts'
import { SharedImages } from './transfers/shared-images.ts'
import { ThumbnailUploads } from './transfers/thumbnails.ts'
import { TransferList } from './transfers/transfer-list.ts'
import { ImageUploads } from './transfers/unsent-images.ts'
import { SnapshotUploads } from './transfers/upload-snapshots.ts'
import { Uploads, type UploadsHost } from './transfers/uploads.ts'

interface Parts extends Pick<UploadsHost, 'left'> {
  place: CloudHost
  links: CloudLinks
  /** Returns a location in an organisation as users see it, for example "Acme › Web › Icons". */
  pathOf(place: OrgDestination): Promise<string>
  /** Downloads an image from an organisation's library. Returns false if no library has it. */
  fromLibrary(sha1: string, fileKey?: string): Promise<boolean>
  /** Runs a task on a file while no other page of the browser runs one. */
  alone<T>(fileKey: string, task: () => Promise<T>): Promise<T>
  time: TimeSource
  sleep?: Sleep
}

/** The uploads of files that are newer than this aren't shown, because the user hasn't started them. In ms. */
const HIDDEN_UPLOAD_AGE = 60_000

/**
 * Creates everything that uploads and downloads shared files and their images. Changes to files are sent elsewhere, by
 * `RoomLink`.
 */
export function createTransfers({ place, links, pathOf, fromLibrary, alone, left, time, sleep }: Parts) {
  const { ws, blobs, log, sharing, serviceEvents } = place
  const name = (fileKey: string) => ws.files.get(fileKey)?.name ?? null
  const image = async (id: string) => ((await blobs.has([id]))[0] ? blobs.get(id) : null)
  const content = (fileKey: string) => place.content(fileKey)
  const isForeign = (fileKey: string) => {
    const file = ws.files.get(fileKey)
    return file !== undefined && ws.belongsToOtherAccount(file)
  }

  const tracker = new TransferList(time, isForeign)
  tracker.on((d) => serviceEvents.emit({ topic: 'uploads', d }))
  const upkeep = new SnapshotUploads(links, {
    content,
    log,
    thumbnail: (fileKey) => place.thumbnail(fileKey),
  })
  const thumbnails = new ThumbnailUploads(time, (fileKey) => upkeep.sendThumbnail(fileKey))
  const uploads = new Uploads(
    links,
    tracker,
    {
      name,
      content,
      image,
      imageSizes: (ids) => images.measureOrDownload(ids),
      log,
      isNew(fileKey) {
        const file = ws.files.get(fileKey)
        const isMade = file && !file.importedFrom && Date.now() - file.createdAt < HIDDEN_UPLOAD_AGE
        return isMade || Boolean(file?.branch)
      },
      async destination(fileKey) {
        const { folderId: folder, space, cloud } = ws.files.get(fileKey) ?? {}
        const place = space ?? draftStateOf({ cloud })?.into
        if (place) return pathOf(place)
        return (folder && ws.folders.get(folder)?.name) || t('Drafts')
      },
      onUploaded(fileKey) {
        void upkeep.sendThumbnail(fileKey)
        void owed.retryMissingUploads(fileKey)
        place.services.comments
          .uploadLocalComments(fileKey)
          .catch((error) => log('warn', "a file's comments didn't follow it: they try again later", error))
      },
      left,
    },
    { sleep },
  )
  const images = new SharedImages(
    links,
    tracker,
    {
      name,
      imagesOf: (fileKey) => place.imagesOf(fileKey),
      fromLibrary,
      has: (ids) => blobs.has(ids),
      sizes: (ids) => blobs.sizes(ids),
      put: (bytes) => blobs.put(bytes),
      time,
      log,
    },
    {
      sleep,
      onArrived(sha1) {
        serviceEvents.emit({ topic: 'blobs', d: { arrived: [sha1] } })
        void owed.noteArrived(sha1)
      },
    },
  )
  const owed = new ImageUploads(
    links,
    tracker,
    {
      name,
      image,
      imagesOf: async (fileKey) => (await content(fileKey)).images,
      waitForImage: (id, fileKey) => images.downloadFromAnywhere(id, fileKey),
      replaceDamaged: (key, id) => images.replaceDamaged(key, id),
      time,
      log,
    },
    { sleep },
  )

  /** Resumes uploads of files that no page has open. */
  const finishUploads = async () => {
    for (const [fileKey, { pendingUpload, owed: images }] of await links.records())
      if (pendingUpload) await alone(fileKey, () => uploads.resumeUpload(fileKey)).catch(() => {})
      else if (images && !(await sharing?.isTaken(fileKey))) void owed.retryMissingUploads(fileKey)
  }

  return {
    tracker,
    upkeep,
    thumbnails,
    uploads,
    images,
    owed,
    /**
     * Removes all transfers of the previous account from the list, because another one has signed in. Its downloads
     * also stop.
     */
    forgetForeign() {
      tracker.removeForFiles(isForeign)
      images.downloads.cancelFor(isForeign)
    },
    /**
     * Resumes interrupted transfers after signing in. In a browser, each page resumes the transfers of the file that it
     * shows.
     */
    resume() {
      if (!sharing) {
        void images.resume()
        void owed.resume()
      } else if (sharing.followsDrafts) void finishUploads()
    },
    /** Lets running transfers finish, but starts no new ones. */
    close() {
      thumbnails.close()
      uploads.close()
      owed.close()
      images.downloads.close()
      tracker.close()
    },
  }
}
