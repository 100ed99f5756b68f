/*
 * Renders the row of one model, with a status text and a button that both depend on its state. The
 * button only sends a request; a new status comes in through the `state` prop.
 */
import { type AiModelInfo, type AiModelState, hasChecksums } from '../../../shared/ai/models.ts'
import { formatMegabytes } from '../../../shared/i18n/file-sizes.ts'
import { tx } from '../../../shared/i18n/index.ts'
import { Button, ignoreDoubleClick, showToast, useT } from '../../design/index.ts'
import { SettingsRow } from '../SettingsRow.tsx'
import { getAiCalls } from './client.ts'

/** Shows an AI model that can run on this device: its purpose, size and licence, and whether it is downloaded. */
export function ModelRow({ model, state }: { model: AiModelInfo; state?: AiModelState }) {
  const t = useT()
  const { id, label, use, bytes, license } = model
  // The order matters: a downloaded model reads as downloaded even if it has no checksums, and
  // without checksums an earlier error isn't shown. A missing state reads as not downloaded.
  const status = () => {
    if (state?.state === 'ready') return t('Downloaded')
    if (!hasChecksums(model)) return t("This model isn't available.")
    if (state?.state === 'error') return state.error || t('Download failed')
    if (state?.state !== 'downloading') return t('Not downloaded')
    // Rounds down, so that 100% doesn't appear too early: 299 of 300 bytes gives 99. A size of 0
    // gives 0, which avoids dividing by zero.
    const percent = state.bytes > 0 ? Math.floor(((state.received ?? 0) / state.bytes) * 100) : 0
    return t('Downloading… {percent}%', { percent })
  }
  // Takes the name of the client's method, since both methods get the same argument. The error's
  // own message wins over the general text.
  const changeModel = async (call: 'modelDownload' | 'modelRemove') => {
    try {
      await getAiCalls()![call]({ id })
    } catch (error) {
      const failed =
        call === 'modelRemove' ? t('Couldn’t remove the model') : t('Couldn’t download the model')
      showToast({ kind: 'error', message: (error as Error).message || failed })
    }
  }
  const about = [tx('image', use), formatMegabytes(bytes), license].join(' · ')
  return (
    <SettingsRow
      label={label}
      value={
        <>
          {about}
          <br />
          <span data-model-status={state?.state ?? 'absent'}>{status()}</span>
        </>
      }
    >
      {state?.state === 'ready' ? (
        <Button onClick={ignoreDoubleClick(() => void changeModel('modelRemove'))}>{t('Remove')}</Button>
      ) : (
        hasChecksums(model) && (
          <Button
            disabled={state?.state === 'downloading'}
            onClick={ignoreDoubleClick(() => void changeModel('modelDownload'))}
          >
            {t('Download')}
          </Button>
        )
      )}
    </SettingsRow>
  )
}
