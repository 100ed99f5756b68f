import type { Db } from '../engines/db.ts'
import { passwordFits, random } from '../secrets.ts'
import type { Service } from '../service.ts'
import { type UserRow, userByEmail } from './users.ts'

/** Somebody runs the service. */
export const hasOperator = async (db: Db): Promise<boolean> =>
  (await db.all('SELECT id FROM users WHERE operator = 1 LIMIT 1')).length > 0

export const newSetupCode = (): string => `${random(4)}-${random(4)}-${random(4)}`

export const aboutSetup = (code: string): string =>
  `Set-up code: ${code}\nWhoever signs up with it runs the service.`

/** After an account is gone: if it was the last operator's, whoever reads the console can take over. */
export async function replaceOperator(service: Service): Promise<void> {
  if (service.setupCode || (await hasOperator(service.db))) return
  service.setupCode = newSetupCode()
  service.settings.say(aboutSetup(service.setupCode))
}

/** Lets the owner of an account run the service; null where the password isn't theirs. */
export async function makeOperator(
  { db }: Service,
  email: string,
  password: string,
): Promise<UserRow | null> {
  const user = await userByEmail(db, email)
  if (!(await passwordFits(password, user?.password)) || !user || user.suspended_at !== null) return null
  await db.all('UPDATE users SET operator = 1 WHERE id = $1', [user.id])
  return { ...user, operator: 1 }
}
