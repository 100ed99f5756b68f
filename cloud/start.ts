/*
 * Builds the cloud service from its settings and runs it until it is stopped. The database and the
 * vault come first and are checked against the settings; then stores, bus, mailer and guards are
 * put into one service object, which the HTTP server, rooms, notification sockets and jobs share.
 * A few of its fields are filled in later, because they depend on the object itself or on the
 * address it listens on. Stopping begins with the jobs and sockets and ends with the bus and the
 * database, which the others may use until then.
 */
import { mkdir, readFile } from 'node:fs/promises'
import type { Server } from 'node:http'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import type { FastifyInstance } from 'fastify'
import { createNetworkAccessGuard } from './access/reserved-networks.ts'
import { requestBackgroundEditor } from './comments/inbox-messages.ts'
import { acceptNotificationSockets } from './comments/notification-sockets.ts'
import { createDataKeyStore, isRightMasterKey } from './engines/data-keys.ts'
import { type Db, DbError } from './engines/db.ts'
import { createIdentityProvider } from './engines/identity-provider.ts'
import { createFolderMailer, createSmtpMailer } from './engines/mail.ts'
import { createMemoryBus, type MessageBus } from './engines/message-bus.ts'
import { deleteUnfinished, type ObjectStore, openFolderStore } from './engines/object-store.ts'
import { createOutgoingHttpClient } from './engines/outgoing-requests.ts'
import { openPostgres } from './engines/postgres.ts'
import { openPostgresBus } from './engines/postgres-bus.ts'
import { createRegionalStore } from './engines/regional-store.ts'
import { type Bucket, openBucketStore } from './engines/s3.ts'
import { openSqlite } from './engines/sqlite.ts'
import { deleteObject, releaseInterruptedUploadQuota } from './files/stored-data.ts'
import { createHttpServer } from './http/app.ts'
import { createRequestForwarder, noForwarding } from './http/request-forwarding.ts'
import { startCleanUp } from './jobs/clean-up.ts'
import { startNotificationEmails } from './jobs/notification-emails.ts'
import { startWebhookDelivery } from './jobs/webhooks.ts'
import { EditorRequests } from './rooms/editor-requests.ts'
import { createRoomRequestQueue } from './rooms/request-queue.ts'
import { startRoomServer } from './rooms/rooms.ts'
import {
  createSingleProcessRegistry,
  type ProcessRegistry,
  registerProcess,
} from './rooms/service-processes.ts'
import { openVault, type Vault } from './secrets.ts'
import type { Service, TestSettings } from './service.ts'
import { SettingError, type Settings } from './settings.ts'

export interface RunningService extends Service {
  stop(): Promise<void>
}

/** How long clients may take to close their connections when the service stops, in ms. */
const CLOSE_TIMEOUT_MS = 500

/**
 * Opens things in the order in which they depend on each other. The database is opened before the
 * try block, since nothing else has to be closed if that fails. Any later failure closes what is
 * open and passes the error on.
 */
export async function startService(settings: Settings): Promise<RunningService> {
  await mkdir(settings.data, { recursive: true, mode: 0o700 })
  const db = await openDatabase(settings)
  // Declared out here so that the catch block can reach them. They stay undefined until their step
  // has succeeded.
  let app: FastifyInstance | undefined
  let nodes: ProcessRegistry | undefined
  let bus: (MessageBus & { stop?(): Promise<void> }) | undefined
  try {
    const vault = await openVault(settings.data, settings.key)
    // Comes before this process registers and listens, so that a wrong key or a missing store ends
    // the start before any request is served.
    await requireSettingsMatchData(settings, db, vault)
    // Only with settings.database can several processes work on the same data, so only then do the
    // registry and the bus have to reach beyond this process.
    nodes = settings.database
      ? await registerProcess(db, settings.peer, vault.keyName, settings.printLine)
      : createSingleProcessRegistry()
    const { clock } = nodes
    bus = settings.database ? await openPostgresBus(settings.database) : createMemoryBus()
    // This object stays changeable while the service runs. For example, now() reads ahead on each
    // call, so setting it to 5000 makes the service’s time clock() + 5000 from then on.
    const faults: TestSettings = {
      busy: 0,
      delay: 0,
      ahead: 0,
      limits: !settings.dev,
      quota: {},
      idle: new Map(),
      dieUntold: false,
    }
    // Skipped if a peer is set, because other processes may then be in the middle of uploads that
    // still need their reserved quota.
    if (!settings.peer) await releaseInterruptedUploadQuota(db)
    const keys = createDataKeyStore(db, vault)
    // The callbacks given to EditorRequests use this constant while it is still being initialized.
    // That works only because they run later; a call during construction would throw a
    // ReferenceError.
    const service: Service = {
      keys,
      faults,
      settings,
      db,
      objects: createRegionalStore(
        await openObjectStore(settings),
        await openEuropeanStore(settings),
        keys.keyNamed,
      ),
      bus,
      nodes,
      passing: noForwarding,
      mail: settings.smtp
        ? createSmtpMailer(settings.smtp)
        : createFolderMailer(join(settings.data, 'mail'), settings.printLine),
      networks: createNetworkAccessGuard(db, bus),
      outside: createOutgoingHttpClient(settings),
      provider: settings.oidc ? createIdentityProvider(settings.oidc) : null,
      vault,
      line: createRoomRequestQueue(),
      jobs: new EditorRequests(
        (id) => {
          // Ignore errors: a regular cleanup deletes objects that couldn't be deleted here.
          deleteObject(service, id).catch(() => {})
        },
        (key) => void requestBackgroundEditor(service, key).catch(() => {}),
      ),
      now: () => clock() + faults.ahead,
      origin: '',
    }
    // Replaces noForwarding, which is enough for a process that is alone. The forwarder needs the
    // vault and must be in place before the server takes requests.
    if (!nodes.isAlone) service.passing = createRequestForwarder(nodes, service.vault)
    app = createHttpServer(service)
    const rooms = startRoomServer(service, app.server)
    const inbox = acceptNotificationSockets(service, app.server)
    // Has to listen for upgrades before the server accepts connections, or early sockets would be
    // missing from the set.
    const sockets = trackWebSockets(app.server)
    const address = await app.listen({ host: settings.host, port: settings.port })
    // Without a configured origin, the address is known only after listening, for instance if the
    // system picks the port. The jobs start afterwards, so they find the final origin.
    service.origin = settings.origin ?? address
    const jobs = [startCleanUp(service), startNotificationEmails(service), startWebhookDelivery(service)]
    const stop = async () => {
      for (const end of jobs) end()
      inbox.stop()
      await rooms.stop()
      // Repeats instead of firing once, because a client can connect again after a round. With 500
      // ms, a socket opened at 600 ms is destroyed at 1000 ms. Without this, closing the server
      // could wait for such a client forever.
      const ending = setInterval(() => {
        for (const socket of sockets) socket.destroy()
      }, CLOSE_TIMEOUT_MS)
      await app?.close()
      clearInterval(ending)
      // The bus and the database close last, since requests that are still finishing may need
      // them.
      await bus?.stop?.()
      await db.close()
    }
    // Adds stop to the same object instead of copying it, so that the server, rooms and jobs keep
    // sharing its fields with the caller.
    return Object.assign(service, { stop })
  } catch (error) {
    // Steps that weren’t reached left their variable undefined, and the optional calls skip them.
    await app?.close()
    await nodes?.stop()
    await bus?.stop?.()
    await db.close()
    throw error
  }
}

