import { t } from '../../shared/i18n/index.ts'

interface Progress {
  guid: string
  state: 'inProgress' | 'completed' | 'canceled'
  filePath?: string
}

export interface DownloadEvents {
  on(event: string, listener: (params: any) => void): () => void
}

/**
 * How long to wait for the user's choice in the save dialog, in ms. After that the content is sent anyway, in case the
 * browser has failed to report the choice.
 */
const CHOICE_TIMEOUT_MS = 30_000

/**
 * Detects where the user saves a download from the application's own server. `placed` resolves when the user has chosen
 * a location, and only then does the server send the file's content. `path` resolves to the location when the download
 * is complete, or to null if the user cancels. The browser also reports a full disk as "canceled", but only after the
 * choice.
 */
export function trackDownload(browser: DownloadEvents, urlSuffix: string) {
  let start = () => {}
  const placed = new Promise<void>((done) => {
    start = done
  })
  const late = setTimeout(start, CHOICE_TIMEOUT_MS)
  late.unref()
  const path = new Promise<string | null>((done, fail) => {
    let guid: string | undefined
    let told = 0
    let chosen = false
    const began = Date.now()
    const off = [
      browser.on('Browser.downloadWillBegin', (event: { url: string; guid: string }) => {
        if (event.url.endsWith(urlSuffix)) guid = event.guid
      }),
      browser.on('Browser.downloadProgress', (event: Progress) => {
        if (event.guid !== guid) return
        if (event.state === 'inProgress') {
          if (++told !== 2) return
          chosen = Date.now() - began < CHOICE_TIMEOUT_MS
          return start()
        }
        for (const remove of off) remove()
        clearTimeout(late)
        if (event.state === 'completed') done(event.filePath ?? null)
        else if (chosen) fail(new Error(t('The file can’t be written there. The disk may be full.')))
        else done(null)
      }),
    ]
  })
  return { placed, path }
}
