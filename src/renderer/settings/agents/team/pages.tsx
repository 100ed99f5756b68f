/*
 * Maps a kind and an id to the title and body of a team page, or to null when the kind is none of
 * the team's. The member is looked up on each call, so the page of a removed member shows a
 * message in place of the form.
 */
import { translatedMemberName } from '../../../../shared/agents/member-texts.ts'
import { t } from '../../../../shared/i18n/index.ts'
import type { SettingsPageContent } from '../rows.tsx'
import type { AgentSettingsService } from '../service.ts'
import { MemberEditor } from './MemberEditor.tsx'

export function teamSettingsPage(
  kind: string,
  id: string,
  service: AgentSettingsService,
): SettingsPageContent | null {
  // The id is ignored here, since a new member gets one when it is saved.
  if (kind === 'add-member') return { title: t('New team member'), body: <MemberEditor service={service} /> }
  if (kind !== 'member') return null
  const member = service.team().find((each) => each.id === id)
  if (!member) return { title: t('Team member'), body: <p>{t('This member isn’t in the team any more.')}</p> }
  return {
    title: translatedMemberName(member),
    // when a changed member is reset, the new key resets the form to the built-in values
    body: <MemberEditor key={`${id} ${member.origin}`} service={service} member={member} />,
  }
}
