/*
 * Builds an HTML iframe snippet for the shared file and lets the user copy it. The link and the
 * file key come from the same FileSharing object that the share dialog uses, and useSharingState
 * supplies the current info and state. As long as either the key or the link is missing, the code
 * is an empty string, which keeps the Copy button disabled. The notes below the field depend on
 * the key and on the link access, not on whether copying works.
 */
import { useEffect, useRef } from 'react'
import { Button, Dialog, showToast, useT } from '../../../design/index.ts'
import { type FileSharing, useSharingState } from '../../../sharing/file-sharing.ts'
import { useEditor } from '../../controller/hooks.ts'
import { useCopiedNotice } from './ShareDialog.tsx'

interface ViewProps {
  people: FileSharing
  onBack: () => void
  onClose: () => void
}

const FRAME_ATTRIBUTES = 'style="border: 1px solid rgba(0, 0, 0, 0.1);" width="800" height="450"'

/**
 * Takes the origin from the share link, so the embed points to the same server. A link with
 * "?node-id=12-5" gives "/embed/KEY?node-id=12-5&embed-host=share"; without a node the parameter
 * stays but is empty. The link must be an absolute URL, or else new URL throws.
 */
function createEmbedCode(shareLink: string, fileKey: string): string {
  const node = /[?&]node-id=([\d-]+)/.exec(shareLink)?.[1] ?? ''
  const address = `${new URL(shareLink).origin}/embed/${fileKey}?node-id=${node}&embed-host=share`
  return `<iframe ${FRAME_ATTRIBUTES} src="${address}" allowfullscreen></iframe>`
}

export function EmbedCodeView({ people, onBack, onClose }: ViewProps) {
  const t = useT()
  const ed = useEditor()
  const { info, state } = useSharingState(people)
  const field = useRef<HTMLTextAreaElement>(null)
  const [isCopied, noteCopied] = useCopiedNotice()
  // The key can be known before there is a link. Then the text field is shown, but empty.
  const key = info?.key ?? state?.key
  const link = people.buildLink()
  const code = key && link ? createEmbedCode(link, key) : ''
  // Runs again only when the code itself changes, so other renders don't disturb the user's
  // selection in the field.
  useEffect(() => {
    if (code) field.current?.select()
  }, [code])
  const page = ed.store.readNode(ed.store.page)?.name || t('this page')
  // The text is split at its placeholder instead of being filled in, so that the page name can be
  // set in bold between the two halves. A translation without the placeholder leaves the second
  // half empty.
  const [before, after = ''] = t('Embed {page} in your webpage').split('{page}')
  const copy = async () => {
    try {
      await navigator.clipboard.writeText(code)
      noteCopied()
    } catch {
      showToast({ kind: 'error', message: t("Couldn't copy") })
    }
  }
  return (
    <Dialog
      open
      size="medium"
      className="sharing"
      title={t('Embed')}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onBack}>{t('Cancel')}</Button>
          <Button variant="primary" disabled={!code} onClick={() => void copy()}>
            {isCopied ? t('Copied') : t('Copy')}
          </Button>
        </>
      }
    >
      <div className="sharing-embed">
        <p>
          {before}
          <b>{page}</b>
          {after}
        </p>
        {key ? (
          <textarea
            ref={field}
            readOnly
            rows={4}
            aria-label={t('Copy public embed code')}
            value={code}
            onFocus={(event) => event.currentTarget.select()}
          />
        ) : (
          <p className="sharing-note">
            {t('Share the file first (Copy link or an invite) to get its embed code.')}
          </p>
        )}
        {!(info && info.linkAccess !== 'none' && !info.passwordProtected) && (
          <p className="sharing-note">
            {t(
              'Only files anyone with the link can view, without a password, show in an embed. Change it in Share settings.',
            )}
          </p>
        )}
      </div>
    </Dialog>
  )
}
