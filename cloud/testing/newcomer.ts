import { createSession } from '../accounts/sessions.ts'
import { createUser } from '../accounts/users.ts'
import { randomCharacters } from '../secrets.ts'
import type { TestCloud } from './service.ts'

/** Creates an account with a random email address. `login` creates a session and returns its token. */
export async function createTestUser(cloud: TestCloud) {
  const { service } = cloud
  const email = `${randomCharacters(8)}@example.com`
  const { id } = await createUser(service, service.db, {
    email,
    name: 'Ada',
    provider: 'dev',
    confirmed: true,
  })
  const login = async () => {
    // Read `service` again, because the test may have restarted it.
    const { service } = cloud
    const session = { userId: id, guest: false, client: 'test', ip: '127.0.0.1' }
    return (await createSession(service, service.db, session)).token
  }
  return { id, email, login }
}
