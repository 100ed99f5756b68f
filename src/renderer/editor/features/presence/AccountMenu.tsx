/*
 * Builds the account button and its menu, whose entries are editor commands: the themes, then
 * shortcuts and the way back to the files. A chosen entry's id goes straight to runEditorCommand.
 */
import { useAccount } from '../../../account/use-account.ts'
import { Avatar, Icon, MenuButton, useT } from '../../../design/index.ts'
import { runEditorCommand } from '../../commands/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { buildMenu } from '../../menus/index.ts'

const THEMES = ['theme.light', 'theme.dark', 'theme.system']

/** The user's account menu in the header. It's shown while no one else has the file open. */
export function AccountMenu() {
  const t = useT()
  const ed = useEditor()
  const { state } = useAccount()
  // While there is no user, the button shows a generic icon and label. An empty name falls back to
  // the email address.
  const me = state?.user
  return (
    <MenuButton
      className="people-account"
      label={t('Account')}
      tooltip={me?.name || me?.email || t('Account')}
      entries={() => [
        { header: t('Theme') },
        ...buildMenu(ed, THEMES, 'account.', true),
        '-',
        ...buildMenu(ed, ['help.shortcuts', 'file.back-to-files'], 'account.'),
      ]}
      onSelect={(id) => runEditorCommand(ed, id)}
    >
      {me ? <Avatar name={me.name || me.email} src={me.picture} size={28} /> : <Icon name="24.person" />}
      <Icon name="16.chevron.down" />
    </MenuButton>
  )
}
