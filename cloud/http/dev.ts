import { createSession } from '../accounts/sessions.ts'
import { createUser, toPublicUser, userByEmail } from '../accounts/users.ts'
import { notFound } from '../refusal.ts'
import type { RouteGroup } from './checked-routes.ts'

/**
 * Registers routes that let tests and benchmarks log in without a password, simulate faults and change the clock. They
 * exist only in services started with `DEV=1`. `TestSettings` in service.ts explains the faults.
 */
export const registerDev: RouteGroup = (serve, service) => {
  serve('POST /dev/token', async ({ body, client, ip }) => {
    const user =
      (await userByEmail(service.db, body.email)) ??
      (await createUser(service, service.db, {
        email: body.email,
        name: body.name ?? body.email.split('@')[0],
        provider: 'dev',
        confirmed: true,
      }))
    return {
      ...(await createSession(service, service.db, { userId: user.id, client, ip })),
      user: toPublicUser(user),
    }
  })

  serve('POST /dev/fault', async ({ body }) => {
    const { cut, limits, full = false, ...rest } = body
    Object.assign(service.faults, {
      busy: 0,
      delay: 0,
      quota: {},
      dieUntold: false,
      limits: limits === 'on',
      ...rest,
    })
    await service.db.pretendFull(full)
    if (cut) service.bus.publish('dev', 'cut')
    return {}
  })

  serve('POST /dev/idle', async ({ body: { email, limit } }) => {
    const user = await userByEmail(service.db, email)
    if (!user) throw notFound()
    if (limit === null) service.faults.idle.delete(user.id)
    else service.faults.idle.set(user.id, limit)
    await service.db.all('UPDATE auth_sessions SET active_at = $2 WHERE user_id = $1', [
      user.id,
      service.now(),
    ])
    return {}
  })

  serve('POST /dev/clock', async ({ body }) => {
    service.faults.ahead = body.ahead
    return { now: service.now() }
  })
}
