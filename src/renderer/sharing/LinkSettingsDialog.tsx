/*
 * Lets the user edit a file's link settings as a draft and save them together. `useSharingState`
 * supplies the saved settings, `changes` holds just the fields touched here, and the controls show
 * the second laid over the first. Controls write through `change`; the menus for audience and role
 * go through `setAudience`, which adds what the organisation's policy demands. The draft reaches
 * the store when `save` hands it to `updateLinkSettings`, so cancelling drops it.
 */
import { useState } from 'react'
import { randomLettersAndDigits } from '../../shared/cloud/keys.ts'
import { generateLinkPassword } from '../../shared/cloud/link-rules.ts'
import { getLocale } from '../../shared/i18n/index.ts'
import { formatDate } from '../../shared/i18n/times.ts'
import type { LinkPatch } from '../../shared/store/index.ts'
import { Button, Dialog, Select, Switch, TextInput, useT } from '../design/index.ts'
import { type FileSharing, generalAccessOf, linkAccessOf, useSharingState } from './file-sharing.ts'
import './sharing.css'

const HOUR = 60 * 60_000
const DAY = 24 * HOUR

interface ViewProps {
  people: FileSharing
  onBack: () => void
  onClose: () => void
}

/** A dialog that sets who can open the file by its link, and whether they can edit it. */
export function LinkSettingsDialog({ people: fileSharing, onBack, onClose }: ViewProps) {
  const t = useT()
  const { info, state } = useSharingState(fileSharing)
  // A missing field means unchanged, which differs from `null`: a null `linkPassword` removes the
  // password, and a null `linkExpiresAt` removes the expiry date.
  const [changes, setChanges] = useState<LinkPatch>({})
  const [isSaving, setSaving] = useState(false)
  // Merges into the `changes` of the current render, so of two calls in one event handler the
  // second would discard the first. Fields that belong together must go in one call, as in
  // `setAudience`.
  const change = (more: LinkPatch) => setChanges({ ...changes, ...more })
  const { linkAccess = info?.linkAccess ?? 'none', orgLinkAccess = info?.orgLinkAccess ?? 'none' } = changes
  // the settings with the changes made in this dialog; `info` is null if the file was never shared
  const asked = { ...info, linkAccess, orgLinkAccess }
  // The team's access can outweigh the link's. If the link lets the organisation view and the team
  // lets it edit, this gives 'org' and 'editor', and the menus show that.
  const { audience, role: access } = generalAccessOf(asked)
  // What the whole organisation may do because of the file's team. The link must not grant the same access again:
  // people would otherwise keep it when the team takes it away.
  const byTeam = info?.org?.access ?? 'none'
  const isOpen = audience === 'anyone'
  const { publicLinks = true, passwordRequired, linkExpiryMaxHours, passwordMode } = info?.policy ?? {}
  // Infinite if the policy sets no limit, so comparisons need no special case, and
  // `Number.isFinite(longest)` tells whether an expiry date is compulsory.
  const longest = (linkExpiryMaxHours ?? Number.POSITIVE_INFINITY) * HOUR
  // The role to suggest when the user opens the link to more people. It is the link's current role, not the role that
  // the organisation has through the file's team.
  const usual = linkAccessOf(asked).role === 'editor' ? 'editor' : 'viewer'
  // Sets one grant and clears the other. If the team already lets the organisation view, 'org'
  // with 'editor' stores 'editor', but 'org' with 'viewer' stores 'none'. An existing password is
  // kept, and so is an expiry date within the limit: with a limit of 168 hours, a date 30 days
  // ahead moves to 7 days from now, while one 3 days ahead stays.
  const setAudience = (to: string, role: 'viewer' | 'editor' = usual) =>
    change({
      // fill in the password and the expiry date that the organisation requires for public links
      ...(to === 'anyone' && passwordRequired && !hasPassword && { linkPassword: newPassword() }),
      ...(to === 'anyone' &&
        Number.isFinite(longest) &&
        (expiresAt === null || expiresAt > Date.now() + longest) && { linkExpiresAt: Date.now() + longest }),
      linkAccess: to === 'anyone' ? role : 'none',
      ...(info?.org && {
        orgLinkAccess: to === 'org' && byTeam !== 'editor' && byTeam !== role ? role : 'none',
      }),
    })
  // An empty string still counts as a password here, so the switch stays on while the user clears
  // the field to type another.
  const hasPassword =
    changes.linkPassword === undefined ? (info?.passwordProtected ?? false) : changes.linkPassword !== null
  // Compares with `undefined` because `??` would treat a chosen `null` (no expiry) as unchanged
  // and bring back the saved date.
  const expiresAt =
    changes.linkExpiresAt === undefined ? (info?.linkExpiresAt ?? null) : changes.linkExpiresAt
  const isManaging = info?.access.canManage ?? !state?.shared

  // `updateLinkSettings` shows a failure in a toast and resolves to false. The dialog then stays
  // open with the draft intact.
  const save = async () => {
    setSaving(true)
    // Without changes the call is skipped. Otherwise, just pressing Save would upload and share a
    // file that isn't shared yet.
    const isDone = Object.keys(changes).length === 0 || (await fileSharing.updateLinkSettings(changes))
    setSaving(false)
    if (isDone) onBack()
  }
  const days = (n: number) => Date.now() + n * DAY
  // Offers the periods that fit the limit. 168 hours are exactly 7 days, so 1 and 7 remain; 12
  // hours leave none, and the menu then drops its separator too.
  const ends = [1, 7, 30].filter((n) => n * DAY <= longest)
  // If the team gives the organisation access, the 'invited' option is left out, and if that
  // access is 'editor', so is the role menu for 'org'. The link's settings couldn't take away what
  // the team grants.
  return (
    <Dialog
      open
      size="medium"
      className="sharing"
      title={t('Share settings')}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onBack}>{t('Cancel')}</Button>
          <Button
            variant="primary"
            // an empty password wouldn't protect the link
            disabled={changes.linkPassword === ''}
            loading={isSaving}
            onClick={() => void save()}
          >
            {t('Save')}
          </Button>
        </>
      }
    >
      <div className="sharing-settings" lang={getLocale()}>
        <SettingRow label={t('Who can open the link')}>
          <Select
            label={t('Who can open the link')}
            value={audience as string}
            options={[
              ...(byTeam === 'none' ? [{ value: 'invited', label: t('People invited to file') }] : []),
              ...(info?.org ? [{ value: 'org', label: t('Anyone at {org}', { org: info.org.name }) }] : []),
              ...(publicLinks ? [{ value: 'anyone', label: t('Anyone') }] : []),
            ]}
            onChange={(to) => setAudience(to)}
          />
        </SettingRow>
        {audience !== 'invited' && !(audience === 'org' && byTeam === 'editor') && (
          <SettingRow label={t('They')}>
            <Select
              label={t('They')}
              value={access as 'viewer' | 'editor'}
              options={[
                { value: 'viewer', label: t('can view') },
                { value: 'editor', label: t('can edit') },
              ]}
              onChange={(role) => setAudience(audience, role)}
            />
          </SettingRow>
        )}
        {isOpen && (
          <>
            <SettingRow label={t('Link expires')}>
              <Select
                label={t('Link expires')}
                value={expiresAt === null ? 'never' : 'set'}
                disabled={!fileSharing.canRemoveAccess}
                options={[
                  ...(Number.isFinite(longest) ? [] : [{ value: 'never', label: t('Never') }]),
                  ...(expiresAt === null ? [] : [{ value: 'set', label: formatDate(expiresAt) }]),
                  ...(ends.length > 0 ? (['-'] as const) : []),
                  ...ends.map((n) => ({ value: String(n), label: formatDate(days(n)) })),
                ]}
                onChange={(to) =>
                  to !== 'set' && change({ linkExpiresAt: to === 'never' ? null : days(Number(to)) })
                }
              />
            </SettingRow>
            <Switch
              showLabel
              label={t('Require a password')}
              checked={hasPassword}
              disabled={!fileSharing.canRemoveAccess}
              // if the organisation requires a password, turning the switch off only generates a new one
              onChange={(on) => change({ linkPassword: on || passwordRequired ? newPassword() : null })}
            />
            {typeof changes.linkPassword === 'string' && (
              <>
                <TextInput
                  label={t('Password')}
                  value={changes.linkPassword}
                  onChange={(linkPassword) => passwordMode !== 'generated' && change({ linkPassword })}
                />
                <p className="sharing-note">{t('Copy it now: it isn’t shown again once it’s saved.')}</p>
              </>
            )}
          </>
        )}
        <Switch
          showLabel
          label={t('Viewers can copy, share, and export from this file')}
          checked={changes.viewersCanCopy ?? info?.viewersCanCopy ?? true}
          disabled={!isManaging}
          onChange={(viewersCanCopy) => change({ viewersCanCopy })}
        />
      </div>
    </Dialog>
  )
}

/**
 * Draws on the browser's cryptographic generator, because the output of `Math.random` can be
 * predicted.
 */
const newPassword = () =>
  generateLinkPassword((length) => randomLettersAndDigits(length, (bytes) => crypto.getRandomValues(bytes)))

const SettingRow = ({ label, children }: { label: string; children: React.ReactNode }) => (
  <div className="sharing-setting">
    <span>{label}</span>
    {children}
  </div>
)
