/*
 * Shows a question for as long as `tools.state.confirm` holds one, and passes the user's answer to
 * `answerDownload`. The dialog has no state of its own and is always rendered as open, so it
 * disappears only when the store no longer has a question.
 */
import { formatMegabytes } from '../../../../shared/i18n/file-sizes.ts'
import { tx } from '../../../../shared/i18n/index.ts'
import { Button, Dialog, useT } from '../../../design/index.ts'
import { useEditor, useStoreSlice } from '../../controller/hooks.ts'
import { imageToolsOf } from '../../image-tools/tools.ts'

/** Asks the user before an AI model is downloaded. */
export function ModelDownloadDialog() {
  const t = useT()
  const tools = imageToolsOf(useEditor())
  const asked = useStoreSlice(tools.state, (state) => state.confirm)
  if (!asked) return null
  // If there is a provider, the dialog is wider and offers it as a third answer, besides
  // downloading and cancelling.
  const { info, provider } = asked
  const size = formatMegabytes(info.bytes)
  // The keys must match the placeholders in the translated sentence below.
  const answers = {
    use: tx('image', info.use),
    model: info.label,
    license: info.license,
    size,
  }
  return (
    <Dialog
      open
      title={t('Download AI model?')}
      size={provider ? 'medium' : 'small'}
      onClose={() => tools.answerDownload('no')}
      footer={
        <>
          <Button onClick={() => tools.answerDownload('no')}>{t('Cancel')}</Button>
          {provider && (
            <Button onClick={() => tools.answerDownload('provider')}>
              {t('Use {provider}', { provider })}
            </Button>
          )}
          <Button variant="primary" onClick={() => tools.answerDownload('yes')}>
            {t('Download ({size})', { size })}
          </Button>
        </>
      }
    >
      <p data-model-download={info.id}>
        {t(
          '{use} runs on this computer with {model} ({license}). It downloads once ({size}) and is kept for next time. You can remove it in Settings › AI.',
          answers,
        )}
      </p>
    </Dialog>
  )
}
