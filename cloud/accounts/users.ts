import type { User } from '../../src/shared/cloud/records.ts'
import { claimInvitations } from '../access/members.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { joinOrgByEmailDomain } from '../orgs/domain-capture.ts'
import { randomCharacters } from '../secrets.ts'
import type { Service } from '../service.ts'

export interface UserRow {
  id: string
  email: string
  provider: 'google' | 'saml' | 'password' | 'dev'
  subject: string | null
  name: string
  picture: string
  work_role: string
  view_history: number
  prefs: string
  language: string
  password: string | null
  two_factor: string | null
  operator: number
  confirmed_at: number | null
  created_at: number
  suspended_at: number | null
  suspended_reason: string | null
}

export const userById = (db: Db, id: string) =>
  firstRow(db.all<UserRow>('SELECT * FROM users WHERE id = $1', [id]))

export const userByEmail = (db: Db, email: string) =>
  firstRow(db.all<UserRow>('SELECT * FROM users WHERE lower(email) = $1', [email.toLowerCase()]))

export const toPublicUser = ({ id, email, name, picture }: UserRow): User => ({ id, email, name, picture })

/** Creates an account. Throws a `unique` error if the email address already has one. */
export async function createUser(
  service: Service,
  db: Db,
  user: Pick<UserRow, 'email' | 'name' | 'provider'> & {
    subject?: string
    password?: string | null
    operator?: boolean
    confirmed: boolean
  },
): Promise<UserRow> {
  const now = service.now()
  // Queries compare addresses in lower case, but databases convert only ASCII letters. An address with other letters is
  // therefore stored in lower case, or it would never be found again.
  const email = /[^ -~]/.test(user.email) ? user.email.toLowerCase() : user.email
  return db.tx(async (t) => {
    const [row] = await t.all<UserRow>(
      `INSERT INTO users (id, email, provider, subject, name, password, operator, confirmed_at, created_at)
       VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9) RETURNING *`,
      [
        randomCharacters(20),
        email,
        user.provider,
        user.subject ?? null,
        user.name,
        user.password ?? null,
        user.operator ?? false,
        user.confirmed ? now : null,
        now,
      ],
    )
    if (user.confirmed) {
      await claimInvitations(t, row.id, row.email, now)
      await joinOrgByEmailDomain(service, t, row)
    }
    return row
  })
}
