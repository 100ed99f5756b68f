/*
 * Asks for a Vuzir access token, connects with it and, if images are waiting, fetches them right
 * away. The dialog moves through the phases form, checking, fetching and done, and `phase` decides
 * both the content and the footer. Errors that a different token may solve lead back to the form.
 * Closing the dialog doesn't stop a running request, but its result no longer changes the dialog.
 */
import { useEffect, useRef, useState } from 'react'
import { errorMessageForUsers } from '../../shared/store/index.ts'
import type { VuzirErrorCode, VuzirUser } from '../../shared/vuzir/calls.ts'
import { Button, Dialog, TextInput, useT } from '../design/index.ts'
import type { VuzirClient } from './client.ts'
import {
  connectedText,
  fetchedImagesText,
  type ImageFetchOutcome,
  type PendingImages,
  vuzirErrorText,
} from './texts.ts'
import './connect-dialog.css'

/**
 * Each phase carries just the data it shows. `outcome` is absent if there were no images to fetch,
 * and the final text then only confirms the connection.
 */
type Phase =
  | { name: 'form'; error?: string }
  | { name: 'checking' }
  | { name: 'fetching'; done: number; total: number }
  | { name: 'done'; user: VuzirUser | null; outcome?: ImageFetchOutcome }

interface VuzirConnectDialogProps {
  client: VuzirClient
  /** Images to fetch as soon as the connection is established. */
  pending?: PendingImages
  /**
   * An error from before the dialog opened, shown in the form from the start.
   */
  reason?: VuzirErrorCode
  onClose: () => void
}

export function VuzirConnectDialog({
  client,
  pending: pendingImages,
  reason: initialError,
  onClose,
}: VuzirConnectDialogProps) {
  const t = useT()
  const [token, setToken] = useState('')
  const web = client.kind === 'web'
  // Makes the form phase with the error already worded, as the text for being offline differs
  // between browser and desktop.
  const form = (error?: VuzirErrorCode): Phase => ({
    name: 'form',
    error: error && vuzirErrorText(error, web),
  })
  const [phase, setPhase] = useState<Phase>(() => form(initialError))
  // A ref rather than state, because `connect` must see the current value after its awaits, not
  // the one from the render in which it began.
  const open = useRef(true)
  useEffect(() => {
    // Set again here because React's strict mode runs the cleanup and then the effect once more
    // during development, which would otherwise leave it false.
    open.current = true
    return () => {
      open.current = false
    }
  }, [])

  const connect = async () => {
    // Leaving the form phase blocks a second attempt while one is running.
    if (!token.trim() || phase.name !== 'form') return
    setPhase({ name: 'checking' })
    // After a rejection, the handler returns nothing, so `answer` is undefined and the function
    // ends below, with the error already shown.
    const answer = await client.connect(token).catch((error: unknown) => {
      // the token is valid, but it couldn't be stored securely on this device
      const text = errorMessageForUsers(error) ?? vuzirErrorText('failed', web)
      if (open.current) setPhase({ name: 'form', error: text })
    })
    if (!open.current || !answer) return
    // The typed token stays in the field here, so that the user can correct it.
    if (!answer.ok) return setPhase(form(answer.error))
    // Once accepted, the token isn't needed in the page's state. If fetching then leads back to
    // the form, the field is empty for a new one.
    setToken('')
    if (!pendingImages) return setPhase({ name: 'done', user: answer.value.user })
    setPhase({ name: 'fetching', done: 0, total: pendingImages.count })
    const outcome = await pendingImages.run(
      (done, total) => open.current && setPhase({ name: 'fetching', done, total }),
    )
    if (!open.current) return
    // Waiting or reconnecting helps with these two errors, not another token, so they are shown in
    // the done phase. Others, such as 'no-access', reopen the form.
    const again = !outcome.ok && outcome.error !== 'rate-limited' && outcome.error !== 'offline'
    setPhase(again ? form(outcome.error) : { name: 'done', user: answer.value.user, outcome })
  }

  // The primary button shows as loading in both the checking and the fetching phase.
  const footer =
    phase.name === 'done' ? (
      <Button variant="primary" onClick={onClose}>
        {t('Done')}
      </Button>
    ) : (
      <>
        <Button onClick={onClose}>{t('Cancel')}</Button>
        <Button
          variant="primary"
          disabled={!token.trim() && phase.name === 'form'}
          loading={phase.name !== 'form'}
          onClick={() => void connect()}
        >
          {t('Connect')}
        </Button>
      </>
    )
  return (
    <Dialog
      open
      title={t(pendingImages ? 'Bring images from Vuzir' : 'Connect to Vuzir')}
      size="small"
      onClose={onClose}
      footer={footer}
    >
      <div className="vuzir-images">
        {phase.name === 'done' ? (
          <p role="status">
            {!phase.outcome
              ? connectedText(phase.user)
              : phase.outcome.ok
                ? fetchedImagesText(phase.outcome)
                : vuzirErrorText(phase.outcome.error, web)}
          </p>
        ) : phase.name === 'fetching' ? (
          <p role="status">{t('{done} of {total} images', { done: phase.done, total: phase.total })}</p>
        ) : (
          <>
            <p>
              {t(
                pendingImages
                  ? 'Vuzir’s clipboard has no images. Paste a personal access token that may read file content, and they are fetched from the file you copied from.'
                  : 'Paste a personal access token that may read file content. Images of layers that you paste from Vuzir are fetched with it.',
              )}
            </p>
            <TextInput
              label={t('Personal access token')}
              placeholder={t('Personal access token')}
              value={token}
              onChange={setToken}
              secret
              autoFocus
              size="large"
              disabled={phase.name === 'checking'}
              invalid={phase.name === 'form' && !!phase.error}
            />
            {phase.name === 'form' && phase.error && (
              <p role="alert" className="vuzir-images-error">
                {phase.error}
              </p>
            )}
            {web && <p className="vuzir-images-hint">{t('Kept until you close this tab.')}</p>}
          </>
        )}
      </div>
    </Dialog>
  )
}
