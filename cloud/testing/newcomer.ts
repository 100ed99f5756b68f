import { openSession } from '../accounts/sessions.ts'
import { createUser } from '../accounts/users.ts'
import { random } from '../secrets.ts'
import type { TestCloud } from './service.ts'

/** An account that nobody used before. */
export async function newcomer(cloud: TestCloud) {
  const { service } = cloud
  const email = `${random(8)}@example.com`
  const { id } = await createUser(service, service.db, {
    email,
    name: 'Ada',
    provider: 'dev',
    confirmed: true,
  })
  const login = async () =>
    (await openSession(service, service.db, { userId: id, guest: false, client: 'test', ip: '127.0.0.1' }))
      .token
  return { id, email, login }
}
