/*
 * Lets the user pick the document's colour profile and whether the colours are converted or only
 * assigned to it. The profile read at mount is the reference: the kind of change, its explanation
 * and the primary button become available only once another profile is selected. Confirming hands
 * both choices to changeColorProfile, and then the dialog closes through its flag in the UI state.
 */
import { useState } from 'react'
import { Banner, Button, Dialog, RadioGroup, showToast, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import {
  changeColorProfile,
  loadPreferredProfileChange,
  PROFILE_NAME,
  type Profile,
  type ProfileChange,
} from './color-profile.ts'
import './file-dialogs.css'

/**
 * Object.keys returns plain strings, so the cast restores the type. The options follow the order
 * of PROFILE_NAME.
 */
const PROFILES = Object.keys(PROFILE_NAME) as Profile[]

export function ColorProfileDialog() {
  const t = useT()
  const ed = useEditor()
  // Read once, so that the "(current)" label and the comparison below keep the same reference
  // while the dialog is open.
  const [current] = useState(() => ed.engine.colorProfile)
  const [profile, setProfile] = useState<Profile>(current)
  // Passed as a function, so React reads the stored choice only at mount. Switching the option
  // here doesn't store it; changeColorProfile does that on confirmation.
  const [how, setHow] = useState<ProfileChange>(loadPreferredProfileChange)
  const other = profile !== current
  const [from, to] = [PROFILE_NAME[current], PROFILE_NAME[profile]]
  const close = () => {
    ed.ui.set({ colorProfileDialog: false })
    ed.focusCanvas()
  }
  const change = () => {
    try {
      changeColorProfile(ed, profile, how)
    } catch (error) {
      showToast({ kind: 'error', message: t((error as Error).message) })
    }
    // Reached after a failure too: the error is shown as a toast, not in the dialog.
    close()
  }
  return (
    <Dialog
      open
      title={t('Color profile')}
      onClose={close}
      footer={
        <>
          <Button variant="secondary" onClick={close}>
            {t('Cancel')}
          </Button>
          <Button variant="primary" disabled={!other} onClick={change}>
            {how === 'convert'
              ? t('Convert to {profile}', { profile: to })
              : t('Assign {profile}', { profile: to })}
          </Button>
        </>
      }
    >
      <div className="file-dialog">
        <RadioGroup
          label={t('Color profile')}
          value={profile}
          options={PROFILES.map((value) => ({
            value,
            label:
              value === current
                ? t('{profile} (current)', { profile: PROFILE_NAME[value] })
                : PROFILE_NAME[value],
          }))}
          onChange={setProfile}
        />
        {other && (
          <>
            <RadioGroup<ProfileChange>
              label={t('Change')}
              value={how}
              options={[
                { value: 'convert', label: t('Convert') },
                { value: 'assign', label: t('Assign') },
              ]}
              onChange={setHow}
            />
            <p className="file-dialog-note">
              {how === 'convert'
                ? t('Colors keep how they look; their values change ({from} → {to}).', { from, to })
                : t('Color values stay as they are; colors will look different in {to}.', { to })}
            </p>
            {how === 'convert' && profile === 'SRGB' && (
              <Banner tone="warning">{t('Colors outside sRGB will be clamped.')}</Banner>
            )}
          </>
        )}
      </div>
    </Dialog>
  )
}
