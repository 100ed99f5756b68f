/*
 * Connects the organisations' libraries to the rest of the store. The first object passed to
 * `OrgLibraries` reaches the service through the links' client and the uploads, the second reaches
 * local files, blobs and the clock. Library events go out as service events with the topic
 * `library`, and notices come in from the notifications.
 */
import { OrgLibraries } from '../libraries/org/libraries.ts'
import type { NotificationsService } from '../notifications/service.ts'
import type { CloudHost } from './cloud-host.ts'
import type { TimeSource } from './link-host.ts'
import type { CloudLinks } from './links.ts'
import type { Uploads } from './transfers/uploads.ts'

interface Parts {
  place: CloudHost
  links: CloudLinks
  uploads: Uploads
  notifications: NotificationsService
  /** Called when an image has been downloaded, so that open editors can draw it. */
  onImageArrived(sha1: string): void
  time: TimeSource
}

/** Creates the service for the libraries of the signed-in user's organisations. */
export function createOrgLibraries({
  place,
  links,
  uploads,
  notifications,
  onImageArrived,
  time,
}: Parts): OrgLibraries {
  const { ws, blobs, serviceEvents, log } = place
  const getMeta = (fileKey: string) => ws.files.get(fileKey) ?? null
  const libraries = new OrgLibraries(
    {
      client: links.client,
      // A getter, so that each read sees who is signed in at that moment. Guests count as nobody.
      get userId() {
        return links.signedIn && !links.isGuest ? links.userId : null
      },
      upload: (fileKey, parts, atOnce) => uploads.sendParts(fileKey, parts, atOnce),
      addToHistory: (key, libraryVersion, description) =>
        links.client.call('POST /files/:key/versions', {
          params: { key },
          body: { kind: 'publish', description: description || null, libraryVersion },
        }),
    },
    {
      getMeta,
      // A branch is placed where its main file is. If that file isn't here, the branch's own space
      // counts, and without one the result is null.
      placeOf(fileKey) {
        const file = getMeta(fileKey)
        const main = file?.branch && getMeta(file.branch.mainFileKey)
        return (main ?? file)?.space ?? null
      },
      localCopyOf(key) {
        const fileKey = links.localFileKeyOf(key)
        return fileKey === null ? null : getMeta(fileKey)
      },
      // Goes through the workspace's queue, so that the patch takes its turn with other work
      // there.
      patchFile: (fileKey, patch) => ws.queue.run(() => ws.patchFile(fileKey, patch)),
      blobs,
      onImageDownloaded: onImageArrived,
      cacheOf: place.libraryCache,
      compressAsset: place.pack,
      decompressAsset: place.unpack,
      now: () => time.now(),
      log,
    },
  )
  libraries.events.on((d) => serviceEvents.emit({ topic: 'library', d }))
  notifications.onLibrary(
    (notice) => void libraries.handleNotice(notice),
    () => void libraries.refreshAfterMissedNotices(),
  )
  return libraries
}
