/** Entry point of all pages. It finds the page for the URL, loads the user's language and renders. */
import { Suspense } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { ICON } from '../../shared/icon.ts'
import { suppressImeKeyEvents } from '../composition-keys.ts'
import '../design/base.css'
import { keepFocusInFloatingWindows } from '../design/overlay/keep-focus.ts'
import { DevTools } from './DevTools.tsx'
import { earlyInputOfPage } from './early-input.ts'
import { initLocale } from './locale.ts'
import { reportMissingCode } from './missing-code.ts'
import { findPageLoader } from './pages.ts'
import { installTextFieldShortcuts } from './text-field-keys.ts'
import { isWebApp } from './web-version.ts'

declare global {
  interface Window {
    __textFieldKeys?: boolean
  }
}

/** Whether the browser lets the page store data. Companies can forbid this for all websites. */
function canUseStorage(): boolean {
  try {
    return Boolean(localStorage)
  } catch {
    return false
  }
}

/**
 * If the application can't run in this browser, returns a function that loads a page with an explanation. Returns null
 * otherwise.
 */
function getUnsupportedPageLoader() {
  if (!isWebApp()) return null
  // browsers offer encryption, locks and shared memory only to secure pages and to pages from this device
  return isSecureContext && canUseStorage() ? null : () => import('./Unusable.tsx')
}
const loadExplanation = getUnsupportedPageLoader()

// start loading before the first render. If React has to wait for content while it renders, it shows the content a
// third of a second later
const loadPage = loadExplanation ?? findPageLoader(location.search)
if (isWebApp()) {
  document.querySelector('link[rel=icon]')!.setAttribute('href', ICON)
  reportMissingCode()
}
const page =
  isWebApp() && !loadExplanation
    ? import('../account/web-users.ts').then(({ separateFilesByUser }) => {
        separateFilesByUser()
        return loadPage()
      })
    : loadPage()

if (!window.__textFieldKeys) {
  window.__textFieldKeys = true
  suppressImeKeyEvents()
  installTextFieldShortcuts()
  keepFocusInFloatingWindows()
  if (new URLSearchParams(location.search).has('editor')) earlyInputOfPage()
  // hide these events from React, because no component needs them. Every button that the pointer passes would send six
  for (const type of ['transitionrun', 'transitionstart', 'transitionend', 'transitioncancel'])
    addEventListener(type, (event) => event.stopImmediatePropagation(), true)
}

const element = document.getElementById('root') as HTMLElement & { __quorixRoot?: Root }
element.__quorixRoot ??= createRoot(element)
const root = element.__quorixRoot

async function renderPage() {
  // load the language first, so that the first frame is already translated
  await initLocale().catch(() => {})
  const { default: Page } = await page
  root.render(
    <>
      <Suspense fallback={null}>
        <Page />
      </Suspense>
      <DevTools />
    </>,
  )
}
void renderPage()
