/** The one page document's entry: chooses the page, brings it into the user's language, then renders. */
import { Suspense } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { ICON } from '../../shared/icon.ts'
import { keepCompositions } from '../compositions.ts'
import '../design/base.css'
import { installHeldFocus } from '../design/overlay/held-focus.ts'
import { DevTools } from './DevTools.tsx'
import { earlyInput } from './early-input.ts'
import { initLocale } from './locale.ts'
import { pageFor } from './pages.ts'
import { installTextFieldKeys } from './text-field-keys.ts'
import { tellOfLostParts } from './updates.ts'
import { isWebApp } from './web.ts'

declare global {
  interface Window {
    __textFieldKeys?: boolean
  }
}

/** A company's browsers may forbid it to all addresses. */
function mayKeep(): boolean {
  try {
    return Boolean(localStorage)
  } catch {
    return false
  }
}

/** What stands in place of every page where the browser keeps back what they work with. */
function lackOf() {
  if (!isWebApp()) return null
  // keys, locks and threads are for secure addresses alone, and for this computer's own
  return isSecureContext && mayKeep() ? null : () => import('./Unusable.tsx')
}
const lack = lackOf()

// loaded before the first render: React shows what it had to wait for only a third of a second later
const loadPage = lack ?? pageFor(location.search)
if (isWebApp()) {
  document.querySelector('link[rel=icon]')!.setAttribute('href', ICON)
  tellOfLostParts()
}
const page =
  isWebApp() && !lack
    ? import('../account/web-people.ts').then(({ keepFilesOfPeople }) => {
        keepFilesOfPeople()
        return loadPage()
      })
    : loadPage()

if (!window.__textFieldKeys) {
  window.__textFieldKeys = true
  keepCompositions()
  installTextFieldKeys()
  installHeldFocus()
  if (new URLSearchParams(location.search).has('editor')) earlyInput()
  // React listens to them all, and each button that the pointer passes sends six: nobody here uses them
  for (const type of ['transitionrun', 'transitionstart', 'transitionend', 'transitioncancel'])
    addEventListener(type, (event) => event.stopImmediatePropagation(), true)
}

const element = document.getElementById('root') as HTMLElement & { __quorixRoot?: Root }
element.__quorixRoot ??= createRoot(element)
const root = element.__quorixRoot

async function start() {
  // the first frame is already in the user's language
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
void start()
