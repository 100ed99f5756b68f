import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { findFreePort } from './service-process.ts'

/** Folder in which Debian installs the identity provider's program */
const PROGRAM_FOLDER = '/usr/share/simplesamlphp'
const run = promisify(execFile)

/**
 * What an identity provider must know about a service that uses it: its name (entity ID), and the URL that receives
 * responses
 */
interface TrustedService {
  spEntityId: string
  spAcsUrl: string
}

export interface IdentityProvider {
  metadataUrl: string
  /** The provider's metadata as XML, which an admin can paste into the settings */
  metadata: string
  certificate: string
  /** Private key with which the provider signs its responses */
  key: string
  /** Sets the services that may use this identity provider. */
  trust(...services: TrustedService[]): Promise<void>
  /**
   * Logs in as the user `name`. `address` is the URL to which the service has redirected the user. Returns the form
   * that a browser would now send to the service.
   */
  logIn(address: string, name: string): Promise<PostedForm>
  stop(): Promise<void>
}

/** A form that a page of the identity provider submits automatically */
export interface PostedForm {
  action: string
  fields: Record<string, string>
}

/** Converts a value to PHP source code. */
const toPhpSource = (value: unknown): string =>
  value !== null && typeof value === 'object'
    ? `[${Object.entries(value)
        .map(([key, each]) => `${toPhpSource(key)} => ${toPhpSource(each)}`)
        .join(', ')}]`
    : typeof value === 'string'
      ? `'${value.replace(/[\\']/g, '\\$&')}'`
      : String(value)

const MAKE_CERTIFICATE = `
$key = openssl_pkey_new(['private_key_bits' => 2048]);
$request = openssl_csr_new(['commonName' => 'Identity provider of the tests'], $key);
openssl_x509_export_to_file(openssl_csr_sign($request, null, $key, 30), $argv[1] . '/idp.crt');
openssl_pkey_export_to_file($key, $argv[1] . '/idp.key');`

/**
 * Starts a real identity provider in a temporary folder. `attributesByUser` contains its users by name, each with the
 * attributes that the provider sends about them. Their passwords are the same as their names.
 */
export async function startIdentityProvider(
  attributesByUser: Record<string, Record<string, string>>,
): Promise<IdentityProvider> {
  const folder = await mkdtemp(join(tmpdir(), 'mirelo-idp-'))
  const port = await findFreePort()
  const origin = `http://127.0.0.1:${port}`
  const file = (name: string, variable: string, value: unknown) =>
    writeFile(join(folder, name), `<?php\n$${variable} = ${toPhpSource(value)};\n`)
  await Promise.all(['metadata', 'data', 'temporary', 'sessions'].map((name) => mkdir(join(folder, name))))
  await run('php', ['-r', MAKE_CERTIFICATE, folder])
  await file('config.php', 'config', {
    baseurlpath: `${origin}/`,
    certdir: folder,
    loggingdir: folder,
    datadir: join(folder, 'data'),
    tempdir: join(folder, 'temporary'),
    metadatadir: join(folder, 'metadata'),
    'metadata.sources': { 0: { type: 'flatfile' } },
    secretsalt: 'of the tests',
    'auth.adminpassword': 'of the tests',
    timezone: 'UTC',
    'logging.handler': 'file',
    'enable.saml20-idp': true,
    'module.enable': { exampleauth: true, core: true, saml: true },
    'store.type': 'phpsession',
    'session.cookie.secure': false,
    'session.phpsession.savepath': join(folder, 'sessions'),
    'language.cookie.secure': false,
  })
  await file('authsources.php', 'config', {
    people: {
      0: 'exampleauth:UserPass',
      ...Object.fromEntries(
        Object.entries(attributesByUser).map(([name, told]) => [`${name}:${name}`, told]),
      ),
    },
  })
  await file('metadata/saml20-idp-hosted.php', 'metadata', {
    [`${origin}/`]: {
      host: '__DEFAULT__',
      privatekey: 'idp.key',
      certificate: 'idp.crt',
      auth: 'people',
      'saml20.sign.assertion': true,
      'saml20.sign.response': false,
      NameIDFormat: 'urn:oasis:names:tc:SAML:1.1:nameid-format:emailAddress',
      'simplesaml.nameidattribute': 'mail',
    },
  })
  const trust = (...services: TrustedService[]) =>
    file(
      'metadata/saml20-sp-remote.php',
      'metadata',
      Object.fromEntries(
        services.map(({ spEntityId, spAcsUrl }) => [spEntityId, { AssertionConsumerService: spAcsUrl }]),
      ),
    )
  await trust()

  const server = spawn('php', ['-S', `127.0.0.1:${port}`, '-t', join(PROGRAM_FOLDER, 'www')], {
    env: { ...process.env, SIMPLESAMLPHP_CONFIG_DIR: folder },
    stdio: 'ignore',
  })
  const stop = async () => {
    await killProcess(server)
    await rm(folder, { recursive: true, force: true })
  }
  const metadataUrl = `${origin}/saml2/idp/metadata.php`
  try {
    const metadata = await waitUntilReady(metadataUrl, server)
    const certificate = await readFile(join(folder, 'idp.crt'), 'utf8')
    const key = await readFile(join(folder, 'idp.key'), 'utf8')
    return { metadataUrl, metadata, certificate, key, trust, logIn: createBrowserLogin(origin), stop }
  } catch (error) {
    await stop()
    throw error
  }
}

