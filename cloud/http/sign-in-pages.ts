import type { Query } from '../../src/shared/cloud/routes.ts'
import { t } from '../../src/shared/i18n/index.ts'
import { html, page } from './page.ts'

type Flow = Query<'GET /auth/login'>
interface Filled {
  email?: string
  name?: string
  /** What was wrong with the last try. */
  wrong?: string
}

/** The whole flow rides in the address, so that a page needs no cookie and no memory here. */
export const flowAddress = (path: string, flow: Flow, more: Partial<Flow> = {}): string => {
  const { show: _, ...rest } = flow
  return `${path}?${new URLSearchParams({ ...rest, ...more } as Record<string, string>)}`
}

const said = (wrong?: string) => wrong && html`<p class="wrong" role="alert">${t(wrong)}</p>`

export const signInPage = (languages: string, flow: Flow, cancel: string, filled: Filled = {}): string =>
  page(languages, () => ({
    title: t('Log in'),
    body: html`<h1>${t('Log in to Mirelo')}</h1>${said(filled.wrong)}
<form method="post" action="${flowAddress('/auth/password', flow)}">
<label>${t('Email')}<input name="email" type="email" autocomplete="username" required autofocus value="${filled.email}"></label>
<label>${t('Password')}<input name="password" type="password" autocomplete="current-password" required></label>
<button>${t('Log in')}</button></form>
<nav><a href="${flowAddress('/auth/login', flow, { show: 'sign-up' })}">${t('Create an account')}</a>
<a href="${cancel}">${t('Cancel')}</a></nav>`,
  }))

export const signUpPage = (languages: string, flow: Flow, cancel: string, filled: Filled = {}): string =>
  page(languages, () => ({
    title: t('Create account'),
    body: html`<h1>${t('Create your account')}</h1>${said(filled.wrong)}
<form method="post" action="${flowAddress('/auth/sign-up', flow)}">
<label>${t('Name')}<input name="name" autocomplete="name" required maxlength="100" autofocus value="${filled.name}"></label>
<label>${t('Email')}<input name="email" type="email" autocomplete="username" required value="${filled.email}"></label>
<label>${t('Password')}<input name="password" type="password" autocomplete="new-password" required minlength="8"
 placeholder="${t('At least 8 characters')}"></label>
<label>${t('Set-up code (only to run this service)')}<input name="setup" autocomplete="off"></label>
<button>${t('Create account')}</button></form>
<nav><a href="${flowAddress('/auth/login', flow)}">${t('I have an account')}</a><a href="${cancel}">${t('Cancel')}</a></nav>`,
  }))
