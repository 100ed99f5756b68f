import { StoreError } from '../../shared/store/index.ts'
import { checkName, invalidInputError } from '../workspace/rules.ts'

/** Maximum length of a name that the service accepts, in characters. */
const MAX_ORG_NAME_LENGTH = 100

/** Checks a name that a page sent, and returns it without surrounding spaces. */
export function checkOrgName(
  value: unknown,
  entityKind: 'organization' | 'team' | 'folder' | 'group',
): string {
  const name = checkName(value, entityKind)
  if (name.length > MAX_ORG_NAME_LENGTH)
    throw invalidInputError(`a ${entityKind} name is at most ${MAX_ORG_NAME_LENGTH} characters`)
  return name
}

export const isText = (value: unknown): value is string => typeof value === 'string'

export const checkMemberRole = (role: unknown): 'editor' | 'viewer' => {
  if (role !== 'editor' && role !== 'viewer') throw invalidInputError('bad role')
  return role
}

export const matchingOption = <T extends string>(value: unknown, ...options: T[]): T | undefined =>
  options.find((each) => each === value)

export const toStringList = (value: unknown): string[] => (Array.isArray(value) ? value.map(String) : [])

/** Returns who an invitation is for: an email address, or otherwise a user group. */
export const inviteeOf = ({ email, groupId }: { email?: unknown; groupId?: unknown }) =>
  email ? { email: String(email) } : { groupId: String(groupId ?? '') }

export const notFoundError = (message: string) => new StoreError('not-found', message)
