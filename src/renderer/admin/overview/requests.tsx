/*
 * Lists requests for seats and for guest access, lets an admin answer them, and edits how seat
 * requests are approved. The two tables get their rows from outside, so the dashboard can pass a
 * short excerpt and the pages a full list. An answer goes from the buttons of a row through `run`
 * to the store, together with the message for that decision. The seat page also switches between
 * pending and all requests, and opens the dialog with the approval rules.
 */
import { useState } from 'react'
import {
  ASKED_SEATS,
  type GuestRequest,
  type SeatRequest,
  type SettingsPatch,
} from '../../../shared/cloud/orgs/records.ts'
import { t, tx } from '../../../shared/i18n/index.ts'
import { daysAgo, formatDate } from '../../../shared/i18n/times.ts'
import { Button, SegmentedControl, Select } from '../../design/index.ts'
import { useAdmin, useAdminData } from '../admin-state.ts'
import { Field, FormDialog } from '../dialogs.tsx'
import { nameOf, SEAT_APPROVAL_LABEL, seatLabel, toOptions } from '../labels.ts'
import { compareByNumber, compareByText, PersonCell, Table, type TableColumn } from '../Table.tsx'

interface RequestButtonsProps {
  /**
   * Gets true for approval and false for denial. The buttons stay disabled until the returned
   * promise resolves, so it must cover the whole request.
   */
  onAnswer: (approve: boolean) => Promise<unknown>
  approve: string
  deny: string
}

/**
 * Buttons to approve or deny a request. After a click both are disabled until the service has answered, because it
 * would reject a second decision.
 */
function RequestButtons({ onAnswer, approve, deny }: RequestButtonsProps) {
  // Null while no answer is under way. Otherwise it holds the decision that was sent, which tells
  // the clicked button, shown as loading, from the other one, which is merely disabled.
  const [sent, setSent] = useState<boolean | null>(null)
  const answer = async (yes: boolean) => {
    setSent(yes)
    await onAnswer(yes)
    // Makes the buttons usable again in case the row is still on screen after the answer.
    setSent(null)
  }
  return (
    <span className="admin-buttons">
      <Button disabled={sent !== null} loading={sent === false} onClick={() => answer(false)}>
        {deny}
      </Button>
      <Button variant="primary" disabled={sent !== null} loading={sent === true} onClick={() => answer(true)}>
        {approve}
      </Button>
    </span>
  )
}

/**
 * Calls everything that isn't approved "Denied", so pending requests must be sorted out before
 * this is called, as the status column does. The date is added only if the request has one.
 */
const stateText = ({ state, answeredAt }: SeatRequest) =>
  `${state === 'approved' ? t('Approved') : t('Denied')}${answeredAt ? ` ${formatDate(answeredAt)}` : ''}`

/**
 * With `showState` the last column shows the outcome of answered requests and buttons for pending
 * ones. Without it every row gets buttons, so callers must then pass pending requests only.
 */
export function SeatRequestsTable({
  rows,
  showState,
}: {
  rows: readonly SeatRequest[]
  showState?: boolean
}) {
  const { store, orgId, run, now } = useAdmin()
  // Shared by both variants of the last column. The message names the seat and the person on
  // approval, but stays general on denial.
  const buttons = (request: SeatRequest) => (
    <RequestButtons
      deny={t('Deny')}
      approve={t('Approve')}
      onAnswer={(approve) =>
        run(
          () => store.admin.answerSeatRequest(orgId, request.id, approve),
          approve
            ? t('Approved {seat} seat for {name}', {
                seat: seatLabel(request.seat),
                name: nameOf(request.person),
              })
            : t('Request denied'),
        )
      }
    />
  )
  const columns: TableColumn<SeatRequest>[] = [
    {
      id: 'name',
      label: t('Name'),
      width: 'minmax(200px, 2fr)',
      compare: compareByText(({ person }) => nameOf(person)),
      render: ({ person }) => <PersonCell person={person} />,
    },
    {
      id: 'seat',
      label: t('Requested seat'),
      width: 120,
      compare: compareByText(({ seat }) => seat),
      // The cell shows the label, while the comparison above uses the seat's key, so the order
      // doesn't depend on the language.
      render: ({ seat }) => seatLabel(seat),
    },
    {
      id: 'note',
      label: t('Message'),
      width: 'minmax(0, 1.5fr)',
      // The column can be narrower than the message, so the title holds the full text. An empty
      // message becomes a dash.
      render: ({ note }) => (
        <span className="admin-quiet" title={note}>
          {note || '—'}
        </span>
      ),
    },
    {
      id: 'at',
      label: t('Requested'),
      width: 110,
      compare: compareByNumber(({ createdAt }) => createdAt),
      // Shown as an age relative to the current time, but compared by the timestamp itself, since
      // the wording wouldn't sort by time.
      render: ({ createdAt }) => daysAgo(createdAt, now()),
    },
    showState
      ? {
          id: 'state',
          label: t('Status'),
          width: 180,
          render: (request) =>
            request.state === 'pending' ? (
              buttons(request)
            ) : (
              <span className="admin-quiet">{stateText(request)}</span>
            ),
        }
      : { id: 'answer', label: '', width: 180, align: 'end', render: buttons },
  ]
  return (
    <Table
      label={t('Seat requests')}
      rows={rows}
      columns={columns}
      rowKey={({ id }) => id}
      empty={t('No pending seat requests')}
    />
  )
}

/**
 * Labels for the types of resource a guest can be invited to. A `project` is called a folder in
 * the interface.
 */
