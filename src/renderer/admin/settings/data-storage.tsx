/**
 * Dialogs in which an admin chooses the region where the organisation's data is stored, or turns on encryption with the
 * organisation's own key. Existing files are then moved or encrypted one after another.
 */
import { useEffect, useRef, useState } from 'react'
import { DATA_REGION_LABEL, type DataRegion } from '../../../shared/cloud/governance.ts'
import { t } from '../../../shared/i18n/index.ts'
import { Button, RadioGroup } from '../../design/index.ts'
import { showError, useAdmin, useAdminData, useStorePart } from '../admin-state.ts'
import { FormDialog, InfoDialog } from '../dialogs.tsx'
import { formatCount, toOptions } from '../labels.ts'

/**
 * Counts of a task. It's finished when `done >= total`, so 0 of 0 also counts as finished.
 */
interface Progress {
  done: number
  total: number
}

/** Repeats a step, such as moving one file, until everything is done, a step fails or the dialog is closed. */
function useStepwiseTask<State>(runNextStep: () => Promise<State>, getProgress: (state: State) => Progress) {
  // `changed` is called once when a run ends, not after each step.
  const { changed } = useAdmin()
  // Undefined until the first step has returned, which lets the dialogs fall back on the counts
  // they loaded. Keeps its last value after a run has ended.
  const [progress, setProgress] = useState<Progress>()
  const [running, setRunning] = useState(false)
  // A ref, because the loop in `start` must read the current value. A state variable would keep
  // the value from the render in which the loop was started.
  const shown = useRef(true)
  useEffect(() => {
    // Set again on every mount. React's Strict Mode runs the cleanup and then the effect again in
    // development, and without this line the ref would stay false and each run would end after one
    // step.
    shown.current = true
    return () => {
      shown.current = false
    }
  }, [])
  // Awaits each step before starting the next. With 3 files left of 10, it makes three calls,
  // which report 8, 9 and 10, and stops at 10 >= 10. A step that throws shows its error and ends
  // the run; calling `start` again goes on with the next step.
  const start = async () => {
    setRunning(true)
    try {
      for (let next = getProgress(await runNextStep()); ; next = getProgress(await runNextStep())) {
        // Closing the dialog doesn't cancel the step that is in progress. Its result is dropped
        // and no further step starts.
        if (!shown.current) break
        setProgress(next)
        if (next.done >= next.total) break
      }
    } catch (reason) {
      showError(reason)
    }
    setRunning(false)
    // Also reached after an error or after closing, because earlier steps may already have changed
    // the stored data.
    changed()
  }
  return { progress, running, start }
}

const ProgressLine = ({ done, total }: Progress) => (
  <div className="admin-progress">
    <progress max={total} value={done} aria-label={t('Progress')} />
    <span>{t('{done} of {total}', { done: formatCount(done), total: formatCount(total) })}</span>
  </div>
)

/**
 * Switches between two views: a form to choose the region, and the progress of moving what is
 * already stored.
 */
export function DataRegionDialog({ onClose }: { onClose: () => void }) {
  const { orgId, run } = useAdmin()
  const identity = useStorePart('identity')
  const { data } = useAdminData(() => identity.dataRegion(orgId), [orgId])
  const [choice, setChoice] = useState<DataRegion>()
  // Files and libraries are added up into one count: 3 of 10 files and 1 of 2 libraries give 4 of
  // 12.
  const steps = useStepwiseTask(
    () => identity.moveNext(orgId),
    ({ files, libraries }) => ({
      done: files.moved + libraries.moved,
      total: files.total + libraries.total,
    }),
  )
  if (!data) return null
  const { files, libraries } = data
  const progress = steps.progress ?? {
    done: files.moved + libraries.moved,
    total: files.total + libraries.total,
  }
  // Until the admin picks something, the stored region is selected. Once a saved choice comes back
  // in `data`, both are equal and the progress view below can appear.
  const region = choice ?? data.region
  // `steps.progress` keeps this view open after the last step. Without it, reaching 12 of 12 would
  // switch back to the form at once.
  if (region === data.region && (progress.done < progress.total || steps.progress))
    return (
      <InfoDialog
        title={t('Data region')}
        onClose={onClose}
        more={
          progress.done < progress.total && (
            <Button loading={steps.running} onClick={steps.start}>
              {t('Move files now')}
            </Button>
          )
        }
      >
        <p>{t('Files and libraries in {region}', { region: t(DATA_REGION_LABEL[data.region]) })}</p>
        <ProgressLine {...progress} />
        <p className="admin-note">{t('New files are there from the start. You can go on later.')}</p>
      </InfoDialog>
    )
  return (
    <FormDialog
      title={t('Data region')}
      confirm={t('Save')}
      ok={region !== data.region}
      // return null to keep the dialog open, because the admin can now move the existing files
      onConfirm={async () => {
        await run(() => identity.setDataRegion(orgId, region), t('Data region saved'))
        return null
      }}
      onClose={onClose}
    >
      <RadioGroup
        label={t('Data region')}
        value={region}
        options={toOptions(DATA_REGION_LABEL).map((option) => ({
          ...option,
          disabled: option.value === 'eu' && !data.available,
        }))}
        onChange={setChoice}
      />
      <p className="admin-note">
        {t('Where files and libraries are kept. Names and addresses of people stay where they are.')}
      </p>
    </FormDialog>
  )
}

export function KeyManagementDialog({ onClose }: { onClose: () => void }) {
  const { orgId, run } = useAdmin()
  const governance = useStorePart('governance')
  const { data } = useAdminData(() => governance.ekm(orgId), [orgId])
  // Missing counts become 0 of 0, which hides the button for encrypting.
  const progressOf = ({ files = 0, encrypted = 0 }) => ({ done: encrypted, total: files })
  const steps = useStepwiseTask(() => governance.encryptNext(orgId), progressOf)
  if (!data) return null
  if (!data.enabled)
    return (
      <FormDialog
        title={t('Key management')}
        confirm={t('Turn on')}
        onConfirm={async () => {
          // A falsy result leaves the form open without starting to encrypt.
          const done = await run(
            () => governance.enableEkm(orgId, { source: 'managed' }),
            t('Key management is on'),
          )
          // Not awaited, so the confirm action ends while the files are still being encrypted.
          // `start` shows the errors of its steps itself.
          if (done) void steps.start()
          // The dialog must stay mounted, because the loop stops after its current step once it's
          // unmounted.
          return null
        }}
        onClose={onClose}
      >
        <p>{t('Files are encrypted with a key that belongs to your organization alone.')}</p>
        <p className="admin-note">{t("Key management can't be turned off again.")}</p>
      </FormDialog>
    )
  const progress = steps.progress ?? progressOf(data)
  return (
    <InfoDialog
      title={t('Key management')}
      onClose={onClose}
      more={
        progress.done < progress.total && (
          <Button loading={steps.running} onClick={steps.start}>
            {t('Encrypt files now')}
          </Button>
        )
      }
    >
      <p>{t('Encrypted files')}</p>
      <ProgressLine {...progress} />
    </InfoDialog>
  )
}
