import type { Time } from '../cloud/link-host.ts'
import type { CloudLinks } from '../cloud/links.ts'
import { takenBy } from '../cloud/taken.ts'
import type { Workplace } from '../cloud/workplace.ts'
import { AnalyticsQueue } from './queue.ts'
import { UsageReporter } from './reporter.ts'
import { analyticsRepository } from './repository.ts'

interface AnalyticsParts {
  place: Workplace
  links: CloudLinks
  newId(): string
  time: Time
}

/**
 * Creates the service for library analytics. It sends counts from this device to the cloud service and loads the
 * resulting statistics.
 */
export function analyticsFor({ place, links, newId, time }: AnalyticsParts) {
  const { ws, journals, log } = place
  const { client } = links
  const shared = { getMeta: (fileKey: string) => ws.files.get(fileKey) ?? null, time, now: Date.now, log }
  const userId = () => (links.signedIn && !links.isGuest ? links.userId : null)

  const queue = new AnalyticsQueue({
    ...shared,
    userId,
    newId,
    record: place.records('analytics'),
    send: (events, id) =>
      takenBy(client, () =>
        client.call('POST /analytics/library-events', { body: { id, events: [...events] } }),
      ),
  })
  const reporter = new UsageReporter({
    ...shared,
    signedIn: () => userId() !== null,
    record: place.records('library-usage'),
    headSeq: (fileKey) => place.personal.headSeq(fileKey),
    nodes: async (fileKey) => (await place.headTable(fileKey)).toMessage().nodeChanges ?? [],
    async send(key, body) {
      await client.call('PUT /files/:key/library-usage', { params: { key }, body })
    },
  })
  queue.start()
  const end = journals.changes.on(({ fileKey }) => reporter.touched(fileKey))

  return {
    repository: analyticsRepository(client, queue),
    closedFile: (fileKey: string) => void reporter.closedFile(fileKey),
    async close() {
      end()
      reporter.close()
      await queue.close().catch((error) => log('warn', "analytics: the quit's send failed", error))
    },
  }
}
