/*
 * Lists an organisation's uploaded fonts as one table row per family, and lets an admin upload
 * more or remove a whole family. An upload takes two calls: sharedPick returns the chosen files as
 * candidates with tokens, along with failures and family conflicts, and sharedUpload then sends
 * the tokens back with the admin's answers. The pick result and the family to be removed are kept
 * as state in the list component, and each opens its dialog while it is set. Closing a dialog
 * clears that state.
 */
import { useState } from 'react'
import type { FontScope } from '../../../shared/fonts/face.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import { daysAgo } from '../../../shared/i18n/times.ts'
import { Button, Checkbox, SegmentedControl, showToast } from '../../design/index.ts'
import { showError, useAdmin, useAdminData } from '../admin-state.ts'
import { ConfirmDialog, FormDialog } from '../dialogs.tsx'
import {
  type FontFamily,
  groupByFamily,
  type PickedFonts,
  type SharedFonts,
  uploadResultMessage,
} from '../fonts.ts'
import { compareByNumber, compareByText, RowMenu, Table, type TableColumn } from '../Table.tsx'
import { useOrganisationNames } from './use-names.ts'

/**
 * Checks for the fonts interface before SharedFontList mounts, so the list can call its hooks
 * unconditionally and use fonts without a null check. An early return between the list's own hooks
 * would break React's rule that hooks run in the same order on every render.
 */
export function FontsTab() {
  const { fonts } = useAdmin()
  if (!fonts) return <p className="admin-note">{t('Fonts can be uploaded in the desktop app.')}</p>
  return <SharedFontList fonts={fonts} />
}

/**
 * A family counts as added when its newest face was uploaded: faces uploaded at 100 and 250 give
 * 250. It needs at least one face, because Math.max without arguments returns -Infinity.
 */
const latestUpload = ({ faces }: FontFamily) => Math.max(...faces.map(({ uploadedAt }) => uploadedAt))

function SharedFontList({ fonts }: { fonts: SharedFonts }) {
  const { orgId, run, now } = useAdmin()
  const { orgName } = useOrganisationNames()
  // Holds the answer of the last pick until its upload dialog closes. While it is undefined, no
  // upload dialog is shown.
  const [picked, setPicked] = useState<PickedFonts>()
  const [removing, setRemoving] = useState<FontFamily>()
  // This object is new on every render, so the dependency list below names orgId, the part that
  // can change, instead of scope.
  const scope: FontScope = { type: 'org', orgId }
  const { data } = useAdminData(() => fonts.sharedList({ scope }), [orgId, fonts])
  // Until the data arrives this is an empty list. The table tells loading from empty by checking
  // data itself, not the number of families.
  const families = groupByFamily(data?.faces ?? [])
  // Button handlers don't catch rejected promises, so a failed pick is reported here. A cancelled
  // pick leaves the state as it was, and no dialog opens.
  const pick = async () => {
    try {
      const answer = await fonts.sharedPick({ scope })
      if (!('cancelled' in answer)) setPicked(answer)
    } catch (reason) {
      showError(reason)
    }
  }
  // Takes the uploader of the first face to stand for the family, even if other faces came from
  // someone else. The result is undefined if that face has no known uploader.
  const uploader = ({ faces }: FontFamily) => faces[0]?.uploadedBy?.name
  const columns: TableColumn<FontFamily>[] = [
    {
      id: 'family',
      label: t('Font'),
      width: 'minmax(200px, 2fr)',
      compare: compareByText(({ name }) => name),
      render: ({ name }) => name,
    },
    {
      id: 'styles',
      label: t('Styles'),
      width: 'minmax(200px, 2fr)',
      compare: compareByNumber(({ faces }) => faces.length),
      render: ({ faces }) => (
        <span className="admin-quiet">{faces.map(({ style }) => style).join(', ')}</span>
      ),
    },
    { id: 'by', label: t('Uploaded by'), compare: compareByText(uploader), render: uploader },
    {
      id: 'added',
      label: t('Date added'),
      width: 120,
      compare: compareByNumber(latestUpload),
      // Uses the same value as the comparison above, so the order of the rows agrees with the ages
      // they show.
      render: (family) => <span className="admin-quiet">{daysAgo(latestUpload(family), now())}</span>,
    },
    {
      id: 'menu',
      label: '',
      width: 32,
      align: 'end',
      // The menu has a single entry, so onSelect needn't check which one was chosen. It only opens
      // the confirmation; the removal runs from there.
      render: (family) => (
        <RowMenu
          label={t('Actions for {name}', { name: family.name })}
          entries={[{ id: 'remove', label: t('Remove font') }]}
          onSelect={() => setRemoving(family)}
        />
      ),
    },
  ]
  return (
    <>
      <div className="admin-toolbar">
        <p>
          {t(
            'Fonts uploaded here are available in the font picker for files in {org}. Admins should only upload fonts they own or have a license to use.',
            { org: orgName },
          )}
        </p>
        <span className="admin-quiet">{tp(families.length, '{n} font', '{n} fonts')}</span>
        <Button variant="primary" icon="24.plus.small" onClick={pick}>
          {t('Font')}
        </Button>
      </div>
      <Table
        label={t('Fonts')}
        rows={families}
        columns={columns}
        rowKey={({ name }) => name}
        initialSort={{ column: 'family', direction: 'ascending' }}
        empty={data ? t('No fonts uploaded yet') : t('Loading…')}
      />
      {picked && (
        <FontUploadDialog
          fonts={fonts}
          scope={scope}
          orgName={orgName}
          picked={picked}
          onClose={() => setPicked(undefined)}
        />
      )}
      {removing && (
        <ConfirmDialog
          title={t('Remove {name}?', { name: removing.name })}
          body={t(
            'People at {org} can no longer use {name}. Text already set in it shows as a missing font.',
            { org: orgName, name: removing.name },
          )}
          confirm={t('Remove')}
          destructive
          // remove the fonts by id, because the files of one family may spell its name differently
          onConfirm={() =>
            run(
              () => fonts.sharedRemove({ scope, ids: removing.faces.map(({ id }) => id) }),
              t('Removed {name}', { name: removing.name }),
            )
          }
          onClose={() => setRemoving(undefined)}
        />
      )}
    </>
  )
}

