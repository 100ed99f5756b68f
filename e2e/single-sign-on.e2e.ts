import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { out } from '../scripts/build.mjs'
import { needs } from '../scripts/needs.ts'
import { findBrowser, missingTools, root } from '../scripts/setup.mjs'
import { type Application, startApplication } from './application.ts'
import {
  CloudProcess,
  createApiCaller,
  createFakeBrowser,
  signUpInWelcome,
  waitForFileWindow,
} from './cloud-users.ts'

// imported dynamically, because the service has its own packages and types
const { startIdentityProvider } = await import(join(root, 'cloud/testing/identity-provider.ts'))
const { startNameServer } = await import(join(root, 'cloud/testing/name-server.ts'))

const records = new Map<string, string[]>()
const apps: Application[] = []
let names: Awaited<ReturnType<typeof startNameServer>>
let idp: Awaited<ReturnType<typeof startIdentityProvider>>
let cloud: CloudProcess
let browser: Browser
beforeAll(async () => {
  if (missingTools('SimpleSAMLphp').length > 0) return
  names = await startNameServer(records)
  const person = (name: string) => ({ mail: `${name}@corp.test`, displayName: `${name} of the corporation` })
  idp = await startIdentityProvider({ ben: person('ben'), cara: person('cara') })
  cloud = new CloudProcess({
    MIRELO_CLOUD_DNS: names.address,
    MIRELO_CLOUD_LOCAL: '1',
    MIRELO_CLOUD_WEB: join(out, 'pages'),
  })
  await cloud.start()
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
})
afterAll(async () => {
  await Promise.all(apps.map((app) => app.stop()))
  await browser?.close()
  await cloud?.stop()
  await idp?.stop()
  names?.stop()
})

const call = (method: string, path: string, body?: object) =>
  createApiCaller(cloud.origin, 'ada@example.com')(method, path, body)

/** Saves a screenshot in the folder that `MIRELO_SHOTS` names, if it is set. */
async function saveScreenshot(page: Page, name: string) {
  const folder = process.env.MIRELO_SHOTS
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  await page.screenshot({ path: join(folder, `sso-${name}.png`) })
}

async function openInNewProfile(address: string, options?: BrowserContextOptions): Promise<Page> {
  const page = await (await browser.newContext(options)).newPage()
  await page.goto(address)
  return page
}
async function logInAtProvider(page: Page, name: string) {
  await page.locator('#username').fill(name)
  await page.locator('#password').fill(name)
  await page.keyboard.press('Enter')
}

test('an admin sets up an identity provider, and colleagues log in through it', {
  timeout: 300_000,
}, async () => {
  needs('SimpleSAMLphp')
  const own = createFakeBrowser()
  const start = async () => {
    const app = await startApplication({ env: { ...own.env, MIRELO_SERVER: cloud.origin } })
    apps.push(app)
    return { app, welcome: await app.frame('welcome') }
  }
  const { app } = await start()
  await signUpInWelcome(app, own, 'Ada')
  const org = `/orgs/${(await call('POST', '/orgs', { name: 'Studio' })).org.id}/admin`
  const { domain } = await call('POST', `${org}/domains`, { domain: 'corp.test' })
  records.set('corp.test', [domain.txtRecord])
  await call('POST', `${org}/domains/corp.test/verify`, {})

  const home = await app.frame('files')
  const press = (name: string) => home.getByRole('button', { name, exact: true }).last().click()
  await home.locator('.home-space').click()
  await home.getByRole('menuitemradio', { name: 'Studio' }).click()
  await press('Admin')
  await home.getByRole('tab', { name: 'Settings' }).click()
  await press('Change: SAML SSO')
  await press('Add identity provider')
  await home.getByRole('textbox', { name: 'Metadata URL' }).fill(idp.metadataUrl)
  await press('Save')
  await home.getByText('Identity provider added').waitFor()
  const saved = (await call('GET', `${org}/identity`)).idp
  await idp.trust(saved)

  // the admin tests the login in a browser, and stays logged in to the application as before
  await press('Test')
  const tried = await openInNewProfile(await own.opened())
  await logInAtProvider(tried, 'cara')
  await tried.getByRole('heading', { name: 'SAML SSO works' }).waitFor()
  await saveScreenshot(tried, 'tested')
  await home.getByText('SAML SSO works').waitFor()
  await saveScreenshot(app.window, 'console')
  await press('Done')
  await press('Change: Authentication')
  await home.getByRole('radio', { name: /SAML/ }).click()
  await press('Done')
  await home.getByText('Settings saved').waitFor()

  // a colleague logs in when starting the application for the first time
  const colleague = await start()
  await colleague.welcome.getByRole('button', { name: 'Log in with SSO' }).click()
  const bens = await openInNewProfile(await own.opened())
  await saveScreenshot(bens, 'address')
  await bens.getByLabel('Work email').fill('ben@corp.test')
  await bens.keyboard.press('Enter')
  await logInAtProvider(bens, 'ben')
  await bens.getByText("You're signed in").waitFor()
  await waitForFileWindow(colleague.app)
  const his = await colleague.app.frame('files')
  await his.locator('.home-space').click()
  await his.getByRole('menuitemradio', { name: 'Studio' }).waitFor()

  // another colleague starts at the identity provider's page, and gets to the web version
  const caras = await openInNewProfile(saved.startUrl, { viewport: { width: 1280, height: 800 } })
  await caras.getByRole('dialog', { name: 'Log in with SSO?' }).waitFor()
  await saveScreenshot(caras, 'asked')
  await caras.getByRole('button', { name: 'Log in', exact: true }).click()
  await logInAtProvider(caras, 'cara')
  await caras.getByRole('button', { name: 'New design file', exact: true }).first().waitFor()
  await saveScreenshot(caras, 'web')
  const { items } = await call('GET', `${org}/people`)
  expect(items.map(({ email }: { email: string }) => email).sort()).toEqual([
    'ada@example.com',
    'ben@corp.test',
    'cara@corp.test',
  ])
})