const RESOURCE_LABEL = { team: 'Team', project: 'Folder', file: 'File' }

/**
 * Has no status column, unlike the table of seat requests: every row that is passed in gets
 * buttons to add the guest or dismiss the request.
 */
export function GuestRequestsTable({ rows }: { rows: readonly GuestRequest[] }) {
  const { store, orgId, run, now } = useAdmin()
  const columns: TableColumn<GuestRequest>[] = [
    {
      id: 'guest',
      label: t('Guest'),
      width: 'minmax(200px, 2fr)',
      compare: compareByText(({ email }) => email),
      // The cell expects a person, so the request's email address is wrapped in one without a
      // name.
      render: ({ email }) => <PersonCell person={{ name: null, email }} />,
    },
    {
      id: 'resource',
      label: t('Resource'),
      width: 'minmax(0, 1.5fr)',
      compare: compareByText(({ resource }) => resource.name),
      render: ({ resource }) => (
        <span title={resource.name}>
          {resource.name} <span className="admin-quiet">{t(RESOURCE_LABEL[resource.type])}</span>
        </span>
      ),
    },
    {
      id: 'access',
      label: t('Access'),
      width: 100,
      // Any role other than editor is shown as view access.
      render: ({ role }) => (role === 'editor' ? t('Can edit') : t('Can view')),
    },
    {
      id: 'by',
      label: t('Invited by'),
      compare: compareByText(({ invitedBy }) => nameOf(invitedBy)),
      render: ({ invitedBy }) => nameOf(invitedBy),
    },
    {
      id: 'at',
      label: t('Requested'),
      width: 110,
      compare: compareByNumber(({ createdAt }) => createdAt),
      render: ({ createdAt }) => daysAgo(createdAt, now()),
    },
    {
      id: 'answer',
      label: '',
      width: 150,
      align: 'end',
      render: (request) => (
        <RequestButtons
          deny={tx('request', 'Dismiss')}
          approve={t('Add')}
          onAnswer={(approve) =>
            run(
              () => store.admin.answerGuestRequest(orgId, request.id, approve),
              approve ? t('Added {name}', { name: request.email }) : t('Request dismissed'),
            )
          }
        />
      ),
    },
  ]
  return (
    <Table
      label={t('Guest requests')}
      rows={rows}
      columns={columns}
      rowKey={({ id }) => id}
      empty={t('No pending guest requests')}
    />
  )
}

/**
 * The complete list behind the excerpt on the dashboard. Until the requests have loaded, the table
 * gets an empty list.
 */
export function GuestRequestsPage() {
  const { store, orgId } = useAdmin()
  const { data = [] } = useAdminData(() => store.admin.guestRequests(orgId), [orgId])
  return <GuestRequestsTable rows={data} />
}

/**
 * Loads the list again whenever the choice between pending and all changes, because the choice is
 * part of the request and of the dependencies. The status column is shown for both choices.
 */
export function SeatRequestsPage() {
  const { store, orgId } = useAdmin()
  const [which, setWhich] = useState<'pending' | 'all'>('pending')
  // The dialog is mounted only while this is true, so edits that were cancelled are gone when it
  // is opened again.
  const [settling, setSettling] = useState(false)
  const { data = [] } = useAdminData(() => store.admin.seatRequests(orgId, which), [orgId, which])
  return (
    <>
      <div className="admin-toolbar">
        <SegmentedControl
          label={t('Seat requests')}
          value={which}
          options={[
            { value: 'pending', label: t('Pending') },
            { value: 'all', label: t('All requests') },
          ]}
          onChange={setWhich}
        />
        <span />
        <Button onClick={() => setSettling(true)}>{t('Approval settings')}</Button>
      </div>
      <SeatRequestsTable rows={data} showState />
      {settling && <SeatApprovalSettingsDialog onClose={() => setSettling(false)} />}
    </>
  )
}

/**
 * Edits the approval rule for each seat type that can be requested. Changes stay in this dialog
 * until they are saved.
 */
export function SeatApprovalSettingsDialog({ onClose }: { onClose: () => void }) {
  const { store, orgId, run } = useAdmin()
  const { data: settings } = useAdminData(() => store.admin.settings(orgId), [orgId])
  // Holds only the rules that were changed here, not a copy of the loaded settings.
  const [changed, setChanged] = useState<SettingsPatch['seatApproval']>({})
  // Nothing is shown until the settings have loaded. This return has to stay below the hooks,
  // which React needs to run in the same order on every render.
  if (!settings) return null
  // The changes are spread last, so they win over the loaded rules. If only the rule for one seat
  // was changed, the other menus keep showing the loaded ones.
  const rules = { ...settings.seatApproval, ...changed }
  // Sends just the changed rules, so saving doesn't write back old values for seats that weren't
  // touched.
  const save = () =>
    run(() => store.admin.updateSettings(orgId, { seatApproval: changed }), t('Seat approval settings saved'))
  return (
    <FormDialog title={t('Seat approval settings')} confirm={t('Save')} onConfirm={save} onClose={onClose}>
      <p className="admin-note">{t('Choose how requests for each seat type are approved.')}</p>
      {ASKED_SEATS.map((seat) => (
        <Field key={seat} title={t('{seat} seat', { seat: seatLabel(seat) })}>
          <Select
            label={t('{seat} seat approval', { seat: seatLabel(seat) })}
            variant="outlined"
            value={rules[seat]}
            options={toOptions(SEAT_APPROVAL_LABEL)}
            onChange={(rule) => setChanged({ ...changed, [seat]: rule })}
          />
        </Field>
      ))}
    </FormDialog>
  )
}
