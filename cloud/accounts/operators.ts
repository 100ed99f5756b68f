import { firstRow } from '../engines/db.ts'
import { hashSecret, randomCharacters, verifyPassword } from '../secrets.ts'
import type { Service } from '../service.ts'
import { type UserRow, userByEmail } from './users.ts'

/** Returns the values for the set-up code's row in the table of one-time codes. */
const setupCodeValues = (service: Service, code: string) => [
  hashSecret(code),
  JSON.stringify({ sealed: service.vault.encrypt(code) }),
  Number.MAX_SAFE_INTEGER,
]

/**
 * Returns the set-up code, or null if the service has an operator already. The user who signs up with this code becomes
 * the operator. All processes use the same code, and it survives restarts.
 */
export async function getOrCreateSetupCode(service: Service): Promise<string | null> {
  const { db, vault } = service
  const operators = await db.all('SELECT id FROM users WHERE operator = 1 LIMIT 1')
  if (operators.length > 0) return null
  const known = await firstRow(
    db.all<{ data: string }>("SELECT data FROM codes WHERE kind = 'setup' LIMIT 1"),
  )
  if (known) return vault.open(JSON.parse(known.data).sealed)
  const code = `${randomCharacters(4)}-${randomCharacters(4)}-${randomCharacters(4)}`
  await storeSetupCode(service, code)
  return code
}

export const storeSetupCode = (service: Service, code: string) =>
  service.db.all(
    "INSERT INTO codes (hash, data, expires_at, kind) VALUES ($1, $2, $3, 'setup')",
    setupCodeValues(service, code),
  )

/**
 * Checks the set-up code and uses it up. Even if several people send the code at the same time, only one of them
 * becomes the operator.
 */
export const redeemSetupCode = async ({ db }: Service, code: string): Promise<boolean> => {
  const taken = await db.all(
    `DELETE FROM codes WHERE kind = 'setup'
       AND EXISTS (SELECT 1 FROM codes c WHERE c.kind = 'setup' AND c.hash = $1) RETURNING hash`,
    [hashSecret(code)],
  )
  return taken.length > 0
}

export const setupCodeMessage = (code: string): string =>
  `Set-up code: ${code}\nWhoever signs up with it runs the service.`

/**
 * Creates a new set-up code if the service has no operator any more, and prints it to the service's console. Call this
 * after an account was deleted.
 */
export async function printSetupCodeIfNeeded(service: Service): Promise<void> {
  const known = await firstRow(service.db.all("SELECT hash FROM codes WHERE kind = 'setup' LIMIT 1"))
  const code = known ? null : await getOrCreateSetupCode(service)
  if (code) service.settings.printLine(setupCodeMessage(code))
}

/** Makes an account an operator of the service. Returns null if the password is wrong or the account is suspended. */
export async function makeOperator(
  { db }: Service,
  email: string,
  password: string,
): Promise<UserRow | null> {
  const user = await userByEmail(db, email)
  if (!(await verifyPassword(password, user?.password)) || !user || user.suspended_at !== null) return null
  await db.all('UPDATE users SET operator = 1 WHERE id = $1', [user.id])
  return { ...user, operator: 1 }
}
