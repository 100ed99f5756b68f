/*
 * Connects the usage queue, the usage reporter and the analytics repository to the cloud client
 * and this device's files. Events recorded through the repository enter the queue, which sends
 * them periodically, while journal changes and closed files trigger reports. The queue and the
 * reporter keep separate saved records, so neither overwrites the other's state.
 */
import type { CloudHost } from '../cloud/cloud-host.ts'
import type { TimeSource } from '../cloud/link-host.ts'
import type { CloudLinks } from '../cloud/links.ts'
import { sendUsageData } from '../cloud/send-usage.ts'
import { LibraryUsageQueue } from './queue.ts'
import { UsageReporter } from './reporter.ts'
import { createAnalyticsRepository } from './repository.ts'

interface AnalyticsParts {
  place: CloudHost
  links: CloudLinks
  newId(): string
  time: TimeSource
}

/**
 * Creates the service for library analytics. It counts how files on this device use libraries, sends the counts to the
 * cloud service, and loads the resulting statistics.
 */
export function createAnalyticsService({ place, links, newId, time }: AnalyticsParts) {
  const { ws, journals, log } = place
  const { client } = links
  const shared = { getMeta: (fileKey: string) => ws.files.get(fileKey) ?? null, time, now: Date.now, log }
  // Guests count as signed out, so their events aren't recorded and their files aren't reported.
  const userId = () => (links.signedIn && !links.isGuest ? links.userId : null)

  const queue = new LibraryUsageQueue({
    ...shared,
    userId,
    newId,
    record: place.recordStorage('analytics'),
    send: (events, id) =>
      sendUsageData(client, () =>
        client.call('POST /analytics/library-events', { body: { id, events: [...events] } }),
      ),
  })
  const reporter = new UsageReporter({
    ...shared,
    signedIn: () => userId() !== null,
    record: place.recordStorage('library-usage'),
    headSeq: (fileKey) => place.personal.lastChangeSeq(fileKey),
    nodes: async (fileKey) => (await place.headTable(fileKey)).toMessage().nodeChanges ?? [],
    async send(key, body) {
      await client.call('PUT /files/:key/library-usage', { params: { key }, body })
    },
  })
  queue.startPeriodicSending()
  const end = journals.changes.on(({ fileKey }) => reporter.reportWhenIdle(fileKey))

  return {
    repository: createAnalyticsRepository(client, queue),
    closedFile: (fileKey: string) => void reporter.reportNow(fileKey),
    async close() {
      // Stops listening first, so that no change can start another idle timer. The reporter drops
      // its waiting reports, and then the queue gets a limited time to send its last counts.
      end()
      reporter.close()
      await queue.close().catch((error) => log('warn', "analytics: the quit's send failed", error))
    },
  }
}
