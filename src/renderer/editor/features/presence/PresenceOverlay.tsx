/*
 * Stacks the collaboration parts over the canvas and decides from the presence state which of them
 * show. The chat field is rendered in any case, while the notices need a presence object.
 */
import { Icon, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { presenceOf } from '../../presence/service.ts'
import { AudioCallPanel } from './AudioCallPanel.tsx'
import { CursorChat } from './CursorChat.tsx'
import { FollowNotices } from './FollowNotices.tsx'
import { usePresence } from './hooks.ts'
import { SeparatedCopyNotice } from './SeparatedCopyNotice.tsx'
import { ViewerBanner } from './ViewerBanner.tsx'
import './presence.css'

/** Shown over the canvas while users work together: the chat at the pointer, notices, and the audio conversation. */
export const PresenceOverlay = () => (
  <>
    <CursorChat />
    {presenceOf(useEditor()) && <PresenceNotices />}
  </>
)

/**
 * Must stay behind the presenceOf check in PresenceOverlay, because usePresence throws when there
 * is no presence object.
 */
function PresenceNotices() {
  const t = useT()
  // If both trashed and mainTrashed are set, a single banner appears and the wording for the file
  // itself wins.
  const [{ shared, role, limited, trashed, mainTrashed, audio }] = usePresence()
  const { fileKey } = useEditor().source
  return (
    <div className="people-notices">
      {(trashed || mainTrashed) && (
        <div className="people-banner" role="status">
          <Icon name="24.info" />
          <span>{trashed ? t('This file is in Trash') : t('This branch’s main file is in Trash')}</span>
        </div>
      )}
      {shared && role === 'viewer' && !limited && <ViewerBanner />}
      {(!shared || role === 'owner') && fileKey && <SeparatedCopyNotice fileKey={fileKey} />}
      <FollowNotices />
      {audio.inCall && <AudioCallPanel />}
    </div>
  )
}
