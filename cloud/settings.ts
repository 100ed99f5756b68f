import { existsSync } from 'node:fs'
import { isIP } from 'node:net'
import { isAbsolute, join } from 'node:path'
import { type Bucket, parseBucketUrl } from './engines/s3.ts'

export interface Settings {
  host: string
  port: number
  /** The URL at which users reach the service; null if it consists of host and port */
  origin: string | null
  /** Origins of web builds on other servers, to which users may be redirected after logging in */
  returns: string[]
  /** Folder for the database, objects, emails and the master key */
  data: string
  /** URL of a PostgreSQL database; null for a file in the data folder */
  database: string | null
  /** A bucket for stored objects in an S3-compatible store; null to store them in the data folder */
  objects: Bucket | null
  /**
   * A bucket or folder in the European Union, for organisations that want to store their files there; null if the
   * service doesn't offer this
   */
  objectsEu: Bucket | string | null
  /** Host and port at which other processes of the service reach this one; null if there are no others */
  peer: string | null
  /** IP addresses of proxies that are trusted to report the client's IP address */
  proxies: string[]
  /** The master key, 32 bytes in hexadecimal form; null if it is stored in the data folder */
  key: string | null
  /** URL of the mail server, with user name and password. Its parameter `from` contains the sender's address. */
  smtp: string | null
  /** URL of an external identity provider, with this service's client ID and secret */
  oidc: string | null
  /** Folder of the built web application. If it is set, links open in the browser. */
  web: string | null
  /** Servers that help two devices to connect for an audio call */
  ice: IceServer[]
  /**
   * IP addresses of the DNS servers with which organisations' domains are verified; if empty, the system's own are used
   */
  dns: string[]
  /** Whether organisations may use servers in the service's own network, as identity providers and for webhooks */
  local: boolean
  /** Whether `/dev` is available and the limits per minute and per day are off. Only allowed on a loopback host. */
  dev: boolean
  /** Prints a line for the person who started the service */
  printLine: (line: string) => void
}

export interface IceServer {
  /** The server's URL: stun:host:port, turn:host:port or turns:host:port */
  address: string
  /**
   * A secret shared with the server. The service derives temporary passwords for users from it. Null for STUN servers,
   * which need none.
   */
  secret: string | null
}

export class SettingError extends Error {}

/** Whether a text is a valid master key: 32 bytes in hexadecimal form. */
export const isValidMasterKey = (text: string): boolean => /^[0-9a-f]{64}$/i.test(text)

const splitList = (text: string | undefined) => (text ?? '').split(',').flatMap((part) => part.trim() || [])

export const isLoopback = (host: string): boolean =>
  host === 'localhost' || host === '::1' || (isIP(host) === 4 && host.startsWith('127.'))

/** Whether a URL such as http://[::1]:8790 leads to this device. */
export const isLoopbackUrl = (address: string): boolean =>
  URL.canParse(address) && isLoopback(new URL(address).hostname.replace(/^\[|\]$/g, ''))

/**
 * Whether only users of this device can reach the service. A request that was forwarded by an unknown proxy may still
 * come from elsewhere.
 */
export const isLocalOnly = ({ host, origin, proxies }: Settings): boolean =>
  isLoopback(host) && proxies.length === 0 && (!origin || isLoopbackUrl(origin))

function parseOrigin(text: string, settingName: string): string {
  if (URL.canParse(text) && /^https?:$/.test(new URL(text).protocol)) return new URL(text).origin
  throw new SettingError(
    `MIRELO_CLOUD_${settingName} needs an address such as https://files.example.com, not “${text}”.`,
  )
}

function isOidcUrlWithCredentials(text: string): boolean {
  if (!URL.canParse(text)) return false
  const { protocol, hostname, username, password } = new URL(text)
  const safe = protocol === 'https:' || (protocol === 'http:' && isLoopback(hostname))
  return safe && username !== '' && password !== ''
}

function parseIceServer(text: string): IceServer {
  const [, scheme, secret = null, place] = /^(stuns?|turns?):(?:([^@]+)@)?([^@\s/]+)$/.exec(text) ?? []
  // TURN servers must have a secret, because anybody could use them otherwise. STUN servers have none.
  if (place && scheme.startsWith('turn') === (secret !== null))
    return { address: `${scheme}:${place}`, secret }
  throw new SettingError(
    'MIRELO_CLOUD_ICE needs addresses such as stun:example.com:3478 or turn:secret@example.com:3478.',
  )
}

