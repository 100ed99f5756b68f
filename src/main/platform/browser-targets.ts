/** Keeps track of the browser's pages and frames, and of the DevTools session that controls each. */
import { isBrowserShortcut } from '../../shared/browser-keys.ts'
import type { Browser, ProtocolResult } from './browser.ts'

interface Target {
  id: string
  type: string
  url: string
  session: string
}

export interface Targets {
  /** Returns the window's page whose URL contains `query` */
  page(query: string): Target | undefined
  /** Returns the frame with this host name */
  frame(name: string): Target | undefined
  /** Returns the page or frame that a session controls */
  targetOfSession(session: string): Target | undefined
  /** Returns the DevTools sessions of all pages and frames, for recording events of the whole application */
  sessions(): string[]
}

export interface TargetEvents {
  /** A window's page was found and can be controlled from now on */
  page(target: Target): void
  pageClosed(target: Target): void
  /** A frame was found. Its URL may not be known yet. */
  frame(target: Target): void
  /** The process of a page or frame has crashed */
  crashed(target: Target): void
  /** The user wants to close a window. The browser keeps it open, so that the application can save first. */
  closeRequested(target: Target): void
}

/**
 * A script that restricts third-party pages, such as plugin windows. It removes WebRTC, through which a plugin could
 * send documents to anyone: a content security policy doesn't cover these connections. It also blocks the browser's
 * keyboard shortcuts, which could reload the whole window. Shortcuts that format text still work.
 */
const RESTRICTION_SCRIPT = `if (self.origin === 'null') {
  for (const name of Object.getOwnPropertyNames(self)) if (/^(webkit)?RTC/.test(name)) delete self[name]
  const isBrowserKey = ${isBrowserShortcut}
  addEventListener('keydown', (event) => {
    const isLook = event.target.isContentEditable && /^[biu]$/i.test(event.key)
    if (isBrowserKey(event) && !isLook) event.preventDefault()
  })
}`

/**
 * Installs `RESTRICTION_SCRIPT` in a paused frame and in all frames inside it, then resumes the frame. The script runs
 * before the frame's own scripts.
 */
function restrictAndResumeFrame(browser: Browser, sessionId: string) {
  const within = {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    // Include workers. The workers of a paused frame are paused too, and we can only resume workers that the browser
    // reports.
    filter: [{ type: 'iframe' }, { type: 'worker' }],
  }
  const steps: [method: string, params?: object][] = [
    ['Page.enable'],
    ['Page.addScriptToEvaluateOnNewDocument', { source: RESTRICTION_SCRIPT, runImmediately: true }],
    ['Target.setAutoAttach', within],
    ['Runtime.runIfWaitingForDebugger'],
  ]
  // Errors are ignored, because a frame may be removed at any time.
  for (const [method, params] of steps) browser.send(method, params, sessionId).catch(() => {})
}

/** Resumes a worker that was paused together with its frame, and disconnects from it. */
function resumeWorker(browser: Browser, session: string, parent: string) {
  browser.send('Runtime.runIfWaitingForDebugger', {}, session).catch(() => {})
  browser.send('Target.detachFromTarget', { sessionId: session }, parent || undefined).catch(() => {})
}

export async function trackTargets(browser: Browser, events: TargetEvents): Promise<Targets> {
  const bySession = new Map<string, Target>()
  const byId = new Map<string, Target>()

  browser.on('Target.targetCreated', ({ targetInfo: info }) => {
    // Attach to each page separately. With automatic attachment to all pages, an editor that opens its preview window
    // would hang forever.
    if (info.type !== 'page' || info.canAccessOpener) return
    browser.send('Target.attachToTarget', { targetId: info.targetId, flatten: true }).catch(() => {})
  })
  browser.on('Target.attachedToTarget', async ({ sessionId, targetInfo: info }: ProtocolResult, parent) => {
    if (info.type === 'worker') return resumeWorker(browser, sessionId, parent)
    if (info.type === 'iframe') restrictAndResumeFrame(browser, sessionId)
    if (byId.has(info.targetId)) return
    const target: Target = { id: info.targetId, type: info.type, url: info.url, session: sessionId }
    // The URL of a frame isn't known yet. The event targetInfoChanged reports it later.
    bySession.set(sessionId, target)
    byId.set(target.id, target)
    if (target.type !== 'page') return events.frame(target)
    try {
      const attach = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true }
      await Promise.all([
        browser.send('Target.setAutoAttach', attach, sessionId),
        browser.send('Page.enable', {}, sessionId),
        // Older browsers run frames in the process of their window and don't report them separately. The script is
        // therefore installed in the window's page too.
        browser.send('Page.addScriptToEvaluateOnNewDocument', { source: RESTRICTION_SCRIPT }, sessionId),
      ])
      events.page(target)
    } catch {
      // The page was closed before these commands finished.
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
    // Keep the page of a window in the list, because it is reloaded and may crash again.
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
    if (target && type === 'beforeunload') events.closeRequested(target)
  })
  await browser.send('Target.setDiscoverTargets', { discover: true })

  const hostOf = (target: Target) => (URL.canParse(target.url) ? new URL(target.url).hostname : '')
  return {
    page: (query) => [...byId.values()].find((t) => t.type === 'page' && t.url.includes(query)),
    // Return the newest frame, because a frame that was just replaced may still exist for a moment.
    frame: (name) =>
      [...byId.values()].findLast((t) => t.type === 'iframe' && hostOf(t).startsWith(`${name}.`)),
    targetOfSession: (session) => bySession.get(session),
    sessions: () => [...bySession.keys()],
  }
}
