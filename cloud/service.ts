import type { Networks } from './access/networks.ts'
import type { Bus } from './engines/bus.ts'
import type { DataKeys } from './engines/data-keys.ts'
import type { Db } from './engines/db.ts'
import type { Mail } from './engines/mail.ts'
import type { Objects } from './engines/objects.ts'
import type { Outside } from './engines/outside.ts'
import type { Provider } from './engines/provider.ts'
import type { Passing } from './http/passing.ts'
import type { RoomLine } from './rooms/line.ts'
import type { Nodes } from './rooms/nodes.ts'
import type { RestJobs } from './rooms/rest-jobs.ts'
import type { Vault } from './secrets.ts'
import type { Settings } from './settings.ts'

/** What `/dev` sets; all off in real life. */
export interface Faults {
  /** Calls still to be answered "busy". */
  busy: number
  /** ms that each answer waits. */
  delay: number
  /** ms by which the service's time runs ahead. */
  ahead: number
  /** Limits by minute and day count. Off in a service for tests, until one sets them. */
  limits: boolean
  /** Other quotas for all accounts. */
  quota: Record<string, number>
  /** ms that sessions of these accounts last while nobody is there. */
  idle: Map<string, number>
  /** The process kills itself once the next changes are stored, before anybody is told. */
  dieUntold: boolean
}

/** What every part of the service works with. */
export interface Service {
  settings: Settings
  db: Db
  objects: Objects
  bus: Bus
  mail: Mail
  keys: DataKeys
  networks: Networks
  /** Other people's servers, by the addresses that somebody typed. */
  outside: Outside
  /** Where people may sign in instead, when one is set. */
  provider: Provider | null
  vault: Vault
  /** The other processes of the service, and which of them has which room. */
  nodes: Nodes
  passing: Passing
  line: RoomLine
  jobs: RestJobs
  /** The service's time in ms. Never the machine's own: processes and tests may be apart. */
  now(): number
  /** Where people reach it, known once it listens. */
  origin: string
  faults: Faults
}
