import { isStoreError } from '../../shared/store/index.ts'
import type { Time } from '../cloud/link-host.ts'
import type { CloudLinks } from '../cloud/links.ts'
import { isTransient } from '../cloud/retry.ts'
import type { Workplace } from '../cloud/workplace.ts'
import { AnalyticsQueue, type Taken } from './queue.ts'
import { UsageReporter } from './reporter.ts'
import { analyticsRepository } from './repository.ts'

interface AnalyticsParts {
  place: Workplace
  links: CloudLinks
  newId(): string
  time: Time
}

/** How organisations' libraries are used: what is counted here goes to the service, and its figures come back. */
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
    async send(events, id): Promise<Taken> {
      const { session } = client
      try {
        await client.call('POST /analytics/library-events', { body: { id, events: [...events] } })
        return 'taken'
      } catch (error) {
        // whose session ended logs in again, and then they go
        if (!isStoreError(error) || isTransient(error) || client.session !== session) return 'later'
        return { refused: error.message }
      }
    },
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
