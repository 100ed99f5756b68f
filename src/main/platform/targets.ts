/** The browser's pages and frames, each with the session through which it is driven. */
import { isBrowserKey } from '../../shared/browser-keys.ts'
import type { Answer, Browser } from './browser.ts'

interface Target {
  id: string
  type: string
  url: string
  session: string
}

export interface Targets {
  /** The window's page with this address. */
  page(query: string): Target | undefined
  /** The frame of this host name. */
  frame(name: string): Target | undefined
  /** The target that a session drives. */
  of(session: string): Target | undefined
  /** Every session, for what the whole application records. */
  sessions(): string[]
}

export interface TargetEvents {
  /** A window's page was attached: it can be driven from now on. */
  page(target: Target): void
  pageClosed(target: Target): void
  /** A frame was attached; its address may not be known yet. */
  frame(target: Target): void
  /** The page's process died. */
  crashed(target: Target): void
  /** A close of the window was held back. */
  closeAsked(target: Target): void
}

/**
 * Pages that others wrote have no origin of their own. Their policy decides what they reach, but for connections
 * between browsers, which no policy covers: they would lead any document out to anybody. The browser's own keys would
 * load the whole window anew from there; those that change how a text looks are no such keys.
 */
const SHUT_IN = `if (self.origin === 'null') {
  for (const name of Object.getOwnPropertyNames(self)) if (/^(webkit)?RTC/.test(name)) delete self[name]
  const isBrowserKey = ${isBrowserKey}
  addEventListener('keydown', (event) => {
    const isLook = event.target.isContentEditable && /^[biu]$/i.test(event.key)
    if (isBrowserKey(event) && !isLook) event.preventDefault()
  })
}`

/** Before its first script, and so for the frames within, however deep. */
function shutIn(browser: Browser, session: string) {
  const within = {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    // a halted frame's workers halt too, whether they are named here or not: only who hears of them lets them run
    filter: [{ type: 'iframe' }, { type: 'worker' }],
  }
  const steps: [method: string, params?: object][] = [
    ['Page.enable'],
    ['Page.addScriptToEvaluateOnNewDocument', { source: SHUT_IN, runImmediately: true }],
    ['Target.setAutoAttach', within],
    ['Runtime.runIfWaitingForDebugger'],
  ]
  // a frame may go at any time
  for (const [method, params] of steps) browser.send(method, params, session).catch(() => {})
}

/** Lets a worker go that was halted with its frame; nothing drives it afterwards. */
function letRun(browser: Browser, session: string, parent: string) {
  browser.send('Runtime.runIfWaitingForDebugger', {}, session).catch(() => {})
  browser.send('Target.detachFromTarget', { sessionId: session }, parent || undefined).catch(() => {})
}

export async function followTargets(browser: Browser, events: TargetEvents): Promise<Targets> {
  const bySession = new Map<string, Target>()
  const byId = new Map<string, Target>()

  browser.on('Target.targetCreated', ({ targetInfo: info }) => {
    // never an automatic attachment to all: an editor that opens its preview would hang for good
    if (info.type !== 'page' || info.canAccessOpener) return
    browser.send('Target.attachToTarget', { targetId: info.targetId, flatten: true }).catch(() => {})
  })
  browser.on('Target.attachedToTarget', async ({ sessionId, targetInfo: info }: Answer, parent) => {
    if (info.type === 'worker') return letRun(browser, sessionId, parent)
    if (info.type === 'iframe') shutIn(browser, sessionId)
    if (byId.has(info.targetId)) return
    const target: Target = { id: info.targetId, type: info.type, url: info.url, session: sessionId }
    // a frame's address comes later, with targetInfoChanged
    bySession.set(sessionId, target)
    byId.set(target.id, target)
    if (target.type !== 'page') return events.frame(target)
    try {
      const attach = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true }
      await Promise.all([
        browser.send('Target.setAutoAttach', attach, sessionId),
        browser.send('Page.enable', {}, sessionId),
        // an older browser shows all frames in their window's process
        browser.send('Page.addScriptToEvaluateOnNewDocument', { source: SHUT_IN }, sessionId),
      ])
      events.page(target)
    } catch {
      // closed meanwhile
    }
  })
  browser.on('Target.targetInfoChanged', ({ targetInfo: info }) => {
    const target = byId.get(info.targetId)
    if (target) target.url = info.url
  })
  browser.on('Target.detachedFromTarget', ({ sessionId }) => {
    const target = bySession.get(sessionId)
    bySession.delete(sessionId)
    if (target) byId.delete(target.id)
    if (target?.type === 'page') events.pageClosed(target)
  })
  const crashed = (target: Target | undefined) => {
    if (!target || !byId.delete(target.id)) return
    bySession.delete(target.session)
    events.crashed(target)
  }
  browser.on('Target.targetCrashed', ({ targetId }) => {
    const target = byId.get(targetId)
    // a window stays: its page loads again, may crash again, and is closed in the end
    if (target?.type === 'page') events.crashed(target)
    else crashed(target)
  })
  browser.on('Inspector.targetCrashed', (_params, session) => {
    const target = bySession.get(session)
    if (target?.type !== 'page') crashed(target)
  })
  browser.on('Page.javascriptDialogOpening', ({ type }, session) => {
    const target = bySession.get(session)
    browser.send('Page.handleJavaScriptDialog', { accept: false }, session).catch(() => {})
    if (target && type === 'beforeunload') events.closeAsked(target)
  })
  await browser.send('Target.setDiscoverTargets', { discover: true })

  const hostOf = (target: Target) => (URL.canParse(target.url) ? new URL(target.url).hostname : '')
  return {
    page: (query) => [...byId.values()].find((t) => t.type === 'page' && t.url.includes(query)),
    // the newest wins: a frame that was just replaced may still be going
    frame: (name) =>
      [...byId.values()].findLast((t) => t.type === 'iframe' && hostOf(t).startsWith(`${name}.`)),
    of: (session) => bySession.get(session),
    sessions: () => [...bySession.keys()],
  }
}
