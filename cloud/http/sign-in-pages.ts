import type { Query } from '../../src/shared/cloud/routes.ts'
import { t } from '../../src/shared/i18n/index.ts'
import { Html, html, renderPage } from './page-template.ts'

type SignInQuery = Query<'GET /auth/login'>
interface SignInPageValues {
  email?: string
  name?: string
  /** Whether the service has no operator yet. The sign-up page then asks for the set-up code. */
  setup?: boolean
  /** Name of the external identity provider, if the service has one */
  provider?: string
  /** Whether any organisation uses single sign-on */
  sso?: boolean
  /** Error message of the last attempt */
  wrong?: string
}

/**
 * Returns the URL of a sign-in page. It contains all parameters of the sign-in, so that neither cookies nor stored data
 * are needed.
 */
export const signInPageUrl = (
  path: string,
  flow: SignInQuery,
  changes: Partial<SignInQuery> = {},
): string => {
  const { show: _, ...rest } = flow
  const values = Object.entries({ ...rest, ...changes }).filter(([, value]) => value !== undefined)
  return `${path}?${new URLSearchParams(values as [string, string][])}`
}

/** HTML attribute that puts the keyboard focus into the first empty field */
const AUTOFOCUS = new Html(' autofocus')

const errorMessageHtml = (errorMessage?: string) =>
  errorMessage && html`<p class="wrong" role="alert">${t(errorMessage)}</p>`

export const renderSignInPage = (
  acceptLanguage: string,
  flow: SignInQuery,
  cancelUrl: string,
  values: SignInPageValues = {},
): string =>
  renderPage(acceptLanguage, () => ({
    title: t('Log in'),
    body: html`<h1>${t('Log in to Mirelo')}</h1>${errorMessageHtml(values.wrong)}${
      values.provider &&
      html`
<a class="button other" href="${signInPageUrl('/auth/login', flow, { method: 'google' })}">${t('Continue with {provider}', { provider: values.provider })}</a>`
    }${
      values.sso &&
      html`
<a class="button other" href="${signInPageUrl('/auth/login', flow, { method: 'sso' })}">${t('Continue with single sign-on')}</a>`
    }${
      (values.provider || values.sso) &&
      html`
<p class="or">${t('or')}</p>`
    }
<form method="post" action="${signInPageUrl('/auth/password', flow)}">
<label>${t('Email')}<input name="email" type="email" autocomplete="username" required${!values.email && AUTOFOCUS} value="${values.email}"></label>
<label>${t('Password')}<input name="password" type="password" autocomplete="current-password" required${values.email && AUTOFOCUS}></label>
<a class="forgot" href="${signInPageUrl('/auth/login', flow, { show: 'forgot' })}">${t('Forgot your password?')}</a>
<button>${t('Log in')}</button></form>
<nav><a href="${signInPageUrl('/auth/login', flow, { show: 'sign-up' })}">${t('Create an account')}</a>
<a href="${cancelUrl}">${t('Cancel')}</a></nav>`,
  }))

/**
 * Returns the page that asks for a work email address. The address determines which organisation's single sign-on is
 * used.
 */
export const renderSsoPage = (
  acceptLanguage: string,
  flow: SignInQuery,
  cancelUrl: string,
  values: SignInPageValues = {},
): string =>
  renderPage(acceptLanguage, () => ({
    title: t('Log in'),
    body: html`<h1>${t('Single sign-on')}</h1><p>${t('Log in with the account that your organization gives you.')}</p>${errorMessageHtml(values.wrong)}
<form method="post" action="${signInPageUrl('/auth/sso', flow)}">
<label>${t('Work email')}<input name="email" type="email" autocomplete="username" required autofocus value="${values.email}"></label>
<button>${t('Continue')}</button></form>
<nav><a href="${signInPageUrl('/auth/login', flow, { method: undefined })}">${t('Log in another way')}</a><a href="${cancelUrl}">${t('Cancel')}</a></nav>`,
  }))

export const renderSignUpPage = (
  acceptLanguage: string,
  flow: SignInQuery,
  cancelUrl: string,
  values: SignInPageValues = {},
): string =>
  renderPage(acceptLanguage, () => ({
    title: t('Create account'),
    body: html`<h1>${t('Create your account')}</h1>${errorMessageHtml(values.wrong)}
<form method="post" action="${signInPageUrl('/auth/sign-up', flow)}">
<label>${t('Name')}<input name="name" autocomplete="name" required maxlength="100"${!values.name && AUTOFOCUS} value="${values.name}"></label>
<label>${t('Email')}<input name="email" type="email" autocomplete="username" required value="${values.email}"></label>
<label>${t('Password')}<input name="password" type="password" autocomplete="new-password" required minlength="8"
 placeholder="${t('At least 8 characters')}"${values.name && AUTOFOCUS}></label>
${values.setup && html`<label>${t('Set-up code (only to run this service)')}<input name="setup" autocomplete="off"></label>`}
<button>${t('Create account')}</button></form>
<nav><a href="${signInPageUrl('/auth/login', flow)}">${t('I have an account')}</a><a href="${cancelUrl}">${t('Cancel')}</a></nav>`,
  }))

