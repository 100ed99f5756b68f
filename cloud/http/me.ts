import type { Group } from './serve.ts'

/** What a signed-in person reads and changes of their own account. */
export const registerMe: Group = (serve, service) => {
  serve('GET /me', async ({ caller }) => ({
    ...caller.user,
    session: { activeAt: caller.session.activeAt, idleLimitMs: null },
  }))

  serve('DELETE /me/sessions/current', async ({ caller }) => {
    await service.db.all('DELETE FROM auth_sessions WHERE hash = $1', [caller.session.hash])
    // its sockets close, wherever they are
    service.bus.tell('session-ended', caller.session.id)
    return {}
  })
}
