/*
 * Turns the `dialog` value, a union told apart by `kind`, into the matching dialog component.
 * Names, roles and ids come from the organisation's context, and changes go to the backend through
 * `saveChange` or `saveSucceeds`. Callbacks that return the promise of `saveSucceeds` let the
 * dialog learn how the save went, while confirmations close first and save in the background. Some
 * dialogs lead on to another one by passing a new value to `ask`.
 */
import { useEffect, useState } from 'react'
import { useT } from '../../design/index.ts'
import { bridgeFor } from '../../files/desktop.ts'
import { LibraryAnalyticsModal } from '../../library-analytics/LibraryAnalyticsModal.tsx'
import { ConfirmDialog } from '../dialogs.tsx'
import { showMessage } from '../messages.ts'
import { type OrgDialog, saveChange, saveSucceeds, useOrg } from './context.ts'
import { RequestSeatDialog, TransferTeamOwnershipDialog } from './dialogs/choice-dialogs.tsx'
import { DestinationDialog } from './dialogs/DestinationDialog.tsx'
import { IconDialog } from './dialogs/IconDialog.tsx'
import { CreateTeamDialog, DeleteOrgDialog, NameDialog } from './dialogs/name-dialogs.tsx'
import { OrgLibraryAnalyticsDialog } from './dialogs/OrgLibraryAnalyticsDialog.tsx'
import { TeamFontsDialog } from './dialogs/TeamFontsDialog.tsx'
import { TeamSettingsDialog } from './dialogs/TeamSettingsDialog.tsx'
import type { DestinationSection } from './pages.ts'

const quoted = (name: string) => `“${name}”`

