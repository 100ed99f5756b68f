import { t } from '../../shared/i18n/index.ts'
import { addIntentToLink } from '../../shared/shared-link.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { showToast } from '../design/index.ts'
import { requireServerReachable } from '../files/open-file.ts'
import { errorMessageOf } from '../load-and-run.ts'

/**
 * Returns the link with which other people can play a file's prototype. If `screenId` is set, the prototype starts
 * there.
 */
async function prototypeLink(fileKey: string, screenId: string | null): Promise<string> {
  const { multiplayer } = getStoreClient()
  if (!(await multiplayer.fileState(fileKey)).shared)
    throw new Error(t('Share this file from the editor first. Then people can open its prototype.'))
  const { link } = await multiplayer.fileInfo(fileKey)
  return addIntentToLink(link, { mode: 'proto', ...(screenId && { nodeId: screenId }) })
}

export async function copyPrototypeLink(fileKey: string, screenId: string | null): Promise<void> {
  try {
    await navigator.clipboard.writeText(await prototypeLink(fileKey, screenId))
    showToast({ message: t('Link copied to clipboard') })
  } catch (error) {
    showToast({
      kind: 'error',
      message: t('Couldn’t copy the link: {error}', { error: errorMessageOf(error) }),
    })
  }
}

/**
 * Returns the URL that plays a prototype in the browser. For a shared file it contains the shared key, so that it also
 * works for other people.
 */
export async function playerUrl(fileKey: string, query: Record<string, string | undefined>): Promise<string> {
  const { key } = await getStoreClient().multiplayer.fileState(fileKey)
  const rest = Object.entries(query).flatMap(([name, value]) =>
    value ? [`&${name}=${encodeURIComponent(value)}`] : [],
  )
  return `${location.pathname}?present&file=${encodeURIComponent(key ?? fileKey)}${rest.join('')}`
}

/**
 * Opens a URL in a new browser tab. Browsers allow new tabs only directly after a click, so an empty tab opens first,
 * and loads the URL as soon as `findUrl` has returned it. The new tab gets a copy of this tab's session storage, which
 * contains the passwords of links.
 */
export async function openInNewTab(findUrl: () => Promise<string>): Promise<void> {
  const opened = window.open('', '_blank')
  if (!opened) throw new Error(t('The browser let no window open.'))
  try {
    const address = await findUrl()
    await requireServerReachable()
    if (opened.closed) return
    opened.opener = null
    opened.location.href = address
  } catch (error) {
    opened.close()
    throw error
  }
}
