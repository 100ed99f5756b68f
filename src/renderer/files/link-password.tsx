import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import { isStoreError } from '../../shared/store/index.ts'
import { Button, Dialog, TextInput, useT } from '../design/index.ts'

interface PasswordRequirement {
  passwordRequired?: boolean
  /** Whether a password was given, but was incorrect. */
  wrong?: boolean
}

const passwordRequirementOf = (error: unknown): PasswordRequirement | null => {
  const detail = isStoreError(error) ? (error.detail as PasswordRequirement | undefined) : undefined
  return detail?.passwordRequired === true ? detail : null
}

/**
 * How often to check whether the file can be opened without the password dialog, in ms. While the dialog is open, the
 * password may be removed, or the user may enter it in another tab.
 */
const RECHECK_MS = 3000

/**
 * Runs `attempt`, and asks the user for the link's password whenever the service requires one. Returns null if the user
 * cancels. With `ask`, the dialog appears before the first attempt.
 */
export async function withLinkPassword<T>(
  attempt: (password?: string) => Promise<T>,
  { ask = false } = {},
): Promise<T | null> {
  let password: string | undefined
  let wrong = false
  for (let isFirst = true; ; isFirst = false) {
    if (!isFirst || ask) {
      const answer = await showPasswordDialog(wrong, attempt)
      if (answer === null || typeof answer === 'object') return answer && answer.done
      password = answer
    }
    try {
      return await attempt(password)
    } catch (error) {
      const demand = passwordRequirementOf(error)
      if (!demand) throw error
      wrong = demand.wrong === true
    }
  }
}

/**
 * Shows the password dialog in a separate React root, because the page may not have rendered anything yet. Returns the
 * entered password, or null if the user cancels. If `attempt` succeeds without a password while the dialog is open,
 * returns its result as `done`.
 */
async function showPasswordDialog<T>(
  wasWrong: boolean,
  attempt: () => Promise<T>,
): Promise<string | null | { done: T }> {
  const host = document.body.appendChild(document.createElement('div'))
  const root = createRoot(host)
  const over = new AbortController()
  try {
    return await new Promise((answer) => {
      root.render(<PasswordDialog wrong={wasWrong} onAnswer={answer} />)
      const tryWithoutPassword = () => {
        if (document.visibilityState === 'visible')
          attempt().then(
            (done) => answer({ done }),
            () => {},
          )
      }
      const again = setInterval(tryWithoutPassword, RECHECK_MS)
      over.signal.addEventListener('abort', () => clearInterval(again))
      document.addEventListener('visibilitychange', tryWithoutPassword, over)
    })
  } finally {
    over.abort()
    root.unmount()
    host.remove()
  }
}

function PasswordDialog({
  wrong,
  onAnswer,
}: {
  wrong: boolean
  onAnswer: (password: string | null) => void
}) {
  const t = useT()
  const [password, setPassword] = useState('')
  return (
    <Dialog
      open
      size="small"
      title={t('This file is password protected')}
      onClose={() => onAnswer(null)}
      footer={
        <>
          <Button onClick={() => onAnswer(null)}>{t('Cancel')}</Button>
          <Button
            variant="primary"
            data-link-password="continue"
            disabled={!password}
            onClick={() => onAnswer(password)}
          >
            {t('Continue')}
          </Button>
        </>
      }
    >
      <TextInput
        secret
        data-link-password=""
        label={t('Password')}
        placeholder={t('Enter password')}
        value={password}
        invalid={wrong && !password}
        onChange={setPassword}
      />
      {wrong && <p role="alert">{t('Incorrect password. Try again.')}</p>}
    </Dialog>
  )
}
