import { existsSync } from 'node:fs'
import { isIP } from 'node:net'
import { isAbsolute, join } from 'node:path'
import { type Bucket, bucketOf } from './engines/s3.ts'

export interface Settings {
  host: string
  port: number
  /** Where people reach the service, when that isn't host and port. */
  origin: string | null
  /** Further origins that a sign-in may go back to: web builds served elsewhere. */
  returns: string[]
  /** Folder of the database, objects, letters and the key. */
  data: string
  /** A PostgreSQL database; null: a file in the data folder. */
  database: string | null
  /** A bucket of an S3-compatible store; null: a folder in the data folder. */
  objects: Bucket | null
  /** The same in the European Union, for organisations that want their files there; null: none can. */
  objectsEu: Bucket | string | null
  /** Where other processes of the service reach this one, as host:port. */
  peer: string | null
  /** Proxies whose forwarded address is believed. */
  proxies: string[]
  /** The master key, 32 bytes in hex; null: kept in the data folder. */
  key: string | null
  /** The mail server as an address with name and password; `from` in its query is the sender. */
  smtp: string | null
  /** An outside provider to sign in with: its address, with this service's name and password there. */
  oidc: string | null
  /** Folder of the web build, which links open then. */
  web: string | null
  /** Servers that help two people's computers to reach each other for an audio call. */
  ice: IceServer[]
  /** Name servers that know the domains of organisations; none: the machine's own. */
  dns: string[]
  /** Organisations may name addresses of this network: for their identity provider and for webhooks. */
  local: boolean
  /** Opens /dev and lifts the limits by minute and day. Only on a loopback host. */
  dev: boolean
  /** Lines for the person who started the service. */
  say: (line: string) => void
}

export interface IceServer {
  /** stun:host:port, turn:host:port or turns:host:port. */
  address: string
  /** What a relay shares with this service: people get passwords made from it that end. */
  secret: string | null
}

export class SettingError extends Error {}

/** The master key's 32 bytes. */
export const isKey = (text: string): boolean => /^[0-9a-f]{64}$/i.test(text)

const list = (text: string | undefined) => (text ?? '').split(',').flatMap((part) => part.trim() || [])

export const isLoopback = (host: string): boolean =>
  host === 'localhost' || host === '::1' || (isIP(host) === 4 && host.startsWith('127.'))

/** Whether an address such as http://[::1]:8790 is this computer's own. */
export const isOwnAddress = (address: string): boolean =>
  URL.canParse(address) && isLoopback(new URL(address).hostname.replace(/^\[|\]$/g, ''))

/** Only people at this computer reach the service, unless a call tells of a proxy. */
export const isPrivate = ({ host, origin, proxies }: Settings): boolean =>
  isLoopback(host) && proxies.length === 0 && (!origin || isOwnAddress(origin))

function originOf(text: string, name: string): string {
  if (URL.canParse(text) && /^https?:$/.test(new URL(text).protocol)) return new URL(text).origin
  throw new SettingError(
    `MIRELO_CLOUD_${name} needs an address such as https://files.example.com, not “${text}”.`,
  )
}

function isProvider(text: string): boolean {
  if (!URL.canParse(text)) return false
  const { protocol, hostname, username, password } = new URL(text)
  const safe = protocol === 'https:' || (protocol === 'http:' && isLoopback(hostname))
  return safe && username !== '' && password !== ''
}

function iceServer(text: string): IceServer {
  const [, scheme, secret = null, place] = /^(stuns?|turns?):(?:([^@]+)@)?([^@\s/]+)$/.exec(text) ?? []
  // a relay without a secret would be everybody's
  if (place && scheme.startsWith('turn') === (secret !== null))
    return { address: `${scheme}:${place}`, secret }
  throw new SettingError(
    'MIRELO_CLOUD_ICE needs addresses such as stun:example.com:3478 or turn:secret@example.com:3478.',
  )
}

/** Reads `MIRELO_CLOUD_*`. */
export function readSettings(env: Record<string, string | undefined>): Settings {
  const of = (name: string) => env[`MIRELO_CLOUD_${name}`] || undefined
  const port = Number(of('PORT') ?? 8790)
  if (!Number.isInteger(port) || port < 0 || port > 65535)
    throw new SettingError('MIRELO_CLOUD_PORT needs a number from 0 to 65535.')
  const host = of('HOST') ?? '127.0.0.1'
  const [origin = null, ...returns] = list(of('ORIGIN')).map((text) => originOf(text, 'ORIGIN'))
  const key = of('KEY') ?? null
  if (key && !isKey(key)) throw new SettingError('MIRELO_CLOUD_KEY needs 64 hexadecimal digits.')
  const smtp = of('SMTP') ?? null
  if (smtp && !/^smtps?:\/\/[^/]/.test(smtp))
    throw new SettingError(
      'MIRELO_CLOUD_SMTP needs an address such as smtp://name:password@mail.example.com.',
    )
  const oidc = of('OIDC') ?? null
  if (oidc && !isProvider(oidc))
    throw new SettingError('MIRELO_CLOUD_OIDC needs an address such as https://client:secret@example.com.')
  const database = of('DATABASE') ?? null
  if (database && !/^postgres(ql)?:\/\/[^/]/.test(database))
    throw new SettingError(
      'MIRELO_CLOUD_DATABASE needs an address such as postgres://name:password@db.example.com/mirelo.',
    )
  const objects = of('OBJECTS') ? bucketOf(of('OBJECTS')!) : null
  if (of('OBJECTS') && !objects)
    throw new SettingError(
      'MIRELO_CLOUD_OBJECTS needs an address such as https://id:secret@s3.example.com/bucket?region=eu-west-1.',
    )
  const europe = of('OBJECTS_EU')
  const objectsEu = europe ? (bucketOf(europe) ?? (isAbsolute(europe) ? europe : null)) : null
  if (europe && !objectsEu)
    throw new SettingError(
      'MIRELO_CLOUD_OBJECTS_EU needs a bucket as MIRELO_CLOUD_OBJECTS does, or a folder.',
    )
  const peer = of('PEER') ?? null
  if (peer && !/^([\w.-]+|\[[\da-f:]+\]):\d{1,5}$/i.test(peer))
    throw new SettingError('MIRELO_CLOUD_PEER needs a host and a port, such as 10.0.0.5:8790.')
  // letters of one process would speak of rooms and bytes that the others don't know
  const lacking =
    peer && Object.entries({ DATABASE: database, OBJECTS: objects, KEY: key }).find(([, value]) => !value)
  if (lacking)
    throw new SettingError(`With MIRELO_CLOUD_PEER all processes share MIRELO_CLOUD_${lacking[0]}.`)
  const proxies = list(of('PROXIES'))
  const odd = proxies.find((text) => !isIP(text.replace(/\/\d{1,2}$/, '')))
  if (odd) throw new SettingError(`MIRELO_CLOUD_PROXIES needs addresses such as 10.0.0.7, not “${odd}”.`)
  const web = of('WEB') ?? null
  if (web && !existsSync(join(web, 'index.html')))
    throw new SettingError(
      `MIRELO_CLOUD_WEB needs the folder of a web build, and ${web} holds no index.html.`,
    )
  const dns = list(of('DNS'))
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
    ice: list(of('ICE')).map(iceServer),
    dns,
    local: of('LOCAL') === '1',
    dev,
    say: console.log,
  }
}
