import { t } from '../i18n/index.ts'
import { DEFAULT_TEAM } from './default-team.ts'

/** Translates a team member's name or role if it is a built-in text. Texts that the user wrote stay as they are. */
const translateBuiltInText = (what: 'name' | 'role', text: string): string =>
  DEFAULT_TEAM.some((member) => member[what] === text) ? t(text) : text

export const translatedMemberName = ({ name }: { name: string }): string => translateBuiltInText('name', name)
export const translatedMemberRole = ({ role }: { role: string }): string => translateBuiltInText('role', role)

/**
 * Replaces a member's translated built-in name and role with the original English texts, for example when a form is
 * saved. They can then still be shown in any language. Texts that the user wrote stay as they are.
 */
export function undoMemberTranslation<Member extends { name: string; role: string }>(member: Member): Member {
  const own = (what: 'name' | 'role') =>
    DEFAULT_TEAM.find((each) => t(each[what]) === member[what])?.[what] ?? member[what]
  return { ...member, name: own('name'), role: own('role') }
}
