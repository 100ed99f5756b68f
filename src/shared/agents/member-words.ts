import { t } from '../i18n/index.ts'
import { DEFAULT_TEAM } from './default-team.ts'

/** What is built in speaks the owner's language; their own words stay as they wrote them. */
const shown = (what: 'name' | 'role', text: string): string =>
  DEFAULT_TEAM.some((member) => member[what] === text) ? t(text) : text

export const memberName = ({ name }: { name: string }): string => shown('name', name)
export const memberRole = ({ role }: { role: string }): string => shown('role', role)

/** The other way round: what a form showed and nobody changed goes on speaking each language. */
export function withOwnWords<Member extends { name: string; role: string }>(member: Member): Member {
  const own = (what: 'name' | 'role') =>
    DEFAULT_TEAM.find((each) => t(each[what]) === member[what])?.[what] ?? member[what]
  return { ...member, name: own('name'), role: own('role') }
}