/** Reads the settings from the environment variables `MIRELO_CLOUD_*`. */
export function readSettings(env: Record<string, string | undefined>): Settings {
  const of = (name: string) => env[`MIRELO_CLOUD_${name}`] || undefined
  const port = Number(of('PORT') ?? 8790)
  if (!Number.isInteger(port) || port < 0 || port > 65535)
    throw new SettingError('MIRELO_CLOUD_PORT needs a number from 0 to 65535.')
  const host = of('HOST') ?? '127.0.0.1'
  const [origin = null, ...returns] = splitList(of('ORIGIN')).map((text) => parseOrigin(text, 'ORIGIN'))
  const key = of('KEY') ?? null
  if (key && !isValidMasterKey(key)) throw new SettingError('MIRELO_CLOUD_KEY needs 64 hexadecimal digits.')
  const smtp = of('SMTP') ?? null
  if (smtp && !/^smtps?:\/\/[^/]/.test(smtp))
    throw new SettingError(
      'MIRELO_CLOUD_SMTP needs an address such as smtp://name:password@mail.example.com.',
    )
  const oidc = of('OIDC') ?? null
  if (oidc && !isOidcUrlWithCredentials(oidc))
    throw new SettingError('MIRELO_CLOUD_OIDC needs an address such as https://client:secret@example.com.')
  const database = of('DATABASE') ?? null
  if (database && !/^postgres(ql)?:\/\/[^/]/.test(database))
    throw new SettingError(
      'MIRELO_CLOUD_DATABASE needs an address such as postgres://name:password@db.example.com/mirelo.',
    )
  const objects = of('OBJECTS') ? parseBucketUrl(of('OBJECTS')!) : null
  if (of('OBJECTS') && !objects)
    throw new SettingError(
      'MIRELO_CLOUD_OBJECTS needs an address such as https://id:secret@s3.example.com/bucket?region=eu-west-1.',
    )
  const europe = of('OBJECTS_EU')
  const objectsEu = europe ? (parseBucketUrl(europe) ?? (isAbsolute(europe) ? europe : null)) : null
  if (europe && !objectsEu)
    throw new SettingError(
      'MIRELO_CLOUD_OBJECTS_EU needs a bucket as MIRELO_CLOUD_OBJECTS does, or a folder.',
    )
  const peer = of('PEER') ?? null
  if (peer && !/^([\w.-]+|\[[\da-f:]+\]):\d{1,5}$/i.test(peer))
    throw new SettingError('MIRELO_CLOUD_PEER needs a host and a port, such as 10.0.0.5:8790.')
  // Several processes must share the database, the object store and the key. Otherwise, a file or a signature of one
  // process would be unknown to the others.
  const lacking =
    peer && Object.entries({ DATABASE: database, OBJECTS: objects, KEY: key }).find(([, value]) => !value)
  if (lacking)
    throw new SettingError(`With MIRELO_CLOUD_PEER all processes share MIRELO_CLOUD_${lacking[0]}.`)
  const proxies = splitList(of('PROXIES'))
  const odd = proxies.find((text) => !isIP(text.replace(/\/\d{1,2}$/, '')))
  if (odd) throw new SettingError(`MIRELO_CLOUD_PROXIES needs addresses such as 10.0.0.7, not “${odd}”.`)
  const web = of('WEB') ?? null
  if (web && !existsSync(join(web, 'index.html')))
    throw new SettingError(
      `MIRELO_CLOUD_WEB needs the folder of a web build, and ${web} holds no index.html.`,
    )
  const dns = splitList(of('DNS'))
  const unknown = dns.find((text) => !isIP(text.replace(/^\[(.+)\](:\d+)?$|^([\d.]+):\d+$/, '$1$3')))
  if (unknown) throw new SettingError(`MIRELO_CLOUD_DNS needs addresses such as 10.0.0.2, not “${unknown}”.`)
  const dev = of('DEV') === '1'
  if (dev && !isLoopback(host))
    throw new SettingError('MIRELO_CLOUD_DEV opens every account: it works on a loopback address only.')
  return {
    host,
    port,
    origin,
    returns,
    data: of('DATA') ?? join(process.cwd(), 'cloud-data'),
    database,
    objects,
    objectsEu,
    peer,
    proxies,
    key,
    smtp,
    oidc,
    web,
    ice: splitList(of('ICE')).map(parseIceServer),
    dns,
    local: of('LOCAL') === '1',
    dev,
    printLine: console.log,
  }
}
