/*
 * Fills a service that works on a folder, moves its data to a Postgres database and a bucket, and
 * starts a second service there to read the same file back. It also checks the refusals for
 * missing targets and for a database that already has data.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { newDocumentMessage } from '../src/shared/document/index.ts'
import { encodeMessage } from '../src/shared/schema/index.ts'
import { parseBucketUrl } from './engines/s3.ts'
import { migrateToPostgresAndBucket } from './move-to-servers.ts'
import { startService } from './start.ts'
import { ensureDatabaseForFolder, startTestCloud } from './testing/service.ts'

// Runs only where the environment names a test database.
it.skipIf(!process.env.MIRELO_TEST_DATABASE)(
  'moves all data from a folder to servers, but only into an empty database',
  async () => {
    const data = await mkdtemp(join(tmpdir(), 'mirelo-move-'))
    const before = await startTestCloud({ data, database: null, objects: null })
    const key = await before.addFile({ name: 'Plan for the north' })
    const bytes = new Uint8Array(encodeMessage(newDocumentMessage()))
    await before.call('owner', 'PUT /files/:key/snapshot', { params: { key }, query: { seq: '0' }, bytes })
    const [{ token }, said] = [before.people.owner, [] as string[]]
    // The missing targets are noticed before the folder is opened, so this can be checked while
    // the service still runs.
    await expect(migrateToPostgresAndBucket(before.service.settings)).rejects.toThrow(
      'name where everything is to go',
    )
    // The service must end first, since the move refuses a folder that is locked.
    await before.stop()

    const servers = (await ensureDatabaseForFolder(data))!
    // Everything else stays as it was, including the data folder that the move reads from.
    const settings = {
      ...before.service.settings,
      database: servers.database,
      objects: parseBucketUrl(servers.objects),
      printLine: (line: string) => said.push(line),
    }
    await migrateToPostgresAndBucket(settings)
    // The one object is the snapshot. The comparison also fails if further lines are printed.
    expect(said).toEqual([
      expect.stringMatching(/^1 objects/),
      expect.stringContaining('The service can start'),
    ])
    // The first move copied the owner's account, so the database now counts as used.
    await expect(migrateToPostgresAndBucket(settings)).rejects.toThrow('isn’t empty')

    const moved = await startService(settings)
    // The token comes from the old service, so this also shows that sessions survive the move.
    const get = (path: string) =>
      fetch(`${moved.origin}${path}`, { headers: { authorization: `Bearer ${token}` } })
    expect(await (await get(`/files/${key}`)).json()).toMatchObject({ name: 'Plan for the north' })
    expect(new Uint8Array(await (await get(`/files/${key}/snapshot`)).arrayBuffer())).toEqual(bytes)
    await moved.stop()
    await rm(data, { recursive: true })
  },
)