/**
 * Keeps track of all WebSocket connections, so that the service can end them when it stops. The HTTP server waits for
 * them but doesn't end them. The rooms have already closed their own connections by then. The rest belongs to clients
 * that have connected again during shutdown, or passes data on to another process.
 */
function trackWebSockets(server: Server): ReadonlySet<Duplex> {
  const open = new Set<Duplex>()
  // Sockets remove themselves when they close, so the set holds only open ones and doesn’t grow
  // with the number of past connections.
  server.on('upgrade', (_request, socket) => {
    open.add(socket)
    socket.once('close', () => open.delete(socket))
  })
  // This is the live set, not a snapshot: each round of the timer in startService also sees
  // sockets added since the last one.
  return open
}

/**
 * Opens PostgreSQL if settings.database is set, otherwise SQLite in the data folder. Problems that
 * the operator can solve become a SettingError with an explanation.
 */
async function openDatabase({ database, data }: Settings): Promise<Db> {
  const schema = await readFile(new URL('./schema.sql', import.meta.url), 'utf8')
  try {
    // The await is needed: without it, a rejected promise would leave the function without passing
    // through the catch block.
    return await (database ? openPostgres(database, schema) : openSqlite(data, schema))
  } catch (error) {
    // Anything but a DbError is unexpected and keeps its own type and stack.
    if (!(error instanceof DbError)) throw error
    if (database) throw new SettingError(`The database can’t be used: ${error.message}`)
    if (error.kind !== 'locked')
      throw new SettingError(`The database in ${data} can’t be opened: ${error.message}`)
    throw new SettingError(
      `Another service works on ${data} already. MIRELO_CLOUD_DATA names another folder.`,
    )
  }
}

/**
 * Checks that the settings match the stored data. With another master key or a missing store, users couldn't open their
 * files, and new data might become unreadable.
 */
async function requireSettingsMatchData({ data, key, objectsEu }: Settings, db: Db, vault: Vault) {
  if (!(await isRightMasterKey(db, vault)))
    throw new SettingError(
      `Organizations’ files are encrypted, and this master key doesn’t open them. ${
        key ? 'Set MIRELO_CLOUD_KEY to the one they had' : `Put back a copy of ${join(data, 'key')}`
      }, and start again.`,
    )
  // One matching row is enough to refuse the start, hence the limit. The pattern covers every
  // place that begins with “eu-”.
  if (!objectsEu && (await db.all("SELECT id FROM orgs WHERE place LIKE 'eu-%' LIMIT 1")).length > 0)
    throw new SettingError(
      'An organization keeps its files in the European Union: MIRELO_CLOUD_OBJECTS_EU has to say where they lie.',
    )
}

/**
 * A string is the path of a folder, and an object describes a bucket. Without either, the result
 * is null, which requireSettingsMatchData has accepted only if no organization needs this store.
 */
async function openEuropeanStore({ objectsEu }: Settings): Promise<ObjectStore | null> {
  if (typeof objectsEu === 'string') return openFolderStore(objectsEu)
  return objectsEu && openBucket(objectsEu)
}

const openBucket = (bucket: Bucket) =>
  openBucketStore(bucket).catch((error) => {
    // Only the name of the error goes into the message, not its details.
    throw new SettingError(`The bucket “${bucket.bucket}” can’t be used: ${error.name}`)
  })

/**
 * A configured bucket takes precedence; otherwise objects lie in a folder beside the other data.
 */
async function openObjectStore({ objects, database, data }: Settings): Promise<ObjectStore> {
  if (objects) return openBucket(objects)
  const folder = join(data, 'objects')
  // Delete unfinished files, unless several processes share the folder: another process may still be writing them.
  if (!database) await deleteUnfinished(folder)
  return openFolderStore(folder)
}
