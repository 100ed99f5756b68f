/*
 * Offers two dialogs in which the user makes a choice and confirms it: asking for another seat,
 * and handing a team to a new owner. Both keep the choice in local state, enable the confirm
 * button only for a valid one, and leave the actual request to a callback whose result goes back
 * to the form.
 */
import { useState } from 'react'
import { SEAT_HINT, SEAT_LABEL } from '../../../../shared/cloud/orgs/labels.ts'
import { ASKED_SEATS, type AskedSeat, type Seat } from '../../../../shared/cloud/orgs/records.ts'
import type { OrgMember } from '../../../../shared/store/index.ts'
import { RadioGroup, Select, TextInput, useT } from '../../../design/index.ts'
import { FormDialog } from './FormDialog.tsx'

type Done = Promise<boolean> | boolean

interface AskToUpgradeProps {
  orgName: string
  current: Seat
  onSend: (seat: AskedSeat, note: string) => Done
  onClose: () => void
}

export function RequestSeatDialog({ orgName, current: currentSeat, onSend, onClose }: AskToUpgradeProps) {
  const t = useT()
  // Full is selected at first. Someone who already has that seat finds the option disabled and
  // can't send the request until another seat is selected.
  const [seat, setSeat] = useState<AskedSeat>('full')
  const [note, setNote] = useState('')
  return (
    <FormDialog
      title={t('Ask to upgrade')}
      size="medium"
      confirm={t('Send request')}
      ok={seat !== currentSeat}
      onConfirm={() => onSend(seat, note.trim())}
      onClose={onClose}
    >
      <p>
        {t('You have a {seat} seat in {org}. Ask an admin for a seat that can edit.', {
          seat: t(SEAT_LABEL[currentSeat]),
          org: orgName,
        })}
      </p>
      <RadioGroup
        label={t('Seat')}
        value={seat}
        onChange={setSeat}
        options={ASKED_SEATS.map((value) => ({
          value,
          label: `${t(SEAT_LABEL[value])} — ${t(SEAT_HINT[value])}`,
          disabled: value === currentSeat,
        }))}
      />
      <TextInput
        size="large"
        label={t('Note')}
        placeholder={t('Add a note (optional)')}
        value={note}
        maxLength={500}
        onChange={setNote}
      />
    </FormDialog>
  )
}

interface TransferProps {
  team: string
  members: readonly OrgMember[]
  onTransfer: (personId: string) => Done
  onClose: () => void
}

export function TransferTeamOwnershipDialog({ team: teamName, members, onTransfer, onClose }: TransferProps) {
  const t = useT()
  // Filters and unwraps in one step: an empty array drops the member, a person is kept as is.
  // Entries without a person, the current owner and members still pending can't take over the
  // team.
  const candidates = members.flatMap(({ person, owner, pending }) =>
    person && !owner && !pending ? person : [],
  )
  // Preselects the first candidate when the dialog mounts. With no candidates this is undefined,
  // which disables the confirm button and shows a hint in place of the select.
  const [chosen, setChosen] = useState(candidates[0]?.id)
  const title = t('Transfer ownership')
  return (
    <FormDialog
      title={title}
      confirm={title}
      destructive
      ok={chosen !== undefined}
      onConfirm={() => chosen !== undefined && onTransfer(chosen)}
      onClose={onClose}
    >
      <p>
        {t(
          'Make someone else the owner of {team}. You’ll stay on the team as a team admin. You can’t undo this.',
          {
            team: teamName,
          },
        )}
      </p>
      {chosen === undefined ? (
        <p>{t('Invite someone to the team first.')}</p>
      ) : (
        <Select
          label={t('New owner')}
          size="large"
          value={chosen}
          options={candidates.map(({ id, name, email }) => ({ value: id, label: name || email }))}
          onChange={setChosen}
        />
      )}
    </FormDialog>
  )
}
