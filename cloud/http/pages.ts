import type { Group } from './serve.ts'

/** Pages for browsers, and the sign of life for whoever watches the service. */
export const registerPages: Group = (serve, service) => {
  serve('GET /health', async () => {
    await service.db.all('SELECT 1 AS one')
    return { ok: true }
  })
}
