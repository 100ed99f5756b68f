import type { NetworkAccessGuard } from './access/reserved-networks.ts'
import type { DataKeyStore } from './engines/data-keys.ts'
import type { Db } from './engines/db.ts'
import type { IdentityProvider } from './engines/identity-provider.ts'
import type { Mailer } from './engines/mail.ts'
import type { MessageBus } from './engines/message-bus.ts'
import type { ObjectStore } from './engines/object-store.ts'
import type { OutgoingHttpClient } from './engines/outgoing-requests.ts'
import type { RequestForwarder } from './http/request-forwarding.ts'
import type { EditorRequests } from './rooms/editor-requests.ts'
import type { RoomRequestQueue } from './rooms/request-queue.ts'
import type { ProcessRegistry } from './rooms/service-processes.ts'
import type { Vault } from './secrets.ts'
import type { Settings } from './settings.ts'

/** Settings for tests, such as simulated faults. They are changed through `/dev`. */
export interface TestSettings {
  /** Number of requests that still get the response "busy" */
  busy: number
  /** Delay of each response, in ms */
  delay: number
  /** By how much the service's clock is ahead of the real time, in ms */
  ahead: number
  /** Whether limits per minute and per day apply. They are off in test services until a test turns them on. */
  limits: boolean
  /** Quotas that replace the usual ones for all accounts, by kind */
  quota: Record<string, number>
  /** Time without activity after which an account's sessions end, in ms, by user ID */
  idle: Map<string, number>
  /** Whether the process kills itself after storing the next changes, but before acknowledging them */
  dieUntold: boolean
}

/** The services and settings that all parts of the cloud service share. */
export interface Service {
  settings: Settings
  db: Db
  objects: ObjectStore
  bus: MessageBus
  mail: Mailer
  keys: DataKeyStore
  networks: NetworkAccessGuard
  /** Sends requests to external servers, whose URLs were entered by users */
  outside: OutgoingHttpClient
  /** An external identity provider for signing in, if one is configured */
  provider: IdentityProvider | null
  vault: Vault
  /** The other processes of this service, and which process each room (a file's live session) belongs to */
  nodes: ProcessRegistry
  passing: RequestForwarder
  line: RoomRequestQueue
  jobs: EditorRequests
  /**
   * Returns the service's time in ms. Use it instead of `Date.now()`: the clocks of several processes may differ, and
   * tests change it.
   */
  now(): number
  /** The URL at which users reach the service. It is empty until the service listens. */
  origin: string
  faults: TestSettings
}
