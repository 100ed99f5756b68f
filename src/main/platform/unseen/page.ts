import type { Browser, ProtocolResult } from '../browser.ts'
import type { InvisiblePage, InvisiblePageOptions, Off } from '../types.ts'

/** Opens a page in a separate browser context, which shares no cookies, files or permissions with other pages. */
export async function openPage(
  browser: Browser,
  { width, height, colorScheme, proxy, onRequest, onBytesReceived }: InvisiblePageOptions,
): Promise<InvisiblePage> {
  const { browserContextId } = await browser.send('Target.createBrowserContext', {
    proxyServer: proxy.host,
    proxyBypassList: '<-loopback>',
    disposeOnDetach: true,
  })
  const offs: Off[] = []
  const close = async () => {
    for (const off of offs.splice(0)) off()
    await browser.send('Target.disposeBrowserContext', { browserContextId }).catch(() => {})
  }
  try {
    await browser.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId })
    // Deny all permissions without asking the user.
    await browser.send('Browser.grantPermissions', { permissions: [], browserContextId })
    const { targetId } = await browser.send('Target.createTarget', {
      url: 'about:blank',
      browserContextId,
      width,
      height,
    })
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
    const send = (method: string, params?: object): Promise<ProtocolResult> =>
      browser.send(method, params, sessionId)
    const on = (method: string, run: (params: ProtocolResult) => void) => {
      const off = browser.on(method, (params, session) => {
        if (session === sessionId) run(params)
      })
      offs.push(off)
      return off
    }
    offs.push(
      browser.on('Target.targetCreated', ({ targetInfo }) => {
        const isOther = targetInfo.type === 'page' && targetInfo.targetId !== targetId
        if (isOther && targetInfo.browserContextId === browserContextId)
          browser.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {})
      }),
    )
    on('Page.javascriptDialogOpening', () => {
      send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {})
    })
    const { userAgent } = await browser.send('Browser.getVersion')
    const features = [
      { name: 'prefers-color-scheme', value: colorScheme },
      { name: 'prefers-reduced-motion', value: 'reduce' },
    ]
    /** Settings for the page, and for all frames and workers that it creates. */
    const rules: [method: string, params: object][] = [
      ['Network.enable', { maxTotalBufferSize: 0 }],
      ['Network.setUserAgentOverride', { userAgent: userAgent.replace('Headless', '') }],
      ['Network.setCacheDisabled', { cacheDisabled: true }],
      ['Emulation.setEmulatedMedia', { features }],
      // Pause all requests. Otherwise the browser wouldn't ask us for the proxy's user name and password.
      ['Fetch.enable', { handleAuthRequests: true }],
      ['Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }],
    ]
    // The page's session, and those of its workers and of frames from other websites. The settings apply to them from
    // their first request.
    const sessions = new Set([sessionId])
    offs.push(
      browser.on('Target.attachedToTarget', ({ sessionId: session }, parent) => {
        if (!sessions.has(parent)) return
        sessions.add(session)
        // Errors are ignored: workers don't support all of these settings, and a frame can be removed at any time.
        for (const [method, params] of [...rules, ['Runtime.runIfWaitingForDebugger', {}] as const])
          browser.send(method, params, session).catch(() => {})
      }),
      browser.on('Fetch.requestPaused', ({ requestId }, session) => {
        if (sessions.has(session))
          browser.send('Fetch.continueRequest', { requestId }, session).catch(() => {})
      }),
      browser.on('Fetch.authRequired', ({ requestId, authChallenge }, session) => {
        if (!sessions.has(session)) return
        // Cancel the password prompts of websites, which would wait for a user.
        const authChallengeResponse =
          authChallenge.source === 'Proxy'
            ? { response: 'ProvideCredentials', username: proxy.username, password: proxy.password }
            : { response: 'CancelAuth' }
        browser.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }, session).catch(() => {})
      }),
      browser.on('Network.requestWillBeSent', (_, session) => {
        if (sessions.has(session)) onRequest()
      }),
      browser.on('Network.dataReceived', ({ dataLength }, session) => {
        if (sessions.has(session)) onBytesReceived(dataLength)
      }),
    )
    await Promise.all([
      send('Page.enable'),
      ...rules.map(([method, params]) => send(method, params)),
      send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false }),
      send('Emulation.setScrollbarsHidden', { hidden: true }),
    ])

    const frame = async () => (await send('Page.getFrameTree')).frameTree.frame as { id: string; url: string }
    let isClear = false
    let stop = () => {}
    return {
      async load(url, mostMs) {
        let late: NodeJS.Timeout | undefined
        const over = new Promise<void>((done) => {
          const off = on('Page.loadEventFired', () => {
            off()
            done()
          })
          late = setTimeout(done, mostMs)
          // A page sends no load event if its loading is stopped, so `stopLoading` ends the wait.
          stop = done
        })
        // `Page.navigate` also waits for the server, which may never respond. The time limit must therefore apply to it
        // too.
        const error = await Promise.race([
          send('Page.navigate', { url }).then(({ errorText }) => errorText as string | undefined),
          over.then(() => undefined),
        ])
        if (!error) await over
        clearTimeout(late)
        return { url: (await frame()).url, ...(error && { error }) }
      },
      stopLoading() {
        send('Page.stopLoading')
          .catch(() => {})
          .finally(() => stop())
      },
      async run(script, ...args) {
        try {
          const { id: frameId } = await frame()
          const { executionContextId } = await send('Page.createIsolatedWorld', {
            frameId,
            worldName: 'mirelo',
          })
          const { result, exceptionDetails } = await send('Runtime.callFunctionOn', {
            functionDeclaration: String(script),
            executionContextId,
            arguments: args.map((value) => ({ value })),
            returnByValue: true,
            awaitPromise: true,
          })
          if (exceptionDetails)
            throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
          return result.value
        } catch (error) {
          // The original error isn't passed on, because it may contain text of the page or details of the protocol.
          console.warn(`[unseen] ${script.name}:`, error instanceof Error ? error.message : error)
          throw new Error("The page couldn't be read.")
        }
      },
      async picture(area, clear = false) {
        const color = clear ? { color: { r: 0, g: 0, b: 0, a: 0 } } : {}
        if (clear !== isClear) await send('Emulation.setDefaultBackgroundColorOverride', color)
        isClear = clear
        const { data } = await send('Page.captureScreenshot', {
          format: 'png',
          captureBeyondViewport: true,
          clip: { ...area, scale: 1 },
        })
        return Buffer.from(data, 'base64')
      },
      close,
    }
  } catch (error) {
    await close()
    throw error
  }
}
