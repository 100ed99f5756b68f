import { startDatabaseAndObjectStore } from './servers.ts'

/** Starts the database and the object store that all tests of this Vitest project share. */
export default async function setup() {
  const { database, objects, stop } = await startDatabaseAndObjectStore()
  process.env.MIRELO_TEST_DATABASE = database
  process.env.MIRELO_TEST_OBJECTS = objects
  return stop
}
