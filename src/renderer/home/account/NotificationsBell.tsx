/*
 * Shows the bell button, its dot and the popover with the list. `useNotificationsBell` ties a
 * `NotificationsBellState` to React: the state object watches the service and tells its
 * subscribers, which renders the bell again.
 */
import { useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import type { NotificationItem } from '../../../shared/notifications/notification-types.ts'
import { IconButton, Popover, useT } from '../../design/index.ts'
import { NotificationsBellState, type NotificationsService } from './bell.ts'
import { NotificationsList } from './NotificationsList.tsx'

/**
 * Has to be one shared object: `useSyncExternalStore` compares snapshots by identity, and a new
 * literal on each call would make it render again and again.
 */
const SILENT = { unread: 0, pending: 0, fresh: false }
const nothing = () => () => {}

function useNotificationsBell(service: NotificationsService, userId: string | undefined) {
  const bell = useMemo(() => (userId ? new NotificationsBellState(service, userId) : null), [service, userId])
  // Runs when the service or user changes and on unmount, so that a replaced bell stops watching
  // the service.
  useEffect(() => () => bell?.close(), [bell])
  const state = useSyncExternalStore(bell?.subscribe ?? nothing, () => bell?.state ?? SILENT)
  return { ...state, markSeen: () => bell?.markSeen() }
}

interface NotificationsBellProps {
  service: NotificationsService
  userId: string | undefined
  onOpen: (item: NotificationItem) => void
  onSettings?: () => void
}

export function NotificationsBell({ service, userId, onOpen, onSettings }: NotificationsBellProps) {
  const t = useT()
  const { unread, fresh, markSeen } = useNotificationsBell(service, userId)
  const [open, setOpen] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  // Marks as seen on closing as well as on opening, so that notifications that arrived while the
  // list was open don't light the dot afterwards.
  const close = () => {
    markSeen()
    setOpen(false)
  }
  const toggle = () => {
    markSeen()
    setOpen(!open)
  }
  return (
    <span className="home-bell">
      <IconButton
        ref={button}
        icon="24.bell"
        size="large"
        label={unread > 0 ? t('Notifications, {n} unread', { n: unread }) : t('Notifications')}
        tooltip={open ? false : t('Notifications')}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={toggle}
      />
      {!open && fresh && <span className="home-bell-dot" />}
      {open && (
        <Popover title={t('Notifications')} anchor={button} width={360} onClose={close}>
          <NotificationsList service={service} onOpen={onOpen} onSettings={onSettings} onClose={close} />
        </Popover>
      )}
    </span>
  )
}
