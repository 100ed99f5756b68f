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
  const login = async () => {
    // it may have started again since
    const { service } = cloud
    const session = { userId: id, guest: false, client: 'test', ip: '127.0.0.1' }
    return (await openSession(service, service.db, session)).token
  }
  return { id, email, login }
}
