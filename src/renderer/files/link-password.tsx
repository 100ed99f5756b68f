import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import { isStoreError } from '../../shared/store/index.ts'
import { Button, Dialog, TextInput, useT } from '../design/index.ts'

interface Demand {
  passwordRequired?: boolean
  /** One was given, and isn't the link's. */
  wrong?: boolean
}

const demandOf = (error: unknown): Demand | null => {
  const detail = isStoreError(error) ? (error.detail as Demand | undefined) : undefined
  return detail?.passwordRequired === true ? detail : null
}

/** How often somebody who is asked for a password may have come in without it, in ms: it was taken off, or given elsewhere. */
const AGAIN_MS = 3000

/**
 * Tries something that a link's password may guard, and asks for that as often as it takes, or until it works without.
 * Null when the person gives up. `ask`: without a first try.
 */
export async function withLinkPassword<T>(
  attempt: (password?: string) => Promise<T>,
  { ask = false } = {},
): Promise<T | null> {
  let password: string | undefined
  let wrong = false
  for (let isFirst = true; ; isFirst = false) {
    if (!isFirst || ask) {
      const answer = await askPassword(wrong, attempt)
      if (answer === null || typeof answer === 'object') return answer && answer.done
      password = answer
    }
    try {
      return await attempt(password)
    } catch (error) {
      const demand = demandOf(error)
      if (!demand) throw error
      wrong = demand.wrong === true
    }
  }
}

/** In a root of its own: whoever asks may show nothing yet. Answers what was done meanwhile, where it needs no password. */
async function askPassword<T>(
  wrong: boolean,
  attempt: () => Promise<T>,
): Promise<string | null | { done: T }> {
  const host = document.body.appendChild(document.createElement('div'))
  const root = createRoot(host)
  const over = new AbortController()
  try {
    return await new Promise((answer) => {
      root.render(<PasswordDialog wrong={wrong} onAnswer={answer} />)
      const look = () => {
        if (document.visibilityState === 'visible')
          attempt().then(
            (done) => answer({ done }),
            () => {},
          )
      }
      const again = setInterval(look, AGAIN_MS)
      over.signal.addEventListener('abort', () => clearInterval(again))
      document.addEventListener('visibilitychange', look, over)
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