interface FontUploadProps {
  fonts: SharedFonts
  scope: FontScope
  orgName: string
  picked: PickedFonts
  onClose: () => void
}

/**
 * Mounted anew for each pick, so the licence checkbox starts unticked and the choices start from
 * that pick's conflicts.
 */
function FontUploadDialog({ fonts, scope, orgName, picked, onClose }: FontUploadProps) {
  const { run } = useAdmin()
  const [licensed, setLicensed] = useState(false)
  // Every conflicting family starts as 'skip', so replacing existing fonts takes a deliberate
  // choice. Conflicts in families A and B give { A: 'skip', B: 'skip' }.
  const [choices, setChoices] = useState<Record<string, 'skip' | 'replace'>>(() =>
    Object.fromEntries(picked.conflicts.map(({ family }) => [family, 'skip'])),
  )
  const { candidates } = picked
  const upload = async () => {
    // Sends the tokens of all candidates, including those in conflicting families; choices says
    // what to do with these. Files listed as failed have no token here and are left out.
    const tokens = candidates.map(({ token }) => token)
    // licenceConfirmed can be a constant because the dialog's ok condition requires the ticked
    // checkbox. If that condition changes, this value must follow the checkbox.
    const done = await run(() => fonts.sharedUpload({ scope, tokens, choices, licenceConfirmed: true }))
    // The message depends on the upload's result, so it is shown here instead of being passed to
    // run as a fixed text. Nothing is shown if run gives no result.
    if (done) showToast(uploadResultMessage(done.value))
    return done
  }
  // Upload stays disabled if every picked file failed, even with the licence box ticked, because
  // there would be no tokens to send.
  return (
    <FormDialog
      title={t('Upload fonts to {org}', { org: orgName })}
      confirm={t('Upload')}
      ok={licensed && candidates.length > 0}
      onConfirm={upload}
      onClose={onClose}
    >
      <ul className="admin-files">
        {candidates.map(({ token, fileName, faces }) => (
          <li key={token}>
            {fileName}
            <small>{faces.map(({ family, style }) => `${family} ${style}`).join(', ')}</small>
          </li>
        ))}
        {picked.failed.map(({ fileName, reason }) => (
          <li key={fileName} className="admin-error">
            {fileName}
            <small>{reason}</small>
          </li>
        ))}
      </ul>
      {picked.conflicts.map(({ family }) => (
        <div key={family} className="admin-line">
          <span>{t('{name} is there already', { name: family })}</span>
          <SegmentedControl
            label={family}
            value={choices[family] ?? 'skip'}
            options={[
              { value: 'skip', label: t('Skip') },
              { value: 'replace', label: t('Replace') },
            ]}
            onChange={(choice) => setChoices({ ...choices, [family]: choice })}
          />
        </div>
      ))}
      <Checkbox
        label={t('We own these fonts or have a license to share them')}
        checked={licensed}
        onChange={setLicensed}
      />
    </FormDialog>
  )
}
