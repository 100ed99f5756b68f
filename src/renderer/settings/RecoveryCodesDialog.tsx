/*
 * Shows a list of recovery codes with buttons to copy them or download them as a text file. Both
 * use the same text, with one code on each line; the file also ends with a line break.
 */
import { Button, copyTextWithToast, Dialog, useT } from '../design/index.ts'

interface RecoveryCodesDialogProps {
  title: string
  codes: readonly string[]
  /**
   * Called by the Done button alone. It isn't passed on to `Dialog`, so the dialog has no other
   * way to tell the parent to close it.
   */
  onClose: () => void
}

/**
 * Shows the user's recovery codes for two-factor login. They are shown only once, so neither Escape nor a click outside
 * closes the dialog.
 */
export function RecoveryCodesDialog({ title, codes, onClose }: RecoveryCodesDialogProps) {
  const t = useT()
  const text = codes.join('\n')
  const download = () => {
    const address = URL.createObjectURL(new Blob([`${text}\n`], { type: 'text/plain' }))
    // The link is never added to the page. Its `download` attribute makes the click save the file
    // under that name.
    const link = document.createElement('a')
    link.href = address
    link.download = 'quorix-recovery-codes.txt'
    link.click()
    // The URL keeps the blob in memory until it is revoked. The delay gives the download time to
    // start reading it.
    setTimeout(() => URL.revokeObjectURL(address), 1000)
  }
  return (
    <Dialog
      open
      title={title}
      footer={
        <Button variant="primary" data-two-factor-done="" onClick={onClose}>
          {t('Done')}
        </Button>
      }
    >
      <div className="settings-form">
        <p>
          {t(
            'Keep these codes somewhere safe. If you lose your device, each code logs you in once. They won’t be shown again.',
          )}
        </p>
        <ul className="settings-codes" data-recovery-codes="">
          {codes.map((code) => (
            <li key={code}>{code}</li>
          ))}
        </ul>
        <div className="settings-actions">
          <Button data-recovery-copy="" onClick={() => void copyTextWithToast(text)}>
            {t('Copy')}
          </Button>
          <Button data-recovery-download="" onClick={download}>
            {t('Download')}
          </Button>
        </div>
      </div>
    </Dialog>
  )
}
