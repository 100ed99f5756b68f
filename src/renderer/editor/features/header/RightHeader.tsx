import type { ReactNode } from 'react'
import { tp } from '../../../../shared/i18n/index.ts'
import { useAccount } from '../../../account/use-account.ts'
import { Button, Icon, IconButton, MenuButton, useT } from '../../../design/index.ts'
import { COMMANDS_BY_ID, runEditorCommand, shortcutOf } from '../../commands/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { buildMenu } from '../../menus/index.ts'
import { HEADER } from '../../screen-slots.ts'
import { renderSlot, useFilledSlots } from '../../shell/Slots.tsx'
import { useIsGuest, usePresenceValue } from '../presence/hooks.ts'
import './header.css'
import { SaveStatusIcon } from './SaveStatusIcon.tsx'

interface RightHeaderProps {
  /** Whether the header is inside a card, and therefore needs no height, padding or border. */
  compact?: boolean
  /** The zoom menu, for panels that don't show it next to their tabs. */
  zoom?: ReactNode
}

const People = () => useFilledSlots(HEADER).map(([name, Part]) => renderSlot(name, Part))

/** The header of every right panel. "Present" and "Share" are hidden if no feature provides their commands. */
export function RightHeader({ compact = false, zoom }: RightHeaderProps) {
  const t = useT()
  const ed = useEditor()
  const isGuest = useIsGuest()
  const present = COMMANDS_BY_ID.get('view.present')
  return (
    <div className="editor-right-header" data-compact={compact ? '' : undefined}>
      {zoom}
      <People />
      <span className="editor-header-gap" />
      <SaveStatusIcon />
      {present && (
        <span className="editor-present">
          <IconButton
            size="large"
            icon="24.play"
            label={t('Present')}
            shortcut={shortcutOf(present)}
            onClick={() => runEditorCommand(ed, 'view.present')}
          />
          <MenuButton
            label={t('Present options')}
            align="end"
            entries={() =>
              buildMenu(ed, ['view.present', 'view.present-here', '-', 'view.preview'], 'present.')
            }
            onSelect={(id) => runEditorCommand(ed, id)}
          >
            <Icon name="16.chevron.down" />
          </MenuButton>
        </span>
      )}
      {isGuest ? <GuestLoginButtons /> : COMMANDS_BY_ID.has('file.share-preview') && <ShareButton />}
    </div>
  )
}

function ShareButton() {
  const t = useT()
  const ed = useEditor()
  const requests = usePresenceValue((room) => room.requests) ?? 0
  const asked = tp(requests, '{n} person asks to edit', '{n} people ask to edit')
  return (
    <Button
      variant="primary"
      size="large"
      tooltip={requests > 0 ? asked : undefined}
      onClick={() => runEditorCommand(ed, 'file.share-preview')}
    >
      {t('Share')}
      {requests > 0 && <span className="editor-requests">{requests}</span>}
    </Button>
  )
}

/** Buttons for people without an account. After logging in or signing up, they return to this file. */
function GuestLoginButtons() {
  const t = useT()
  const { run } = useAccount()
  return (
    <span className="editor-guest">
      <Button size="large" onClick={() => void run('log-in')}>
        {t('Log in')}
      </Button>
      <Button variant="primary" size="large" onClick={() => void run('sign-up')}>
        {t('Sign up')}
      </Button>
    </span>
  )
}
