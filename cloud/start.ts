import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { FastifyInstance } from 'fastify'
import { hasOperator, newSetupCode } from './accounts/operators.ts'
import { openInbox } from './comments/inbox.ts'
import { memoryBus } from './engines/bus.ts'
import { DbError } from './engines/db.ts'
import { folderMail, smtpMail } from './engines/mail.ts'
import { dropUnfinished, folderObjects } from './engines/objects.ts'
import { openProvider } from './engines/provider.ts'
import { openSqlite } from './engines/sqlite.ts'
import { discard } from './files/bytes.ts'
import { makeApp } from './http/app.ts'
import { startLetters } from './jobs/letters.ts'
import { startSweeping } from './jobs/sweep.ts'
import { roomLine } from './rooms/line.ts'
import { RestJobs } from './rooms/rest-jobs.ts'
import { openRooms } from './rooms/rooms.ts'
import { openVault } from './secrets.ts'
import type { Faults, Service } from './service.ts'
import { SettingError, type Settings } from './settings.ts'

export interface Running extends Service {
  stop(): Promise<void>
}

export async function startService(settings: Settings): Promise<Running> {
  await mkdir(settings.data, { recursive: true, mode: 0o700 })
  const schema = await readFile(new URL('./schema.sql', import.meta.url), 'utf8')
  const db = await openSqlite(settings.data, schema).catch((error) => {
    if (!(error instanceof DbError)) throw error
    if (error.kind !== 'locked')
      throw new SettingError(`The database in ${settings.data} can’t be opened: ${error.message}`)
    throw new SettingError(
      `Another service works on ${settings.data} already. MIRELO_CLOUD_DATA names another folder.`,
    )
  })
  let app: FastifyInstance | undefined
  try {
    const distance = (await db.clock()) - Date.now()
    const objects = join(settings.data, 'objects')
    await dropUnfinished(objects)
    const faults: Faults = {
      busy: 0,
      delay: 0,
      ahead: 0,
      limits: !settings.dev,
      quota: {},
      idle: new Map(),
      dieUntold: false,
    }
    const service: Service = {
      faults,
      settings,
      db,
      objects: folderObjects(objects),
      bus: memoryBus(),
      mail: settings.smtp ? smtpMail(settings.smtp) : folderMail(join(settings.data, 'mail'), settings.say),
      provider: settings.oidc ? openProvider(settings.oidc) : null,
      vault: await openVault(settings.data, settings.key),
      line: roomLine(),
      jobs: new RestJobs((id) => {
        // what is left of a failure is swept away
        discard(service, id).catch(() => {})
      }),
      now: () => Date.now() + distance + faults.ahead,
      origin: '',
      setupCode: (await hasOperator(db)) ? null : newSetupCode(),
    }
    app = makeApp(service)
    const rooms = openRooms(service, app.server)
    const inbox = openInbox(service, app.server)
    const address = await app.listen({ host: settings.host, port: settings.port })
    service.origin = settings.origin ?? address
    const jobs = [startSweeping(service), startLetters(service)]
    const stop = async () => {
      for (const end of jobs) end()
      inbox.stop()
      await rooms.stop()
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
