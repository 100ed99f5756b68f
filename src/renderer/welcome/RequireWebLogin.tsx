/*
 * Holds back the page's content until the account's state is known and a sign-in that may be
 * returning to this page has been completed. Until then, it shows an inactive welcome page, with a
 * question on top if the sign-in needs the user's consent. After that, the user's presence alone
 * decides between the content and the login page.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { SIGN_IN_BY_LINK_TEXTS } from '../../shared/account/sign-in.ts'
import type { SignInResult } from '../../shared/account/state.ts'
import { signInErrorMessage } from '../account/account-menu.ts'
import { useAccount } from '../account/use-account.ts'
import { askBeforeSignIn, completeWebSignIn, webAccount } from '../account/web-account.ts'
import { Button, Dialog, useT } from '../design/index.ts'
import { Welcome } from './Welcome.tsx'
import { WelcomeScreen } from './WelcomeScreen.tsx'

/**
 * Shows the page's content only to logged-in users, and the login page to others. Used in browsers without the desktop
 * application.
 */
export default function RequireWebLogin({ children }: { children: ReactNode }) {
  const { state } = useAccount()
  // The result is wrapped in an object, so that a finished check with a null result differs from
  // one that is still running.
  const [back, setBack] = useState<{ result: SignInResult | null } | null>(null)
  const [link, setLink] = useState<{ answer(isWanted: boolean): void } | null>(null)
  useEffect(() => {
    // Registered before the sign-in is completed, so the question can already be asked then. The
    // promise resolves with the user's choice, and the dialog is removed afterwards.
    askBeforeSignIn(() => new Promise<boolean>((answer) => setLink({ answer })).finally(() => setLink(null)))
    void completeWebSignIn().then((result) => setBack({ result }))
  }, [])
  if (!state || !back)
    return (
      <>
        <Welcome state={null} method={null} error={null} onSignIn={() => {}} onCancel={() => {}} />
        {link && <ConfirmSignInDialog onAnswer={link.answer} />}
      </>
    )
  if (state.user) return children
  return <WelcomeScreen account={webAccount} initialError={back.result && signInErrorMessage(back.result)} />
}

/**
 * Closing the dialog in any way other than by the primary button counts as a refusal, so the
 * waiting promise still gets an answer.
 */
function ConfirmSignInDialog({ onAnswer }: { onAnswer: (isWanted: boolean) => void }) {
  const t = useT()
  const { title, detail, action } = SIGN_IN_BY_LINK_TEXTS
  return (
    <Dialog
      open
      title={t(title)}
      onClose={() => onAnswer(false)}
      footer={
        <>
          <Button onClick={() => onAnswer(false)}>{t('Cancel')}</Button>
          <Button variant="primary" onClick={() => onAnswer(true)}>
            {t(action)}
          </Button>
        </>
      }
    >
      <p>{t(detail)}</p>
    </Dialog>
  )
}
