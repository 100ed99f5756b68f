/*
 * Answers visitors who have no session: a health check, a start page, the page behind a file's
 * link and a small page for embedding a file. Both file pages ask publicAccessOf what a guest may
 * see and reveal the file's name only if the access isn't locked. They differ in how they treat a
 * refusal: the link page lets errors such as an expired link through, while the embedded page
 * turns them into its own 404 page. The link options in the query are passed on to the next URL by
 * linkQueryOf.
 */
import type { Query } from '../../src/shared/cloud/routes.ts'
import { t } from '../../src/shared/i18n/index.ts'
import { formatIntentUrlSuffix, parseOpenIntent } from '../../src/shared/shared-link.ts'
import { type Access, accessOf } from '../access/access.ts'
import { firstRow } from '../engines/db.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import type { RouteGroup } from './checked-routes.ts'
import { type Html, html, renderPage } from './page-template.ts'

/**
 * Registers the pages that can be opened without logging in, such as the page behind a file's link. Also registers
 * `/health`, with which monitoring checks the service.
 */
export const registerPublicPages: RouteGroup = (serve, service) => {
  // The query's result is ignored. It makes the check fail when the database doesn't answer.
  serve('GET /health', async () => {
    await service.db.all('SELECT 1 AS one')
    return { ok: true, google: service.provider !== null }
  })

  serve('GET /', async ({ languages }) => ({
    html: renderPage(languages, () => ({
      title: t('Cloud service'),
      body: html`<h1>${t('Mirelo’s cloud service')}</h1>
<p>${t('It works. To log in or create an account, connect Mirelo to {server}.', { server: service.origin })}</p>`,
    })),
  }))

  serve('GET /f/:key', async ({ params: { key }, query, languages }) => {
    if (service.settings.web) {
      // The user's rights aren't known here. If they may only play the prototype, the editor page itself switches to
      // it.
      const view = query.m === 'proto' ? 'present' : 'editor'
      // With the key `abc` and `m=proto`, this gives `/?present&file=abc` followed by the other
      // link options. The suffix has to be empty or begin with `&`.
      return { redirect: `/?${view}&file=${key}${linkQueryOf(query)}` }
    }
    const seen = await publicAccessOf(service, key)
    // Unknown, private and locked files all leave the name null, so they get the same general
    // title.
    const name = seen && !seen.locked ? seen.file.name : null
    const body = () => html`<h1>${name ?? t('A file in Mirelo')}</h1>
<p>${t('It opens in the application on your computer.')}</p>
<a class="button" data-hash href="quorix://open?key=${key}&amp;server=${encodeURIComponent(service.origin)}${linkQueryOf(query)}">${t('Open in Mirelo')}</a>
<p class="quiet">${t('Mirelo has to be connected to {server}.', { server: service.origin })}</p>`
    return { html: renderPage(languages, () => ({ title: name ?? t('A file in Mirelo'), body: body() })) }
  })

  serve('GET /embed/:key', async ({ params: { key }, query, languages }) => {
    // Treats every refusal like a private file, so an expired link also ends in the 404 page
    // below. Other errors are real failures and are thrown again.
    const seen = await publicAccessOf(service, key).catch((error) => {
      if (error instanceof Refusal) return null
      throw error
    })
    // A visitor who may only play the prototype must not see the picture of the file. As a const,
    // this condition also tells TypeScript that `seen` isn't null wherever `shown` is true.
    const shown = seen && !seen.locked && !seen.rights.prototypeOnly && seen.file.trashed_at === null
    const picture = shown && (await thumbnailDataUrl(service, key))
    const none = () =>
      shown
        ? t('This file has no picture yet.')
        : t('Only files that anyone with the link can view show here.')
    // The suffix begins with `&`, but here it directly follows the `?`, so its first character is
    // cut off: `&x=1` becomes `?x=1`.
    const footer = (name: string): Html => html`<footer><b>${name}</b>
<a class="button" target="_blank" rel="noopener" href="/f/${key}?${linkQueryOf(query).slice(1)}">${t('Open in Mirelo')}</a></footer>`
    return {
      framed: true,
      status: shown ? 200 : 404,
      html: renderPage(languages, () => ({
        embed: true,
        title: shown ? seen.file.name : t('A file in Mirelo'),
        body: html`${picture ? html`<img alt="" src="${picture}">` : html`<p class="empty">${none()}</p>`}
${shown && footer(seen.file.name)}`,
      })),
    }
  })
}

/**
 * Returns the access that anyone has through a file's link, without an account. Returns null both for unknown and for
 * private files, so that visitors can't tell them apart.
 */
async function publicAccessOf(service: Service, fileKey: string): Promise<Access | null> {
  try {
    return await accessOf(service, { id: '', guest: true }, fileKey)
  } catch (error) {
    // Other refusals, such as `gone` or `link_expired`, reach the caller as exceptions.
    if (error instanceof Refusal && error.code === 'not_found') return null
    throw error
  }
}

/**
 * Absent parameters must be missing from `query`, because URLSearchParams would write an undefined
 * value as the text "undefined".
 */
const linkQueryOf = (query: Query<'GET /f/:key'>): string =>
  formatIntentUrlSuffix(parseOpenIntent(`?${new URLSearchParams(query as Record<string, string>)}`))

/**
 * Doesn't check rights, so callers must do that first. Returns null if the file has no thumbnail.
 */
async function thumbnailDataUrl({ db }: Service, fileKey: string): Promise<string | null> {
  const sql = 'SELECT bytes FROM thumbnails WHERE file_key = $1'
  const row = await firstRow(db.all<{ bytes: Uint8Array }>(sql, [fileKey]))
  // The Buffer is needed because a plain Uint8Array ignores the encoding in `toString`. The bytes
  // 1, 2, 3 become `AQID`.
  return row ? `data:image/png;base64,${Buffer.from(row.bytes).toString('base64')}` : null
}