export const renderTwoFactorPage = (
  acceptLanguage: string,
  flow: SignInQuery,
  cancelUrl: string,
  pendingCode: string,
  errorMessage?: string,
) =>
  renderPage(acceptLanguage, () => ({
    title: t('Log in'),
    body: html`<h1>${t('Enter your code')}</h1>
<p>${t('It’s in your authenticator app. Without your device, use one of your recovery codes.')}</p>${errorMessageHtml(errorMessage)}
<form method="post" action="${signInPageUrl('/auth/second', flow)}"><input type="hidden" name="pending" value="${pendingCode}">
<label>${t('Code')}<input name="code" autocomplete="one-time-code" required minlength="6" maxlength="20" autofocus
 spellcheck="false" autocapitalize="characters"></label>
<button>${t('Log in')}</button></form>
<nav><a href="${cancelUrl}">${t('Cancel')}</a></nav>`,
  }))

export const renderForgotPasswordPage = (acceptLanguage: string, flow: SignInQuery, cancelUrl: string) =>
  renderPage(acceptLanguage, () => ({
    title: t('Forgot your password?'),
    body: html`<h1>${t('Forgot your password?')}</h1><p>${t('We’ll email you a link to choose a new one.')}</p>
<form method="post" action="${signInPageUrl('/auth/forgot', flow)}">
<label>${t('Email')}<input name="email" type="email" autocomplete="username" required autofocus></label>
<button>${t('Send link')}</button></form>
<nav><a href="${signInPageUrl('/auth/login', flow)}">${t('Back to log in')}</a><a href="${cancelUrl}">${t('Cancel')}</a></nav>`,
  }))

/**
 * Messages after a user has requested an email. They don't depend on whether it was sent, because that would reveal who
 * has an account.
 */
const EMAIL_SENT_MESSAGES = {
  forgot: 'If this address has an account, an email with a link is on its way.',
  'sign-up': 'An email is on its way to you. Confirm your address with the link in it, then log in.',
  invited:
    'Accounts here are by invitation. If this address was invited, an email is on its way: confirm with the link in it, then log in.',
}

/**
 * Returns the page that asks the user to check their email. If `hasNoMailServer` is true, there is no mail server, and
 * only the operator can read the email.
 */
export const renderCheckYourEmailPage = (
  acceptLanguage: string,
  flow: SignInQuery,
  messageKind: keyof typeof EMAIL_SENT_MESSAGES,
  hasNoMailServer: boolean,
) =>
  renderPage(acceptLanguage, () => ({
    title: t('Check your email'),
    body: html`<h1>${t('Check your email')}</h1><p>${t(EMAIL_SENT_MESSAGES[messageKind])}</p>
${hasNoMailServer && html`<p class="quiet">${t('This service has no mail server: whoever runs it finds the email in its console.')}</p>`}
<nav><a href="${signInPageUrl('/auth/login', flow)}">${t('Back to log in')}</a></nav>`,
  }))

/** Hidden field that tells password managers to which account the password belongs */
const hiddenEmailField = (email: string) => html`<input hidden autocomplete="username" value="${email}">`

/** Returns the form of a page that a link in an email opens. `code` is the one-time code from the link. */
const emailLinkForm = (path: string, code: string, field: Html, button: string) =>
  html`<form method="post" action="${path}"><input type="hidden" name="code" value="${code}">${field}
<button>${button}</button></form>`

export const renderConfirmEmailPage = (
  acceptLanguage: string,
  code: string,
  email: string,
  errorMessage?: string,
) =>
  renderPage(acceptLanguage, () => ({
    title: t('Confirm your email address'),
    body: html`<h1>${t('Confirm your email address')}</h1>
<p>${t('Enter the password you signed up with, and {email} is yours to log in with.', { email })}</p>${errorMessageHtml(errorMessage)}
${emailLinkForm(
  '/auth/confirm',
  code,
  html`${hiddenEmailField(email)}
<label>${t('Password')}<input name="password" type="password" autocomplete="current-password" required autofocus></label>`,
  t('Confirm address'),
)}`,
  }))

export const renderNewPasswordPage = (acceptLanguage: string, code: string, email: string) =>
  renderPage(acceptLanguage, () => ({
    title: t('Choose a new password'),
    body: html`<h1>${t('Choose a new password')}</h1><p>${t('You’ll be logged out everywhere.')}</p>
${emailLinkForm(
  '/auth/reset',
  code,
  html`${hiddenEmailField(email)}
<label>${t('New password')}<input name="password" type="password" autocomplete="new-password" required minlength="8"
 placeholder="${t('At least 8 characters')}" autofocus></label>`,
  t('Save password'),
)}`,
  }))
