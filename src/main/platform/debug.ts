/*
 * Gathers diagnostics about the running application, mostly over the browser's DevTools protocol,
 * and writes traces and network logs to files. Requests go through one helper that looks up the
 * current browser on every call, so they reject while no window is open. Traces and network logs
 * each need their start method before their stop method. The browser holds the trace until it is
 * read out in parts, while network events collect in memory here.
 */
import { createWriteStream } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import type { ProtocolResult } from './browser.ts'
import type { PlatformCore } from './platform-core.ts'
import { memoryOfProcess } from './process-memory.ts'
import type { Debug, Off } from './types.ts'

const CATEGORIES = [
  'devtools.timeline',
  'disabled-by-default-devtools.timeline',
  'v8',
  'blink',
  'cc',
  'gpu',
  'toplevel',
]

export function createDebugTools(platformCore: PlatformCore): Debug {
  const send = (method: string, params?: object, session?: string): Promise<ProtocolResult> =>
    platformCore.browser
      ? platformCore.browser.send(method, params, session)
      : Promise.reject(new Error('No window is open'))
  let network: { events: unknown[]; stop: Off[] } | null = null

  return {
    async processes() {
      const { processInfo } = await send('SystemInfo.getProcessInfo')
      // The browser reports only its own processes, so the main process and, if it runs, the store
      // process are put in front. These entries have no `cpuSeconds`.
      const own = [
        { type: 'main', pid: process.pid },
        ...(platformCore.storeProcess ? [{ type: 'store', pid: platformCore.storeProcess.pid }] : []),
      ]
      const pages = processInfo.map((one: ProtocolResult) => ({
        type: one.type,
        pid: one.id,
        cpuSeconds: one.cpuTime,
      }))
      return [...own, ...pages].map((one) => ({ ...one, ...memoryOfProcess(one.pid) }))
    },
    graphics: async () => (await send('SystemInfo.getInfo')).gpu,
    async startTrace() {
      await send('Tracing.start', {
        transferMode: 'ReturnAsStream',
        traceConfig: { includedCategories: CATEGORIES },
      })
    },
    async stopTrace(file) {
      // Listen before sending `Tracing.end`. If the event arrived before there was a listener,
      // this promise would never resolve.
      const complete = new Promise<string>((done) => {
        const off = platformCore.browser!.on('Tracing.tracingComplete', ({ stream }) => {
          off()
          done(stream)
        })
      })
      await send('Tracing.end')
      const handle = await complete
      const out = createWriteStream(file)
      // The last part can carry data together with `eof`, so each part is written before the loop
      // checks for the end.
      for (let end = false; !end; ) {
        const part = await send('IO.read', { handle })
        out.write(Buffer.from(part.data, part.base64Encoded ? 'base64' : 'utf8'))
        end = part.eof
      }
      // Wait until everything is written, so that the file is complete when the caller continues.
      await new Promise<void>((done, fail) =>
        out.end((error?: Error | null) => (error ? fail(error) : done())),
      )
      await send('IO.close', { handle })
    },
    async startNetworkLog() {
      const events: unknown[] = []
      const names = ['requestWillBeSent', 'responseReceived', 'loadingFinished', 'loadingFailed']
      // These listeners don't look at the session, so events of all pages end up in one list.
      const stop = names.map((name) =>
        platformCore.browser!.on(`Network.${name}`, (event) => {
          // Leave out all other fields. Users send this log to others, so it mustn't contain cookies or access tokens.
          const { type, timestamp, requestId, request, response, errorText } = event
          events.push({
            event: name,
            timestamp,
            requestId,
            type,
            url: withoutQuery(request?.url ?? response?.url),
            method: request?.method,
            status: response?.status,
            errorText,
          })
        }),
      )
      network = { events, stop }
      // Network events are switched on for each session separately. A page that closes meanwhile
      // makes its call fail, which mustn't stop the others.
      await Promise.allSettled(
        platformCore.targets!.sessions().map((session) => send('Network.enable', {}, session)),
      )
    },
    async stopNetworkLog(file) {
      // Without a started log, the file still gets valid JSON with an empty list of events.
      const log = network
      network = null
      for (const off of log?.stop ?? []) off()
      await Promise.allSettled(
        (platformCore.targets?.sessions() ?? []).map((session) => send('Network.disable', {}, session)),
      )
      await writeFile(file, JSON.stringify({ events: log?.events ?? [] }, null, 1))
    },
    async versions() {
      const { product, jsVersion } = await send('Browser.getVersion')
      return { browser: product, engine: jsVersion, node: process.versions.node }
    },
  }
}

/**
 * Cuts at the first question mark: "/file?id=7" becomes "/file". An event without a URL gives
 * undefined.
 */
const withoutQuery = (url: string | undefined) => url?.split('?')[0]
