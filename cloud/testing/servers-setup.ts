import { startServers } from './servers.ts'

/** Before the tests of this project: servers that all their services use. */
export default async function setup() {
  const { database, objects, stop } = await startServers()
  process.env.MIRELO_TEST_DATABASE = database
  process.env.MIRELO_TEST_OBJECTS = objects
  return stop
}