const killProcess = (server: ChildProcess) =>
  new Promise<void>((done) => {
    if (server.exitCode !== null || server.signalCode !== null) return done()
    server.once('exit', () => done())
    server.kill('SIGKILL')
  })

async function waitUntilReady(address: string, server: ChildProcess): Promise<string> {
  for (let tries = 0; tries < 300 && server.exitCode === null; tries++) {
    const answer = await fetch(address).catch(() => null)
    const text = await answer?.text()
    if (answer?.ok) return text!
    if (answer) throw new Error(`The identity provider says ${answer.status}: ${text?.slice(0, 2000)}`)
    await new Promise((done) => setTimeout(done, 50))
  }
  throw new Error('The identity provider doesn’t start')
}

/** Logs in as a browser would: follows redirects, stores cookies and fills in the login form. */
const createBrowserLogin = (origin: string) => async (address: string, name: string) => {
  const cookies = new Map<string, string>()
  const visit = async (to: string, body?: URLSearchParams): Promise<{ at: string; page: string }> => {
    const cookie = [...cookies].map((pair) => pair.join('=')).join('; ')
    const answer = await fetch(to, {
      method: body ? 'POST' : 'GET',
      body,
      redirect: 'manual',
      headers: { cookie },
    })
    for (const set of answer.headers.getSetCookie()) {
      const [, key, value] = /^([^=]+)=([^;]*)/.exec(set)!
      cookies.set(key, value)
    }
    const next = answer.headers.get('location')
    return next ? visit(new URL(next, to).href) : { at: to, page: await answer.text() }
  }
  const form = await visit(address)
  const state = parseFormFields(form.page).AuthState
  if (!state) throw new Error(`No page to log in: ${form.page.slice(0, 2000)}`)
  const { page } = await visit(
    `${origin}/module.php/core/loginuserpass.php?`,
    new URLSearchParams({ AuthState: state, username: name, password: name }),
  )
  const [, action = ''] = /<form[^>]* action="([^"]*)"/.exec(page) ?? []
  const fields = parseFormFields(page)
  if (!fields.SAMLResponse) throw new Error(`Not logged in: ${page.slice(0, 2000)}`)
  return { action: decodeHtmlEntities(action), fields }
}

/** Replaces HTML entities with the characters that they stand for. */
const decodeHtmlEntities = (text: string) =>
  text.replace(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (_, hex, number, name) =>
    name
      ? ({ amp: '&', quot: '"', lt: '<', gt: '>' }[name as string] ?? '')
      : String.fromCodePoint(hex ? Number.parseInt(hex, 16) : Number(number)),
  )

function parseFormFields(html: string): Record<string, string> {
  const fields: Record<string, string> = {}
  for (const [tag] of html.matchAll(/<input[^>]*>/g)) {
    const of = (name: string) => new RegExp(` ${name}="([^"]*)"`).exec(tag)?.[1]
    const name = of('name')
    if (name) fields[decodeHtmlEntities(name)] = decodeHtmlEntities(of('value') ?? '')
  }
  return fields
}
