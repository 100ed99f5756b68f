import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { FastifyInstance } from 'fastify'
import { type Bus, memoryBus } from './engines/bus.ts'
import { type Db, DbError } from './engines/db.ts'
import { folderMail, type Mail } from './engines/mail.ts'
import { folderObjects, type Objects } from './engines/objects.ts'
import { openSqlite } from './engines/sqlite.ts'
import { makeApp } from './http/app.ts'
import { type RoomLine, roomLine } from './rooms/line.ts'
import { openVault, random, type Vault } from './secrets.ts'
import { SettingError, type Settings } from './settings.ts'

/** What `/dev` sets; all off in real life. */
export interface Faults {
  /** Calls still to be answered "busy". */
  busy: number
  /** ms that each answer waits. */
  delay: number
  /** ms by which the service's time runs ahead. */
  ahead: number
  /** Limits by minute and day count. Off in a service for tests, until one sets them. */
  limits: boolean
  /** Other quotas for all accounts. */
  quota: Record<string, number>
}

/** What every part of the service works with. */
export interface Service {
  settings: Settings
  db: Db
  objects: Objects
  bus: Bus
  mail: Mail
  vault: Vault
  line: RoomLine
  /** The service's time in ms. Never the machine's own: processes and tests may be apart. */
  now(): number
  /** Where people reach it, known once it listens. */
  origin: string
  /** Makes the first account an operator's; null once there is an operator. */
  setupCode: string | null
  faults: Faults
}

export interface Running extends Service {
  stop(): Promise<void>
}

export async function startService(settings: Settings): Promise<Running> {
  await mkdir(settings.data, { recursive: true, mode: 0o700 })
  const schema = await readFile(new URL('./schema.sql', import.meta.url), 'utf8')
  const db = await openSqlite(settings.data, schema).catch((error) => {
    if (!(error instanceof DbError) || error.kind !== 'locked') throw error
    throw new SettingError(
      `Another service works on ${settings.data} already. MIRELO_CLOUD_DATA names another folder.`,
    )
  })
  let app: FastifyInstance | undefined
  try {
    const distance = (await db.clock()) - Date.now()
    const operators = await db.all('SELECT id FROM users WHERE operator = 1 LIMIT 1')
    const faults: Faults = { busy: 0, delay: 0, ahead: 0, limits: !settings.dev, quota: {} }
    const service: Service = {
      faults,
      settings,
      db,
      objects: folderObjects(join(settings.data, 'objects')),
      bus: memoryBus(),
      mail: folderMail(join(settings.data, 'mail'), settings.say),
      vault: await openVault(settings.data, settings.key),
      line: roomLine(),
      now: () => Date.now() + distance + faults.ahead,
      origin: '',
      setupCode: operators.length > 0 ? null : `${random(4)}-${random(4)}-${random(4)}`,
    }
    app = makeApp(service)
    const address = await app.listen({ host: settings.host, port: settings.port })
    service.origin = settings.origin ?? address
    const stop = async () => {
      await app?.close()
      await db.close()
    }
    return Object.assign(service, { stop })
  } catch (error) {
    await app?.close()
    await db.close()
    throw error
  }
}
