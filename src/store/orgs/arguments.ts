import { StoreError } from '../../shared/store/index.ts'
import { checkName, invalid } from '../workspace/rules.ts'

/** As the service takes them. */
const LONGEST_NAME = 100

/** Pages call the store: nothing is taken as it comes. */
export function orgName(value: unknown, what: 'organization' | 'team' | 'folder' | 'group'): string {
  const name = checkName(value, what)
  if (name.length > LONGEST_NAME) throw invalid(`a ${what} name is at most ${LONGEST_NAME} characters`)
  return name
}

export const isText = (value: unknown): value is string => typeof value === 'string'

export const memberRole = (role: unknown): 'editor' | 'viewer' => {
  if (role !== 'editor' && role !== 'viewer') throw invalid('bad role')
  return role
}

export const oneOf = <T extends string>(value: unknown, ...values: T[]): T | undefined =>
  values.find((each) => each === value)

export const texts = (value: unknown): string[] => (Array.isArray(value) ? value.map(String) : [])

/** Who is invited: an address, or else a user group. */
export const invited = ({ email, groupId }: { email?: unknown; groupId?: unknown }) =>
  email ? { email: String(email) } : { groupId: String(groupId ?? '') }

export const notFound = (message: string) => new StoreError('not-found', message)
