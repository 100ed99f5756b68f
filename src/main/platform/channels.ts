import type { Channels, Role, View } from './types.ts'

type Handler = (sender: View, arg: never) => unknown

/**
 * Receives calls and notifications from pages. A handler runs only if the page still exists and its role may use the
 * channel.
 */
export class BrowserChannels implements Channels {
  #handlers = new Map<string, { roles: readonly Role[]; run: Handler }>()

  handle<A, R>(name: string, roles: readonly Role[], run: (sender: View, arg: A) => R | Promise<R>) {
    this.#handlers.set(name, { roles, run })
  }

  listen<A>(name: string, roles: readonly Role[], run: (sender: View, arg: A) => void) {
    this.#handlers.set(name, { roles, run })
  }

  #whyRefused(sender: View, name: string): string | null {
    const handler = this.#handlers.get(name)
    const reason = !handler
      ? 'no such channel'
      : sender.destroyed
        ? 'not a view'
        : handler.roles.includes(sender.role)
          ? null
          : `role ${sender.role}`
    if (reason) console.warn(`[channels] dropped ${name}: ${reason}`)
    return reason
  }

  async call(sender: View, channel: string, value: unknown): Promise<unknown> {
    const reason = this.#whyRefused(sender, channel)
    if (reason) throw new Error(`${channel}: ${reason}`)
    return await this.#handlers.get(channel)!.run(sender, value as never)
  }

  handleNotification(sender: View, channel: string, value: unknown) {
    // The platform handles `view:ready` itself, so a missing handler in the application is no error.
    if (channel === 'view:ready' && !this.#handlers.has(channel)) return
    if (this.#whyRefused(sender, channel)) return
    try {
      const done = this.#handlers.get(channel)!.run(sender, value as never)
      if (done instanceof Promise) done.catch((error) => console.error(`[channels] ${channel}:`, error))
    } catch (error) {
      console.error(`[channels] ${channel}:`, error)
    }
  }
}
