import { type ServiceEvent, type StoreRepositories, topicOf } from '../shared/store/index.ts'
import { chats } from './chats/index.ts'
import { comments } from './comments/index.ts'
import { devMode } from './dev-mode/index.ts'
import { plugins } from './plugins/index.ts'
import type { Service, ServiceStorage } from './service.ts'

/**
 * The services that every store runs, on disk and in a browser, even without the cloud. To add a service, create a
 * folder for it and add its name here.
 */
const SERVICES = { comments, devMode, plugins, chats }

type Names = keyof typeof SERVICES
export type Services = { readonly [N in Names]: ReturnType<(typeof SERVICES)[N]['open']> }

const serviceList = Object.values(SERVICES) as unknown as Service<Names, unknown>[]

export function openServices(storage: ServiceStorage, emitEvent: (event: ServiceEvent) => void): Services {
  const opened = serviceList.map(({ name, open }) => {
    const topic = topicOf(name)
    return [name, open(storage, (d) => emitEvent({ topic, d } as ServiceEvent))]
  })
  return Object.fromEntries(opened)
}

/** Returns the calls of all services, in the form in which pages use them. */
export const serviceCalls = (services: Services): Pick<StoreRepositories, Names> =>
  Object.fromEntries(serviceList.map(({ name, calls }) => [name, calls(services[name])])) as never

export function closeServices(services: Services): void {
  for (const { name, close } of serviceList) close?.(services[name])
}