/** Renders the dialog that is open on the organisation's pages. */
export function OrgDialogs({ dialog, onClose }: { dialog: OrgDialog; onClose: () => void }) {
  const t = useT()
  const view = useOrg()
  const { browser, orgId, info, name: orgName, ask } = view
  const { orgs, teams, projects, openShared } = browser.backend.org
  // Takes the arguments of `saveChange` and returns a click handler that closes the dialog and
  // then starts the save without waiting for it. The save doesn't begin until that handler is
  // called, so code that uses `confirm` inside its own handler has to call the result:
  // `confirm(...)()`.
  const confirm =
    (...change: Parameters<typeof saveChange>) =>
    () => {
      onClose()
      void saveChange(...change)
    }
  const common = { onClose }

  switch (dialog.kind) {
    // While `info` is missing or has no seat, the user's current seat counts as 'view'.
    case 'ask-upgrade':
      return (
        <RequestSeatDialog
          {...common}
          orgName={orgName}
          current={info?.seat ?? 'view'}
          onSend={(seat, note) => saveSucceeds(() => orgs.requestSeat(orgId, seat, note), t('Request sent'))}
        />
      )
    // The destinations arrive as a promise, so this case needs a component that can wait for them.
    case 'move':
      return <AsyncMoveDialog {...dialog} {...common} />
    case 'rename-file': {
      const { file } = dialog
      // Renaming needs a `fileKey`, which a shared file may not have yet. `openShared` then
      // supplies one from the file's own key. Both steps run inside `saveSucceeds`, so a failure
      // to open the file counts as a failed rename and the second step is not reached.
      const rename = async (name: string) => {
        const fileKey = file.fileKey ?? (await openShared(file.key)).fileKey
        await browser.workspace.renameFile(fileKey, name)
      }
      return (
        <NameDialog
          {...common}
          title={t('Rename file')}
          label={t('File name')}
          confirm={t('Rename')}
          initial={file.name}
          onDone={(name) => saveSucceeds(() => rename(name))}
        />
      )
    }
    case 'rename-folder': {
      const { folder } = dialog
      return (
        <NameDialog
          {...common}
          title={t('Rename folder')}
          label={t('Folder name')}
          confirm={t('Rename')}
          initial={folder.name}
          onDone={(name) => saveSucceeds(() => projects.update(folder.id, { name }))}
        />
      )
    }
    case 'new-folder': {
      const { teamId, parentId } = dialog
      return (
        <NameDialog
          {...common}
          title={t('New folder')}
          label={t('Folder name')}
          confirm={t('Create folder')}
          onDone={(name) => saveSucceeds(() => projects.create(teamId, { name, parentId }))}
        />
      )
    }
    case 'create-team':
      return (
        <CreateTeamDialog
          {...common}
          orgName={orgName}
          onCreate={async (input) => {
            // `saveChange` gives null on failure and otherwise an object with the new team in
            // `value`. The id of that team is needed to go to its page, which is why
            // `saveSucceeds`, with its plain yes or no, isn't enough here.
            const made = await saveChange(() => teams.create(orgId, input))
            if (made) browser.goToLocation({ kind: 'team', teamId: made.value.id })
            // Tells the dialog whether the team was created.
            return made !== null
          }}
        />
      )
    case 'rename-team': {
      const { team } = dialog
      return (
        <NameDialog
          {...common}
          title={t('Rename team')}
          label={t('Team name')}
          confirm={t('Rename')}
          initial={team.name}
          onDone={(name) => saveSucceeds(() => teams.update(team.id, { name }))}
        />
      )
    }
    // The dialog also leads to the libraries and the fonts. A null `fonts` turns the fonts part
    // off, and the check in `onFonts` keeps null from being spread. Users who can't administer the
    // team get no `onDescription`, so they have no way to save a description from here.
    case 'team-settings': {
      const { team, canAdmin, fonts } = dialog
      const saveDescription = async (description: string) => {
        const changed = await saveChange(() => teams.update(team.id, { description }))
        // Makes the promise reject, so that the settings dialog can tell a failed save from a
        // finished one.
        if (!changed) throw new Error('not saved')
        // `dialog` still holds the team as it was when the dialog was asked for. Asking again with
        // the saved team passes the new description down and keeps the other fields.
        ask({ ...dialog, team: changed.value })
      }
      return (
        <TeamSettingsDialog
          {...common}
          team={team}
          libraries={info?.role !== 'guest'}
          fonts={fonts !== null}
          onLibraries={() => ask({ kind: 'libraries' })}
          onFonts={() => fonts && ask({ kind: 'team-fonts', team, ...fonts })}
          onDescription={canAdmin ? saveDescription : undefined}
        />
      )
    }
    case 'libraries':
      return (
        <OrgLibraryAnalyticsDialog
          {...common}
          org={browser.backend.org}
          orgId={orgId}
          onOpenLibrary={(key, name) => ask({ kind: 'library-analytics', key, name })}
        />
      )
    case 'library-analytics':
      return (
        <LibraryAnalyticsModal
          {...common}
          store={browser.backend.org}
          library={dialog.key}
          name={dialog.name}
          orgId={orgId}
        />
      )
    case 'team-icon': {
      const { team } = dialog
      return (
        <IconDialog
          {...common}
          name={team.name}
          iconUrl={team.icon}
          onSave={(bytes) => saveSucceeds(() => teams.setIcon(team.id, bytes), t('Icon changed'))}
          onRemove={() => saveSucceeds(() => teams.removeIcon(team.id), t('Icon removed'))}
        />
      )
    }
    case 'team-fonts': {
      // The fonts come from the desktop bridge. Without it `fonts` is undefined and nothing is
      // rendered. It is passed after `{...dialog}`, so the bridge's value is the one the dialog
      // gets.
      const fonts = bridgeFor.home()?.fonts
      return (
        fonts && <TeamFontsDialog {...common} {...dialog} fonts={fonts} orgId={orgId} toast={showMessage} />
      )
    }
    case 'transfer': {
      const { team, members } = dialog
      return (
        <TransferTeamOwnershipDialog
          {...common}
          team={team.name}
          members={members}
          onTransfer={(userId) =>
            saveSucceeds(() => teams.transfer(team.id, userId), t('Ownership transferred'))
          }
        />
      )
    }
    case 'leave-team': {
      const { team } = dialog
      return (
        <ConfirmDialog
          {...common}
          title={t('Leave {name}?', { name: team.name })}
          body={t('You lose access to its folders unless everyone in {org} has it.', { org: orgName })}
          action={t('Leave team')}
          onConfirm={() => {
            // Goes to the list of teams before the save starts, so the page of a team that the
            // user is leaving doesn't stay open. The call at the end of the next statement runs
            // the handler that `confirm` returns.
            browser.goToLocation({ kind: 'teams' })
            confirm(() => teams.leave(team.id), t('You left {name}', { name: team.name }))()
          }}
        />
      )
    }
    case 'delete-team': {
      const { team } = dialog
      return (
        <ConfirmDialog
          {...common}
          title={t('Delete {name}?', { name: team.name })}
          body={t('Its folders and files are out of reach for everyone until an admin restores the team.')}
          action={t('Delete team')}
          onConfirm={() => {
            browser.goToLocation({ kind: 'teams' })
            // The second argument is a message with an action here, not plain text. Undo restores
            // the team through a `saveChange` of its own, which works after this dialog is gone
            // because it needs nothing but the team's id.
            confirm(() => teams.remove(team.id), {
              message: t('Deleted {name}', { name: team.name }),
              action: { label: t('Undo'), onAction: () => void saveChange(() => teams.restore(team.id)) },
            })()
          }}
        />
      )
    }
    case 'delete-files': {
      const { files } = dialog
      return (
        <ConfirmDialog
          {...common}
          title={t('Delete {name} forever?', { name: quoted(files[0]?.name ?? '') })}
          body={t('This can’t be undone.')}
          action={t('Delete forever')}
          onConfirm={confirm(() => projects.deleteFilesForever(files.map(({ key }) => key)))}
        />
      )
    }
    case 'delete-folder': {
      const { folder } = dialog
      return (
        <ConfirmDialog
          {...common}
          title={t('Delete {name} forever?', { name: quoted(folder.name) })}
          body={t('This can’t be undone. Folders take everything inside with them.')}
          action={t('Delete forever')}
          onConfirm={confirm(() => projects.deleteForever(folder.id))}
        />
      )
    }
    case 'rename-org':
      return (
        <NameDialog
          {...common}
          title={t('Rename organization')}
          label={t('Organization name')}
          confirm={t('Rename')}
          initial={orgName}
          onDone={(name) => saveSucceeds(() => orgs.update(orgId, { name }))}
        />
      )
    case 'org-icon':
      return (
        <IconDialog
          {...common}
          name={orgName}
          iconUrl={info?.iconUrl ?? null}
          onSave={(bytes) => saveSucceeds(() => orgs.setIcon(orgId, bytes), t('Icon changed'))}
          onRemove={() => saveSucceeds(() => orgs.removeIcon(orgId), t('Icon removed'))}
        />
      )
    case 'delete-org':
      return (
        <DeleteOrgDialog
          {...common}
          name={orgName}
          onDelete={async () => {
            // Waits for the result, unlike the handlers made by `confirm`. The user is moved to
            // the local space after a successful deletion, and a failure leaves both the space and
            // the dialog's own state as they are.
            const done = await saveSucceeds(
              () => orgs.remove(orgId, orgName),
              t('Deleted {name}', { name: orgName }),
            )
            if (done) void browser.switchSpace('local')
            // The dialog gets the same answer that decided about the switch.
            return done
          }}
        />
      )
    case 'leave-org':
      return (
        <ConfirmDialog
          {...common}
          title={t('Leave {name}?', { name: orgName })}
          body={t('You lose access to its teams and files. An admin can invite you again.')}
          action={t('Leave organization')}
          onConfirm={() => {
            // The dialog closes at once, but the switch to the local space waits for the answer.
            // If leaving fails, the user is still a member and stays in the organisation's space.
            onClose()
            void saveSucceeds(() => orgs.leave(orgId), t('You left {name}', { name: orgName })).then(
              (done) => {
                if (done) void browser.switchSpace('local')
              },
            )
          }}
        />
      )
  }
}

/**
 * Taken from the `OrgDialog` union, so that the 'move' dialog can be spread into the component and
 * its fields stay in step with these props.
 */
type MoveProps = Extract<OrgDialog, { kind: 'move' }> & { onClose: () => void }

/**
 * Opens the destination dialog before its destinations are known. `read` is undefined while the
 * promise is pending, and the list is filled in when it settles.
 */
function AsyncMoveDialog({ title, sections, onMove, onClose }: MoveProps) {
  const [read, setRead] = useState<DestinationSection[]>()
  useEffect(() => {
    // Cleared on unmount or when `sections` changes, so that a late answer can't replace the
    // destinations of a newer promise.
    let isWanted = true
    // A failed read becomes an empty list. Leaving `read` undefined would look the same as a read
    // that is still going on.
    sections.then(
      (all) => isWanted && setRead(all),
      () => isWanted && setRead([]),
    )
    return () => {
      isWanted = false
    }
  }, [sections])
  return (
    <DestinationDialog
      title={title}
      sections={read}
      onClose={onClose}
      onMove={(row) => {
        // Closes before the move starts, so a dialog that `onMove` might open isn't closed again
        // by this call.
        onClose()
        onMove(row)
      }}
    />
  )
}
